/*
 * Edits the list of levels and keeps the entries of the components in step with it.
 * UpdateBoundVariables is the main path: it ensures a level 0, collects the object's components,
 * indexes or creates their entries, hands the valid bindings to them and finally recomputes
 * GeneratesArchetypeDefinition. SetBindingActive takes the same path through
 * TessarySyncBindingHelper, which first changes the object's own binding list. The totals of bits
 * and bindings are sums over the entries, so they are only as current as the last update.
 */
#include "toolkit/archetypes/toolkit_archetype.h"

#include <algorithm>
#include <cmath>

#include "engine/describe.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {
namespace {

constexpr float firstLodDistance = 10;

bool IsBindable(const engine::Component& component) { return !TypeUtils::IsNonBindableType(component.GetClass()); }

// Looks at step 0 only, because a second level alone already makes the archetype generate a
// definition. A missing step counts as not overriding.
bool OverridesFirstStep(const std::shared_ptr<Binding>& binding) {
    const BindingLODStepData* const step = binding->archetypeData->GetLODstep(0);
    return step && step->IsOverriding();
}

}  // namespace

const engine::ClassInfo& ToolkitArchetype::Class() {
    static const engine::ClassInfo info =
        engine::Describe<ToolkitArchetype>("Tessary.Toolkit.Archetypes.ToolkitArchetype")
            .Field<&ToolkitArchetype::lodLevels_>("lodLevels")
            .Field<&ToolkitArchetype::boundComponents_>("boundComponents")
            .Field<&ToolkitArchetype::GeneratesArchetypeDefinition>("GeneratesArchetypeDefinition");
    return info;
}

void ToolkitArchetype::SetObservedLodLevel(int32_t newObservedLodLevel) {
    // Observing the same level again raises no event. Handlers can still read the previous level
    // from LastObservedLodLevel.
    if (newObservedLodLevel != lastObservedLodLevel_) OnLODChanged.Raise(newObservedLodLevel);
    lastObservedLodLevel_ = newObservedLodLevel;
}

// Levels.

void ToolkitArchetype::CheckLevel(int32_t index, std::string_view parameter) const {
    if (index < 0 || index >= LevelCount())
        throw ArgumentOutOfRangeException(std::string(parameter), Format("There is no level of detail {0}.", index));
}

void ToolkitArchetype::AddLODLevel(bool fromEditor) {
    float distance = 0;
    if (!lodLevels_.empty()) {
        // Doubling cannot leave 0, so the level after level 0 gets firstLodDistance: 0 gives 10,
        // then 10 gives 20. A distance that doubles to infinity also falls back to 10.
        distance = 2 * lodLevels_.back().distance;
        distance = distance == 0 || distance == INFINITY ? firstLodDistance : std::max(distance, 0.0f);
    }
    lodLevels_.push_back({distance});
    // The level is already in the list, so LevelCount() - 1 is its index.
    for (ArchetypeComponent& bound : boundComponents_) bound.AddLODStep(LevelCount() - 1, fromEditor);
}

void ToolkitArchetype::SetLodLevelDistance(float newDistance, int32_t lodStep) {
    CheckLevel(lodStep, "lodStep");
    // Lower levels are capped at the new distance and higher ones are raised to it; the level
    // itself passes both steps and so gets exactly newDistance. From 0, 10, 20, 40, setting level
    // 1 to 30 gives 0, 30, 30, 40, and setting level 2 to 5 gives 0, 5, 5, 40.
    for (int32_t level = 0; level < LevelCount(); ++level) {
        float& distance = lodLevels_[level].distance;
        if (level <= lodStep) distance = std::min(distance, newDistance);
        if (level >= lodStep) distance = std::max(distance, newDistance);
    }
}

void ToolkitArchetype::RemoveLodLevel(int32_t index) {
    CheckLevel(index, "index");
    lodLevels_.erase(lodLevels_.begin() + index);
    for (ArchetypeComponent& bound : boundComponents_) bound.RemoveLODStep(index);
}

// Validation.

void ToolkitArchetype::Setup(TessarySync& owner) {
    owner_ = owner;
    Validate();
}

bool ToolkitArchetype::Validate() {
    const bool hadNoLevel = lodLevels_.empty();
    if (hadNoLevel) AddLODLevel(/*fromEditor*/ false);
    lodLevels_.front().distance = 0;
    return hadNoLevel;
}

bool ToolkitArchetype::UpdateBoundVariables(TessarySync& owner) {
    owner_ = owner;
    // Validation comes first, because the entries are then given LevelCount() - 1 as the last
    // index, which needs at least one level.
    bool isChanged = Validate();
    isChanged |= UpdateBindableComponents();
    // The entries lost their bindings in UpdateBindableComponents and get them back here.
    // IsBindValid accepts only bindable components with a descriptor, so the lookup finds an entry
    // and UpdateBinding can use the descriptor.
    for (const auto& component : cachedComponents_)
        for (const auto& binding : owner.bindings)
            if (IsBindValid(*binding, *component))
                isChanged |= UpdateBinding(binding, *GetBoundComponentByComponent(*component));
    // Entries without a component were never put in the index, so removing them leaves no dangling
    // pointer there.
    isChanged |= boundComponents_.remove_if([](const ArchetypeComponent& bound) { return !bound.Component(); }) > 0;
    // The refresh stands on the left so that it runs even if isChanged is already true.
    return RefreshGeneratesArchetypeDefinitionFlag() || isChanged;
}

