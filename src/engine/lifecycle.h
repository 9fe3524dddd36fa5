#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/component_steps.h"
#include "engine/routines.h"
#include "engine/scene_object.h"

namespace tessary::engine {

/// Where the objects of one engine come into being, wake, are switched on and off, and end, each with its callbacks in
/// their order. The engine's own: others use Engine, SceneObject, Component, Instantiate and Destroy.
class Lifecycle {
public:
    explicit Lifecycle(Engine& engine);

    Engine& engine;
    ComponentSteps steps;
    Routines routines;

    // What these make sleeps: no callback runs.
    SceneObject& CreateObject(std::string name);
    Component& AddComponent(SceneObject& object, const ClassInfo& componentClass);
    Asset& CreateAsset(const ClassInfo& assetClass, std::string name);
    /// The asset is complete.
    void Enable(Asset& asset);

    /// A copy of the object with all below it, hanging on nothing. References inside the tree point into the copy.
    SceneObject& Copy(const SceneObject& source);

    /// Hangs the object, with all below it, on a parent or, without one, on a scene. Refresh must follow.
    void Attach(SceneObject& object, Transform* parent, const Scene& scene);
    /// Makes objects and what is below them active or inactive, as their flags, parents and scenes now ask for. What
    /// wakes, wakes together, in the order of the classes.
    void Refresh(std::span<SceneObject* const> objects);
    void Refresh(SceneObject& object);
    /// The same for one component.
    void Refresh(Component& component);

    void Destroy(Object& target, double delay);
    void DestroyNow(Object& target);
    /// The end of a frame: destroys what is due, then frees what is gone.
    void DestroyDue();
    /// Tells the components that have woken that the game ends.
    void Quit(const std::vector<Ref<SceneObject>>& objects);

private:
    using CopyList = std::vector<std::pair<const Object*, Object*>>;

    template <class T>
    T& Create(const ClassInfo& info);
    void CopyStructure(const SceneObject& source, SceneObject& copy, CopyList& copies);
    void CopyValues(const SceneObject& source, SceneObject& copy, const ObjectMap& copies);
    void Activate(SceneObject& object, std::vector<Component*>& beginning);
    void Deactivate(SceneObject& object);
    void DestroyTree(SceneObject& object);
    void NotifyDestroyed(SceneObject& object, std::vector<SceneObject*>& tree);
    void NotifyDestroyed(Component& component);
    void Release(SceneObject& object);
    void Release(Component& component);
    void EndLife(Object& object);

    struct PendingDestroy {
        Ref<Object> target;
        double due;
    };
    std::vector<PendingDestroy> pendingDestroys_;
    std::vector<std::shared_ptr<Object>> destroyed_;  ///< destroyed, but perhaps still in use by a running callback
};

}  // namespace tessary::engine
