#pragma once

#include <list>
#include <string>
#include <vector>

#include "cloud/services/lobbies/lobby_protocol.h"
#include "local/cloud/features.h"
#include "local/cloud/routes.h"

namespace tessary::local {

class RoomList;

/// The lobbies of a cloud server. They do not survive a restart. An operation validates everything before it changes
/// anything, and sends its pushes before it responds.
class LobbyList final : public CloudFeature {
public:
    static constexpr size_t MaxLobbiesOfAPlayer = 3;
    static constexpr int32_t DefaultMaxPlayers = 10;
    static constexpr TimeSpan MaxSilence = std::chrono::minutes(1);

    LobbyList(CloudServer& server, RoomList& rooms);
    void Update() override;
    void CompleteLogin(const Account& account, LoginResponse& response) override;

private:
    /// One lobby. Its players are in the order in which they joined. RoomId is the room's unique id; the room itself is
    /// not stored.
    struct Lobby : LobbyData {
        std::string secret;
    };

    std::string Create(const ApiCall& call);
    std::string Match(const ApiCall& call);
    std::string Search(const ApiCall& call);
    std::string Stats(const ApiCall& call);
    std::string Get(const ApiCall& call);
    std::string Join(const ApiCall& call);
    std::string Leave(const ApiCall& call);
    std::string SetPlayerAttributes(const ApiCall& call);
    std::string SetLobbyAttributes(const ApiCall& call);
    std::string PassOnMessages(const ApiCall& call);
    std::string Play(const ApiCall& call);

    // These return the lobby with this id, and throw if the caller lacks the required role.
    Lobby& Find(const std::string& id);
    Lobby& AsMember(const ApiCall& call);
    Lobby& AsOwner(const ApiCall& call);

    Lobby& Open(const CreateLobbyOptions& options, const Account& owner);
    void Admit(Lobby& lobby, const Account& account, const std::optional<CloudAttributes>& attributes);
    void Remove(Lobby& lobby, std::string userId, std::string reason);
    void ForgetEmptyLobbies();

    std::vector<const LobbyData*> Listed() const;
    std::vector<std::string> LobbiesOf(const std::string& userId) const;
    int32_t CountMembers(const std::function<bool(const LobbyData&)>& counts) const;
    LobbyData View(const LobbyData& lobby, const std::string& userId) const;
    std::string Answer(const LobbyData& lobby, const ApiCall& call) const;
    template <class Payload>
    void PushToMembers(const Lobby& lobby, const Payload& payload);

    CloudServer& server_;
    RoomList& rooms_;
    std::list<Lobby> lobbies_;  ///< the oldest first
    DateTime nextRollCall_;
};

}  // namespace tessary::local