bool ToolkitArchetype::UpdateBindableComponents() {
    cachedComponents_ =
        owner_->GetObject().GetAll<engine::Component>(engine::Where::Children, engine::Inactive::Include);
    // The index must be current before the loop below, which creates an entry for any bindable
    // component it cannot find there.
    IndexBoundComponents();
    const size_t before = boundComponents_.size();
    for (const auto& component : cachedComponents_)
        if (IsBindable(*component) && !GetBoundComponentByComponent(*component))
            indexedBoundComponents_[component.InstanceId()] = &boundComponents_.emplace_back(*component, LevelCount());
    // Old entries may hold bindings that the object has since dropped, so all lists start empty.
    // New entries already have the right number of levels, and this leaves it unchanged.
    for (ArchetypeComponent& bound : boundComponents_) {
        bound.ClearBindings();
        bound.UpdateLODCountToArchetype(LevelCount() - 1);
    }
    // Entries are only added in this method, so comparing the sizes is enough.
    return boundComponents_.size() != before;
}

void ToolkitArchetype::IndexBoundComponents() {
    indexedBoundComponents_.clear();
    for (ArchetypeComponent& bound : boundComponents_) {
        const engine::Ref<engine::Component>& component = bound.Component();
        // emplace keeps the first entry of a component. A second one stays in the list but is not
        // indexed, so it is given no bindings and adds nothing to the totals.
        if (!component || indexedBoundComponents_.emplace(component.InstanceId(), &bound).second) continue;
        Log::GetLogger<ToolkitArchetype>().Warning(
            Warning::ToolkitArchetypeComponentAlreadyBound,
            Format("Component {0} of {1} {2} already has a serialized bound component in the TessarySync.Archetype. "
                   "Ignoring.",
                   component->Name(), engine::SceneObject::Class().ShortName(), component->GetObject().Name()));
    }
}

bool ToolkitArchetype::UpdateBinding(const std::shared_ptr<Binding>& binding, ArchetypeComponent& boundComponent) {
    const SchemaType type = TypeUtils::GetSchemaType(binding->GetDescriptor()->valueType);
    // The data must be created before the entry's AddBinding, which updates it in place.
    const bool isCreated = binding->CreateArchetypeData(type, boundComponent.MaxLods());
    return boundComponent.AddBinding(binding, type) || isCreated;
}

bool ToolkitArchetype::RefreshGeneratesArchetypeDefinitionFlag() {
    const bool generates = LevelCount() > 1 || std::ranges::any_of(boundComponents_, [](const auto& bound) {
                               return std::ranges::any_of(bound.Bindings(), OverridesFirstStep);
                           });
    // exchange stores the new flag and returns the old one, so the comparison tells whether it
    // changed.
    return std::exchange(GeneratesArchetypeDefinition, generates) != generates;
}

// Components and their bindings.

ArchetypeComponent* ToolkitArchetype::GetBoundComponentByComponent(const engine::Component& component) {
    const auto found = indexedBoundComponents_.find(component.InstanceId());
    return found == indexedBoundComponents_.end() ? nullptr : found->second;
}

bool ToolkitArchetype::IsBindValid(const Binding& binding, const engine::Component& component) {
    const Descriptor* const descriptor = binding.GetDescriptor();
    return binding.component.OrNull() == &component && IsBindable(component) && descriptor && descriptor->valueType;
}

// Needs the owner that Setup or UpdateBoundVariables has stored. The helper updates the archetype
// in turn, so the entries' binding lists are rebuilt during this call.
void ToolkitArchetype::SetBindingActive(const Binding& binding, bool active) {
    // Copied first, because the removal may destroy the binding.
    const engine::Ref<engine::Component> component = binding.component;
    const Descriptor* const descriptor = binding.GetDescriptor();
    if (!component || !descriptor) return;
    if (active) {
        TessarySyncBindingHelper::AddBinding(*owner_, *component, *descriptor);
    } else {
        TessarySyncBindingHelper::RemoveBinding(*owner_, *component, *descriptor);
    }
}

int32_t ToolkitArchetype::GetTotalActiveBitsOfLOD(int32_t lodStep) const {
    int32_t bits = 0;
    for (const ArchetypeComponent& bound : boundComponents_) bits += bound.GetTotalBitsOfLOD(lodStep);
    return bits;
}

int32_t ToolkitArchetype::GetLargestLOD() const {
    int32_t largest = 0;
    // Every level is compared, since a higher level may be configured to take more bits than a
    // lower one. Without levels the result is 0.
    for (int32_t level = 0; level < LevelCount(); ++level) largest = std::max(largest, GetTotalActiveBitsOfLOD(level));
    return largest;
}

int32_t ToolkitArchetype::GetTotalBindings(bool methods) const {
    int32_t count = 0;
    for (const ArchetypeComponent& bound : boundComponents_)
        count += methods ? bound.GetTotalActiveMethodBindings() : bound.GetTotalActiveValueBindings();
    return count;
}

Binding* TessarySyncBindingHelper::AddBinding(TessarySync& sync, engine::Component& component,
                                              const Descriptor& descriptor) {
    Binding* const added = sync.bindings.AddBinding(component, descriptor);
    // If the list refused the binding, nothing has changed and the update is skipped.
    if (added) sync.archetype.UpdateBoundVariables(sync);
    return added;
}

bool TessarySyncBindingHelper::RemoveBinding(TessarySync& sync, const engine::Component& component,
                                             const Descriptor& descriptor) {
    const bool isRemoved = sync.bindings.RemoveBinding(component, descriptor);
    if (isRemoved) sync.archetype.UpdateBoundVariables(sync);
    return isRemoved;
}

}  // namespace tessary
