#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <utility>
#include <vector>

#include "foundation/net/entity.h"

namespace tessary {

/// A map from entity id (index, version and kind) to a value. Entries are stored contiguously, so iterating over
/// thousands is cheap, and nothing allocates until the map exceeds its largest size so far. Removing an entry moves the
/// last one into the gap, so iterate backwards to remove while iterating.
template <class T>
class EntityMap {
public:
    struct Entry {
        Entity entity;
        T value;
    };

    size_t Count() const { return entries_.size(); }
    bool IsEmpty() const { return entries_.empty(); }
    bool Contains(Entity entity) const { return FindSlot(entity) != None; }

    T* Find(Entity entity) {
        const size_t slot = FindSlot(entity);
        return slot == None ? nullptr : &entries_[slots_[slot]].value;
    }
    const T* Find(Entity entity) const { return const_cast<EntityMap*>(this)->Find(entity); }

    /// Returns the entity's value. If there is none, adds a default one.
    T& operator[](Entity entity) {
        if (slots_.size() < 2 * (entries_.size() + 1)) Grow();
        uint32_t& position = slots_[Search(entity)];
        if (position == Free) {
            position = static_cast<uint32_t>(entries_.size());
            entries_.emplace_back(entity);
        }
        return entries_[position].value;
    }
    /// Adds the value, or replaces the existing one.
    T& Set(Entity entity, T value) { return (*this)[entity] = std::move(value); }
    bool Remove(Entity entity) {
        const size_t slot = FindSlot(entity);
        if (slot == None) return false;
        RemoveSlot(slot);
        return true;
    }
    /// Removes the entry and returns its value, or a default one if there is no entry.
    T Take(Entity entity) {
        const size_t slot = FindSlot(entity);
        if (slot == None) return T{};
        T value = std::move(entries_[slots_[slot]].value);
        RemoveSlot(slot);
        return value;
    }
    void Clear() {
        // Clears only the used slots, because a table that was once large is mostly empty later.
        for (uint32_t position = 0; position < entries_.size(); ++position) slots_[SlotOf(position)] = Free;
        entries_.clear();
    }

    Entry& At(size_t position) { return entries_[position]; }
    const Entry& At(size_t position) const { return entries_[position]; }
    auto begin() { return entries_.begin(); }
    auto end() { return entries_.end(); }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

private:
    static constexpr size_t None = SIZE_MAX;
    static constexpr uint32_t Free = UINT32_MAX;

    size_t Home(uint32_t key) const { return EntityHash::Of(key) >> 32 & (slots_.size() - 1); }
    size_t Next(size_t slot) const { return (slot + 1) & (slots_.size() - 1); }

    size_t SlotOf(uint32_t position) const {
        size_t slot = Home(entries_[position].entity.Packed());
        while (slots_[slot] != position) slot = Next(slot);
        return slot;
    }
    /// Returns the entity's slot, or the free one that it would use.
    size_t Search(Entity entity) const {
        const uint32_t key = entity.Packed();
        size_t slot = Home(key);
        while (slots_[slot] != Free && entries_[slots_[slot]].entity.Packed() != key) slot = Next(slot);
        return slot;
    }
    size_t FindSlot(Entity entity) const {
        if (entries_.empty()) return None;
        const size_t slot = Search(entity);
        return slots_[slot] == Free ? None : slot;
    }

    void Grow() {
        slots_.assign(std::bit_ceil(std::max<size_t>(32, 4 * (entries_.size() + 1))), Free);
        for (uint32_t position = 0; position < entries_.size(); ++position)
            slots_[Search(entries_[position].entity)] = position;
    }

    void RemoveSlot(size_t slot) {
        const uint32_t position = slots_[slot];
        const auto last = static_cast<uint32_t>(entries_.size() - 1);
        if (position != last) {
            slots_[SlotOf(last)] = position;
            entries_[position] = std::move(entries_[last]);
        }
        entries_.pop_back();
        // Entries after the gap move up, so that a search never has to skip removed ones.
        for (size_t gap = slot, next = Next(slot);; next = Next(next)) {
            if (slots_[next] == Free) {
                slots_[gap] = Free;
                return;
            }
            const size_t home = Home(entries_[slots_[next]].entity.Packed());
            if (((next - home) & (slots_.size() - 1)) >= ((next - gap) & (slots_.size() - 1))) {
                slots_[gap] = slots_[next];
                gap = next;
            }
        }
    }

    std::vector<Entry> entries_;
    std::vector<uint32_t> slots_;  // positions in entries_, at most half full
};

/// A set of entities.
class EntitySet {
public:
    bool Contains(Entity entity) const { return map_.Contains(entity); }
    /// Returns whether the entity was new.
    bool Add(Entity entity) {
        const size_t countBefore = Count();
        map_[entity];
        return Count() > countBefore;
    }
    bool Remove(Entity entity) { return map_.Remove(entity); }
    void Clear() { map_.Clear(); }
    size_t Count() const { return map_.Count(); }
    bool IsEmpty() const { return map_.IsEmpty(); }
    Entity At(size_t position) const { return map_.At(position).entity; }

private:
    struct Nothing {};
    EntityMap<Nothing> map_;
};

}  // namespace tessary
