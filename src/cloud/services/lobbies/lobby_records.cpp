/*
 * Looks up lobby members, copies lobby records and maps them to JSON keys. Copying a LobbyData or
 * a Player copies only handles to its lists, so a change through one copy shows in the others
 * until Clone cuts that link.
 */
#include "cloud/services/lobbies/lobby_records.h"

#include <algorithm>

namespace tessary {

void Player::DescribeJson(JsonRecord& json) {
    json("id", UserId)("username", Username)("attributes", playerAttributes);
}

// The result points into the shared vector, so adding or removing a player through any copy of the
// record can leave it dangling. Copy the player before such a change.
const Player* LobbyData::FindPlayer(std::string_view userId) const {
    const auto found = std::ranges::find(*players, userId, &Player::UserId);
    return found == players->end() ? nullptr : &*found;
}

LobbyData LobbyData::Clone() const {
    LobbyData clone = *this;
    clone.lobbyAttributes = Attributes();
    // Must come before the loop, which would otherwise replace the attribute lists of the
    // original's players. The copied players still share those lists until the loop gives each its
    // own.
    clone.players = Players();
    for (Player& player : *clone.players) player.playerAttributes = player.Attributes();
    return clone;
}

void LobbyData::DescribeJson(JsonRecord& json) {
    json("id", Id)("name", Name)("region", Region)("tag", Tag)("max_players", MaxPlayers)("closed", Closed);
    json("unlisted", Unlisted)("private", IsPrivate)("owner_id", OwnerId)("sim_slug", SimulatorSlug)("room_id", RoomId);
    json("room", RoomData, {.omitEmpty = true});
    json("players", players)("attributes", lobbyAttributes);
}

void LobbyPlayersFilteredStats::DescribeJson(JsonRecord& json) {
    json("in_lobbies", PlayersInLobbies)("in_rooms", PlayersInRooms)("filter", Filter);
}

void LobbyPlayerStats::DescribeJson(JsonRecord& json) {
    json("online", PlayersOnline)("in_lobbies", PlayersInLobbies)("in_rooms", PlayersInRooms);
    json("regions", Regions)("tags", Tags);
}

void LobbyStats::DescribeJson(JsonRecord& json) { json("players", PlayersStats); }

void MessagesReceived::DescribeJson(JsonRecord& json) {
    json("lobby_id", LobbyId)("player_id", PlayerId)("time", Time)("messages", Messages);
}

void CreateLobbyOptions::DescribeJson(JsonRecord& json) {
    json("tag", Tag)("name", Name)("max_players", MaxPlayers)("unlisted", Unlisted)("secret", Secret)("region", Region);
    json("sim_slug", SimulatorSlug)("lobby_attr", LobbyAttributes)("player_attr", PlayerAttributes);
}

// Writes the enumerator's name, such as "numPlayers" instead of 3, so renaming one changes the
// format.
void LobbySortOption::DescribeJson(JsonRecord& json) { json("key", Key, {.enumName = true})("desc", Descending); }

}  // namespace tessary
