#pragma once

#include "bindings/binding_list.h"

namespace tessary {

/// The entry of a ToolkitArchetype for one component. It holds the number of levels of detail that include the
/// component, and the component's bindings, which it shares with the networked object.
class ArchetypeComponent {
public:
    static const engine::ClassInfo& Class();
    ArchetypeComponent() = default;
    /// Creates an entry that is active at every level.
    ArchetypeComponent(engine::Component& component, int32_t maxLods);

    const engine::Ref<engine::Component>& Component() const { return component_; }
    /// Returns the number of active levels, counted from level 0. At the other levels, the component takes no bits.
    int32_t LodStepsActive() const { return lodStepsActive_; }
    int32_t MaxLods() const { return maxLods_; }
    const BindingList::Entries& Bindings() const { return bindings_; }

    /// Adds a level. If fromEditor is set, a component that was active at every level is active at the new one, too.
    void AddLODStep(int32_t step, bool fromEditor);
    void RemoveLODStep(int32_t step);
    /// Adopts the archetype's number of levels. Takes the index of the last one.
    void UpdateLODCountToArchetype(int32_t archetypeLODs);
    /// Makes a level the last active one or, if isActive is false, the first inactive one. Level 0 stays active.
    void SetLodActive(bool isActive, int32_t lodStep);

    /// Adds a binding, which must already have its level-of-detail data. Returns whether that data has changed.
    bool AddBinding(const std::shared_ptr<Binding>& binding, SchemaType type);
    void RemoveBinding(const Binding& binding);
    void ClearBindings() { bindings_.clear(); }

    bool HasSyncedBindings() const { return !bindings_.empty(); }
    int32_t GetTotalActiveBindings() const { return static_cast<int32_t>(bindings_.size()); }
    int32_t GetTotalActiveMethodBindings() const;
    int32_t GetTotalActiveValueBindings() const { return GetTotalActiveBindings() - GetTotalActiveMethodBindings(); }
    bool ShouldBeIncludedInArchetype() const { return GetTotalActiveValueBindings() > 0; }
    int32_t GetTotalBitsOfLOD(int32_t lodStep) const;
    /// Returns the bindings in the list that belong to this component and have the names of this entry's bindings.
    std::vector<Binding*> GetAllBindingsOnSync(const BindingList& onSync) const;

private:
    engine::Ref<engine::Component> component_;
    int32_t lodStepsActive_ = 0;
    int32_t maxLods_ = 0;
    BindingList::Entries bindings_;
};

}  // namespace tessary
