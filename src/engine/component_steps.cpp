#include "engine/component_steps.h"

#include <algorithm>

#include "engine/component.h"
#include "engine/guarded_call.h"

namespace tessary::engine {

void ComponentList::Add(Component& component) {
    component.places_[place_] = static_cast<uint32_t>(components_.size());
    components_.push_back(&component);
}

void ComponentList::Remove(Component& component) {
    components_[component.places_[place_]] = nullptr;
    ++gaps_;
}

void ComponentList::CloseGaps() {
    if (gaps_ * 2 <= components_.size()) return;  // seldom enough to keep leaving cheap
    std::erase(components_, nullptr);
    for (size_t i = 0; i < components_.size(); ++i) components_[i]->places_[place_] = static_cast<uint32_t>(i);
    gaps_ = 0;
}

template <class Visit>
void ComponentSteps::VisitLists(const Component& component, Visit visit) {
    const ClassInfo& info = component.GetClass();
    for (size_t step = 0; step < members_.size(); ++step)
        if (info.steps[step]) visit(members_[step].try_emplace(info.executionOrder, step).first->second);
}

void ComponentSteps::Join(Component& component) {
    const ClassInfo& info = component.GetClass();
    if (!info.hasStart && info.steps == std::array<bool, 3>{}) return;
    component.participation_ = Component::Participation::Waiting;
    waiting_.Add(component);
}

void ComponentSteps::Leave(Component& component) {
    using enum Component::Participation;
    if (component.participation_ == Waiting) waiting_.Remove(component);
    if (component.participation_ == Member) VisitLists(component, [&](ComponentList& list) { list.Remove(component); });
    component.participation_ = None;
}

void ComponentSteps::Run(ComponentStep step) {
    AdmitWaiting(step != ComponentStep::LateUpdate);
    switch (step) {
        case ComponentStep::FixedUpdate:
            return RunAll<&Component::OnFixedUpdate>(step, "OnFixedUpdate");
        case ComponentStep::Update:
            return RunAll<&Component::OnUpdate>(step, "OnUpdate");
        case ComponentStep::LateUpdate:
            return RunAll<&Component::OnLateUpdate>(step, "OnLateUpdate");
    }
}

template <auto callback>
void ComponentSteps::RunAll(ComponentStep step, std::string_view name) {
    for (auto& [order, list] : members_[static_cast<size_t>(step)]) {
        list.CloseGaps();
        for (Component* component : list.Components())  // nobody joins while a step runs
            if (component) RunCallback<callback>(*component, name);
    }
}

void ComponentSteps::AdmitWaiting(bool mayStart) {
    if (waiting_.Components().empty()) return;
    admitted_.clear();
    for (Component* component : waiting_.Components())
        if (component && (mayStart || component->hasStarted_)) admitted_.push_back(component);
    std::stable_sort(admitted_.begin(), admitted_.end(), [](const Component* a, const Component* b) {
        return a->GetClass().executionOrder < b->GetClass().executionOrder;
    });
    for (Component* component : admitted_) {
        // An OnStart before it may have switched it off or destroyed it.
        if (component->participation_ != Component::Participation::Waiting || !component->MayBegin()) continue;
        waiting_.Remove(*component);
        component->participation_ = Component::Participation::Member;
        VisitLists(*component, [&](ComponentList& list) { list.Add(*component); });
        if (component->hasStarted_) continue;
        component->hasStarted_ = true;
        if (component->GetClass().hasStart) RunCallback<&Component::OnStart>(*component, "OnStart");
    }
    waiting_.CloseGaps();
}

}  // namespace tessary::engine
