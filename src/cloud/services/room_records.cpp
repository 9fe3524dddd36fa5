/*
 * Maps the bodies of the room requests and responses to their JSON keys, which both sides must
 * spell alike.
 */
#include "cloud/services/room_records.h"

#include "foundation/json.h"

namespace tessary {

// The key max_players carries MaxClients, so renaming the field must not change the key.
void RoomCreationRequest::DescribeJson(JsonRecord& json) {
    json("tags", Tags)("kv", KV)("region", Region)("sim_slug", SimSlug)("max_players", MaxClients);
    json("find_or_create", FindOrCreate);
}

void RoomMatchRequest::DescribeJson(JsonRecord& json) { json("tags", Tags)("region", Region)("sim_slug", SimSlug); }
void RoomUnlistRequest::DescribeJson(JsonRecord& json) { json("secret", Secret); }
void RoomFetchResponse::DescribeJson(JsonRecord& json) { json("rooms", Rooms); }
void RoomMatchResponse::DescribeJson(JsonRecord& json) { json("room", Room); }
void RegionFetchResponse::DescribeJson(JsonRecord& json) { json("regions", Regions); }

}  // namespace tessary
