/*
 * Compares what the engine does to objects with what was asked of it. Components pass their
 * callbacks to Hear, which checks them against their Life and updates it. The world announces new
 * objects through Know and intended destruction through Condemn and Doom: a condemned object may
 * go, while a doomed one must be gone after the next whole frame. BeginFrame and EndFrame have to
 * enclose a frame, CheckAtRest belongs between turns, and CheckNothingIsLeft comes after the end
 * of the game.
 */
#pragma once

#include <algorithm>
#include <deque>
#include <set>
#include <string>
#include <vector>

#include "engine/engine.h"

/// A randomised test of object lifecycles. The components in world.h perform random actions on any object from every
/// callback, and the model in this file checks the invariants. The program "lives" and a test run it.
namespace tessary::engine::lives {

enum class Call { Wake, Enable, Start, Fixed, Update, Late, Disable, Destroy, Quit };

/// The callbacks that one component has received so far.
struct Life {
    Ref<Component> component;
    bool hasWoken = false, hasFailed = false, isOn = false, hasStarted = false, hasQuit = false, hasEnded = false;
    bool isDueForUpdate = false;  ///< enabled since the frame began, and not updated yet
};

/// Tracks every object that was created and every request to destroy one. It stores the first failure, because the
/// engine would swallow an exception.
class Model {
public:
    const std::string& Fault() const { return fault_; }
    // Later failures are ignored, because they may merely follow from the first one.
    void Check(bool holds, std::string_view rule) {
        if (!holds && fault_.empty()) fault_ = rule;
    }
    void Check(bool holds, const Object& object, std::string_view rule) {
        if (!holds) Check(false, Format("{0}: {1}", object, rule));
    }

    Life& Know(Component& component) { return lives_.emplace_back(Life{component}); }
    void Know(SceneObject& object) {
        if (known_.insert(object.InstanceId()).second) objects_.emplace_back(object);
    }
    void Know(const Asset& asset) { assets_.emplace_back(asset); }
    void Know(const Scene& scene) { scenes_.push_back(scene); }
    void Know(const SceneOperation& operation) {
        operations_.push_back(operation);
        Know(operation.GetScene());
    }
    // Drops destroyed objects first, so the references can be followed. The result is the model's
    // own vector, which a call of Know may change during a loop over it.
    const std::vector<Ref<SceneObject>>& Objects() {
        std::erase(objects_, nullptr);
        return objects_;
    }
    const std::vector<Scene>& Scenes() const { return scenes_; }
    const std::vector<SceneOperation>& Operations() const { return operations_; }

    /// Records a request to destroy the target, now or later.
    void Condemn(const Object& target) { condemned_.insert(target.InstanceId()); }
    void Doom(Object& target) {
        Condemn(target);
        doomed_.emplace_back(target);
        ExcuseDoomed();
    }
    /// A component that is doomed before its first step misses that step, even if it is moved to safety in the same
    /// frame.
    void ExcuseDoomed() {
        // The flag is tested before the component is dereferenced. Hear clears it on Disable, so a
        // component that has gone is not touched.
        for (Life& life : lives_) life.isDueForUpdate = life.isDueForUpdate && !IsDoomed(*life.component);
    }
    void CondemnAll() { isEnding_ = true; }
    /// A destruction in progress may already include an inactive object, which is then destroyed wherever it is moved.
    void BeforeMove(const SceneObject& object) {
        // The object takes its permission to go along. If an inactive child of a condemned parent
        // were moved without its own mark, its new ancestors would not explain its end, and
        // CheckFarewell would report a destruction without a request.
        if (!object.IsActive() && MayGo(object)) Condemn(object);
    }

