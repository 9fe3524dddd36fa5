/*
 * Keeps an ordered list of objects without duplicates, and fills it with what touches a trigger
 * collider. The trigger records one visitor per collider rather than per object, so an object with
 * several colliders stays in the set until the last of them leaves. Disabling takes the visitors
 * out of the set but keeps their records, from which enabling announces them again.
 */
#include "packages/animals/runtime_set.h"

#include <algorithm>

#include "engine/describe.h"
#include "engine/scene_object.h"
#include "engine_extras/physics/collider.h"

namespace tessary::engine {

const ClassInfo& RuntimeSet::Class() {
    static const ClassInfo info = Describe<RuntimeSet, Asset>("OrvelEngine.RuntimeSet");
    return info;
}

void RuntimeSet::Add(const Ref<SceneObject>& object) {
    if (!object || std::ranges::count(all_, object) > 0) return;
    std::erase(all_, nullptr);
    all_.push_back(object);
    onAdded.Raise(all_.back());
}

void RuntimeSet::Remove(const Ref<SceneObject>& object) {
    // Captures a copy, because the argument may be an element of all_ itself, which erase_if
    // overwrites while it still compares.
    const auto goes = [object](const Ref<SceneObject>& each) { return !each || each == object; };
    // Emptying is reported only by the call that removed something, so removing from an empty set
    // raises nothing.
    if (std::erase_if(all_, goes) > 0 && all_.empty()) onEmptied.Raise();
}

Ref<SceneObject> RuntimeSet::First() const {
    for (const Ref<SceneObject>& each : all_)
        if (each) return each;
    return {};
}

const ClassInfo& RuntimeSetTrigger::Class() {
    static const ClassInfo info = Describe<RuntimeSetTrigger, Component>("OrvelEngine.RuntimeSetTrigger")
                                      .Requires<Collider>()
                                      .Field<&RuntimeSetTrigger::set>("set")
                                      .Field<&RuntimeSetTrigger::tag>("tag")
                                      .Field<&RuntimeSetTrigger::onEntered>("onEntered");
    return info;
}

void RuntimeSetTrigger::OnWake() {
    Collider& trigger = *GetObject().Get<Collider>();
    Listen(trigger.onEntered, [this](const Ref<Collider>& other) { Enter(other); });
    Listen(trigger.onLeft, [this](const Ref<Collider>& other) { Leave(other); });
}

void RuntimeSetTrigger::OnEnabled() {
    // Goes by index and reads the size each time, because listeners run inside the loop and may
    // change visitors_.
    for (size_t i = 0; i < visitors_.size(); ++i) Announce(visitors_[i].object);
}

void RuntimeSetTrigger::OnDisabled() {
    for (size_t i = 0; set && i < visitors_.size(); ++i) set->Remove(visitors_[i].object);
}

void RuntimeSetTrigger::Refill() {
    for (size_t i = 0; set && IsActive() && i < visitors_.size(); ++i) set->Add(visitors_[i].object);
}

void RuntimeSetTrigger::Enter(const Ref<Collider>& collider) {
    // Climbs from the collider to the nearest object with the tag, so that a collider on a limb
    // counts for the whole animal.
    Ref<Transform> tagged = collider ? &collider->GetTransform() : nullptr;
    while (tagged && tagged->GetObject().tag != tag) tagged = tagged->Parent();
    if (!tagged) return;
    // Must be asked before the push, which would make every object look known. If colliders 7 and
    // 8 of one object enter, both are recorded but only 7 announces it.
    const bool isNew = !IsInside(tagged->GetObject());
    visitors_.push_back({collider.InstanceId(), tagged->GetObject()});
    if (isNew) Announce(tagged->GetObject());
}

void RuntimeSetTrigger::Leave(const Ref<Collider>& collider) {
    // Searches by collider and not by tag, so an object whose tag has changed inside is still
    // found.
    const auto found = std::ranges::find(visitors_, collider.InstanceId(), &Visitor::collider);
    if (found == visitors_.end()) return;
    const Ref<SceneObject> object = found->object;
    visitors_.erase(found);
    if (set && IsActive() && !IsInside(object)) set->Remove(object);
}

void RuntimeSetTrigger::Announce(const Ref<SceneObject>& object) {
    if (!IsActive() || !object) return;
    if (set) set->Add(object);
    onEntered.Raise(object);
}

bool RuntimeSetTrigger::IsInside(const Ref<SceneObject>& object) const {
    return object && std::ranges::count(visitors_, object, &Visitor::object) > 0;
}

}  // namespace tessary::engine
