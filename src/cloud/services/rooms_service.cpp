/*
 * Offers each room operation as a callback, a task and an engine wait, and leads all three to the
 * same virtual Send method. Fetches pass through Fetch, which shares one request among callers,
 * clears the cache before sending and fills it before replying. Creating and removing leave the
 * cache to the implementation.
 */
#include "cloud/services/rooms_service.h"

namespace tessary {

IRoomsService::IRoomsService(std::string endpoint) : cache_(std::move(endpoint)) {}
IRoomsService::~IRoomsService() = default;

void IRoomsService::RemoveRoom(uint64_t uniqueID, const std::string& secret, TextCallback onRequestFinished) {
    SendRemove(uniqueID, secret, std::move(onRequestFinished));
}

Task<> IRoomsService::RemoveRoomAsync(uint64_t uniqueID, const std::string& secret) {
    // The server's text is dropped, so the task reports just completion or failure.
    return AsTask<std::string, void>([&](Reply<std::string> reply) { SendRemove(uniqueID, secret, std::move(reply)); });
}

void IRoomsService::CreateRoom(RequestCallback<RoomData> onRequestFinished, const RoomCreationOptions& options) {
    SendCreate(options, std::move(onRequestFinished));
}

Task<RoomData> IRoomsService::CreateRoomAsync(const RoomCreationOptions& options) {
    return AsTask<RoomData>([&](Reply<RoomData> reply) { SendCreate(options, std::move(reply)); });
}

void IRoomsService::FetchRooms(RequestCallback<Rooms> onRequestFinished, const Tags& tags) {
    Fetch(tags, std::move(onRequestFinished));
}

Task<IRoomsService::Rooms> IRoomsService::FetchRoomsAsync(const Tags& tags) {
    return AsTask<Rooms>([&](Reply<Rooms> reply) { Fetch(tags, std::move(reply)); });
}

void IRoomsService::Fetch(const Tags& tags, Reply<Rooms> reply) {
    flight_.Run(std::move(reply), SessionToken(), Join(tags, ","), [this, tags](Reply<Rooms> shared) {
        // False means that a listener has destroyed this service, so no member may be touched
        // after it.
        if (!cache_.ClearRooms()) return;
        // A late response must neither bring back old rooms nor show those of one player to the next.
        const auto fillCache = [this, shared, clears = cache_.ClearCount()](const RequestResponse<Rooms>& response) {
            // If the count was 3 when the request was sent and is 4 now, the rooms go to the
            // callers but not into the cache. Success must be tested first, because a failure may
            // arrive after the service is gone, when cache_ can no longer be read.
            if (response.IsSuccess() && cache_.ClearCount() == clears) cache_.PopulateRooms(response.Result);
            shared(response);
        };
        // Passes isTask on, so that wrapping the reply does not change how the request is treated.
        SendFetch(tags, {fillCache, shared.isTask});
    });
}

WaitForRequestResponse<std::string> IRoomsService::WaitForRemoveRoom(uint64_t uniqueID, const std::string& secret) {
    return WaitForRequestResponse<std::string>([&](TextCallback done) { RemoveRoom(uniqueID, secret, done); });
}

WaitForRequestResponse<RoomData> IRoomsService::WaitForCreateRoom(const RoomCreationOptions& options) {
    return WaitForRequestResponse<RoomData>([&](RequestCallback<RoomData> done) { CreateRoom(done, options); });
}

WaitForRequestResponse<IRoomsService::Rooms> IRoomsService::WaitForFetchRooms(const Tags& tags) {
    return WaitForRequestResponse<Rooms>([&](RequestCallback<Rooms> done) { FetchRooms(done, tags); });
}

}  // namespace tessary
