#pragma once

#include "cloud/core/credentials_pair.h"
#include "cloud/services/lobbies/lobby_records.h"

namespace tessary {

/// What only the owner of a lobby may do; his LobbySession hands it out. One that is kept goes on sending, and the
/// cloud refuses it once he owns the lobby no more. Main thread only.
class LobbyOwnerSession {
public:
    LobbyOwnerSession(LobbyData lobby, CloudCredentialsPair credentials);

    /// The session hears of it by a push, like every other member's. To go himself, the owner leaves.
    void KickPlayer(const Player& player, RequestCallback<bool> callback);
    Task<bool> KickPlayerAsync(const Player& player);

    void AddOrUpdateLobbyAttributes(const CloudAttributes& attributes, RequestCallback<bool> callback);
    Task<bool> AddOrUpdateLobbyAttributesAsync(const CloudAttributes& attributes);
    TimeSpan GetAddOrUpdateLobbyAttributesCooldown() const;

    /// Starts a room, by default as large as the lobby. All members hear of it through their LobbiesService.
    void StartGameSession(RequestCallback<bool> callback, std::optional<int32_t> maxPlayers = {},
                          bool unlistLobby = true, bool closeLobby = false);
    Task<bool> StartGameSessionAsync(std::optional<int32_t> maxPlayers = {}, bool unlistLobby = true,
                                     bool closeLobby = false);

private:
    void Kick(const Player& player, Reply<bool> reply);
    void SetAttributes(const CloudAttributes& attributes, Reply<bool> reply);
    void Start(std::optional<int32_t> maxPlayers, bool unlistLobby, bool closeLobby, Reply<bool> reply);
    std::string AttributesPath() const;

    const LobbyData lobby_;  ///< shares its lists with the session's
    const CloudCredentialsPair credentials_;
};

}  // namespace tessary
