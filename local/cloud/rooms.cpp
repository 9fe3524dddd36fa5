#include "local/cloud/rooms.h"

#include <algorithm>
#include <ctime>

#include "foundation/hash.h"
#include "local/cloud/cloud_server.h"
#include "local/replication/server.h"

namespace tessary::local {
namespace {

void CheckRoomRegion(std::string_view region) {
    if (!IsLocalRegion(region)) throw ApiError(404, ErrorCode::RoomsRegionNotFound);
}

void CheckRoomTexts(const RoomCreationRequest& request) {
    constexpr size_t maxEntries = 32, maxLength = 256;
    const auto fits = [](const std::string& text) { return text.size() <= maxLength; };
    // A query separates tags by commas.
    const auto isTag = [&](const std::string& tag) { return !tag.empty() && fits(tag) && tag.find(',') == tag.npos; };
    const auto isPair = [&](const auto& pair) { return fits(pair.first) && fits(pair.second); };
    if (request.Tags.size() > maxEntries || request.KV.size() > maxEntries || !fits(request.SimSlug) ||
        !std::ranges::all_of(request.Tags, isTag) || !std::ranges::all_of(request.KV, isPair))
        throw ApiError(400, ErrorCode::RoomsInvalidTagOrKeyValueEntry);
}

std::string ToIsoText(DateTime time) {
    const std::time_t seconds = time.time_since_epoch() / std::chrono::seconds(1);
    std::tm parts{};
    char text[32];
    return {text, std::strftime(text, sizeof text, "%FT%TZ", gmtime_r(&seconds, &parts))};
}

}  // namespace

RoomList::RoomList(CloudServer& server) : server_(server) {
    RouteTable& routes = server.Routes();
    routes.Add("GET", "/rooms/regions", [](ApiCall&) {
        return TessaryJson::SerializeObject(RegionFetchResponse{{std::string(EndpointData::LocalRegion)}});
    });
    routes.Add("POST", "/rooms", std::bind_front(&RoomList::Create, this));
    routes.Add("POST", "/rooms/match", std::bind_front(&RoomList::Match, this));
    routes.Add("GET", "/rooms", std::bind_front(&RoomList::List, this));
    routes.Add("PATCH", "/rooms/*/unlist", std::bind_front(&RoomList::Unlist, this));
    routes.Add("DELETE", "/rooms/*/*", std::bind_front(&RoomList::Remove, this));
}

uint64_t RoomList::Open(const RoomCreationRequest& request, const std::string& makerId, bool isListed) {
    if (request.MaxClients < 1 || request.MaxClients > MaxPlayers)
        throw ApiError(400, ErrorCode::RoomsInvalidMaxPlayers);
    std::erase_if(entries_, [this](const Entry& entry) { return !View(entry, {}); });
    const CloudServerSettings& settings = server_.Settings();
    // Random, so that a client with a record from before a restart cannot enter another player's room.
    const uint64_t uniqueId = 1 + static_cast<uint64_t>(random_.NextDouble() * 0x1p52);
    const Room* const room = server_.RoomServer().OpenRoom({.uniqueId = uniqueId,
                                                            .maxClients = request.MaxClients,
                                                            .secret = NewGuid(),
                                                            .disconnectTimeout = settings.disconnectTimeout,
                                                            .cleanupTimeout = std::chrono::minutes(1),
                                                            .keyValues = request.KV,
                                                            .tags = request.Tags});
    if (!room) throw ApiError(StatusCodes::ServiceUnavailable, ErrorCode::InvalidRoomLimit);
    const RoomData data{.Id = room->Settings().id,
                        .UniqueId = uniqueId,
                        .Host = {settings.worldAddress, settings.roomsPort, settings.Region()},
                        .MaxPlayers = request.MaxClients,
                        .KV = request.KV,
                        .Tags = request.Tags,
                        .SimSlug = request.SimSlug,
                        .Secret = room->Settings().secret,
                        .CreatedAt = ToIsoText(server_.Now())};
    entries_.push_back({data, makerId, isListed});
    return uniqueId;
}

std::optional<RoomData> RoomList::View(uint64_t uniqueId, const std::string& userId) const {
    const auto found = std::ranges::find(entries_, uniqueId, [](const Entry& entry) { return entry.room.UniqueId; });
    return found == entries_.end() ? std::nullopt : View(*found, userId);
}

std::optional<RoomData> RoomList::View(const Entry& entry, const std::string& userId) const {
    const Room* const running = server_.RoomServer().FindRoom(entry.room.Id);
    if (!running || running->Settings().uniqueId != entry.room.UniqueId) return {};
    RoomData room = entry.room;
    room.ConnectedPlayers = static_cast<int32_t>(running->ClientCount());
    if (userId != entry.makerId) room.Secret.clear();
    return room;
}

int32_t RoomList::CountPlayers(const std::vector<std::string>& tags) const {
    int32_t count = 0;
    for (const Entry& entry : entries_)
        if (entry.room.HasTags(tags)) count += View(entry, {}).value_or(RoomData()).ConnectedPlayers;
    return count;
}

std::vector<RoomData> RoomList::Listed(const RoomMatchRequest& wanted, const std::string& userId) const {
    CheckRoomRegion(wanted.Region);
    std::vector<RoomData> rooms;
    for (const Entry& entry : entries_) {
        const bool hasSlug = wanted.SimSlug.empty() || wanted.SimSlug == entry.room.SimSlug;
        if (!entry.isListed || !hasSlug || !entry.room.HasTags(wanted.Tags)) continue;
        if (auto room = View(entry, userId)) rooms.push_back(std::move(*room));
    }
    return rooms;
}

std::optional<RoomData> RoomList::FullestWithAPlace(const RoomMatchRequest& wanted, const std::string& userId) const {
    std::vector<RoomData> rooms = Listed(wanted, userId);
    std::erase_if(rooms, [](const RoomData& room) { return room.ConnectedPlayers >= room.MaxPlayers; });
    if (rooms.empty()) return {};
    return *std::ranges::max_element(rooms, {}, &RoomData::ConnectedPlayers);
}

std::string RoomList::Create(const ApiCall& call) {
    const auto request = call.Body<RoomCreationRequest>();
    const std::string& userId = call.Caller().id;
    CheckRoomRegion(request.Region);
    CheckRoomTexts(request);
    std::optional<RoomData> room;
    if (request.FindOrCreate) room = FullestWithAPlace({request.Tags, request.Region, request.SimSlug}, userId);
    if (!room) room = View(Open(request, userId, /*isListed*/ true), userId);
    return TessaryJson::SerializeObject(room);
}

std::string RoomList::Match(const ApiCall& call) const {
    return TessaryJson::SerializeObject(
        RoomMatchResponse{FullestWithAPlace(call.Body<RoomMatchRequest>(), call.Caller().id)});
}

std::string RoomList::List(const ApiCall& call) const {
    RoomMatchRequest wanted{.Region = call.Query("region"), .SimSlug = call.Query("sim_slug")};
    const std::string tags = call.Query("tags");
    for (const std::string_view tag : Split(tags, ','))
        if (!tag.empty()) wanted.Tags.emplace_back(tag);
    RoomFetchResponse answer{Listed(wanted, call.Caller().id)};
    CutToFitAnAnswer(answer.Rooms);
    return TessaryJson::SerializeObject(answer);
}

RoomList::Entries::iterator RoomList::Unlock(const std::string& uniqueId, const std::string& secret) {
    const auto found =
        std::ranges::find_if(entries_, [&, wanted = ParseInteger<uint64_t>(uniqueId)](const Entry& entry) {
            return entry.room.UniqueId == wanted && View(entry, {});
        });
    if (found == entries_.end()) throw ApiError(404, ErrorCode::RoomsNotFound);
    if (!EqualsInConstantTime(secret, found->room.Secret)) throw ApiError(403, ErrorCode::RoomsInvalidSecret);
    return found;
}

std::string RoomList::Unlist(const ApiCall& call) {
    Unlock(call.params[0], call.Body<RoomUnlistRequest>().Secret)->isListed = false;
    return {};
}

std::string RoomList::Remove(const ApiCall& call) {
    const auto entry = Unlock(call.params[0], call.params[1]);
    server_.RoomServer().RemoveRoom(entry->room.Id);
    entries_.erase(entry);
    return {};
}

}  // namespace tessary::local
