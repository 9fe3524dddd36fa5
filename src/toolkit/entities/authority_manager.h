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
    /// By value, for listeners may unbind the object that passed it.
    using State = std::shared_ptr<NetworkEntityState>;

    explicit AuthorityManager(TessaryBridge& bridge);

    // True when it was sent. A refusal is logged, save that of an authority that this peer cannot give.

    bool RequestAuthority(State state, AuthorityType type);
    bool TransferAuthority(State state, ClientID clientId, AuthorityType type);
    /// Leaves a persistent entity to the server, as an orphan.
    bool AbandonAuthority(State state);
    bool Adopt(State state);

    static bool IsAcceptingAuthorityTransferRequest(const NetworkEntityState& state, ClientID requester,
                                                    AuthorityType type);

private:
    bool AssertNetworkEntityState(const State& state) const;
    /// Logs "entityID: 12 " and the reason; always false.
    bool Refuse(Warning event, const NetworkEntityState& state, std::string_view reason) const;
    void StampAdoptionTime(NetworkEntityState& state) const;
    void HandleAuthorityRequest(const AuthorityRequest& request);

    TessaryBridge& bridge_;
    ClientCore& client_;
    const Logger logger_;
    Subscriptions subscriptions_;
};

}  // namespace tessary
