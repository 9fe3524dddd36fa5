#pragma once

#include <optional>

#include "cloud/core/session_records.h"
#include "cloud/services/endpoint_records.h"

/// The request and response bodies of the cloud's room operations. The client and the local server share them.
namespace tessary {

struct RoomCreationRequest {
    std::vector<std::string> Tags;
    std::map<std::string, std::string> KV;
    std::string Region, SimSlug;
    int32_t MaxClients = 0;
    bool FindOrCreate = false;
    void DescribeJson(JsonRecord& json);
};

struct RoomMatchRequest {
    std::vector<std::string> Tags;
    std::string Region, SimSlug;
    void DescribeJson(JsonRecord& json);
};

struct RoomUnlistRequest {
    std::string Secret;
    void DescribeJson(JsonRecord& json);
};

struct RoomFetchResponse {
    std::vector<RoomData> Rooms;
    void DescribeJson(JsonRecord& json);
};

struct RoomMatchResponse {
    std::optional<RoomData> Room;
    void DescribeJson(JsonRecord& json);
};

struct RegionFetchResponse {
    std::vector<std::string> Regions;
    void DescribeJson(JsonRecord& json);
};

/// A room as a game may store it, without its address. It is never sent.
struct Room {
    RoomLocalId LocalId;
    RoomGuid Guid;
    std::string Name;
    User CreatedBy;
    int32_t MaxPlayers = 0, ConnectedPlayers = 0;

    bool operator==(const Room& other) const { return Guid.value == other.Guid.value; }
};

}  // namespace tessary

template <>
struct std::hash<tessary::Room> {
    size_t operator()(const tessary::Room& room) const { return std::hash<uint64_t>()(room.Guid); }
};
