#pragma once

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

    /// The region of a cloud service, or the address of a local one.
    explicit RoomsCache(std::string endpoint) : endpoint_(std::move(endpoint)) {}

    /// After every change. A listener may destroy the service; what it throws is logged.
    Event<const std::string& /*endpoint*/, const Rooms&> OnRoomsUpdated;

    const Rooms& CachedRooms() const { return rooms_; }
    /// The room with this unique id, or else the first with this id on its server; null when there is none.
    const RoomData* Find(uint64_t id) const;

    /// False when a listener has destroyed the cache.
    bool ClearRooms();
    void AddRoom(const RoomData& room) { PopulateRooms({room}); }
    void PopulateRooms(const Rooms& rooms);
    void RemoveRoom(uint64_t id);  ///< the one that Find gives

private:
    void RaiseUpdated() const;

    const std::string endpoint_;
    Rooms rooms_;
    Epoch life_;
};

}  // namespace tessary
