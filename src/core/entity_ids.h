#pragma once

#include <bitset>
#include <deque>
#include <optional>

#include "foundation/net/entity.h"

namespace tessary {

/// Allocates the ids of locally created entities. An index is reused, with the next version, only when no unused index
/// is left.
class EntityIDGenerator {
public:
    EntityIDGenerator(uint16_t startID, uint16_t endID, bool isAbsolute);

    /// Returns an unused id, or none if all are in use.
    std::optional<Entity> GetEntity();
    /// Releases an id. Throws if it is not in use.
    void ReleaseEntity(Entity id);
    void Reset();
    uint16_t MaxIndex() const { return endID_; }

private:
    const uint16_t startID_, endID_;
    const bool isAbsolute_;
    uint32_t runningEntityID_;
    std::deque<Entity> reusableIDs_;
    std::bitset<Entity::MaxIndex + 1> reusableIndexes_;
};

}  // namespace tessary
