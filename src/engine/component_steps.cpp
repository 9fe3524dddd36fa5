/*
 * Keeps components in lists by execution order and calls their step callbacks from there. A
 * component that joins waits at first; a later Run moves it into the list of each step that its
 * class overrides, then calls its OnStart if it has not started. The places stored in the
 * component tell Leave where it is listed.
 */
#include "engine/component_steps.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "engine/component.h"
#include "engine/guarded_call.h"

namespace tessary::engine {

template <class Visit>
void ComponentSteps::VisitLists(Component& component, Visit visit) {
    const ClassInfo& info = component.GetClass();
    for (size_t step = 0; step < members_.size(); ++step)
        if (info.steps[step]) visit(members_[step][info.executionOrder], component.placesInSteps_[step]);
}

void ComponentSteps::Join(Component& component) {
    const ClassInfo& info = component.GetClass();
    // A class that overrides neither OnStart nor a step callback stays out of the lists.
    if (info.hasStart || std::ranges::any_of(info.steps, std::identity()))
        waiting_[info.executionOrder].Add(component, component.placeInWaiting_);
}

void ComponentSteps::Leave(Component& component) {
    // A waiting component is in no step list, because AdmitWaiting removes it here before adding
    // it there.
    if (component.placeInWaiting_.IsListed())
        return waiting_[component.GetClass().executionOrder].Remove(component.placeInWaiting_);
    VisitLists(component, [](WalkedList<Component>& list, ListPlace& place) { list.Remove(place); });
}

void ComponentSteps::Run(ComponentStep step) {
    // A component first enabled during an update gets no OnLateUpdate in that frame, since its
    // OnStart must come first.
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
    for (auto& [order, list] : members_[static_cast<size_t>(step)])
        list.Walk([name](Component& component) { RunCallback<callback>(component, name); });
}

void ComponentSteps::AdmitWaiting(bool mayStart) {
    // Collected before any OnStart runs, so a component that joins during one waits for the next
    // Run.
    admitted_.clear();
    for (auto& [order, list] : waiting_) {
        list.Walk([&](Component& component) {
            if (mayStart || component.hasStarted_) admitted_.push_back(&component);
        });
    }
    for (Component* component : admitted_) {
        // The OnStart of another component may have disabled or destroyed this one.
        if (!component->placeInWaiting_.IsListed() || !component->MayBegin()) continue;
        waiting_[component->GetClass().executionOrder].Remove(component->placeInWaiting_);
        VisitLists(*component, [&](WalkedList<Component>& list, ListPlace& place) { list.Add(*component, place); });
        // The flag is set before the call and stays set, so disabling and enabling the component
        // again brings no second OnStart.
        if (!std::exchange(component->hasStarted_, true) && component->GetClass().hasStart)
            RunCallback<&Component::OnStart>(*component, "OnStart");
    }
}

}  // namespace tessary::engine
