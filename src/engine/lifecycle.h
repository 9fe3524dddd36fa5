#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/component_steps.h"
#include "engine/routines.h"
#include "engine/scene_object.h"

namespace tessary::engine {

/// The exception for any attempt to start something after the game has ended.
inline InvalidOperationException GameEndedException() { return InvalidOperationException("The game has ended."); }

/// Creates, wakes, enables, disables and destroys the objects of one engine, and runs their callbacks in order. It is
/// internal to the engine: other code uses Engine, SceneObject, Component, Instantiate and Destroy.
///
/// A callback may change or destroy any object. Every loop here therefore iterates over a snapshot and checks again
/// after each callback. Every stage of a destruction can be repeated: a nested destruction finishes whatever it finds
/// below its root.
class Lifecycle {
public:
    explicit Lifecycle(Engine& engine);

    Engine& engine;
    ComponentSteps steps;
    Routines routines;

    /// Whether the engine is running code of the game, in a frame or between two.
    bool IsInCallback() const { return callbackDepth_ > 0; }

    // What these make sleeps: no callback runs.
    SceneObject& CreateObject(std::string name);
    Component& AddComponent(SceneObject& object, const ClassInfo& componentClass);
    Asset& CreateAsset(const ClassInfo& assetClass, std::string name);
    /// The asset is complete.
    void Enable(Asset& asset);

    /// A copy of the object with all below it, hanging on nothing. References inside the tree point into the copy.
    /// Its own setters may have destroyed it.
    SceneObject& Copy(const SceneObject& source);

    /// Hangs the object, with all below it, on a parent or, without one, on a scene. Refresh must follow.
    void Attach(SceneObject& object, Transform* parent, const Scene& scene);
    /// Makes objects and what is below them active or inactive, as their flags, parents and scenes now ask for. What
    /// wakes, wakes together, in the order of the classes.
    void Refresh(std::span<SceneObject* const> objects);
    void Refresh(SceneObject& object);
    /// The same for one component.
    void Refresh(Component& component);
    /// In place of Refresh, for an object that should be active and was held back below a parent about to be destroyed.
    void CatchUp(SceneObject& object);

    void Destroy(Object& target, double delay);
    void DestroyNow(Object& target);
    /// The end of a frame: destroys what is due, then frees what is gone.
    void DestroyDue();
    /// Tells the components that have woken that the game ends.
    void Quit(const std::vector<Ref<SceneObject>>& objects);

private:
    friend class CallbackScope;
    struct ComponentBatch;
    struct DyingTree;
    struct CopyList;

    template <class T>
    T& Create(const ClassInfo& info);
    SceneObject& CreateObject(std::string name, size_t componentCount);
    void CopyStructure(const SceneObject& source, SceneObject& copy, CopyList& copies);

    void Activate(SceneObject& object, ComponentBatch& beginning);
    void Begin(ComponentBatch& beginning);
    void Deactivate(SceneObject& object);

    void DestroyTree(SceneObject& root);
    void DestroyAlone(Component& component);
    void DestroyAsset(Asset& asset);
    // The stages of a destruction that follow the deactivation. Those with an answer tell whether any code has run.
    void NotifyDestroyed(SceneObject& object, DyingTree& tree);
    bool NotifyChildren(SceneObject& object, DyingTree& tree);
    void NotifyDestroyed(Component& component);
    bool EndWork(const DyingTree& tree);
    bool EndWork(Component& component);
    void Release(SceneObject& object);
    void Release(Component& component);
    void EndLife(Object& object);

    struct PendingDestroy {
        Ref<Object> target;
        double due;
    };
    std::vector<PendingDestroy> pendingDestroys_;
    std::vector<std::shared_ptr<Object>> destroyed_;  ///< destroyed, but perhaps still in use by a running callback
    int callbackDepth_ = 0;
    int deactivations_ = 0;  ///< how many are under way: that long, something active may hang below what is not
};

}  // namespace tessary::engine
