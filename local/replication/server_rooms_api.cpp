/*
 * Lets a holder of the server's secret list, add and remove rooms over HTTP while the server runs.
 * HandleApi checks the method, target and authorization, then calls ListRooms, AddRoom or
 * RemoveRoom, which work on the same rooms that the replication code uses. The structs describe
 * the JSON bodies: each names its keys once in DescribeJson. Malformed JSON surfaces as an
 * exception, which HandleApi turns into status 400.
 */
#include "foundation/hash.h"
#include "foundation/json.h"
#include "local/replication/server.h"

// The HTTP API of a local server. The health check is public; the rooms require the secret.
namespace tessary::local {
namespace {

// The two timeouts have different units: disconnectTimeout is in milliseconds, cleanupTimeout in
// seconds. The room limits here are lower than the defaults of RoomSettings.
struct AddRoomRequest {
    uint64_t uniqueId = 0;
    int32_t maxClients = 10, maxEntities = 1000, disconnectTimeout = 6000, cleanupTimeout = 60;
    bool debugStreams = false;
    std::string schemaName, projectId, secret;
    std::map<std::string, std::string> keyValues;
    std::vector<std::string> tags;

    void DescribeJson(JsonRecord& json) {
        json("UniqueID", uniqueId)("MaxClients", maxClients)("MaxEntities", maxEntities)("SchemaName", schemaName);
        json("DisconnectTimeout", disconnectTimeout)("DebugStreams", debugStreams)("CleanupTimeout", cleanupTimeout);
        json("ProjectID", projectId)("KVP", keyValues)("Tags", tags)("Secret", secret);
    }
};
struct AddedRoom {
    uint16_t roomId = 0;
    std::string secret;
    void DescribeJson(JsonRecord& json) { json("RoomID", roomId)("Secret", secret); }
};
struct RemoveRoomRequest {
    uint16_t roomId = 0;
    void DescribeJson(JsonRecord& json) { json("RoomID", roomId); }
};
struct ListedRoom {
    uint64_t uniqueId = 0;
    uint16_t id = 0;
    int32_t maxClients = 0, connectionCount = 0;
    std::string schemaName, lastCheckTime, projectId;
    std::map<std::string, std::string> keyValues;
    std::vector<std::string> tags;
    void DescribeJson(JsonRecord& json) {
        json("UniqueID", uniqueId)("ID", id)("MaxClients", maxClients)("SchemaName", schemaName);
        json("ConnectionCount", connectionCount)("LastCheckTime", lastCheckTime)("ProjectID", projectId);
        json("KVP", keyValues)("Tags", tags);
    }
};
struct RoomList {
    std::vector<ListedRoom> rooms;
    void DescribeJson(JsonRecord& json) { json("Rooms", rooms); }
};

}  // namespace

std::string Server::ListRooms() const {
    RoomList list;
    for (const auto& [id, room] : rooms_) {
        const RoomSettings& settings = room->Settings();
        // The values are matched to the members of ListedRoom by position, so both must change
        // together. The empty string is lastCheckTime, for which the server keeps no value. The
        // rooms appear in ascending order of id, as in the map.
        list.rooms.push_back({settings.uniqueId, id, settings.maxClients, static_cast<int32_t>(room->ClientCount()),
                              settings.schemaName, "", settings.projectId, settings.keyValues, settings.tags});
    }
    return TessaryJson::SerializeObject(list);
}

HttpResponse Server::AddRoom(const std::string& text) {
    const auto request = TessaryJson::DeserializeObject<AddRoomRequest>(text);
    // Clients choose a room by its unique id, so two rooms must not share one. This also holds for
    // the id 0.
    if (FindRoomByUniqueId(request.uniqueId)) return {409, {}};
    // A game cannot choose this timeout, so its requests always contain the default.
    const TimeSpan requested = std::chrono::milliseconds(std::max(request.disconnectTimeout, 0));
    const bool isDefault = requested == RoomSettings().disconnectTimeout;
    const Room* const room = OpenRoom({.uniqueId = request.uniqueId,
                                       .maxClients = request.maxClients,
                                       .maxEntities = request.maxEntities,
                                       .secret = request.secret,
                                       .disconnectTimeout = isDefault ? settings_.disconnectTimeout : requested,
                                       .debugStreams = request.debugStreams,
                                       .cleanupTimeout = std::chrono::seconds(std::max(request.cleanupTimeout, 0)),
                                       .schemaName = request.schemaName,
                                       .projectId = request.projectId,
                                       .keyValues = request.keyValues,
                                       .tags = request.tags});
    // OpenRoom returns null only when it has no id left to give.
    if (!room) return {503, {}};
    return {200, TessaryJson::SerializeObject(AddedRoom{room->Settings().id, request.secret})};
}

HttpResponse Server::HandleApi(const HttpRequest& request) {
    if (request.method == "GET" && request.target == "/health") return {};
    // Without a configured secret the expected header would be just the word Bearer and a space,
    // so an empty secret closes the room API entirely.
    const bool isAllowed = !settings_.secret.empty() &&
                           EqualsInConstantTime(request.headers.Get("Authorization"), "Bearer " + settings_.secret);
    if (!settings_.servesRooms || !isAllowed) return {401, {}};
    try {
        if (request.method == "GET" && request.target == "/get") return {200, ListRooms()};
        if (request.method == "POST" && request.target == "/add") return AddRoom(request.body);
        if (request.method == "POST" && request.target == "/remove")
            return {RemoveRoom(TessaryJson::DeserializeObject<RemoveRoomRequest>(request.body).roomId) ? 200 : 404,
                    "{}"};
    } catch (const JsonException&) {
        return {400, {}};
    }
    // An unknown target or a wrong method gets the same status as a missing authorization.
    return {401, {}};
}

}  // namespace tessary::local
