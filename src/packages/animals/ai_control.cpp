/*
 * Turns an order to follow, go to a place or stop into the input axis of an animal. While there is
 * an order, OnUpdate works out the goal, checks for arrival, sets the axis through Steer, and lets
 * a blocked animal leap or, beside its target, give up for now. New orders begin with Stop, which
 * clears the earlier place and offset, so KeepBeside must come after SetTarget.
 */
#include "packages/animals/ai_control.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine/scene_object.h"
#include "packages/animals/animal_controller.h"

namespace tessary::engine {
namespace {

constexpr float nearEnoughToPlace = 0.2f;
constexpr float slack = 0.5f;  ///< how far a target may move away before the animal follows again
/// The animal slows down over the last metre, so that it keeps pace with a slower target instead of stopping
/// repeatedly.
constexpr float slowingDistance = 1, slowestPace = 0.35f;
constexpr float leastSpeed = 0.5f, secondsUntilHop = 1, lengthOfHop = 2;

Vector2 WayOverGround(const Vector3& from, const Vector3& to) { return {to.x - from.x, to.z - from.z}; }

}  // namespace

const ClassInfo& AIControl::Class() {
    static const ClassInfo info = Describe<AIControl, Component>("OrvelEngine.AIControl")
                                      .ExecutionOrder(-10)  // before the animal moves
                                      .Field<&AIControl::target>("target")
                                      .Field<&AIControl::stoppingDistance>("stoppingDistance")
                                      .Method<&AIControl::Stop>("Stop");
    return info;
}

Ref<AIControl> AIControl::Of(const SceneObject& object) {
    const Ref<AnimalController> animal = object.Get<AnimalController>(Where::Parents, Inactive::Include);
    return animal ? animal->GetObject().Get<AIControl>(Where::Children, Inactive::Include)
                  : object.Get<AIControl>(Where::Parents, Inactive::Include);
}

void AIControl::OnUpdate() {
    if (!isFollowing_ && !place_) return;
    if (isFollowing_ && !target) return Stop();
    // The offset turns with the target, and a place takes precedence over both.
    const Vector3 goal = place_ ? *place_ : target->Position() + target->Rotation() * beside_.value_or(Vector3(0));
    const Vector2 way = WayOverGround(GetTransform().Position(), goal);
    const float distance = glm::length(way),
                left = distance - (place_ || beside_ ? nearEnoughToPlace : stoppingDistance);
    // A place beside the target may be behind a fence or inside a rock. Then wait near it, until it has moved.
    if (unreachable_ && (distance > lengthOfHop || glm::distance(goal, *unreachable_) > slack)) unreachable_.reset();
    const bool isStuck = IsStuck();
    // Arrival needs left to fall to 0, but lasts until it exceeds 0.5: with a stoppingDistance of
    // 1.5 the animal stops at 1.5 and follows again beyond 2.
    hasArrived_ = unreachable_ || left <= (hasArrived_ ? slack : 0);
    // With 0.3 left the pace is 0.65, and from 0.65 left it is full. Dividing by distance relies
    // on a stoppingDistance of at least 0, since left is then above 0 only if distance is.
    Steer(hasArrived_ ? Vector2(0, 0) : way / distance * std::min(slowestPace + left / slowingDistance, 1.0f));
    if (hasArrived_) {
        place_.reset();
        secondsInVain_ = 0;
    } else if (isStuck) {
        if (beside_ && distance <= lengthOfHop) {
            unreachable_ = goal;
        } else {
            // Never leaps past the goal: a way of 5 is cut to 2, a way of 1.5 is kept.
            const Vector2 hop = way * std::min(lengthOfHop / distance, 1.0f);
            animal_->Leap({hop.x, 0, hop.y});
        }
    }
}

bool AIControl::IsStuck() {
    if (!animal_) return false;
    const Vector2 axis = animal_->inputAxis;
    const Vector3 from = std::exchange(lastPlace_, animal_->GetTransform().Position());
    // A new order has just set the axis to 0, which says nothing about the way so far.
    if (!animal_->IsActive() || animal_->IsDead() || animal_->PlayingMode() || axis == Vector2(0, 0)) return false;
    const float seconds = GetEngine().clock.DeltaTime() * animal_->timeMultiplier;
    // Only movement along the axis counts, so sliding sideways along a fence is no progress.
    const float progress = glm::dot(WayOverGround(from, lastPlace_), glm::normalize(axis));
    // With a full axis and 0.02 seconds, the animal must advance more than 0.01; one such frame
    // clears the count.
    secondsInVain_ = progress > leastSpeed * glm::length(axis) * seconds ? 0 : secondsInVain_ + seconds;
    if (secondsInVain_ < secondsUntilHop) return false;
    secondsInVain_ = 0;
    return true;
}

// Following resumes when the component is enabled again, because isFollowing_ stays set; a place
// is forgotten.
void AIControl::OnDisabled() {
    if (isFollowing_ || place_) Steer({0, 0});
    place_.reset();
}

void AIControl::SetTarget(const Ref<Transform>& newTarget, bool isMoving) {
    Stop();
    target = newTarget;
    isFollowing_ = isMoving;
}

void AIControl::GoTo(const Vector3& position) {
    Stop();
    place_ = position;
}

void AIControl::Stop() {
    // Tested before the flags are cleared. Without an order the axis is left alone, so that input
    // from elsewhere is kept.
    if (isFollowing_ || place_) Steer({0, 0});
    isFollowing_ = hasArrived_ = false;
    beside_.reset();
    place_.reset();
    unreachable_.reset();
}

float AIControl::DistanceToTarget() const {
    if (!target) return std::numeric_limits<float>::infinity();
    // With scales of 1 and 3 the mean is 2, so 6 apart counts as 3.
    const float size = (GetTransform().LossyScale().z + target->LossyScale().z) / 2;
    return glm::length(WayOverGround(GetTransform().Position(), target->Position())) / size;
}

void AIControl::Steer(const Vector2& axis) {
    // Looked up on first use, and again as long as none is found.
    if (!animal_) animal_ = GetObject().Get<AnimalController>(Where::Parents, Inactive::Include);
    if (animal_) animal_->inputAxis = axis;
}

const ClassInfo& WayPoint::Class() {
    static const ClassInfo info = Describe<WayPoint, Component>("OrvelEngine.WayPoint")
                                      .Field<&WayPoint::next>("next")
                                      .Field<&WayPoint::waitSeconds>("waitSeconds");
    return info;
}

}  // namespace tessary::engine
