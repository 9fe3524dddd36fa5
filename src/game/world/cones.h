#pragma once

#include <string>
#include <vector>

#include "engine/scene_object.h"
#include "engine/stored_event.h"

/// Two components detect objects in a cone in front of their own object. Each peer runs the detection locally.
namespace tessary::game {

struct Cone {
    /// Whether a point is inside, given its offset from the tip. The tip and the border are inside, and NaN is outside.
    bool Holds(const Vector3& offset) const;

    Vector3 forward;
    float angle;  ///< the full opening, in degrees
    float depth;
};

struct ObjectToCheck {
    static const engine::ClassInfo& Class();

    engine::Ref<engine::SceneObject> obj;
    bool includeChildren = false;  ///< if true, its direct children are watched instead
};

/// Reports every few seconds which of its objects have entered or left the cone, so that those outside can be paused.
class TransformFrustrumInvoker : public engine::Component {
public:
    using Objects = std::vector<engine::Ref<engine::SceneObject>>;
    static const engine::ClassInfo& Class();
    void OnStart() override;
    void OnUpdate() override;

    void UpdateExpandedObjectsList();
    void CheckObjectsInFrustum();

    // Listeners for the two events. The last two are only for local objects, because a networked object permanently
    // loses its entity when it is deactivated.
    void ActivateAnimal(engine::Ref<engine::SceneObject> obj);
    void DeactivateAnimal(engine::Ref<engine::SceneObject> obj);
    void ActivateObject(engine::Ref<engine::SceneObject> obj);
    void DeactivateObject(engine::Ref<engine::SceneObject> obj);

    float frustumAngle = 90, frustumRadius = 10;
    std::vector<ObjectToCheck> objectsToCheck;
    Objects expandedObjectsList;
    engine::StoredEvent<engine::Ref<engine::SceneObject>> OnObjectEnter, OnObjectExit;  ///< not for destroyed objects
    float checkInterval = 2;

private:
    engine::Routine ReportThoseOutside();

    Objects objectsInFrustum_, formerlyInside_;  ///< sorted by InstanceId; kept to reuse their memory
    float timer_ = 0;
    bool isChecking_ = false;
};

/// Reports when the first object with a tag enters the cone, and when the last one leaves.
class FrustrumDetector : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnStart() override { RefreshPotentialTargets(); }
    void OnUpdate() override;

    /// Searches the scenes for targets. OnUpdate calls it in every 60th frame.
    void RefreshPotentialTargets();
    bool IsInCone(const Vector3& targetPosition) const;

    float angle = 30, distance = 10;
    std::string targetTag = "Player";
    engine::StoredEvent<> onTargetEnter, onTargetExit;
    bool isTargetInCone = false;

private:
    std::vector<engine::Ref<engine::SceneObject>> potentialTargets_;
};

}  // namespace tessary::game
