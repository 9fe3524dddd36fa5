#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/net/endpoint.h"

/// The cloud's records of its replication servers, long-lived worlds and short-lived rooms, and their conversion to the
/// endpoint that a bridge connects to. No ToString includes a token or a secret.
namespace tessary {

class JsonRecord;
class RuntimeSettings;

struct CheckedEndpoint {
    EndpointData endpoint;
    bool isValid = false;
    std::string validationMessage;  ///< says what is missing; empty if the endpoint is valid
};

struct HostData {
    std::string Ip;
    int32_t UDPPort = 0;
    std::string SigURL;
    int32_t SigPort = 0, WebPort = 0;
    std::string Region;

    void DescribeJson(JsonRecord& json);
    std::string ToString() const;
    bool operator==(const HostData&) const = default;
};

struct WorldData {
    uint64_t WorldId = 0;
    std::string Name;
    HostData Host;
    std::vector<std::string> Tags;
    std::string Region;
    std::string AuthToken;  ///< sent when connecting; not part of the JSON

    /// Returns the endpoint, with the key and schema of the preloaded settings. These also define the port of a world
    /// on their local host.
    static CheckedEndpoint GetWorldEndpoint(const WorldData& world);
    /// Returns the world of a replication server that the developer runs at this address, on the default ports.
    static WorldData GetLocalWorld(std::string ip);

    /// Adds what the cloud's response lacks: the token and, in a web browser, the API's host, through which it
    /// connects.
    void Stamp(const RuntimeSettings& settings, std::string authToken);
    void DescribeJson(JsonRecord& json);
    std::string ToString() const;
    bool operator==(const WorldData&) const = default;
};

/// A room's id, unique in the whole cloud.
struct RoomGuid {
    static const RoomGuid None;
    uint64_t value = 0;
    operator uint64_t() const { return value; }
};
inline constexpr RoomGuid RoomGuid::None;

/// A room's id within its replication server.
struct RoomLocalId {
    static const RoomLocalId None;
    int32_t value = 0;
    operator int32_t() const { return value; }
};
inline constexpr RoomLocalId RoomLocalId::None;

struct RoomHostData {
    std::string Ip;
    int32_t Port = 0;
    std::string Region, RSVersion;

    void DescribeJson(JsonRecord& json);
    std::string ToString() const;
    bool operator==(const RoomHostData&) const = default;
};

struct RoomData {
    static constexpr char RoomNameKey[] = "name";

    uint16_t Id = 0;  ///< within its replication server
    uint64_t UniqueId = 0;
    RoomHostData Host;
    int32_t MaxPlayers = 0, ConnectedPlayers = 0;
    std::map<std::string, std::string> KV;
    std::vector<std::string> Tags;
    std::string SimSlug;
    std::string Secret;  ///< known only to the room's creator
    std::string CreatedAt;
    std::string AuthToken;  ///< sent when connecting; not part of the JSON

    /// Returns the endpoint, with the key and schema of the preloaded settings. These also define the port of a room in
    /// the region "local".
    static CheckedEndpoint GetRoomEndpointData(const RoomData& room);

    std::string RoomName() const;                                ///< the value of RoomNameKey, or an empty string
    bool HasTags(const std::vector<std::string>& wanted) const;  ///< whether it has all of them
    operator RoomLocalId() const { return {Id}; }
    operator RoomGuid() const { return {UniqueId}; }

    /// Adds what the cloud's response lacks: the token and, in a web browser, the API's host, through which it
    /// connects.
    void Stamp(const RuntimeSettings& settings, std::string authToken);
    void DescribeJson(JsonRecord& json);
    std::string ToString() const;
    bool operator==(const RoomData&) const = default;
};

}  // namespace tessary

template <>
struct std::hash<tessary::RoomGuid> : std::hash<uint64_t> {};
template <>
struct std::hash<tessary::RoomLocalId> : std::hash<int32_t> {};
