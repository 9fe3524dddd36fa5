#pragma once

#include "cloud/core/credentials_pair.h"
#include "cloud/services/lobbies/lobby_records.h"

namespace tessary {

/// The actions that only the owner of a lobby may take; get it from the owner's LobbySession. If you keep it after the
/// player has lost ownership, it still sends requests, and the cloud refuses them. Main thread only.
class LobbyOwnerSession {
public:
    LobbyOwnerSession(LobbyData lobby, CloudCredentialsPair credentials);

    /// The owner's session is notified by a push, like every other member's. To remove the owner, call LeaveLobby.
    void KickPlayer(const Player& player, RequestCallback<bool> callback);
    Task<bool> KickPlayerAsync(const Player& player);

    void AddOrUpdateLobbyAttributes(const CloudAttributes& attributes, RequestCallback<bool> callback);
    Task<bool> AddOrUpdateLobbyAttributesAsync(const CloudAttributes& attributes);
    TimeSpan GetAddOrUpdateLobbyAttributesCooldown() const;

    /// Starts a room, by default as large as the lobby. All members are notified by their LobbiesService.
    void StartGameSession(RequestCallback<bool> callback, std::optional<int32_t> maxPlayers = {},
                          bool unlistLobby = true, bool closeLobby = false);
    Task<bool> StartGameSessionAsync(std::optional<int32_t> maxPlayers = {}, bool unlistLobby = true,
                                     bool closeLobby = false);

private:
    void Kick(const Player& player, Reply<bool> reply);
    void SetAttributes(const CloudAttributes& attributes, Reply<bool> reply);
    void Start(std::optional<int32_t> maxPlayers, bool unlistLobby, bool closeLobby, Reply<bool> reply);
    std::string AttributesPath() const;

    const LobbyData lobby_;  ///< shares its lists with the record of the LobbySession
    const CloudCredentialsPair credentials_;
};

}  // namespace tessary
