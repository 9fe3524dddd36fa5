#pragma once

#include <string>
#include <vector>

#include "engine/class_info.h"
#include "engine/scene.h"
#include "engine/transform.h"

namespace tessary::engine {

/// Where to look for a component. Parents and children are searched from the object itself on, children depth first in
/// sibling order.
enum class Where { Here, Parents, Children };
/// Whether a search also looks at objects that are not active in their scene.
enum class Inactive { Skip, Include };

/// A scene object has a name, a place in the hierarchy, and components that give it behaviour. A template is a scene
/// object that belongs to no scene; its components never wake.
class SceneObject final : public Object {
public:
    static const ClassInfo& Class();
    ~SceneObject() override;

    const std::string& Name() const override { return name_; }
    void SetName(std::string name) { ChangeName(name_, std::move(name)); }
    std::string tag;
    std::string layer;
    /// Flags for tools. Bit 1 hides the object in their view of the hierarchy, and bit 32 keeps it across scene loads.
    /// 61 combines these with others that keep it out of saved scenes.
    int32_t hideFlags = 0;
    static constexpr int32_t HiddenInHierarchy = 1, KeptAcrossLoads = 32;
    /// Also keeps the object across scene loads, and active while its scene ends, but is not passed on to its copies.
    /// On networked objects, the toolkit sets it.
    bool outlivesScene = false;
    bool IsKeptAcrossLoads() const { return outlivesScene || hideFlags & KeptAcrossLoads; }

    Transform& GetTransform() const { return *transform_; }
    /// Returns the scene of the object, even after its destruction. The scene of a template is invalid.
    const Scene& GetScene() const { return scene_; }

    bool IsActiveSelf() const { return isActiveSelf_; }
    /// Whether the object and all its parents are active, in a loaded scene or below an object that outlives its scene.
    bool IsActive() const { return isActive_; }
    /// Runs all resulting callbacks before it returns.
    void SetActive(bool active);
    /// Whether the object or one of its parents is being destroyed, or will be at the end of this frame.
    bool IsDoomed() const;

    /// Adds a component, after the components that it requires. On an active object it wakes before this returns.
    /// Throws if the object has been destroyed or already has the only component of this class that is allowed.
    /// Callbacks of a required component may cause either.
    template <std::derived_from<Component> T>
    T& Add() {
        return static_cast<T&>(Add(ClassOf<T>()));
    }
    Component& Add(const ClassInfo& componentClass);
    /// The components in the order in which they were added. The transform is the first.
    const std::vector<Component*>& Components() const { return components_; }

    /// Returns the first component that is a T, which is a class or an interface. GetAll returns all of them.
    template <class T>
    Ref<T> Get(Where where = Where::Here, Inactive inactive = Inactive::Skip) const {
        Ref<T> found;
        VisitComponents<T>(where, inactive, [&](T& match) {
            found = match;
            return false;
        });
        return found;
    }
    template <class T>
    std::vector<Ref<T>> GetAll(Where where = Where::Here, Inactive inactive = Inactive::Skip) const {
        std::vector<Ref<T>> found;
        VisitComponents<T>(where, inactive, [&](T& match) {
            found.emplace_back(match);
            return true;
        });
        return found;
    }

private:
    friend class Lifecycle;
    friend class Component;
    friend class Scenes;
    friend class Transform;

    // These call the visitor until it returns false. They return whether it never did.
    template <class Visitor>
    bool VisitTree(Inactive inactive, Visitor&& visit) const;
    template <class T, class Visitor>
    bool VisitComponents(Visitor&& visit) const;
    template <class T, class Visitor>
    bool VisitComponents(Where where, Inactive inactive, Visitor&& visit) const;

    /// Whether it should be active according to its flag, parent and scene. IsActive follows once the callbacks have
    /// run.
    bool ShouldBeActive() const;
    bool Has(const ClassInfo& componentClass) const;
    void CheckMayGet(const ClassInfo& componentClass) const;

    std::string name_;
    std::shared_ptr<Transform> transform_;
    std::vector<Component*> components_;
    Scene scene_;
    bool isActiveSelf_ = true;
    bool isActive_ = false;
    const void* dyingWith_ = nullptr;  ///< identifies the last destruction that has reached the object
};

template <class Visitor>
bool SceneObject::VisitTree(Inactive inactive, Visitor&& visit) const {
    if ((isActive_ || inactive == Inactive::Include) && !visit(transform_->GetObject())) return false;
    for (const Transform* child = transform_->children_.first; child; child = child->next_)
        if (!child->GetObject().VisitTree(inactive, visit)) return false;
    return true;
}

template <class T, class Visitor>
bool SceneObject::VisitComponents(Visitor&& visit) const {
    for (Component* component : components_)
        if (T* match = dynamic_cast<T*>(component); match && !visit(*match)) return false;
    return true;
}

template <class T, class Visitor>
bool SceneObject::VisitComponents(Where where, Inactive inactive, Visitor&& visit) const {
    if (where == Where::Here) return VisitComponents<T>(visit);
    if (where == Where::Children)
        return VisitTree(inactive, [&](const SceneObject& object) { return object.VisitComponents<T>(visit); });
    for (const Transform* above = transform_.get(); above; above = above->parent_) {
        const SceneObject& object = above->GetObject();
        if ((object.isActive_ || inactive == Inactive::Include) && !object.VisitComponents<T>(visit)) return false;
    }
    return true;
}

}  // namespace tessary::engine
