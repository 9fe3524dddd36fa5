/*
 * Hands out entity ids from a fixed index range. A counter walks through the range once, and after
 * that released ids are taken from a queue, oldest first. A bitset mirrors the queue, so that a
 * second release is noticed without searching it.
 */
#include "core/entity_ids.h"

#include "foundation/errors.h"

namespace tessary {

EntityIDGenerator::EntityIDGenerator(uint16_t startID, uint16_t endID, bool isAbsolute)
    : startID_(startID), endID_(endID), isAbsolute_(isAbsolute), runningEntityID_(startID) {
    if (startID == 0) throw Exception("can not use startID == 0");
    if (endID > Entity::MaxID) throw Exception(Format("endID: {0} is greater than MaxID: {1}", endID, Entity::MaxID));
    if (endID < startID)
        throw Exception(Format(
            "invalid startID: {0} and endID: {1} -- endID should be greater than or equal to startID", startID, endID));
}

std::optional<Entity> EntityIDGenerator::GetEntity() {
    // The counter is wider than the 16-bit bounds, so it can step past any endID without wrapping.
    if (runningEntityID_ <= endID_) return Entity(static_cast<uint16_t>(runningEntityID_++), 0, isAbsolute_);
    if (reusableIDs_.empty()) return std::nullopt;
    const Entity entity = reusableIDs_.front();
    reusableIDs_.pop_front();
    reusableIndexes_.reset(entity.Index);
    return entity;
}

void EntityIDGenerator::ReleaseEntity(Entity id) {
    if (id.Index < startID_) throw Exception(Format("trying to recycle invalid ID: {0} < {1}", id, startID_));
    if (id.Index > endID_) throw Exception(Format("trying to recycle invalid ID: {0} > {1}", id, endID_));
    if (id.Index >= runningEntityID_) throw Exception(Format("trying to recycle invalid ID: {0} not assigned", id));
    if (reusableIndexes_[id.Index]) throw Exception(Format("trying to recycle invalid ID: {0} already released", id));
    if (id.IsAbsolute != isAbsolute_)
        throw Exception(Format("trying to recycle incorrect type of entity. Expected {0} got {1} ",
                               Entity::TypeToString(isAbsolute_), Entity::TypeToString(id.IsAbsolute)));
    // Queues the id with its next version, so that the reused id differs from the released one.
    reusableIDs_.emplace_back(id.Index, id.NextVersion(), isAbsolute_);
    reusableIndexes_.set(id.Index);
}

void EntityIDGenerator::Reset() {
    // Ids from before the reset can be handed out again with the same version.
    runningEntityID_ = startID_;
    reusableIDs_.clear();
    reusableIndexes_.reset();
}

}  // namespace tessary
