/*
 * Maps the cloud's JSON records of worlds and rooms to C++ structs and turns a record into the
 * endpoint that a bridge connects to. A record is first read through DescribeJson, then completed
 * by Stamp with the token and, in a browser, the API's host. GetWorldEndpoint and
 * GetRoomEndpointData copy it into an EndpointData and decide whether it is local, each by its own
 * test. Both finish in CompleteEndpoint, which depends on the global RuntimeSettings instance.
 */
#include "cloud/services/endpoint_records.h"

#include <algorithm>

#include "foundation/json.h"
#include "foundation/settings/runtime_settings.h"
#include "foundation/settings/simulator.h"

namespace tessary {
namespace {

/// Adds the data that worlds and rooms share, validates the endpoint, and only then chooses the port.
CheckedEndpoint CompleteEndpoint(EndpointData endpoint, bool isLocal, int32_t localUdpPort, int32_t localWebPort) {
    // The global instance supplies key and schema here, not the settings object that was passed to
    // Stamp.
    const RuntimeSettings& settings = RuntimeSettings::Instance();
    endpoint.runtimeKey = settings.runtimeKey;
    endpoint.schemaId = settings.schemaID;
    // A token given to a simulator takes precedence over the record's own; an empty one leaves the
    // record's token in place.
    if (std::string given = SimulatorUtility::AuthToken(); !given.empty()) endpoint.authToken = std::move(given);

    // Validation sees the port from the record, because the port is replaced only afterwards. An
    // invalid endpoint is returned with that original port and with the message.
    auto [isValid, message] = endpoint.Validate(/*ignoreIpAddressValidation*/ true);
    if (!isValid) return {std::move(endpoint), false, std::move(message)};
    if (RuntimeSettings::IsWebGL()) {
        // A browser needs a web port in both cases, so the record's port is never kept here.
        // Outside a browser, only a local endpoint has its port replaced, and a remote one keeps
        // the port that the cloud reported.
        endpoint.port = isLocal ? localWebPort : settings.remoteWebPort;
    } else if (isLocal) {
        endpoint.port = localUdpPort;
    }
    return {std::move(endpoint), true};
}

}  // namespace

void HostData::DescribeJson(JsonRecord& json) {
    json("ip", Ip)("udp_port", UDPPort)("sig_url", SigURL)("sig_port", SigPort)("web_port", WebPort)("region", Region);
}

std::string HostData::ToString() const {
    return Format("Ip: {0},UDPPort: {1},SigURL: {2},SigPort: {3},WebPort: {4}Region: {5}", Ip, UDPPort, SigURL, SigPort,
                  WebPort, Region);
}

// A world counts as local if its host's address equals the localHost setting, whatever its region.
// With a match outside a browser, the port becomes localWorldUDPPort from the settings, even if
// the record names another.
CheckedEndpoint WorldData::GetWorldEndpoint(const WorldData& world) {
    const RuntimeSettings& settings = RuntimeSettings::Instance();
    return CompleteEndpoint({.host = world.Host.Ip,
                             .port = world.Host.UDPPort,
                             .authToken = world.AuthToken,
                             .worldId = world.WorldId,
                             .region = world.Region,
                             .simulatorType = ToText(EndpointSimulatorType::world)},
                            world.Host.Ip == settings.localHost, settings.localWorldUDPPort,
                            settings.localWorldWebPort);
}

// The region is written to both the host and the world, since GetWorldEndpoint reads only the
// world's. The token stays empty, so a connection has one only if Stamp or the simulator supplies
// it.
WorldData WorldData::GetLocalWorld(std::string ip) {
    const std::string region(EndpointData::LocalRegion);
    return {.WorldId = 123,
            .Name = "LocalWorld",
            .Host = {.Ip = std::move(ip),
                     .UDPPort = Constants::localWorldUDPPort,
                     .WebPort = Constants::localWorldWebPort,
                     .Region = region},
            .Region = region};
}

// The token is set on every platform, but the host is redirected only in a browser. There the
// original address is overwritten, so a later GetWorldEndpoint compares the API's host with
// localHost.
void WorldData::Stamp(const RuntimeSettings& settings, std::string authToken) {
    AuthToken = std::move(authToken);
    if (!RuntimeSettings::IsWebGL()) return;
    Host.Ip = settings.playApiEndpoint;
    Host.SigPort = settings.remoteWebPort;
}

void WorldData::DescribeJson(JsonRecord& json) {
    json("id", WorldId)("name", Name)("host", Host)("tags", Tags)("region", Region);
}

std::string WorldData::ToString() const { return Format("{0}:{1} ({2})", Host.Ip, Host.UDPPort, WorldId); }

void RoomHostData::DescribeJson(JsonRecord& json) {
    json("ip", Ip)("port", Port)("region", Region)("rs_version", RSVersion);
}

std::string RoomHostData::ToString() const {
    return Format("Ip: {0},Port: {1},Region: {2}RSVersion: {3}", Ip, Port, Region, RSVersion);
}

// Unlike a world, a room is local by its host's region, not by its address. The redirection in
// Stamp therefore does not affect the choice, because it leaves the region alone.
CheckedEndpoint RoomData::GetRoomEndpointData(const RoomData& room) {
    const RuntimeSettings& settings = RuntimeSettings::Instance();
    return CompleteEndpoint({.host = room.Host.Ip,
                             .port = room.Host.Port,
                             .authToken = room.AuthToken,
                             .roomId = room.Id,
                             .uniqueRoomId = room.UniqueId,
                             .region = room.Host.Region,
                             .simulatorType = ToText(EndpointSimulatorType::room),
                             .roomSecret = room.Secret},
                            room.Host.Region == EndpointData::LocalRegion, settings.localRoomsUDPPort,
                            settings.localRoomsWebPort);
}

// Uses find because the method is const and a missing name must not add an entry to KV.
std::string RoomData::RoomName() const {
    const auto found = KV.find(RoomNameKey);
    return found == KV.end() ? std::string() : found->second;
}

// Tags are compared exactly, including case. An empty list is satisfied by every room, and a tag
// that is listed twice needs to be present only once.
bool RoomData::HasTags(const std::vector<std::string>& wanted) const {
    return std::ranges::all_of(wanted, [this](const std::string& tag) { return std::ranges::count(Tags, tag) > 0; });
}

void RoomData::Stamp(const RuntimeSettings& settings, std::string authToken) {
    AuthToken = std::move(authToken);
    if (!RuntimeSettings::IsWebGL()) return;
    Host.Ip = settings.playApiEndpoint;
    Host.Port = settings.remoteWebPort;
}

// The secret is part of the JSON, unlike AuthToken, which Stamp has to add separately.
void RoomData::DescribeJson(JsonRecord& json) {
    json("room_id", Id)("unique_id", UniqueId)("host", Host)("max_players", MaxPlayers);
    json("connected_players", ConnectedPlayers)("kv", KV)("tags", Tags)("sim_slug", SimSlug)("secret", Secret);
    json("created_at", CreatedAt);
}

std::string RoomData::ToString() const {
    return Format("{0}:{1}:{2} ({3}/{4})", Host.Ip, Host.Port, Id, ConnectedPlayers, MaxPlayers);
}

}  // namespace tessary