    void Hear(Life& life, const Component& component, Call call);
    void BeginFrame();
    void EndFrame();
    /// Checks the rules that hold whenever no callback is running.
    void CheckAtRest();
    void CheckNothingIsLeft();

private:
    template <class Test>
    static bool ItOrAbove(const SceneObject& object, Test test) {
        const Ref<Transform> parent = object.GetTransform().Parent();
        return test(object) || (parent && ItOrAbove(parent->GetObject(), test));
    }
    bool IsCondemned(const Object& target) const { return condemned_.contains(target.InstanceId()); }
    bool MayGo(const SceneObject& object) const {
        return isEnding_ || !object.GetScene().IsLoaded() ||
               ItOrAbove(object, [&](const Object& it) { return IsCondemned(it); });
    }
    bool IsDoomed(const Component& component) const {
        const auto isDoomed = [&](const Object& it) {
            return std::ranges::count(doomed_, it.InstanceId(), &Ref<Object>::InstanceId) > 0;
        };
        return isDoomed(component) || ItOrAbove(component.GetObject(), isDoomed);
    }
    void CheckFarewell(const Component& component);
    void CheckPlace(SceneObject& object);
    void CheckLife(const Life& life);

    std::string fault_;
    // A deque, because each actor keeps a reference to its Life while more are added at the end.
    std::deque<Life> lives_;
    std::vector<Ref<SceneObject>> objects_;
    std::vector<Ref<const Asset>> assets_;
    std::vector<Scene> scenes_;
    std::vector<SceneOperation> operations_;
    // IDs instead of references, so that a target can still be looked up while it is being
    // destroyed.
    std::set<int64_t> known_, condemned_;
    std::vector<Ref<Object>> doomed_;  ///< to be destroyed at the end of a frame
    // Marks off the part of doomed_ that EndFrame checks. If 2 objects were doomed before the
    // frame and 1 during it, only the first 2 must be gone; the third has until the end of the
    // next frame.
    size_t doomedBeforeFrame_ = 0;
    bool isEnding_ = false;
};

inline void Model::Hear(Life& life, const Component& component, Call call) {
    const auto check = [&](bool holds, std::string_view rule) { Check(holds, component, rule); };
    check(component.IsAlive() && !life.hasEnded, "called after its end");
    // The exchange returns whether it had woken before. That must be false for Wake and true for
    // the other calls, so an Enable that comes first fails, as does a second Wake.
    check(std::exchange(life.hasWoken, true) == (call != Call::Wake), "it wakes first, and once");
    switch (call) {
        case Call::Wake:
            return check(component.GetObject().IsActive() && !IsDoomed(component), "woken when nothing may begin");
        case Call::Enable:
            // A component whose OnWake has thrown must never be enabled.
            check(component.IsActive() && !life.hasFailed && !IsDoomed(component), "enabled when nothing may begin");
            return check(!std::exchange(life.isOn, true), "enabled twice");
        case Call::Start:
            check(life.isOn && !IsDoomed(component), "started when nothing may begin");
            return check(!std::exchange(life.hasStarted, true), "started twice");
        case Call::Update:
            life.isDueForUpdate = false;
            [[fallthrough]];
        case Call::Fixed:
        case Call::Late:
            return check(life.isOn && life.hasStarted && component.IsActive(), "a step while it is not running");
        case Call::Disable:
            life.isDueForUpdate = false;
            // It must have been enabled before, and must already count as inactive when it is
            // told.
            return check(std::exchange(life.isOn, false) && !component.IsActive(), "disabled without cause");
        case Call::Destroy:
            life.hasEnded = true;
            check(!life.isOn, "destroyed while it is on");
            return CheckFarewell(component);
        case Call::Quit:
            return check(!std::exchange(life.hasQuit, true), "told twice that the game ends");
    }
}

inline void Model::CheckFarewell(const Component& component) {
    if (IsCondemned(component)) return;  // it may have been destroyed without its object
    const SceneObject& object = component.GetObject();
    Check(MayGo(object), component, "destroyed without a request");
    // The search covers the object and everything below it but skips what is inactive. It must
    // find nothing, so the whole tree is switched off before the first farewell.
    Check(!object.Get<Transform>(Where::Children, Inactive::Skip), component, "destroyed before its tree is inactive");
}

inline void Model::BeginFrame() {
    std::erase(doomed_, nullptr);
    doomedBeforeFrame_ = doomed_.size();
    // Only components that have already started are owed an update. One that starts during the
    // frame is not missed by EndFrame.
    for (Life& life : lives_) life.isDueForUpdate = life.isOn && life.hasStarted && !IsDoomed(*life.component);
}

inline void Model::EndFrame() {
    for (size_t i = 0; i < doomedBeforeFrame_; ++i) Check(!doomed_[i], "something doomed has outlived the frame");
    for (const Life& life : lives_)
        if (life.isDueForUpdate) Check(false, *life.component, "it has missed an update");
}

inline void Model::CheckAtRest() {
    for (const Ref<SceneObject>& object : Objects()) CheckPlace(*object);
    for (const Life& life : lives_) CheckLife(life);
    for (const Scene& scene : scenes_)
        for (const Ref<SceneObject>& root : scene.Roots())
            Check(root && root->GetScene() == scene && !root->GetTransform().Parent(), "a scene has a false root");
}

inline void Model::CheckPlace(SceneObject& object) {
    const auto check = [&](bool holds, std::string_view rule) { Check(holds, object, rule); };
    Transform& transform = object.GetTransform();
    const Scene& scene = object.GetScene();
    const std::vector<Ref<Transform>> children = transform.Children();
    check(children.size() == transform.ChildCount(), "it miscounts its children");
    for (const Ref<Transform>& child : children) check(child && child->Parent() == &transform, "it has a false child");
    check(scene.IsValid() || scene == Scene(), "it has outlived its scene");
    if (const Ref<Transform> parent = transform.Parent()) {
        check(std::ranges::count(parent->Children(), Ref(transform)) == 1, "its parent does not know it");
        check(parent->GetObject().GetScene() == scene, "it is in another scene than its parent");
        check(object.IsActive() == (object.IsActiveSelf() && parent->GetObject().IsActive()), "wrongly (in)active");
    } else {
        // An empty reference can mean no parent or a destroyed one. Only the ID tells them apart:
        // it is 0 for no parent.
        check(transform.Parent().InstanceId() == 0, "its parent has been destroyed");
        check(scene == Scene() || std::ranges::count(scene.Roots(), Ref(object)) == 1, "its scene does not know it");
        // While a scene is valid but not loaded, its roots may be active or not.
        const bool isUnloading = scene.IsValid() && !scene.IsLoaded();
        check(object.IsActive() == (object.IsActiveSelf() && scene.IsLoaded()) || isUnloading, "wrongly (in)active");
    }
    for (const Component* component : object.Components()) {
        // Compares exact classes, so a derived class is counted apart from its base: an Early
        // beside an Actor is not a second Actor.
        const auto count = std::ranges::count(object.Components(), &component->GetClass(),
                                              [](const Component* other) { return &other->GetClass(); });
        check(component->IsAlive(), "it lists a dead component");
        check(count == 1 || !component->GetClass().isOnePerObject, "it has two of a class that allows one");
    }
}

inline void Model::CheckLife(const Life& life) {
    // A component that never woke may vanish silently, since both flags are false. One that woke
    // must have heard Destroy, or the flags differ and the check fails.
    if (!life.component) return Check(life.hasEnded == life.hasWoken, "a component has gone without OnDestroyed");
    const Component& component = *life.component;
    const auto check = [&](bool holds, std::string_view rule) { Check(holds, component, rule); };
    check(!life.hasEnded, "alive after its end");
    check(std::ranges::count(component.GetObject().Components(), &component) == 1, "its object does not know it");
    check(!life.isOn || component.IsActive(), "on although it is not active");
    // What is doomed need not wake or be enabled any more, so the last two rules are skipped.
    if (IsDoomed(component)) return;
    check(life.hasWoken || !component.GetObject().IsActive(), "it has not woken");
    check(life.isOn || life.hasFailed || !component.IsActive(), "it has not been enabled");
}

inline void Model::CheckNothingIsLeft() {
    Check(Objects().empty(), "an object has outlived the game");
    Check(std::ranges::none_of(lives_, [](const Life& life) { return bool(life.component); }), "a component is left");
    Check(std::ranges::count(assets_, nullptr) == std::ssize(assets_), "an asset has outlived the game");
    Check(std::ranges::none_of(scenes_, &Scene::IsValid), "a scene has outlived the game");
    // This includes loads that were started without activation and never told to go on.
    Check(std::ranges::all_of(operations_, &SceneOperation::IsDone), "a load or unload never ends");
}

}  // namespace tessary::engine::lives
