/*
 * Binds the fields of the game server requests and responses to the names used in the cloud's
 * JSON, and builds the query for listing servers. GameServersService serializes the option structs
 * into request bodies and reads the results from the answers. A name here must match the cloud's
 * spelling, not the C++ member's.
 */
#include "cloud/services/game_server_records.h"

#include "foundation/json.h"
#include "web/url.h"

namespace tessary {

void GameServerDeployOptions::DescribeJson(JsonRecord& json) {
    json("kv", KV)("max_players", MaxPlayers)("region", Region)("size", Size)("slug", Slug)("tag", Tag);
}

void GameServerMatchOptions::DescribeJson(JsonRecord& json) {
    json("max_players", MaxPlayers)("region", Region)("size", Size)("slug", Slug)("tag", Tag);
}

void GameServerStateOptions::DescribeJson(JsonRecord& json) { json("suspended", Suspended)("secret", Secret); }

void GameServerDeleteOptions::DescribeJson(JsonRecord& json) { json("secret", Secret); }

// A GET request carries its filters in the URL, so numbers and the flag become text: a Limit of 10
// is passed as "10" and Suspended as "true" or "false". ListAsync appends the result directly to
// its path and puts no separator between them.
std::string GameServerListOptions::QueryParams() const {
    return ToQuery({{"region", Region},
                    {"slug", Slug},
                    {"tag", Tag},
                    {"size", Size},
                    {"max_players", ToText(MaxPlayers)},
                    {"suspended", Suspended ? "true" : "false"},
                    {"limit", ToText(Limit)}});
}

void GameServerDeployResult::DescribeJson(JsonRecord& json) { json("id", Id)("secret", Secret); }

void GameServerData::DescribeJson(JsonRecord& json) {
    json("id", Id)("region", Region)("slug", Slug)("tag", Tag)("kv", KV)("size", Size)("max_players", MaxPlayers);
    json("connected_players", ConnectedPlayers)("suspended", Suspended)("ip", Ip)("port", Port);
    json("created_at", CreatedAt)("last_started_at", LastStartedAt);
}

// The server is nested under its own name, which leaves room for an answer without one.
void OptionalGameServerData::DescribeJson(JsonRecord& json) { json("gameserver", GameServerData); }

}  // namespace tessary
