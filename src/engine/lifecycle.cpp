#include "engine/lifecycle.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

#include "engine/assets.h"
#include "engine/engine.h"
#include "engine/guarded_call.h"

namespace tessary::engine {
namespace {

/// A copy, because callbacks may add and destroy components.
std::vector<Component*> ComponentsInOrder(const SceneObject& object) {
    std::vector<Component*> components = object.Components();
    SortByExecutionOrder(components);
    return components;
}

void CheckDestroyable(const Object& target) {
    if (typeid(target) == typeid(Transform))
        throw InvalidOperationException(Format("{0} can only go with its object", target));
}

}  // namespace

Lifecycle::Lifecycle(Engine& engine) : engine(engine), routines(engine.clock) {}

template <class T>
T& Lifecycle::Create(const ClassInfo& info) {
    const auto object = info.createObject ? std::dynamic_pointer_cast<T>(info.createObject()) : nullptr;
    if (!object) throw ArgumentException(Format("A {0} cannot be made as a {1}", info.fullName, TypeName<T>()));
    if (dynamic_cast<void*>(object.get()) != object.get())
        throw InvalidOperationException(info.fullName + " must name its described base first");
    object->lifecycle_ = this;
    object->class_ = &info;
    object->self_ = object;
    return *object;
}

SceneObject& Lifecycle::CreateObject(std::string name) {
    SceneObject& object = Create<SceneObject>(SceneObject::Class());
    object.name_ = std::move(name);
    object.transform_ = KeepMemory(static_cast<Transform&>(AddComponent(object, Transform::Class())));
    return object;
}

Component& Lifecycle::AddComponent(SceneObject& object, const ClassInfo& componentClass) {
    Component& component = Create<Component>(componentClass);
    component.object_ = &object;
    object.components_.push_back(&component);
    return component;
}

Asset& Lifecycle::CreateAsset(const ClassInfo& assetClass, std::string name) {
    Asset& asset = Create<Asset>(assetClass);
    asset.name_ = std::move(name);
    return asset;
}

void Lifecycle::Enable(Asset& asset) {
    asset.isEnabled_ = true;
    RunCallback<&Asset::OnEnabled>(asset, "OnEnabled");
}

void Lifecycle::Attach(SceneObject& object, Transform* parent, const Scene& scene) {
    Transform& transform = *object.transform_;
    if (TransformList* const siblings = transform.Siblings()) siblings->Remove(transform);
    transform.parent_ = parent;
    const auto enter = [](auto& self, SceneObject& entering, const Scene& scene) -> void {
        entering.scene_ = scene;
        for (Transform* child = entering.transform_->children_.first; child; child = child->next_)
            self(self, *child->object_, scene);
    };
    if (object.scene_ != scene) enter(enter, object, scene);
    if (TransformList* const siblings = transform.Siblings()) siblings->Append(transform);
}

void Lifecycle::Refresh(SceneObject& object) {
    SceneObject* const one = &object;
    Refresh(std::span(&one, 1));
}

void Lifecycle::Refresh(std::span<SceneObject* const> objects) {
    std::vector<Component*> beginning;
    for (SceneObject* object : objects) {
        const bool shouldBeActive = object->ShouldBeActive();
        if (shouldBeActive && !object->isActive_) Activate(*object, beginning);
        if (!shouldBeActive && object->isActive_) Deactivate(*object);
    }
    SortByExecutionOrder(beginning);
    for (Component* component : beginning) Refresh(*component);
}

void Lifecycle::Activate(SceneObject& object, std::vector<Component*>& beginning) {
    object.isActive_ = true;
    beginning.insert(beginning.end(), object.components_.begin(), object.components_.end());
    for (Transform* child = object.transform_->children_.first; child; child = child->next_)
        if (child->object_->ShouldBeActive()) Activate(*child->object_, beginning);
}

/// Goes down object by object. Who is moved out by a callback before its turn stays as it is.
void Lifecycle::Deactivate(SceneObject& object) {
    object.isActive_ = false;
    for (Component* component : ComponentsInOrder(object)) {
        routines.StopAll(*component);
        Refresh(*component);
    }
    for (const Ref<Transform>& child : object.transform_->Children())
        if (child && child->parent_ == object.transform_.get()) Refresh(*child->object_);
}

void Lifecycle::Refresh(Component& component) {
    using enum Component::WakeState;
    if (component.isRunning_ && !component.IsActive()) {
        component.isRunning_ = false;
        steps.Leave(component);
        RunCallback<&Component::OnDisabled>(component, "OnDisabled");
        return;
    }
    if (component.wakeState_ == Asleep && component.MayBegin()) {
        component.wakeState_ = Waking;
        component.wakeState_ = RunCallback<&Component::OnWake>(component, "OnWake") ? Awake : Failed;
    }
    if (component.wakeState_ == Awake && !component.isRunning_ && component.isEnabled_ && component.MayBegin()) {
        component.isRunning_ = true;  // first, so that it may switch itself off in its OnEnabled
        steps.Join(component);
        RunCallback<&Component::OnEnabled>(component, "OnEnabled");
    }
}

void Lifecycle::Destroy(Object& target, double delay) {
    CheckDestroyable(target);
    const bool isNow = !(delay > 0);  // delays come from peers: not-a-number means now as well
    if (isNow) target.isDestroyPending_ = true;
    if (!std::isinf(delay) || isNow) pendingDestroys_.push_back({target, isNow ? 0 : engine.clock.Time() + delay});
}

void Lifecycle::DestroyNow(Object& target) {
    CheckDestroyable(target);
    if (!target.IsAlive() || target.isDying_) return;
    target.isDying_ = true;
    if (auto* object = dynamic_cast<SceneObject*>(&target)) {
        DestroyTree(*object);
    } else if (auto* component = dynamic_cast<Component*>(&target)) {
        NotifyDestroyed(*component);
        std::erase(component->object_->components_, component);
        Release(*component);
    } else if (auto* asset = dynamic_cast<Asset*>(&target)) {
        if (asset->isEnabled_) {
            RunCallback<&Asset::OnDisabled>(*asset, "OnDisabled");
            RunCallback<&Asset::OnDestroyed>(*asset, "OnDestroyed");
        }
        EndLife(*asset);
    }
}

void Lifecycle::DestroyTree(SceneObject& object) {
    Refresh(object);  // dying, it becomes inactive with all below it
    std::vector<SceneObject*> tree;
    NotifyDestroyed(object, tree);
    for (SceneObject* dying : tree)  // what a goodbye hung below them goes too
        for (const Ref<Transform>& child : dying->transform_->Children())
            if (child) DestroyNow(*child->object_);
    for (SceneObject* dying : tree | std::views::reverse) Release(*dying);  // from below, while positions can be told
}

void Lifecycle::NotifyDestroyed(SceneObject& object, std::vector<SceneObject*>& tree) {
    object.isDying_ = true;
    tree.push_back(&object);
    for (Component* component : ComponentsInOrder(object))
        if (!std::exchange(component->isDying_, true)) NotifyDestroyed(*component);
    for (const Ref<Transform>& child : object.transform_->Children())
        if (child && child->parent_ == object.transform_.get()) NotifyDestroyed(*child->object_, tree);
}

void Lifecycle::NotifyDestroyed(Component& component) {
    Refresh(component);  // dying, it is not active any more
    if (component.wakeState_ != Component::WakeState::Asleep)
        RunCallback<&Component::OnDestroyed>(component, "OnDestroyed");
}

/// Takes the object out of the hierarchy. Its placement, scene and transform stay readable for who keeps its memory.
void Lifecycle::Release(SceneObject& object) {
    Transform& transform = *object.transform_;
    if (transform.parent_) {
        const Vector3 position = transform.Position(), scale = transform.LossyScale();
        transform.localRotation_ = transform.Rotation();
        transform.localPosition_ = position;
        transform.localScale_ = scale;
    }
    if (TransformList* const siblings = transform.Siblings()) siblings->Remove(transform);
    transform.parent_ = nullptr;
    for (Component* component : std::exchange(object.components_, {})) Release(*component);
    EndLife(object);
}

void Lifecycle::Release(Component& component) {
    routines.StopAll(component);
    component.subscriptions_.Reset();
    component.tasks_.DropTasks();
    if (&component != component.object_->transform_.get())
        component.objectMemory_ = component.object_->shared_from_this();
    EndLife(component);
}

void Lifecycle::EndLife(Object& object) {
    object.EndLife();
    destroyed_.push_back(std::move(object.self_));
}

void Lifecycle::DestroyDue() {
    const double now = engine.clock.Time();
    const size_t count = pendingDestroys_.size();  // what the callbacks doom waits for the next frame
    for (size_t i = 0; i < count; ++i) {
        const Ref<Object> target = pendingDestroys_[i].target;
        if (target && pendingDestroys_[i].due <= now) DestroyNow(*target);
    }
    std::erase_if(pendingDestroys_, [](const PendingDestroy& pending) { return !pending.target; });
    std::exchange(destroyed_, {}).clear();
}

void Lifecycle::Quit(const std::vector<Ref<SceneObject>>& objects) {
    std::vector<Component*> hearing;
    for (const Ref<SceneObject>& object : objects)
        hearing.insert(hearing.end(), object->components_.begin(), object->components_.end());
    SortByExecutionOrder(hearing);
    for (Component* component : hearing)
        if (component->IsAlive() && component->wakeState_ != Component::WakeState::Asleep)
            RunCallback<&Component::OnQuit>(*component, "OnQuit");
}

SceneObject& Lifecycle::Copy(const SceneObject& source) {
    SceneObject& copy = CreateObject(source.name_);
    try {
        CopyList copies;
        CopyStructure(source, copy, copies);
        CopyValues(source, copy, ObjectMap(std::move(copies)));
    } catch (...) {
        DestroyNow(copy);
        throw;
    }
    return copy;
}

void Lifecycle::CopyStructure(const SceneObject& source, SceneObject& copy, CopyList& copies) {
    copies.emplace_back(&source, &copy);
    copies.emplace_back(source.transform_.get(), copy.transform_.get());
    for (const Component* component : source.components_ | std::views::drop(1))  // the transform is the first
        copies.emplace_back(component, &AddComponent(copy, component->GetClass()));
    for (const Transform* child = source.transform_->children_.first; child; child = child->next_) {
        SceneObject& childCopy = CreateObject(child->Name());
        Attach(childCopy, copy.transform_.get(), {});
        CopyStructure(*child->object_, childCopy, copies);
    }
}

void Lifecycle::CopyValues(const SceneObject& source, SceneObject& copy, const ObjectMap& copies) {
    CopyMembers(&copy, &source, SceneObject::Class(), copies);
    for (size_t i = 0; i < source.components_.size(); ++i)
        CopyMembers(copy.components_[i], source.components_[i], source.components_[i]->GetClass(), copies);
    const Transform* from = source.transform_->children_.first;
    for (Transform* to = copy.transform_->children_.first; to; to = to->next_, from = from->next_)
        CopyValues(*from->object_, *to->object_, copies);
}

}  // namespace tessary::engine
