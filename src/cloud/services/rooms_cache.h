#pragma once

#include <set>
#include <string>
#include <vector>

#include "cloud/services/endpoint_records.h"
#include "foundation/epoch.h"
#include "foundation/event.h"

namespace tessary {

/// Caches the rooms that a rooms service has seen since its last fetch began, without duplicates. The service owns it.
class RoomsCache {
public:
    using Rooms = std::vector<RoomData>;

    /// The endpoint is the region of a cloud service, or the address of a local one.
    explicit RoomsCache(std::string endpoint) : endpoint_(std::move(endpoint)) {}

    /// Raised after every change. A listener may destroy the service. Exceptions of listeners are logged.
    Event<const std::string& /*endpoint*/, const Rooms&> OnRoomsUpdated;

    const Rooms& CachedRooms() const { return rooms_; }
    /// Returns the room with this unique id, or else the first with this id on its server, or else null.
    const RoomData* Find(uint64_t id) const;

    /// Returns false if a listener has destroyed the cache.
    bool ClearRooms();
    int32_t ClearCount() const { return clearCount_; }  ///< changes whenever the cache is cleared
    void AddRoom(const RoomData& room);
    /// Adds the rooms of a fetched list, except those that have been removed since the fetch began.
    void PopulateRooms(const Rooms& rooms);
    void RemoveRoom(uint64_t id);  ///< removes the room that Find returns

private:
    void RaiseUpdated() const;

    const std::string endpoint_;
    Rooms rooms_;
    std::set<uint64_t> removed_;  ///< the unique ids of rooms that were removed since the last clear
    int32_t clearCount_ = 0;
    Epoch life_;
};

}  // namespace tessary
