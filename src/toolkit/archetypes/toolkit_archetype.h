#pragma once

#include <list>
#include <map>

#include "toolkit/archetypes/archetype_component.h"

namespace tessary {

class TessarySync;

/// The levels of detail of one networked object, which owns and stores them. A running game only reads
/// GeneratesArchetypeDefinition and listens to OnLODChanged. The rest is for tools; call UpdateBoundVariables first.
///
///     "archetype": {"lodLevels": [{"distance": 0}, {"distance": 10}], "GeneratesArchetypeDefinition": true}
class ToolkitArchetype {
public:
    static const engine::ClassInfo& Class();

    /// Whether there are several levels, or a member that is not sent in its default encoding. Set by the validation.
    bool GeneratesArchetypeDefinition = false;

    // The level at which the server sends the object to this client.

    Event<int32_t> OnLODChanged;  ///< with the new level, before LastObservedLodLevel changes
    int32_t LastObservedLodLevel() const { return lastObservedLodLevel_; }
    void SetObservedLodLevel(int32_t newObservedLodLevel);

    // Levels. An invalid index throws an ArgumentOutOfRangeException.

    const std::vector<ArchetypeLODStep>& LODLevels() const { return lodLevels_; }
    void AddLODLevel(bool fromEditor);  ///< the distances are 0, 10, 20, 40, ...
    /// Sets the distance of a level. Adjusts the other levels so that the distances still ascend.
    void SetLodLevelDistance(float newDistance, int32_t lodStep);
    void RemoveLodLevel(int32_t index);

    // Validation. The functions return whether they have changed any stored data.

    void Setup(TessarySync& owner);
    /// Ensures that there is a level 0 with the distance 0.
    bool Validate();
    /// Updates the entries to the object's current components and bindings. Gives each binding a step for each level.
    bool UpdateBoundVariables(TessarySync& owner);
    bool RefreshGeneratesArchetypeDefinitionFlag();

    // Components and their bindings.

    const std::vector<engine::Ref<engine::Component>>& CachedComponents() const { return cachedComponents_; }
    const std::list<ArchetypeComponent>& BoundComponents() const { return boundComponents_; }
    /// Returns null if there is none. The pointer stays valid until the component is destroyed.
    ArchetypeComponent* GetBoundComponentByComponent(const engine::Component& component);
    static bool IsBindValid(const Binding& binding, const engine::Component& component);
    /// Adds a binding for the same member to the object, or removes it.
    void SetBindingActive(const Binding& binding, bool active);

    int32_t GetTotalActiveBitsOfLOD(int32_t lodStep) const;
    int32_t GetLargestLOD() const;
    int32_t GetTotalBindings(bool methods) const;

private:
    void CheckLevel(int32_t index, std::string_view parameter) const;
    int32_t LevelCount() const { return static_cast<int32_t>(lodLevels_.size()); }
    bool UpdateBindableComponents();
    void IndexBoundComponents();
    static bool UpdateBinding(const std::shared_ptr<Binding>& binding, ArchetypeComponent& boundComponent);

    std::vector<ArchetypeLODStep> lodLevels_;
    std::list<ArchetypeComponent> boundComponents_;

    engine::Ref<TessarySync> owner_;
    std::vector<engine::Ref<engine::Component>> cachedComponents_;
    std::map<int64_t, ArchetypeComponent*> indexedBoundComponents_;  ///< by the instance id of the component
    int32_t lastObservedLodLevel_ = 0;
};

/// Changes the bindings of an object and updates its archetype.
namespace TessarySyncBindingHelper {

/// Returns null if there already is such a binding.
Binding* AddBinding(TessarySync& sync, engine::Component& component, const Descriptor& descriptor);
bool RemoveBinding(TessarySync& sync, const engine::Component& component, const Descriptor& descriptor);

}  // namespace TessarySyncBindingHelper

}  // namespace tessary
