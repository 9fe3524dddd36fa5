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
    if (transform_) transform_->object_ = nullptr;  // somebody may keep the transform's memory alone
}

bool SceneObject::ShouldBeActive() const {
    if (!isActiveSelf_ || isDying_) return false;
    return transform_->parent_ ? transform_->parent_->object_->isActive_ : scene_.IsLoaded();
}

bool SceneObject::IsDoomed() const {
    return isDestroyPending_ || (transform_->parent_ && transform_->parent_->object_->IsDoomed());
}

void SceneObject::SetActive(bool active) {
    if (std::exchange(isActiveSelf_, active) != active) GetLifecycle().Refresh(*this);
}

Component& SceneObject::Add(const ClassInfo& componentClass) {
    if (isDying_) throw MissingObjectException(Format("{0} cannot get a component any more", *this));
    const auto has = [this](const ClassInfo& info) {
        return std::ranges::any_of(components_,
                                   [&](const Component* component) { return component->GetClass().IsA(info); });
    };
    if (componentClass.isOnePerObject && has(componentClass)) {
        throw InvalidOperationException(Format("{0} can have only one {1}", *this, componentClass.fullName));
    }
    for (const auto required : componentClass.requirements)
        if (!has(required())) Add(required());
    Component& component = GetLifecycle().AddComponent(*this, componentClass);
    GetLifecycle().Refresh(component);
    return component;
}

}  // namespace tessary::engine
