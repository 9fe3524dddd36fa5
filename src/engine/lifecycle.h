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

    // These create objects without running callbacks.
    SceneObject& CreateObject(std::string name);
    Component& AddComponent(SceneObject& object, const ClassInfo& componentClass);
    Asset& CreateAsset(const ClassInfo& assetClass, std::string name);
    /// Call it when all members of the asset have been loaded.
    void Enable(Asset& asset);

    /// Copies the object and its children. The copy has no parent and no scene, and references inside the tree point
    /// into the copy. Setters of the copy may have destroyed it when this returns.
    SceneObject& Copy(const SceneObject& source);

    /// Moves the object and its children to a parent or, if that is null, to the roots of a scene. Call Refresh
    /// afterwards.
    void Attach(SceneObject& object, Transform* parent, const Scene& scene);
    /// Activates or deactivates objects and their children according to their flags, parents and scenes. All objects
    /// that become active wake together, in the execution order of their classes.
    void Refresh(std::span<SceneObject* const> objects);
    void Refresh(SceneObject& object);
    /// The same for one component.
    void Refresh(Component& component);
    /// Replaces Refresh for an object that should be active but has stayed inactive under a dying parent.
    void CatchUp(SceneObject& object);

    void Destroy(Object& target, double delay);
    void DestroyNow(Object& target);
    /// Ends a frame: destroys the objects whose time has come, then frees the memory of destroyed ones.
    void DestroyDue();
    /// Calls OnQuit on the components that have woken.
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
    // The stages of a destruction after the deactivation. Those that return a value report whether any game code has
    // run.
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
    int deactivations_ = 0;  ///< the number of running calls; until it is 0, trees may be active only in part
};

}  // namespace tessary::engine
