/*
 * Creates, lists and removes rooms on a single replication server by exchanging JSON with its HTTP
 * API. IRoomsService enters through the Send methods, which pass a request body and a read
 * function to Call. The read function turns the answer into rooms and, for adding and removing,
 * updates the cache; a fetch leaves that to IRoomsService::Fetch. Find-or-create chains a fetch,
 * an add and a second fetch, and watches for disposal in between.
 */
#include "cloud/services/local_rooms_service.h"

#include "cloud/services/replication_server_utils.h"
#include "foundation/random.h"
#include "foundation/settings/development_settings.h"

namespace tessary {
namespace {

// The names of these requests appear only in the log.
constexpr CloudCall addLocalRoomCall{"POST", "CreateRoom", "CreateRoomAsync", /*hasSecret*/ true};
constexpr CloudCall getLocalRoomsCall{"GET", "FetchRooms", "FetchRoomsAsync"};
constexpr CloudCall removeLocalRoomCall{"POST", "RemoveRoom", "RemoveRoomAsync"};

struct LocalRoomData {
    uint16_t RoomID = 0;
    std::string Secret;
    void DescribeJson(JsonRecord& json) { json("RoomID", RoomID)("Secret", Secret); }
};

// The list carries no secret, so rooms read from it have none. SchemaName, LastCheckTime and
// ProjectID are parsed but do not reach RoomData.
struct LocalRoomsListItem {
    uint64_t UniqueID = 0;
    uint16_t ID = 0;
    int32_t MaxClients = 0, ConnectionCount = 0;
    std::string SchemaName, LastCheckTime, ProjectID;
    std::map<std::string, std::string> KVP;
    std::vector<std::string> Tags;
    void DescribeJson(JsonRecord& json) {
        json("UniqueID", UniqueID)("ID", ID)("MaxClients", MaxClients)("SchemaName", SchemaName);
        json("ConnectionCount", ConnectionCount)("LastCheckTime", LastCheckTime)("ProjectID", ProjectID);
        json("KVP", KVP)("Tags", Tags);
    }
};

struct LocalRoomsResponse {
    std::vector<LocalRoomsListItem> Rooms;
    void DescribeJson(JsonRecord& json) { json("Rooms", Rooms); }
};

struct RemoveRoomRequest {
    uint16_t RoomId = 0;
    void DescribeJson(JsonRecord& json) { json("RoomID", RoomId); }
};

}  // namespace

void LocalRoomCreationRequest::DescribeJson(JsonRecord& json) {
    json("UniqueID", UniqueID)("MaxClients", MaxClients)("MaxEntities", MaxEntities)("OutStatsFreq", OutStatsFreq);
    json("LogStatsFreq", LogStatsFreq)("SchemaName", SchemaName)("SchemaTimeout", SchemaTimeout);
    json("SchemaUrls", SchemaUrls)("Schemas", Schemas)("DisconnectTimeout", DisconnectTimeout);
    json("DebugStreams", DebugStreams)("Frequency", Frequency)("MinQueryDistance", MinQueryDistance);
    json("WebSupport", WebSupport)("CleanupTimeout", CleanupTimeout)("ProjectID", ProjectID)("KVP", KeyValues);
    json("Tags", Tags)("Secret", Secret);
}

// A draw of 0.5 gives 1 + 1073741823 = 1073741824, and adding 1 keeps a draw of 0 from producing
// the id 0. The debug flag tests InstanceUnsafe first, so that Instance is not called when that
// test fails.
SelfHostedRoomCreationOptions::SelfHostedRoomCreationOptions()
    : UniqueId(1 + static_cast<int32_t>(SystemRandom().NextDouble() * (INT32_MAX - 1))),
      Secret(DevelopmentSettings::Load().LocalRoomSecret),
      UseDebugStreams(RuntimeSettings::InstanceUnsafe() && RuntimeSettings::Instance().useDebugStreams) {}

// Copies just the base part, so the secret and the other server options keep what the constructor
// gave them. Each conversion draws its own unique id.
SelfHostedRoomCreationOptions SelfHostedRoomCreationOptions::FromRoomCreationOptions(
    const RoomCreationOptions& options) {
    SelfHostedRoomCreationOptions converted;
    static_cast<RoomCreationOptions&>(converted) = options;
    return converted;
}

// Fields not named here, such as SchemaTimeout with 60, keep the defaults of the request.
// FindOrCreate is not sent, because SendCreate deals with it beforehand.
LocalRoomCreationRequest SelfHostedRoomCreationOptions::ToRequest() const {
    return {.UniqueID = UniqueId,
            .MaxClients = MaxClients,
            .MaxEntities = MaxEntities,
            .Schemas = Schemas,
            .DebugStreams = UseDebugStreams,
            .CleanupTimeout = CleanupTimeout,
            .ProjectID = ProjectId,
            .KeyValues = KeyValues,
            .Tags = Tags,
            .Secret = Secret};
}

ReplicationServerRoomsService::ReplicationServerRoomsService(std::string ip, std::optional<int32_t> apiPort,
                                                             std::shared_ptr<RequestFactory> requestFactory,
                                                             const RuntimeSettings* settings)
    : ReplicationServerRoomsService(settings ? *settings : RuntimeSettings::Instance(), std::move(ip), apiPort,
                                    std::move(requestFactory)) {}

// The address is worked out twice because the base class needs it before address_ exists. The
// order of the member declarations matters: host_ reads address_, and ownsRequests_ must test the
// factory before requests_ moves it away.
ReplicationServerRoomsService::ReplicationServerRoomsService(const RuntimeSettings& settings, std::string ip,
                                                             std::optional<int32_t> apiPort,
                                                             std::shared_ptr<RequestFactory> requestFactory)
    : IRoomsService(AddressOf(settings, ip, apiPort).ToString()),
      address_(AddressOf(settings, ip, apiPort)),
      host_{address_.ip, RuntimeSettings::IsWebGL() ? settings.localRoomsWebPort : settings.localRoomsUDPPort,
            std::string(EndpointData::LocalRegion)},
      ownsRequests_(!requestFactory),
      requests_(ownsRequests_ ? std::make_shared<RequestFactory>(settings, /*useWebSocket*/ false)
                              : std::move(requestFactory)),
      reader_(Log::GetLogger<ReplicationServerRoomsService>()) {}

ReplicationServerRoomsService::~ReplicationServerRoomsService() { Dispose(); }

ReplicationServerRoomsService::Address ReplicationServerRoomsService::AddressOf(const RuntimeSettings& settings,
                                                                                const std::string& ip,
                                                                                std::optional<int32_t> apiPort) {
    // Only an absent port falls back to the settings; an explicit 0 is kept.
    return {ip.empty() ? settings.localHost : ip, apiPort.value_or(settings.apiPort)};
}

// The destructor calls this again after an explicit call, so both steps must bear repetition. A
// factory that was passed in may serve others and is left running.
void ReplicationServerRoomsService::Dispose() {
    reader_.Dispose();
    if (ownsRequests_) requests_->Dispose();
}

Task<bool> ReplicationServerRoomsService::IsOnline() const {
    return ReplicationServerUtils::PingHttpServerAsync(address_.ip, address_.apiPort);
}

template <class T>
void ReplicationServerRoomsService::Call(const CloudCall& call, std::string_view path, std::string body, Reply<T> reply,
                                         ReadAnswer<T> read) {
    // Dispose may have shut down requests_, so this test has to come before its use.
    if (reader_.IsDisposed()) return FailAsDisposed(reply);
    requests_->SendCustomRequest(address_.ToString(), path, std::string(call.method), std::move(body),
                                 reader_.Reading<T>(call, std::move(reply), std::move(read)));
}

// Self-hosted options keep their own unique id, and plain ones are converted. The steps hold
// copies, because the caller's object may be gone when an answer comes.
void ReplicationServerRoomsService::SendCreate(const RoomCreationOptions& given, Reply<RoomData> reply) {
    const auto* selfHosted = dynamic_cast<const SelfHostedRoomCreationOptions*>(&given);
    const auto options = selfHosted ? *selfHosted : SelfHostedRoomCreationOptions::FromRoomCreationOptions(given);
    if (!options.FindOrCreate || !reply.isTask) return SendAdd(options, std::move(reply));

    // The callbacks may run after the service is gone. Their copy of the token stays valid, so
    // they ask it before they touch cache_ or call a method.
    const std::stop_token disposed = reader_.Disposal();
    // Others may add a room at the same time, for example after a restart of the server. All then use the first one.
    const auto onAdded = [this, disposed, options, reply](const RequestResponse<RoomData>& added) {
        if (!added.IsSuccess() || disposed.stop_requested()) return reply(added);
        // If this call added room 7 and the list begins with room 5, the reply is room 5. If the
        // list is empty or begins with 7, the reply is the own room.
        const auto onListed = [this, disposed, reply, own = added.Result](const RequestResponse<Rooms>& found) {
            if (!found.Result.empty() && found.Result.front().UniqueId != own.UniqueId)
                return reply({{}, found.Result.front()});
            // The listed copy lacks the secret, so this also replaces it with the room that has
            // one.
            if (!disposed.stop_requested()) cache_.PopulateRooms({own});  // the fetch has emptied the cache
            reply({{}, own});
        };
        Fetch(options.Tags, {onListed, /*forTask*/ true});
    };
    const auto onFetched = [this, disposed, options, reply, onAdded](const RequestResponse<Rooms>& found) {
        // A failed search ends the creation, since adding a room now could duplicate one that was
        // not seen.
        if (!found.IsSuccess()) return reply({found});
        if (!found.Result.empty()) return reply({{}, found.Result.front()});
        if (!disposed.stop_requested()) SendAdd(options, {onAdded, /*forTask*/ true});
    };
    Fetch(options.Tags, {onFetched, /*forTask*/ true});
}

// The answer supplies just the short id and the secret; the rest of the room comes from the
// options that were sent.
void ReplicationServerRoomsService::SendAdd(const SelfHostedRoomCreationOptions& options, Reply<RoomData> reply) {
    const auto read = [this, options](const std::string& text) {
        const auto added = TessaryJson::DeserializeObject<LocalRoomData>(text);
        // An answer without RoomID leaves the default 0. Throwing here keeps such a room out of
        // the cache.
        if (added.RoomID == 0) throw JsonException("The answer holds no room.");
        const RoomData room{.Id = added.RoomID,
                            .UniqueId = static_cast<uint64_t>(options.UniqueId),
                            .Host = host_,
                            .MaxPlayers = options.MaxClients,
                            .KV = options.KeyValues,
                            .Tags = options.Tags,
                            .Secret = added.Secret};
        cache_.AddRoom(room);
        return room;
    };
    Call<RoomData>(addLocalRoomCall, "/add", TessaryJson::SerializeObject(options.ToRequest()), std::move(reply), read);
}

// The request carries no tags, so the server's list is filtered here.
void ReplicationServerRoomsService::SendFetch(const Tags& tags, Reply<Rooms> reply) {
    const auto read = [this, tags](const std::string& text) {
        Rooms rooms;
        for (const LocalRoomsListItem& item : TessaryJson::DeserializeObject<LocalRoomsResponse>(text).Rooms) {
            RoomData room{item.ID, item.UniqueID, host_, item.MaxClients, item.ConnectionCount, item.KVP, item.Tags};
            if (room.HasTags(tags)) rooms.push_back(std::move(room));
        }
        return rooms;
    };
    Call<Rooms>(getLocalRoomsCall, "/get", {}, std::move(reply), read);
}

void ReplicationServerRoomsService::SendRemove(uint64_t uniqueID, const std::string&, Reply<std::string> reply) {
    // The server identifies its rooms by their short ids. The low bits of a unique id may be the short id of another
    // room.
    const RoomData* const known = cache_.Find(uniqueID);
    // An id that the cache does not know is taken as a short id, so 5 goes out as 5.
    const RemoveRoomRequest body{known ? known->Id : static_cast<uint16_t>(uniqueID)};
    // Looks the room up again by id, because the cache may change while the request is under way
    // and the pointer above would then dangle.
    const auto read = [this, uniqueID](const std::string& text) {
        cache_.RemoveRoom(uniqueID);
        return text;
    };
    Call<std::string>(removeLocalRoomCall, "/remove", TessaryJson::SerializeObject(body), std::move(reply), read);
}

}  // namespace tessary
