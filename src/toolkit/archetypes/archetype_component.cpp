/*
 * Tracks which levels of detail include one component, and passes level changes on to the
 * archetype data of its bindings. The active levels are a prefix: level n is active while n <
 * lodStepsActive_. ToolkitArchetype drives the entry: it forwards added and removed levels, and to
 * rebuild the bindings it calls ClearBindings, UpdateLODCountToArchetype and then AddBinding.
 */
#include "toolkit/archetypes/archetype_component.h"

#include <algorithm>

#include "engine/describe.h"

namespace tessary {

const engine::ClassInfo& ArchetypeComponent::Class() {
    static const engine::ClassInfo info =
        engine::Describe<ArchetypeComponent>("Tessary.Toolkit.Archetypes.ArchetypeComponent")
            .Field<&ArchetypeComponent::component_>("component")
            .Field<&ArchetypeComponent::lodStepsActive_>("lodStepsActive");
    return info;
}

ArchetypeComponent::ArchetypeComponent(engine::Component& component, int32_t maxLods)
    : component_(component), lodStepsActive_(maxLods), maxLods_(maxLods) {}

void ArchetypeComponent::AddLODStep(int32_t step, bool fromEditor) {
    for (const auto& binding : bindings_) binding->archetypeData->AddLODStep(step);
    // This must be compared before maxLods_ grows. With 2 of 2 levels active, adding step 2 gives
    // 3 of 3, while 1 of 2 becomes 1 of 3.
    if (fromEditor && lodStepsActive_ == maxLods_) lodStepsActive_ = std::max(lodStepsActive_ + 1, 1);
    maxLods_ = std::max(maxLods_, step + 1);
}

void ArchetypeComponent::RemoveLODStep(int32_t step) {
    // Lowered first, because the bindings are given the number of levels that remain.
    --maxLods_;
    for (const auto& binding : bindings_) binding->archetypeData->RemoveLODLevel(step, maxLods_);
    if (step < lodStepsActive_) lodStepsActive_ = std::max(lodStepsActive_ - 1, 1);
}

void ArchetypeComponent::UpdateLODCountToArchetype(int32_t archetypeLODs) {
    lodStepsActive_ = std::max(lodStepsActive_, 1);
    // AddLODStep turns this index into a count: for 3 levels, 2 comes in and maxLods_ ends as 3.
    maxLods_ = archetypeLODs;
    AddLODStep(archetypeLODs, /*fromEditor*/ false);
}

void ArchetypeComponent::SetLodActive(bool isActive, int32_t lodStep) {
    lodStepsActive_ = std::max(isActive ? lodStep + 1 : lodStep, 1);
}

bool ArchetypeComponent::AddBinding(const std::shared_ptr<Binding>& binding, SchemaType type) {
    const Descriptor* const descriptor = binding->GetDescriptor();
    // Update also runs for a binding that is already in the list, so its data follows a changed
    // type or number of levels.
    const bool isChanged =
        binding->archetypeData.value().Update(type, descriptor ? descriptor->valueType : nullptr, maxLods_);
    if (std::ranges::find(bindings_, binding) == bindings_.end()) bindings_.push_back(binding);
    return isChanged;
}

void ArchetypeComponent::RemoveBinding(const Binding& binding) {
    std::erase_if(bindings_, [&](const auto& own) { return own.get() == &binding; });
}

int32_t ArchetypeComponent::GetTotalActiveMethodBindings() const {
    return static_cast<int32_t>(std::ranges::count_if(bindings_, &Binding::IsMethod));
}

int32_t ArchetypeComponent::GetTotalBitsOfLOD(int32_t lodStep) const {
    if (lodStep >= lodStepsActive_) return 0;
    int32_t bits = 0;
    for (const auto& binding : bindings_) bits += binding->archetypeData->GetTotalBitsOfLOD(lodStep);
    return bits;
}

std::vector<Binding*> ArchetypeComponent::GetAllBindingsOnSync(const BindingList& onSync) const {
    std::vector<Binding*> found;
    // If the component is gone, nothing is looked up and the result is empty.
    for (const auto& own : bindings_)
        if (Binding* const binding = component_ ? onSync.Find(*component_, own->Name()) : nullptr)
            found.push_back(binding);
    return found;
}

}  // namespace tessary
