#pragma once

#include <optional>

#include "engine/component.h"
#include "foundation/vectors.h"

namespace tessary::engine {

class AnimalController;

/// Detects that an animal is walking without making progress.
class StuckWatch {
public:
    /// Call it for each frame in which the animal tries to walk. True when it has tried long enough in one place.
    bool IsStuck(const Vector3& place, float seconds);

private:
    Vector3 place_{0, 0, 0};
    float secondsInVain_ = 0;
};

/// Steers an animal in a straight line to a target or position, and makes it hop over a fence or rock that blocks it.
/// The animal is on the same object or on an ancestor.
class AIControl : public Component {
public:
    static const ClassInfo& Class();
    void OnUpdate() override;
    void OnDisabled() override;

    /// That of the animal which the object is, or is a part of.
    static Ref<AIControl> Of(const SceneObject& object);

    /// With isMoving it walks to the target and stays with it from then on; without, it stands.
    void SetTarget(const Ref<Transform>& target, bool isMoving);
    /// Until it is sent elsewhere, it makes for this place as seen from the target, and not for the target itself.
    void KeepBeside(const Vector3& offset) { beside_ = offset; }
    /// These keep the target.
    void GoTo(const Vector3& position);
    void Stop();

    /// It walks to its target, or stays with it.
    bool IsFollowing() const { return isFollowing_; }
    /// It is where it was last sent.
    bool HasArrived() const { return hasArrived_; }
    /// Over the ground; infinite without a target.
    float DistanceToTarget() const;

    Ref<Transform> target;
    float stoppingDistance = 1.5f;  ///< from a target

private:
    void Steer(const Vector2& axis);
    void HopIfStuck(const Vector2& way);

    Ref<AnimalController> animal_;
    StuckWatch watch_;  ///< outlasts each order, for a chase is given anew in every round
    std::optional<Vector3> place_, beside_;
    bool isFollowing_ = false, hasArrived_ = false;
};

/// A stop on a patrol.
struct WayPoint : Component {
    static const ClassInfo& Class();

    Ref<Transform> next;
    float waitSeconds = 2;
};

}  // namespace tessary::engine
