#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "foundation/vectors.h"
#include "schema/record/component_record.h"

namespace tessary {

class EntitySet;
class InBitStream;
struct Definition;

/// Replaces references to entities for which isGone returns true by the invalid entity. The record keeps its fields.
void ClearReferences(ComponentRecord& record, const std::function<bool(Entity)>& isGone);

/// Returns the nearest single-precision vector. Origins come from peers, and may be out of its range.
Vector3 ClampToFloats(const Vector3d& value);

/// The changes of one entity: the latest record of each changed component, and the component types that were removed. A
/// type is never in both lists. They are kept in the order in which changes are written and applied.
class ComponentChanges {
public:
    std::span<const ComponentRecord> Updates() const { return updates_; }
    std::span<ComponentRecord> Updates() { return updates_; }
    std::span<const uint32_t> Destroys() const { return destroys_; }
    size_t Count() const { return updates_.size() + destroys_.size(); }
    bool Contains(uint32_t componentType) const;
    /// Returns the changed record of this type, or null.
    const ComponentRecord* Find(uint32_t componentType) const;
    /// Returns the value of a field, or none if the changes do not contain it.
    template <class T>
    std::optional<T> TryGet(FieldRef<T> field) const {
        const ComponentRecord* record = Find(field.type->id);
        return record ? record->TryGet(field) : std::nullopt;
    }

    /// Reserves memory for this number of changed components.
    void Reserve(size_t count) { updates_.reserve(count); }
    /// Merges a newer record into the one of its type, or adds it. Cancels a removal of that type.
    void Update(ComponentRecord&& newer);
    void Update(const ComponentRecord& newer);
    /// Reads a record from the stream and updates the changes with it.
    void ReadUpdate(const Definition& definition, uint32_t componentType, AbsoluteSimulationFrame referenceFrame,
                    InBitStream& stream);
    void Remove(uint32_t componentType);
    /// Drops the changed record of this type, but keeps a removal.
    void DropUpdate(uint32_t componentType);
    void Drop(uint32_t componentType);

    /// Applies newer changes to these.
    void Merge(ComponentChanges&& newer);
    /// Does the same, but copies the records.
    void MergeCopy(const ComponentChanges& newer);
    /// Keeps the first keptCount changes and moves the others to `rest`, which must be empty. Removals come first.
    void SplitOff(size_t keptCount, ComponentChanges& rest);
    /// Removes the changes that `sent` contains: removed types, and the fields of changed components.
    void Subtract(const ComponentChanges& sent);

    /// Calls visit(Entity) for each valid entity that a record refers to.
    template <class Visit>
    void VisitReferences(Visit&& visit) const {
        for (const ComponentRecord& record : updates_)
            record.VisitEntityRefs([&](Entity entity) {
                if (entity.IsValid()) visit(entity);
            });
    }
    void ClearReferences(const EntitySet& gone);

    /// Whether a change belongs to a component whose changes must be sent in order.
    bool ContainsOrderedComponent() const;
    /// The time of the last change to such a component, as a count that only increases, or 0 if there is none. Those
    /// changes are sent again until the peer has acknowledged them.
    uint64_t OrderedUpdateTime = 0;
    /// The vector that converts positions from the packet's floating origin to the receiver's. Merging keeps the
    /// vector of the older changes.
    Vector3 FloatingOriginDelta{};

    void ResetState();  ///< clears all changes, but keeps the memory
    std::string ToString() const;

private:
    std::vector<ComponentRecord>::iterator Place(const ComponentRecord& record);

    std::vector<ComponentRecord> updates_;  // sorted by component order, then by type
    std::vector<uint32_t> destroys_;        // sorted by type
};

}  // namespace tessary
