/*
 * Turns each owner action into one cloud request. The callback form and the task form of an action
 * end in the same private method, which hands path, body and reply to SendLobbyAction. The ids and
 * numbers in lobby_ stay as they were at construction, while its lists are those of the
 * LobbySession, so a change to them shows there too.
 */
#include "cloud/services/lobbies/lobby_owner_session.h"

#include "cloud/services/lobbies/lobby_action.h"
#include "cloud/services/lobbies/lobby_protocol.h"

namespace tessary {
namespace {

constexpr CloudCall kickPlayerCall{"DELETE", "LobbyOwnerSession.KickPlayer", "LobbyOwnerSession.KickPlayerAsync"};
constexpr CloudCall lobbyAttributesCall{"PATCH", "LobbyOwnerSession.AddOrUpdateLobbyAttributes",
                                        "LobbyOwnerSession.AddOrUpdateLobbyAttributesAsync"};
constexpr CloudCall startGameCall{"POST", "LobbyOwnerSession.StartGameSession",
                                  "LobbyOwnerSession.StartGameSessionAsync"};

}  // namespace

LobbyOwnerSession::LobbyOwnerSession(LobbyData lobby, CloudCredentialsPair credentials)
    : lobby_(std::move(lobby)), credentials_(std::move(credentials)) {}

void LobbyOwnerSession::KickPlayer(const Player& player, RequestCallback<bool> callback) {
    Kick(player, std::move(callback));
}

Task<bool> LobbyOwnerSession::KickPlayerAsync(const Player& player) {
    return AsTask<bool>([&](Reply<bool> reply) { Kick(player, std::move(reply)); });
}

// Sends the method and path with which LobbySession::Leave removes its own player. The player
// stays in the shared list here: if it were erased, the push that follows would find nobody, and
// the LobbySession would not raise OnPlayerLeft.
void LobbyOwnerSession::Kick(const Player& player, Reply<bool> reply) {
    SendLobbyAction(credentials_, kickPlayerCall, {.path = LobbyPlayerPath(lobby_.Id, player.UserId)},
                    std::move(reply));
}

void LobbyOwnerSession::AddOrUpdateLobbyAttributes(const CloudAttributes& attributes, RequestCallback<bool> callback) {
    SetAttributes(attributes, std::move(callback));
}

Task<bool> LobbyOwnerSession::AddOrUpdateLobbyAttributesAsync(const CloudAttributes& attributes) {
    return AsTask<bool>([&](Reply<bool> reply) { SetAttributes(attributes, std::move(reply)); });
}

void LobbyOwnerSession::SetAttributes(const CloudAttributes& attributes, Reply<bool> reply) {
    const std::string body = TessaryJson::SerializeObject(SetAttributesRequest{attributes});
    // The lambda captures the list handle and a copy of the attributes rather than this object,
    // whose lifetime the request does not extend.
    SendLobbyAction(credentials_, lobbyAttributesCall, {.path = AttributesPath(), .body = body}, std::move(reply),
                    [list = lobby_.lobbyAttributes, sent = attributes]() mutable { MergeAttributesWith(*list, sent); });
}

TimeSpan LobbyOwnerSession::GetAddOrUpdateLobbyAttributesCooldown() const {
    return credentials_.requestFactory->GetRequestCooldown(AttributesPath(), lobbyAttributesCall.method);
}

// The request and the cooldown query both take the path from here, so that they mean the same
// request.
std::string LobbyOwnerSession::AttributesPath() const { return LobbyPath(lobby_.Id) + "/attrs"; }

void LobbyOwnerSession::StartGameSession(RequestCallback<bool> callback, std::optional<int32_t> maxPlayers,
                                         bool unlistLobby, bool closeLobby) {
    Start(maxPlayers, unlistLobby, closeLobby, std::move(callback));
}

Task<bool> LobbyOwnerSession::StartGameSessionAsync(std::optional<int32_t> maxPlayers, bool unlistLobby,
                                                    bool closeLobby) {
    return AsTask<bool>([&](Reply<bool> reply) { Start(maxPlayers, unlistLobby, closeLobby, std::move(reply)); });
}

void LobbyOwnerSession::Start(std::optional<int32_t> maxPlayers, bool unlistLobby, bool closeLobby, Reply<bool> reply) {
    // Only an absent maxPlayers falls back to the lobby's size: in a lobby for 8, no argument
    // sends 8, while 4 sends 4 and 0 sends 0.
    const StartGameSessionRequest body{maxPlayers.value_or(lobby_.MaxPlayers), unlistLobby, closeLobby};
    SendLobbyAction(credentials_, startGameCall,
                    {.path = LobbyPath(lobby_.Id) + "/play", .body = TessaryJson::SerializeObject(body)},
                    std::move(reply));
}

}  // namespace tessary
