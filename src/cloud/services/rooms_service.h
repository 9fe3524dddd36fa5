#pragma once

#include <map>
#include <string>
#include <vector>

#include "cloud/core/waits.h"
#include "cloud/services/rooms_cache.h"
#include "cloud/services/single_flight.h"

namespace tessary {

struct RoomCreationOptions {
    static RoomCreationOptions Default() { return {}; }
    virtual ~RoomCreationOptions() = default;  ///< virtual, because a local server has more options

    int32_t MaxClients = 10;
    std::vector<std::string> Tags;
    std::map<std::string, std::string> KeyValues;
    bool FindOrCreate = false;  ///< use an existing room with these tags, if there is one
};

/// The interface for creating, fetching and removing rooms, in the cloud or on a replication server on the developer's
/// machine. The two implementations differ only in their requests. Main thread only.
class IRoomsService {
public:
    using Rooms = std::vector<RoomData>;
    using Tags = std::vector<std::string>;

    virtual ~IRoomsService();

    const Rooms& CachedRooms() const { return cache_.CachedRooms(); }
    Event<const std::string&, const Rooms&>& OnRoomsUpdated() { return cache_.OnRoomsUpdated; }

    void RemoveRoom(uint64_t uniqueID, const std::string& secret, TextCallback onRequestFinished);
    Task<> RemoveRoomAsync(uint64_t uniqueID, const std::string& secret);

    void CreateRoom(RequestCallback<RoomData> onRequestFinished, const RoomCreationOptions& options = {});
    Task<RoomData> CreateRoomAsync(const RoomCreationOptions& options = {});

    /// Fetches the rooms that have all these tags. Callbacks that are added while one waits receive its response, even
    /// if they ask for other tags.
    void FetchRooms(RequestCallback<Rooms> onRequestFinished, const Tags& tags = {});
    Task<Rooms> FetchRoomsAsync(const Tags& tags = {});

    // For engine routines to wait for.
    WaitForRequestResponse<std::string> WaitForRemoveRoom(uint64_t uniqueID, const std::string& secret);
    WaitForRequestResponse<RoomData> WaitForCreateRoom(const RoomCreationOptions& options = {});
    WaitForRequestResponse<Rooms> WaitForFetchRooms(const Tags& tags = {});

    virtual void Dispose() = 0;

protected:
    explicit IRoomsService(std::string endpoint);
    void Fetch(const Tags& tags, Reply<Rooms> reply);

    // The first two update the cache, as the last step before they reply.
    virtual void SendRemove(uint64_t uniqueID, const std::string& secret, Reply<std::string> reply) = 0;
    virtual void SendCreate(const RoomCreationOptions& options, Reply<RoomData> reply) = 0;
    /// Replies with rooms only while the service exists.
    virtual void SendFetch(const Tags& tags, Reply<Rooms> reply) = 0;
    virtual std::string SessionToken() const { return {}; }  ///< empty for a server without sessions

    RoomsCache cache_;

private:
    SingleFlight<Rooms> flight_;
};

}  // namespace tessary
