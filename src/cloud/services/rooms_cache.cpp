/*
 * Keeps a list of rooms with one entry per unique id and raises an event with the list when it
 * changes. Removed ids are remembered until the next clear, so that a late list cannot bring those
 * rooms back.
 */
#include "cloud/services/rooms_cache.h"

#include <algorithm>
#include <map>

#include "foundation/log/unhandled.h"

namespace tessary {

const RoomData* RoomsCache::Find(uint64_t id) const {
    auto found = std::ranges::find(rooms_, id, &RoomData::UniqueId);
    // The second search runs only if no unique id matches, so a short id cannot hide an exact
    // match.
    if (found == rooms_.end()) found = std::ranges::find(rooms_, id, &RoomData::Id);
    return found == rooms_.end() ? nullptr : &*found;
}

bool RoomsCache::ClearRooms() {
    // A listener may destroy this object during the event, so the result comes from the local
    // watch and not from a member.
    const Epoch::Watch life(life_);
    rooms_.clear();
    removed_.clear();
    ++clearCount_;
    RaiseUpdated();
    return !life.HasEnded();
}

void RoomsCache::AddRoom(const RoomData& room) {
    removed_.erase(room.UniqueId);  // on a local server, a new room may have the id of an earlier one
    PopulateRooms({room});
}

void RoomsCache::PopulateRooms(const Rooms& rooms) {
    std::map<uint64_t, size_t> places;
    for (size_t i = 0; i < rooms_.size(); ++i) places[rooms_[i].UniqueId] = i;
    for (const RoomData& room : rooms) {
        if (removed_.contains(room.UniqueId)) continue;
        // With two rooms cached, a new id gets place 2 and is appended; a known id, or one
        // repeated in the list, overwrites its entry.
        const auto [place, isNew] = places.emplace(room.UniqueId, rooms_.size());
        (isNew ? rooms_.emplace_back() : rooms_[place->second]) = room;
    }
    RaiseUpdated();
}

void RoomsCache::RemoveRoom(uint64_t id) {
    const RoomData* const room = Find(id);
    // Even an unknown id is recorded, because a fetch under way may still list it.
    removed_.insert(room ? room->UniqueId : id);
    if (!room) return;
    rooms_.erase(rooms_.begin() + (room - rooms_.data()));
    RaiseUpdated();
}

void RoomsCache::RaiseUpdated() const {
    GuardedCall("Cloud", [this] { OnRoomsUpdated.Raise(endpoint_, rooms_); });
}

}  // namespace tessary
