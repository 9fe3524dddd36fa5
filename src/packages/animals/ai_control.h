#pragma once

#include <optional>

#include "engine/component.h"
#include "foundation/vectors.h"

namespace tessary::engine {

class AnimalController;

/// Steers an animal in a straight line to a target or position, and makes it hop over a fence or rock that blocks it.
/// The animal is on the same object or on an ancestor.
class AIControl : public Component {
public:
    static const ClassInfo& Class();
    void OnUpdate() override;
    void OnDisabled() override;

    /// Returns the control of the object's animal. The object may be a part of that animal.
    static Ref<AIControl> Of(const SceneObject& object);

    /// Sets the target. With isMoving the animal follows it, otherwise it stands still.
    void SetTarget(const Ref<Transform>& target, bool isMoving);
    /// Lets the animal walk to an offset from the target instead of the target itself, until it gets another order.
    void KeepBeside(const Vector3& offset) { beside_ = offset; }
    // These keep the target.
    void GoTo(const Vector3& position);
    void Stop();

    /// Whether it walks to its target or stays with it.
    bool IsFollowing() const { return isFollowing_; }
    /// Whether it has reached its last destination.
    bool HasArrived() const { return hasArrived_; }
    /// Returns the horizontal distance to the target, or infinity if there is none. It is divided by the mean scale of
    /// the two, so that large animals fight at a larger distance.
    float DistanceToTarget() const;

    Ref<Transform> target;
    float stoppingDistance = 1.5f;  ///< the distance from the target at which it stops

private:
    void Steer(const Vector2& axis);
    /// Whether the animal has hardly moved in the direction of its inputAxis for a second. Call it in each frame,
    /// before Steer changes the axis.
    bool IsStuck();

    Ref<AnimalController> animal_;
    Vector3 lastPlace_{0, 0, 0};  ///< where the animal was in the last frame
    float secondsInVain_ = 0;     ///< kept across orders, because a chase is ordered again in every round
    std::optional<Vector3> place_, beside_;
    std::optional<Vector3> unreachable_;  ///< the place beside the target at which it has given up
    bool isFollowing_ = false, hasArrived_ = false;
};

/// A stop on a patrol.
struct WayPoint : Component {
    static const ClassInfo& Class();

    Ref<Transform> next;
    float waitSeconds = 2;
};

}  // namespace tessary::engine
