/*
 * Takes objects through their lives: Create builds them, Attach places them, Refresh wakes or
 * disables them, and DestroyNow takes them apart. Refresh for objects sets their activity and
 * gathers components, and Refresh for one component then decides which callback is due. A
 * destruction notifies first, then ends running work, and releases the objects last. Their memory
 * moves to destroyed_, which DestroyDue empties. Callbacks can re-enter this code, so state such
 * as isRunning_ changes before the callback it belongs to.
 */
#include "engine/lifecycle.h"

#include <algorithm>
#include <boost/container/small_vector.hpp>
#include <cmath>
#include <ranges>
#include <utility>

#include "engine/assets.h"
#include "engine/engine.h"
#include "engine/guarded_call.h"

namespace tessary::engine {
namespace {

/// A list for snapshots, which are taken whenever an object is created or destroyed and are usually short.
template <class T>
using Few = boost::container::small_vector<T*, 16>;

void CheckDestroyable(const Object& target) {
    if (&target.GetClass() == &Transform::Class())
        throw InvalidOperationException(Format("{0} can only be destroyed with its object", target));
}

}  // namespace

/// A snapshot of the components that get a callback, because callbacks may add and destroy components.
struct Lifecycle::ComponentBatch {
    ComponentBatch() = default;
    explicit ComponentBatch(const SceneObject& object) { Add(object); }

    void Add(const SceneObject& object) {
        for (Component* component : object.components_) components.push_back(component);
    }
    // The sort is stable, so components of equal order keep the order in which they were gathered:
    // A, B and C with orders 0, -5 and 0 become B, A, C. The check first spares the sort in lists
    // that are already in order.
    const Few<Component>& InOrder() {
        const auto order = [](const Component* component) { return component->GetClass().executionOrder; };
        if (!std::ranges::is_sorted(components, {}, order)) std::ranges::stable_sort(components, {}, order);
        return components;
    }

