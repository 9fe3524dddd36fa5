#pragma once

#include <memory>

#include "foundation/event.h"
#include "foundation/log/log.h"
#include "toolkit/entities/network_entity_state.h"

namespace tessary {

class ClientCore;
class TessaryBridge;
struct AuthorityRequest;

/// Validates the authority operations of one bridge's objects before the client sends them, and answers authority
/// requests from other peers. The bridge owns it.
class AuthorityManager {
public:
    /// Passed by value, because listeners may unbind the object that passed it.
    using State = std::shared_ptr<NetworkEntityState>;

    explicit AuthorityManager(TessaryBridge& bridge);

    // These return whether the request was sent. A refusal is logged, except if this peer lacks the authority to
    // transfer.

    bool RequestAuthority(State state, AuthorityType type);
    bool TransferAuthority(State state, ClientID clientId, AuthorityType type);
    /// Transfers a persistent entity to the server, as an orphan.
    bool AbandonAuthority(State state);
    bool Adopt(State state);

    static bool IsAcceptingAuthorityTransferRequest(const NetworkEntityState& state, ClientID requester,
                                                    AuthorityType type);

private:
    bool AssertNetworkEntityState(const State& state) const;
    /// Logs a warning such as "entityID: 12 is not persistent", and returns false.
    bool Refuse(Warning event, const NetworkEntityState& state, std::string_view reason) const;
    void StampAdoptionTime(NetworkEntityState& state) const;
    void HandleAuthorityRequest(const AuthorityRequest& request);

    TessaryBridge& bridge_;
    ClientCore& client_;
    const Logger logger_;
    Subscriptions subscriptions_;
};

}  // namespace tessary
