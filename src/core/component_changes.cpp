/*
 * Collapses repeated changes to a component type into one record or one removal. Records enter
 * through Update or ReadUpdate and removals through Remove, and Merge and MergeCopy feed another
 * set through these same methods. Subtract and SplitOff take changes out again. The code depends
 * on both lists staying sorted, and on a type leaving one list when it enters the other.
 */
#include "core/component_changes.h"

#include <algorithm>
#include <limits>

#include "core/entity_map.h"
#include "foundation/text.h"
#include "schema/definition.h"

namespace tessary {
namespace {

/// Returns a key that sorts records by component order, then by type.
int64_t SortKey(const ComponentRecord& record) {
    // The order fills the upper 32 bits, so it outweighs the type: order 1 with type 5 sorts after
    // order 0 with type 900.
    return int64_t{record.GetComponentOrder()} << 32 | record.GetComponentType();
}

/// Returns the field mask as binary digits, at least one fewer than the record has fields.
std::string MaskText(const ComponentRecord& record) {
    return ToBinary(record.FieldsMask, static_cast<size_t>(std::max(record.GetFieldCount() - 1, 1)));
}

// Uses the mapping to relative entities as a way to visit a record's reference fields. The
// opposite direction has no use here and reports an error. The predicate is held by reference, so
// it must outlive the cleaner.
class ReferenceCleaner final : public IEntityMapper {
public:
    explicit ReferenceCleaner(const std::function<bool(Entity)>& isGone) : isGone_(isGone) {}
    Error MapToAbsoluteEntity(Entity, bool, Entity&) override { return Error::EntityNotFound; }
    Error MapToRelativeEntity(Entity entity, bool, Entity& mapped) override {
        mapped = isGone_(entity) ? Entity::InvalidRelative : entity;
        return Error::None;
    }

private:
    const std::function<bool(Entity)>& isGone_;
};

}  // namespace

void ClearReferences(ComponentRecord& record, const std::function<bool(Entity)>& isGone) {
    ReferenceCleaner cleaner(isGone);
    if (record.HasRefFields()) record.MapToRelative(cleaner);
}

Vector3 ClampToFloats(const Vector3d& value) {
    constexpr double largest = std::numeric_limits<float>::max();
    // Clamps while still in double, because converting an out-of-range double to float is
    // undefined behaviour: 1e300 becomes about 3.4e38.
    return glm::clamp(glm::dvec3(value.x, value.y, value.z), -largest, largest);
}

std::vector<ComponentRecord>::iterator ComponentChanges::Place(const ComponentRecord& record) {
    // Searches from the end, because records mostly arrive in order.
    const int64_t key = SortKey(record);
    // Stops at the first record whose key is not smaller. With keys 10, 20 and 30, a key of 20
    // gives the record with 20, and 40 gives the end, so callers must check for the end first.
    auto place = updates_.end();
    while (place != updates_.begin() && SortKey(place[-1]) >= key) --place;
    return place;
}

bool ComponentChanges::Contains(uint32_t componentType) const {
    return Find(componentType) || std::ranges::binary_search(destroys_, componentType);
}

const ComponentRecord* ComponentChanges::Find(uint32_t componentType) const {
    for (const ComponentRecord& record : updates_)
        if (record.GetComponentType() == componentType) return &record;
    return nullptr;
}

void ComponentChanges::Update(ComponentRecord&& newer) {
    // Without this, the type would end up in both lists.
    if (!destroys_.empty()) std::erase(destroys_, newer.GetComponentType());
    const auto place = Place(newer);
    if (place != updates_.end() && place->GetComponentType() == newer.GetComponentType()) {
        place->MergeWith(newer);
    } else {
        updates_.insert(place, std::move(newer));
    }
}

// Clones only if there is no record to merge into. An existing record implies that no removal of
// its type is pending, so only the clone has to go through the overload that cancels one.
void ComponentChanges::Update(const ComponentRecord& newer) {
    const auto place = Place(newer);
    if (place != updates_.end() && place->GetComponentType() == newer.GetComponentType()) {
        place->MergeWith(newer);
    } else {
        Update(newer.Clone());
    }
}

void ComponentChanges::ReadUpdate(const Definition& definition, uint32_t componentType,
                                  AbsoluteSimulationFrame referenceFrame, InBitStream& stream) {
    definition.ReadComponentUpdate(componentType, referenceFrame, stream, updates_);
    const auto last = std::prev(updates_.end());
    // The new record is expected at the end. It may stay there if its key is larger than the
    // previous one and there are no removals to cancel. An equal key means a second record of the
    // type, which must be merged.
    if (destroys_.empty() && (last == updates_.begin() || SortKey(last[-1]) < SortKey(*last))) return;
    ComponentRecord misplaced = std::move(*last);
    updates_.pop_back();
    Update(std::move(misplaced));
}

void ComponentChanges::Remove(uint32_t componentType) {
    DropUpdate(componentType);
    const auto place = std::ranges::lower_bound(destroys_, componentType);
    if (place == destroys_.end() || *place != componentType) destroys_.insert(place, componentType);
}

void ComponentChanges::DropUpdate(uint32_t componentType) {
    std::erase_if(updates_, [&](const ComponentRecord& r) { return r.GetComponentType() == componentType; });
}

void ComponentChanges::Drop(uint32_t componentType) {
    DropUpdate(componentType);
    std::erase(destroys_, componentType);
}

// A newer removal replaces an older record, and a newer record cancels an older removal. The lists
// of `newer` are not cleared, and its records may have been moved from.
void ComponentChanges::Merge(ComponentChanges&& newer) {
    for (const uint32_t type : newer.destroys_) Remove(type);
    for (ComponentRecord& record : newer.updates_) Update(std::move(record));
    OrderedUpdateTime = std::max(OrderedUpdateTime, newer.OrderedUpdateTime);
}

void ComponentChanges::MergeCopy(const ComponentChanges& newer) {
    for (const uint32_t type : newer.destroys_) Remove(type);
    for (const ComponentRecord& record : newer.updates_) Update(record);
    OrderedUpdateTime = std::max(OrderedUpdateTime, newer.OrderedUpdateTime);
}

void ComponentChanges::SplitOff(size_t keptCount, ComponentChanges& rest) {
    const auto moveTail = [](auto& from, size_t kept, auto& to) {
        const auto tail = from.begin() + static_cast<ptrdiff_t>(std::min(kept, from.size()));
        std::move(tail, from.end(), std::back_inserter(to));
        from.erase(tail, from.end());
    };
    moveTail(destroys_, keptCount, rest.destroys_);
    // The removals are already cut to at most keptCount, so this cannot wrap. With 3 removals, 4
    // records and keptCount 5, all removals and 2 records stay; with keptCount 2, one removal and
    // all 4 records move.
    moveTail(updates_, keptCount - destroys_.size(), rest.updates_);
    if (rest.ContainsOrderedComponent()) rest.OrderedUpdateTime = OrderedUpdateTime;
}

void ComponentChanges::Subtract(const ComponentChanges& sent) {
    // A sent change supersedes the one here, so a sent removal also drops a record, and a sent
    // record drops a removal.
    for (const uint32_t type : sent.destroys_) Drop(type);
    for (const ComponentRecord& record : sent.updates_) {
        std::erase(destroys_, record.GetComponentType());
        const auto place = Place(record);
        if (place == updates_.end() || place->GetComponentType() != record.GetComponentType()) continue;
        // With fields 0111 here and 0010 sent, 0101 remains. A record left without fields is
        // erased.
        place->FieldsMask &= ~record.FieldsMask;
        place->StoppedMask &= ~record.FieldsMask;
        if (place->FieldsMask == 0) updates_.erase(place);
    }
    if (!ContainsOrderedComponent()) OrderedUpdateTime = 0;
}

void ComponentChanges::ClearReferences(const EntitySet& gone) {
    // The qualification is needed because the member function hides the free one of the same name.
    for (ComponentRecord& record : updates_)
        tessary::ClearReferences(record, [&](Entity entity) { return gone.Contains(entity); });
}

bool ComponentChanges::ContainsOrderedComponent() const {
    return std::ranges::any_of(updates_, &ComponentRecord::IsSendOrdered) ||
           std::ranges::any_of(destroys_, Definition::IsSendOrderedComponent);
}

void ComponentChanges::ResetState() {
    updates_.clear();
    destroys_.clear();
    OrderedUpdateTime = 0;
    FloatingOriginDelta = {};
}

std::string ComponentChanges::ToString() const {
    std::string text;
    if (!updates_.empty()) {
        std::string types, records;
        for (const ComponentRecord& record : updates_) {
            const std::string_view separator = types.empty() ? "" : ", ";
            types += Format("{0}{1}", separator, record.GetComponentType());
            records +=
                Format("{0}(T: {1} M: {2} D: {3})", separator, record.GetComponentType(), MaskText(record), record);
        }
        text += Format("Updates: Comps:[{0}] Store: {1}", types, records);
    }
    if (!destroys_.empty()) text += (text.empty() ? "Destroys: " : ", Destroys: ") + Join(destroys_, ", ");
    if (text.empty()) text = "Empty";
    if (OrderedUpdateTime) text += Format(" OrderedUpdateTime: {0}", OrderedUpdateTime);
    return text;
}

}  // namespace tessary
