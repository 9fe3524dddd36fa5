/*
 * Decides whether a scene object should be active and which components it accepts, and leaves the
 * changes themselves to the Lifecycle. SetActive stores the object's own flag and asks for a
 * refresh if it changed, while ShouldBeActive derives the wanted state from flag, parent and
 * scene. Add brings in missing required components before the requested one.
 */
#include "engine/scene_object.h"

#include <algorithm>
#include <utility>

#include "engine/describe.h"
#include "engine/lifecycle.h"

namespace tessary::engine {

const ClassInfo& SceneObject::Class() {
    static const ClassInfo info = Describe<SceneObject, Object>("OrvelEngine.GameObject")
                                      .Property<&SceneObject::Name, &SceneObject::SetName>("name")
                                      .Stored()
                                      .Property<&SceneObject::IsActiveSelf, &SceneObject::SetActive>("active")
                                      .Stored()
                                      .Field<&SceneObject::tag>("tag")
                                      .Field<&SceneObject::layer>("layer")
                                      .Field<&SceneObject::hideFlags>("hideFlags")
                                      .Method<&SceneObject::SetActive>("SetActive", "active");
    return info;
}

SceneObject::~SceneObject() {
    const auto lock = LockNames();
    if (transform_) transform_->object_ = nullptr;  // other code may keep only the transform's memory
}

bool SceneObject::ShouldBeActive() const {
    if (!isActiveSelf_ || isDying_) return false;
    // Reads the parent's current state, not its wanted one, so a parent must be updated before its
    // children. The scene matters only for objects without a parent.
    if (transform_->parent_) return transform_->parent_->object_->isActive_;
    // While its scene ends, an object can only stay active. One that creates itself again when it is destroyed would
    // otherwise keep the scene from ending.
    return scene_.IsLoaded() || (outlivesScene && isActive_);
}

// Climbs to the root, because a child's own flags may still be unset when only its parent has been
// marked.
bool SceneObject::IsDoomed() const {
    return isDestroyPending_ || isDying_ || (transform_->parent_ && transform_->parent_->object_->IsDoomed());
}

void SceneObject::SetActive(bool active) {
    // The new flag is stored before the refresh, so that callbacks see it. A destroyed object only
    // keeps the flag.
    if (std::exchange(isActiveSelf_, active) != active && IsAlive()) GetLifecycle().Refresh(*this);
}

bool SceneObject::Has(const ClassInfo& componentClass) const {
    return std::ranges::any_of(components_, [&](const Component* own) { return own->GetClass().IsA(componentClass); });
}

void SceneObject::CheckMayGet(const ClassInfo& componentClass) const {
    if (isDying_) throw MissingObjectException(Format("Components can no longer be added to {0}", *this));
    if (componentClass.isOnePerObject && Has(componentClass))
        throw InvalidOperationException(Format("{0} can have only one {1}", *this, componentClass.fullName));
}

Component& SceneObject::Add(const ClassInfo& componentClass) {
    CheckMayGet(componentClass);
    for (const auto required : componentClass.requirements) {
        if (Has(required())) continue;
        // The nested call also adds what the required class itself needs, and refreshes that
        // component before the dependent one exists.
        Add(required());
        // Checked again, because callbacks during the nested call may have destroyed this object
        // or added the requested component themselves.
        CheckMayGet(componentClass);
    }
    Component& component = GetLifecycle().AddComponent(*this, componentClass);
    GetLifecycle().Refresh(component);
    return component;
}

}  // namespace tessary::engine