    // Plain pointers suffice, because a component that a callback destroys stays in memory until
    // DestroyDue.
    Few<Component> components;
};

/// The objects that one destruction has reached. They are destroyed even if a callback moves them elsewhere.
struct Lifecycle::DyingTree {
    Few<SceneObject> objects;
};

/// Originals with their copies, in the order of the hierarchy. Setters may change both trees while it is walked.
struct Lifecycle::CopyList {
    boost::container::small_vector<std::pair<const Object*, Object*>, 16> pairs;
};

Lifecycle::Lifecycle(Engine& engine) : engine(engine), routines(engine.clock) {}

template <class T>
T& Lifecycle::Create(const ClassInfo& info) {
    if (!info.createObject || !info.IsA(T::Class()))
        throw ArgumentException(Format("A {0} cannot be created as a {1}", info.fullName, TypeName<T>()));
    std::shared_ptr<Object> made = info.createObject();
    Object& object = *made;
    // The cast to void* gives the start of the whole object. It differs from the Object part if,
    // for example, another base with virtual functions is named first, and such a class is
    // rejected.
    if (dynamic_cast<void*>(&object) != &object)
        throw InvalidOperationException(info.fullName + " must name its described base first");
    object.lifecycle_ = this;
    object.class_ = &info;
    // The object owns itself from here until EndLife. Without this it would be freed on return,
    // because components_ and the returned reference do not own it.
    object.self_ = std::move(made);
    return static_cast<T&>(object);
}

SceneObject& Lifecycle::CreateObject(std::string name) { return CreateObject(std::move(name), 1); }

SceneObject& Lifecycle::CreateObject(std::string name, size_t componentCount) {
    SceneObject& object = Create<SceneObject>(SceneObject::Class());
    object.name_ = std::move(name);
    // The count includes the transform, which is added first. Other code relies on that place when
    // it skips the first component.
    object.components_.reserve(componentCount);
    // Only the object owns its transform, so both have the same lifetime.
    object.transform_ = std::static_pointer_cast<Transform>(std::move(AddComponent(object, Transform::Class()).self_));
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
    // A setter may have destroyed the asset while its members were loaded.
    if (!asset.IsAlive()) return;
    const CallbackScope scope(*this);
    // Set before the call, so that an OnEnabled that destroys its asset is still followed by
    // OnDisabled.
    asset.isEnabled_ = true;
    RunCallback<&Asset::OnEnabled>(asset, "OnEnabled");
}

void Lifecycle::Attach(SceneObject& object, Transform* parent, const Scene& scene) {
    Transform& transform = *object.transform_;
    // The old list must be found before parent_ and scene_ change, and the new one after.
    if (TransformList* const siblings = transform.Siblings()) siblings->Remove(transform);
    transform.parent_ = parent;
    // Gives the scene to the whole subtree. The lambda receives itself as an argument to be able
    // to recurse. No callback runs here, so the live child list can be followed.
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
    const CallbackScope scope(*this);
    // Gathers from all objects before anything wakes, so execution order holds across them: if the
    // first object has a component of order 10 and the second one of order 0, the second wakes
    // first.
    ComponentBatch beginning;
    for (SceneObject* object : objects) {
        if (object->ShouldBeActive()) {
            // An object that is already active is walked again during a deactivation, because its
            // children may not have the same state yet.
            if (!object->isActive_ || deactivations_ > 0) Activate(*object, beginning);
        } else if (object->isActive_ || deactivations_ > 0) {
            Deactivate(*object);
        }
    }
    Begin(beginning);
}

void Lifecycle::CatchUp(SceneObject& object) {
    ComponentBatch beginning;
    // Does not ask ShouldBeActive for the object itself, which is up to the caller. Activate still
    // asks it for the children.
    Activate(object, beginning);
    Begin(beginning);
}

// Only sets flags and gathers components. The whole tree is thus marked active before Begin runs
// the first callback.
void Lifecycle::Activate(SceneObject& object, ComponentBatch& beginning) {
    object.isActive_ = true;
    for (Component* component : object.components_ | std::views::drop(1))  // a transform has no callbacks
        beginning.components.push_back(component);
    for (Transform* child = object.transform_->children_.first; child; child = child->next_)
        if (child->object_->ShouldBeActive()) Activate(*child->object_, beginning);
}

void Lifecycle::Begin(ComponentBatch& beginning) {
    // Refresh checks each component anew, because an earlier callback in the batch may have
    // disabled or destroyed it.
    for (Component* component : beginning.InOrder()) Refresh(*component);
}

/// Goes through the tree object by object. An object that a callback moves out of the tree in time is left unchanged.
void Lifecycle::Deactivate(SceneObject& object) {
    // A counter, because calls nest through children and through callbacks. While it is above 0,
    // Refresh does not take isActive_ as proof of the state below an object.
    ++deactivations_;
    object.isActive_ = false;
    ComponentBatch ending(object);
    for (Component* component : ending.InOrder()) {
        if (object.isActive_) break;  // a callback has activated it again
        // Routines stop before OnDisabled runs.
        if (component->hasWork_) routines.StopAll(*component);
        if (component->isRunning_) Refresh(*component);
    }
    for (const Ref<Transform>& child : object.transform_->Children())
        if (child && child->parent_ == object.transform_.get() && !object.isActive_) Deactivate(*child->object_);
    --deactivations_;
}

void Lifecycle::Refresh(Component& component) {
    using enum Component::WakeState;
    const CallbackScope scope(*this);
    // OnDisabled runs only for a component that is running, so it pairs with an earlier OnEnabled.
    if (component.isRunning_ && !component.IsActive()) {
        component.isRunning_ = false;
        steps.Leave(component);
        RunCallback<&Component::OnDisabled>(component, "OnDisabled");
        return;
    }
    if (component.wakeState_ == Asleep && component.MayBegin()) {
        // Waking keeps a nested Refresh from calling OnWake again, or OnEnabled before OnWake has
        // returned. If OnWake throws, the state becomes Failed, which is not left here, so
        // OnEnabled never follows.
        component.wakeState_ = Waking;
        component.wakeState_ = RunCallback<&Component::OnWake>(component, "OnWake") ? Awake : Failed;
    }
    // Checks everything again, because OnWake may have disabled or destroyed the component. A
    // component with isEnabled_ off can wake above but stops here.
    if (component.wakeState_ == Awake && !component.isRunning_ && component.isEnabled_ && component.MayBegin()) {
        component.isRunning_ = true;  // before the call, so that OnEnabled can disable the component
        steps.Join(component);
        RunCallback<&Component::OnEnabled>(component, "OnEnabled");
    }
}

void Lifecycle::Destroy(Object& target, double delay) {
    CheckDestroyable(target);
    const bool isNow = !(delay > 0);  // also for not-a-number, because delays may come from peers
    if (isNow) target.isDestroyPending_ = true;
    // At time 10, a delay of 2 gives 12, and a delay of 0 or less gives 0, which is due at the
    // next DestroyDue. Positive infinity is not recorded, so it never comes due. Negative infinity
    // counts as now.
    if (!std::isinf(delay) || isNow) pendingDestroys_.push_back({target, isNow ? 0 : engine.clock.Time() + delay});
}

void Lifecycle::DestroyNow(Object& target) {
    CheckDestroyable(target);
    // A repeated or nested call for the same target ends here. NotifyDestroyed sets the flag too,
    // for what it reaches below a root.
    if (std::exchange(target.isDying_, true)) return;
    const CallbackScope scope(*this);
    const ClassInfo& info = target.GetClass();
    if (info.IsA(SceneObject::Class())) return DestroyTree(static_cast<SceneObject&>(target));
    if (info.IsA(Component::Class())) return DestroyAlone(static_cast<Component&>(target));
    // Create makes scene objects, components and assets, so an asset is what remains for this
    // cast.
    DestroyAsset(static_cast<Asset&>(target));
}

void Lifecycle::DestroyTree(SceneObject& root) {
    Refresh(root);  // deactivates the dying object and its children
    DyingTree tree;
    NotifyDestroyed(root, tree);
    // Repeats until a round finds no new child and ends no work. If ending a routine attaches an
    // object, the next round notifies it, and a later one ends its work. The index loop allows the
    // list to grow.
    for (bool hasCodeRun = true; hasCodeRun;) {  // objects that such code attaches to the tree are destroyed too
        hasCodeRun = false;
        for (size_t i = 0; i < tree.objects.size(); ++i) hasCodeRun |= NotifyChildren(*tree.objects[i], tree);
        if (!hasCodeRun) hasCodeRun = EndWork(tree);
    }
    // Parents precede their children in the list, but Release frees children first and skips them
    // when their turn comes.
    for (SceneObject* object : tree.objects) Release(*object);
}

void Lifecycle::DestroyAlone(Component& component) {
    NotifyDestroyed(component);
    while (EndWork(component)) continue;
    // Finds nothing if the object was released in the meantime, because that clears its list.
    std::erase(component.object_->components_, &component);
    Release(component);
}

void Lifecycle::DestroyAsset(Asset& asset) {
    // An asset that was never enabled gets neither callback.
    if (asset.isEnabled_) {
        RunCallback<&Asset::OnDisabled>(asset, "OnDisabled");
        RunCallback<&Asset::OnDestroyed>(asset, "OnDestroyed");
    }
    EndLife(asset);
}

void Lifecycle::NotifyDestroyed(SceneObject& object, DyingTree& tree) {
    object.isDying_ = true;
    // Marks which tree reached the object. If a callback destroys the parent of a dying root, the
    // nested tree has another address and goes through that root again, while destroyedCall_
    // prevents a second OnDestroyed.
    object.dyingWith_ = &tree;
    tree.objects.push_back(&object);
    ComponentBatch ending(object);
    for (Component* component : ending.InOrder()) NotifyDestroyed(*component);
    NotifyChildren(object, tree);
}

bool Lifecycle::NotifyChildren(SceneObject& object, DyingTree& tree) {
    // Comparing sizes also counts grandchildren that the recursion has added.
    const size_t before = tree.objects.size();
    for (const Ref<Transform>& child : object.transform_->Children())
        if (child && child->parent_ == object.transform_.get() && child->object_->dyingWith_ != &tree)
            NotifyDestroyed(*child->object_, tree);
    return tree.objects.size() > before;
}

void Lifecycle::NotifyDestroyed(Component& component) {
    using enum Component::DestroyedCall;
    component.isDying_ = true;
    // Lets OnDisabled run before OnDestroyed.
    if (component.isRunning_) Refresh(component);
    if (component.destroyedCall_ != Pending) return;
    component.destroyedCall_ = Running;
    // A component whose OnWake failed still gets OnDestroyed. One that has never woken does not.
    if (component.wakeState_ != Component::WakeState::Asleep)
        RunCallback<&Component::OnDestroyed>(component, "OnDestroyed");
    component.destroyedCall_ = Over;
    // Usually the object is still alive and a later stage releases the component. If OnDestroyed
    // destroyed the object, Release skipped this component because its call was running, so it is
    // finished here.
    if (component.object_->IsAlive()) return;
    while (EndWork(component)) continue;  // its object has been destroyed in the meantime, without this component
    Release(component);
}

bool Lifecycle::EndWork(const DyingTree& tree) {
    bool hasCodeRun = false;
    // Uses |= so that work ends in each component even after one has reported some. Components are
    // indexed because code that runs here may add more.
    for (const SceneObject* object : tree.objects)
        for (size_t i = 0; i < object->components_.size(); ++i) hasCodeRun |= EndWork(*object->components_[i]);
    return hasCodeRun;
}

/// Ends routines, handlers and tasks. The destructors of their variables are game code, like any callback.
bool Lifecycle::EndWork(Component& component) {
    // Leaves a component alone while its OnDestroyed runs; NotifyDestroyed or a later round ends
    // its work. The flag is cleared first, so that work started by the destructors can set it
    // again and be found in the next round.
    if (component.destroyedCall_ == Component::DestroyedCall::Running || !std::exchange(component.hasWork_, false))
        return false;
    routines.StopAll(component);
    component.subscriptions_.Reset();
    component.tasks_.DropTasks();
    return true;
}

/// Takes the object out of the hierarchy. Its placement, scene and transform stay readable through KeepMemory.
void Lifecycle::Release(SceneObject& object) {
    if (!object.IsAlive()) return;
    Transform& transform = *object.transform_;
    // Each release removes the child from this list, so the loop ends when the list is empty.
    while (transform.children_.last)
        Release(*transform.children_.last->object_);  // while positions can still be computed
    // Turns world values into local ones, because the parent is about to go. A child at local (1,
    // 0, 0) under an unrotated, unscaled parent at (10, 0, 0) gets (11, 0, 0). Position and scale
    // are read before any local field changes.
    if (transform.parent_) {
        const Vector3 position = transform.Position(), scale = transform.LossyScale();
        transform.localRotation_ = transform.Rotation();
        transform.localPosition_ = position;
        transform.localScale_ = scale;
    }
    // Must precede the change of parent_, which helps to determine the list.
    if (TransformList* const siblings = transform.Siblings()) siblings->Remove(transform);
    transform.parent_ = nullptr;
    for (Component* component : object.components_) Release(*component);
    object.components_.clear();
    EndLife(object);
}

void Lifecycle::Release(Component& component) {
    if (!component.IsAlive() || component.destroyedCall_ == Component::DestroyedCall::Running) return;
    // Keeps the object's memory as long as the component's. The transform is left out, because the
    // object owns it and the two would keep each other alive.
    if (&component != component.object_->transform_.get())
        component.objectMemory_ = component.object_->shared_from_this();
    EndLife(component);
}

void Lifecycle::EndLife(Object& object) {
    object.EndLife();
    // A transform has no self_, as its object took it over in CreateObject, so it is freed with
    // the object.
    if (object.self_) destroyed_.push_back(std::move(object.self_));
}

void Lifecycle::DestroyDue() {
    const double now = engine.clock.Time();
    const size_t count = pendingDestroys_.size();  // objects that callbacks destroy wait for the next frame
    for (size_t i = 0; i < count; ++i) {
        // Copies the reference, because DestroyNow runs callbacks that may extend the vector and
        // move its entries.
        const Ref<Object> target = pendingDestroys_[i].target;
        if (target && pendingDestroys_[i].due <= now) DestroyNow(*target);
    }
    // Removes entries by their dead targets and not by position. Requests added during the loop
    // stay, and a target listed twice loses both entries.
    std::erase_if(pendingDestroys_, [](const PendingDestroy& pending) { return !pending.target; });
    // Empties the slot before the destructor runs, and reads the size again each time, so objects
    // added meanwhile are freed in the same pass.
    for (size_t i = 0; i < destroyed_.size(); ++i)
        std::exchange(destroyed_[i], nullptr);  // a destructor may add objects
    destroyed_.clear();
}

void Lifecycle::Quit(const std::vector<Ref<SceneObject>>& objects) {
    ComponentBatch hearing;
    // Gathers everything before the first call, so that execution order holds across the whole
    // game. The check for life below covers components that an earlier OnQuit has destroyed.
    for (const Ref<SceneObject>& object : objects) hearing.Add(*object);
    for (Component* component : hearing.InOrder())
        if (component->IsAlive() && component->wakeState_ != Component::WakeState::Asleep)
            RunCallback<&Component::OnQuit>(*component, "OnQuit");
}

SceneObject& Lifecycle::Copy(const SceneObject& source) {
    const CallbackScope scope(*this);
    SceneObject& copy = CreateObject(source.name_, source.components_.size());
    try {
        CopyList list;
        // Builds the whole tree before copying any member, so that a reference from the root to a
        // child's component already finds its copy in the map.
        CopyStructure(source, copy, list);
        const ObjectMap copies({list.pairs.begin(), list.pairs.end()});
        for (const auto& [from, to] : list.pairs) CopyMembers(to, from, to->GetClass(), copies);
    } catch (...) {
        // Removes the partly filled copy, then passes the exception on. If a setter has already
        // destroyed it, this does nothing.
        DestroyNow(copy);
        throw;
    }
    return copy;
}

void Lifecycle::CopyStructure(const SceneObject& source, SceneObject& copy, CopyList& copies) {
    copies.pairs.emplace_back(&source, &copy);
    // The copy already has a transform from CreateObject, so it is paired here and skipped below.
    copies.pairs.emplace_back(source.transform_.get(), copy.transform_.get());
    for (const Component* component : source.components_ | std::views::drop(1))  // the transform is the first
        copies.pairs.emplace_back(component, &AddComponent(copy, component->GetClass()));
    for (const Transform* child = source.transform_->children_.first; child; child = child->next_) {
        SceneObject& childCopy = CreateObject(child->Name(), child->object_->components_.size());
        // The child gets no scene yet. Attaching the root later passes the scene down to it.
        Attach(childCopy, copy.transform_.get(), {});
        CopyStructure(*child->object_, childCopy, copies);
    }
}

}  // namespace tessary::engine
