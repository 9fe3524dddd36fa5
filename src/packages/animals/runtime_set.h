#pragma once

#include <string>
#include <vector>

#include "engine/asset.h"
#include "engine/component.h"
#include "engine/stored_event.h"

namespace tessary::engine {

class Collider;

/// A shared set of objects, such as the nearby items or the enemies with a health bar. Components can fill and read it
/// without knowing each other.
class RuntimeSet : public Asset {
public:
    static const ClassInfo& Class();

    /// Adds an object. Does nothing for a null reference or a member of the set.
    void Add(const Ref<SceneObject>& object);
    /// Removes an object, and all that have been destroyed.
    void Remove(const Ref<SceneObject>& object);
    /// Returns the oldest object that still exists, or none.
    Ref<SceneObject> First() const;
    /// Returns all objects in the order in which they were added. Some may have been destroyed.
    const std::vector<Ref<SceneObject>>& All() const { return all_; }

    Event<Ref<SceneObject>> onAdded;
    Event<> onEmptied;

private:
    std::vector<Ref<SceneObject>> all_;
};

/// While it is enabled, this component keeps a set filled with the tagged objects that are inside its object's trigger
/// collider.
class RuntimeSetTrigger : public Component {
public:
    static const ClassInfo& Class();
    void OnWake() override;
    void OnEnabled() override;
    void OnDisabled() override;

    /// Adds the objects that are still inside, although another component has removed them from the set.
    void Refill();

    Ref<RuntimeSet> set;       ///< may be none if only the event is needed
    std::string tag = "Item";  ///< the tag of the collider's object or of one of its parents
    StoredEvent<Ref<SceneObject>> onEntered;

private:
    struct Visitor {
        int64_t collider;
        Ref<SceneObject> object;
    };
    void Enter(const Ref<Collider>& collider);
    void Leave(const Ref<Collider>& collider);
    void Announce(const Ref<SceneObject>& object);
    bool IsInside(const Ref<SceneObject>& object) const;

    std::vector<Visitor> visitors_;
};

}  // namespace tessary::engine
