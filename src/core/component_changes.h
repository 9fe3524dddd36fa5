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

/// Puts the invalid entity in place of those that are gone. The record carries the same fields as before.
void ClearReferences(ComponentRecord& record, const std::function<bool(Entity)>& isGone);

/// The nearest single-precision vector. Origins come from peers, and may lie beyond its range.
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
    /// The changed record of that type, none when there is none.
    const ComponentRecord* Find(uint32_t componentType) const;
    /// The value of a field, none when the changes do not carry it.
    template <class T>
    std::optional<T> TryGet(FieldRef<T> field) const {
        const ComponentRecord* record = Find(field.type->id);
        return record ? record->TryGet(field) : std::nullopt;
    }

    /// Makes room for so many changed components.
    void Reserve(size_t count) { updates_.reserve(count); }
    /// Merges a newer record into the one of its type, or adds it. Takes back a removal.
    void Update(ComponentRecord&& newer);
    void Update(const ComponentRecord& newer);
    /// The same with the record whose body comes next.
    void ReadUpdate(uint32_t componentType, AbsoluteSimulationFrame referenceFrame, InBitStream& stream);
    void Remove(uint32_t componentType);
    /// Forgets the changed record; a removal stays.
    void DropUpdate(uint32_t componentType);
    void Drop(uint32_t componentType);

    /// Applies newer changes on top.
    void Merge(ComponentChanges&& newer);
    /// The same with copies of the records.
    void MergeCopy(const ComponentChanges& newer);
    /// Moves all but the first so many changes into empty ones. Removals count first.
    void SplitOff(size_t keptCount, ComponentChanges& rest);
    /// Takes out what `sent` carries: removed types, and the fields of changed ones.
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

    /// Some change belongs to a component that must travel on an ordered path.
    bool ContainsOrderedComponent() const;
    /// When the set last gained or lost such a component, as a count that only rises; 0 for never. Those changes are
    /// sent again until the peer has acknowledged them.
    uint64_t OrderedUpdateTime = 0;
    /// From the floating origin of the packet to the receiver's. Merging keeps that of the older changes.
    Vector3 FloatingOriginDelta{};

    void ResetState();  ///< empty; keeps its memory
    std::string ToString() const;

private:
    std::vector<ComponentRecord>::iterator Place(const ComponentRecord& record);

    std::vector<ComponentRecord> updates_;  // by component order, then by type
    std::vector<uint32_t> destroys_;        // by type
};

}  // namespace tessary
