/*
 * Creates, matches, lists, unlists and removes the rooms of one region. The public forms pass a
 * callback or task reply to a shared Send function, which builds the request and a reader for the
 * successful response. Readers that change rooms also drop the throttle's room lists, and cache_
 * follows the rooms that are created, matched or removed. A logout clears that cache, because it
 * holds room secrets.
 */
#include "cloud/services/cloud_rooms_service.h"

#include "foundation/settings/simulator.h"
#include "web/url.h"

namespace tessary {
namespace {

constexpr char roomsPath[] = "/rooms";
// A response may contain the room's secret.
constexpr CloudCall createRoomCall{"POST", "CloudRoomsService.CreateRoom", "CloudRoomsService.CreateRoomAsync", true};
constexpr CloudCall matchRoomCall{"POST", "CloudRoomsService.MatchRoom", "CloudRoomsService.MatchRoomAsync", true};
constexpr CloudCall fetchRoomsCall{"GET", "CloudRoomsService.FetchRooms", "CloudRoomsService.FetchRoomsAsync", true};
constexpr CloudCall removeRoomCall{"DELETE", "CloudRoomsService.RemoveRoom", "CloudRoomsService.RemoveRoomAsync"};
constexpr CloudCall unlistRoomCall{"PATCH", "CloudRoomsService.UnlistRoom", "CloudRoomsService.UnlistRoomAsync"};

// The callback and the task form of a fetch send different queries.
std::string RoomsQueryOfCallback(const std::string& region, const IRoomsService::Tags& tags, const std::string& slug) {
    // Empty filters are left out here: region "eu" without tags or slug gives the single pair
    // region=eu, and tags "a" and "b" add the pair tags=a,b.
    QueryPairs pairs{{"region", region}};
    if (!tags.empty()) pairs.emplace_back("tags", Join(tags, ","));
    if (!slug.empty()) pairs.emplace_back("sim_slug", slug);
    return ToQuery(pairs);
}

std::string RoomsQueryOfTask(const std::string& region, const IRoomsService::Tags& tags, const std::string& slug) {
    // Tags and slug are passed on even when empty, and the tags come before the region, so the
    // same fetch can have a different path than in the callback form.
    return ToQuery({{"tags", Join(tags, ",")}, {"region", region}, {"sim_slug", slug}});
}

}  // namespace

// The base class copies the region before region_ moves from it. caller_ has to be constructed
// before onLogout_, which subscribes through it.
CloudRoomsService::CloudRoomsService(std::string region, std::optional<CloudCredentialsPair> credentials,
                                     const RuntimeSettings* settings)
    : IRoomsService(region),
      region_(std::move(region)),
      caller_(Log::GetLogger<CloudRoomsService>(), std::move(credentials), settings),
      // The next player must not get the secrets of this one's rooms.
      onLogout_(caller_.Auth().OnLogout.Subscribe([this] { cache_.ClearRooms(); })) {}

// Lists are fetched with GET under this path, and creating, matching, removing or unlisting a room
// makes them out of date. The readers call this, so a failed request leaves the lists alone.
void CloudRoomsService::ForgetLists() const { caller_.Requests().Throttle().ForgetPath(roomsPath, "GET"); }

TimeSpan CloudRoomsService::CooldownOf(std::string_view method) const {
    return caller_.Requests().GetRequestCooldown(roomsPath, method);
}

void CloudRoomsService::MatchRoom(RequestCallback<RoomMatchResponse> onRequestFinished, const Tags& tags) {
    SendMatch(tags, std::move(onRequestFinished));
}

Task<RoomMatchResponse> CloudRoomsService::MatchRoomAsync(const Tags& tags) {
    return AsTask<RoomMatchResponse>([&](Reply<RoomMatchResponse> reply) { SendMatch(tags, std::move(reply)); });
}

void CloudRoomsService::UnlistRoom(uint64_t uniqueID, const std::string& secret, TextCallback onRequestFinished) {
    SendUnlist(uniqueID, secret, std::move(onRequestFinished));
}

Task<> CloudRoomsService::UnlistRoomAsync(uint64_t uniqueID, const std::string& secret) {
    // The task reports only completion or failure; the response text is not handed out.
    return AsTask<std::string, void>([&](Reply<std::string> reply) { SendUnlist(uniqueID, secret, std::move(reply)); });
}

void CloudRoomsService::SendCreate(const RoomCreationOptions& options, Reply<RoomData> reply) {
    const RoomCreationRequest body{options.Tags,       options.KeyValues,   region_, caller_.Settings().simulatorSlug,
                                   options.MaxClients, options.FindOrCreate};
    // Capturing this relies on caller_, which drops responses that arrive after its disposal or
    // destruction, so the reader does not run then.
    const auto read = [this](const std::string& text) {
        auto room = CloudCaller::ReadRecord<RoomData>(text);
        HandleCreated(room);
        return room;
    };
    caller_.Call<RoomData>(createRoomCall, {.path = roomsPath, .body = TessaryJson::SerializeObject(body)},
                           std::move(reply), read);
}

void CloudRoomsService::SendMatch(const Tags& tags, Reply<RoomMatchResponse> reply) {
    const std::string body =
        TessaryJson::SerializeObject(RoomMatchRequest{tags, region_, caller_.Settings().simulatorSlug});
    const auto read = [this, isTask = reply.isTask](const std::string& text) {
        RoomMatchResponse match;
        // In the callback form an empty body counts as a successful match without a room. In the
        // task form the empty text still goes to the parser.
        if (isTask || !text.empty()) TessaryJson::DeserializeObject(text, match);
        // A match without a room changes neither the cache nor the throttle's lists.
        if (match.Room) HandleCreated(*match.Room);
        return match;
    };
    caller_.Call<RoomMatchResponse>(matchRoomCall, {.path = Format("{0}/match", roomsPath), .body = body},
                                    std::move(reply), read);
}

void CloudRoomsService::HandleCreated(RoomData& room) {
    // An answer can parse and still leave the id at 0. Throwing here makes the call fail as
    // unreadable: Call forgets the throttled answer, and Reading logs the failure without the
    // text, because these calls have hasSecret set.
    if (room.UniqueId == 0) throw JsonException("The answer holds no room.");
    // Stamping comes first so that the cached room and the one returned to the caller carry the
    // same settings and token.
    room.Stamp(caller_.Settings(), caller_.SessionToken());
    ForgetLists();
    // After a logout, the next player must not get the room's secret. A simulator has a session before its first
    // renewal.
    if (!caller_.SessionToken().empty()) cache_.AddRoom(room);
}

void CloudRoomsService::SendFetch(const Tags& tags, Reply<Rooms> reply) {
    const auto queryOf = reply.isTask ? RoomsQueryOfTask : RoomsQueryOfCallback;
    const auto read = [this](const std::string& text) {
        Rooms rooms = TessaryJson::DeserializeObject<RoomFetchResponse>(text).Rooms;
        // A token given to the simulator takes precedence over the session token. Both are read
        // when the response arrives, not when the request is sent. Fetched rooms are not added to
        // cache_.
        const std::string given = SimulatorUtility::AuthToken();
        for (RoomData& room : rooms) room.Stamp(caller_.Settings(), given.empty() ? caller_.SessionToken() : given);
        return rooms;
    };
    caller_.Call<Rooms>(fetchRoomsCall, {.path = roomsPath + queryOf(region_, tags, caller_.Settings().simulatorSlug)},
                        std::move(reply), read);
}

void CloudRoomsService::SendRemove(uint64_t uniqueID, const std::string& secret, Reply<std::string> reply) {
    const std::string room = Format("{0}/{1}/", roomsPath, uniqueID);
    const auto read = [this, uniqueID](const std::string& text) {
        // The room leaves the lists and the cache only after the cloud has confirmed the removal;
        // after a failure its cached secret is still there for another try.
        ForgetLists();
        cache_.RemoveRoom(uniqueID);
        return text;
    };
    caller_.Call<std::string>(removeRoomCall, {.path = room + EscapeUriData(secret), .maskedPath = room + "***"},
                              std::move(reply), read);
}

void CloudRoomsService::SendUnlist(uint64_t uniqueID, const std::string& secret, Reply<std::string> reply) {
    // Unlike a removal, this leaves the room in cache_, since unlisting does not delete it.
    const auto read = [this](const std::string& text) {
        ForgetLists();
        return text;
    };
    // The secret travels in the body here, so the path needs no mask.
    caller_.Call<std::string>(unlistRoomCall,
                              {.path = Format("{0}/{1}/unlist", roomsPath, uniqueID),
                               .body = TessaryJson::SerializeObject(RoomUnlistRequest{secret})},
                              std::move(reply), read);
}

}  // namespace tessary
