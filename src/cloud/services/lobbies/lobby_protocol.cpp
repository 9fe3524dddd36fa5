/*
 * Builds the request paths and gives the fields of request and push bodies their JSON keys. The
 * sessions serialize the request structs and deserialize pushes into the payload structs, whose
 * lobby id tells a session whether the push concerns it. A renamed key changes the format for both
 * ends.
 */
#include "cloud/services/lobbies/lobby_protocol.h"

#include "web/url.h"

namespace tessary {

std::string LobbyPath(std::string_view lobbyId) { return "/lobbies/" + EscapeUriData(lobbyId); }

// Escapes each id on its own and adds the slashes outside, so "L1" and "U7" give
// "/lobbies/L1/players/U7".
std::string LobbyPlayerPath(std::string_view lobbyId, std::string_view userId) {
    return LobbyPath(lobbyId) + "/players/" + EscapeUriData(userId);
}

// Flattens both option structs into one object. A value in a field that is not listed here, such
// as find.Limit, is dropped without an error.
void FindLobbyRequest::DescribeJson(JsonRecord& json) {
    json("tag", create.Tag)("max_players", create.MaxPlayers)("region", create.Region);
    json("sim_slug", create.SimulatorSlug)("filters", find.LobbyFilters)("sort", find.Sort);
    json("lobby_attr", create.LobbyAttributes)("player_attr", create.PlayerAttributes);
}

void FetchLobbiesRequest::DescribeJson(JsonRecord& json) {
    json("filters", find.LobbyFilters)("limit", find.Limit)("public_only", PublicOnly)("sort", find.Sort);
}

void JoinLobbyRequest::DescribeJson(JsonRecord& json) { json("secret", Secret)("attributes", Attributes); }
void StatsRequest::DescribeJson(JsonRecord& json) { json("tags", Tags)("regions", Regions); }
void SendMessageRequest::DescribeJson(JsonRecord& json) { json("messages", Messages)("targets", Targets); }
// Serves lobby and player attributes alike; only the path tells them apart.
void SetAttributesRequest::DescribeJson(JsonRecord& json) { json("attributes", Attributes); }

void StartGameSessionRequest::DescribeJson(JsonRecord& json) {
    json("max_players", MaxPlayers)("unlist_lobby", UnlistLobby)("close_lobby", CloseLobby);
}

void PlayerJoinedPayload::DescribeJson(JsonRecord& json) { json("lobby_id", LobbyId)("player", Player); }

void PlayerLeftPayload::DescribeJson(JsonRecord& json) {
    json("lobby_id", LobbyId)("player_id", PlayerId)("reason", Reason);
}

void PlayerAttributesChangedPayload::DescribeJson(JsonRecord& json) {
    json("lobby_id", LobbyId)("player_id", PlayerId)("attributes", Attributes);
}

void OwnerChangedPayload::DescribeJson(JsonRecord& json) { json("lobby_id", LobbyId)("player_id", PlayerId); }

void LobbyAttributesChangedPayload::DescribeJson(JsonRecord& json) {
    json("lobby_id", LobbyId)("attributes", Attributes);
}

void PlayCallbackResponse::DescribeJson(JsonRecord& json) { json("lobby_id", LobbyId)("room", Room); }

}  // namespace tessary
