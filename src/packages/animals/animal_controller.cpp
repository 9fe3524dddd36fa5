/*
 * Moves an animal over scenery with raycasts instead of a simulated body, and mirrors what it does
 * in animator parameters. Unless the animal rests, OnUpdate ends an expired mode, walks, turns and
 * then derives the state from the result. Walk passes each stride through AlongWalls and
 * OnTheGround, which carry velocity_, fallSpeed_ and isGrounded_ from frame to frame. State, mode
 * and ability live in the animator and are read back from it, so a disabled copy can still answer
 * queries. An empty or outdated leftAt_ tells the next walk that the animal was placed elsewhere
 * and may need lifting.
 */
#include "packages/animals/animal_controller.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/looks/animator.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/physics.h"
#include "packages/animals/ai_brain.h"

namespace tessary::engine {
namespace {

constexpr int32_t stateHash = HashName("State"), modeHash = HashName("Mode"), abilityHash = HashName("ModeStatus");
constexpr int32_t stateOnHash = HashName("StateOn"), modeOnHash = HashName("ModeOn");
constexpr int32_t groundedHash = HashName("Grounded");

constexpr Vector3 skyward{0, 1, 0};
constexpr float stepHeight = 0.45f;   ///< the highest step, up or down; anything higher is a wall
constexpr float flattestWall = 0.6f;  ///< the y of a surface's normal, below which it is a wall
constexpr float animalGravity = 20, fastestFall = 50;
constexpr float deepestBurial = 15, longestDrop = 100;
constexpr float heightOfLeap = 10;  ///< above the trees, and less than deepestBurial, so that it lands on every hill

// Adds only missing parameters, so that a value already there, such as the state of a dead animal,
// survives enabling.
template <AnimatorValue T>
void Declare(Animator& animator, std::initializer_list<std::string_view> names) {
    for (const std::string_view name : names)
        if (!animator.Find<T>(HashName(name))) animator.Add<T>(name);
}

/// Whether a collider blocks the walker. An animal without a body, such as a villager, blocks all others.
bool IsSceneryFor(const AnimalController& walker, const Collider& collider) {
    const SceneObject& object = collider.GetObject();
    return !object.Get<Body>(Where::Parents) && object.Get<AnimalController>(Where::Parents).OrNull() != &walker;
}

// Keeps the direction: (3, 4) cut to 1 becomes (0.6, 0.8). A length that is not finite gives zero,
// since a NaN in velocity_ would stay there.
Vector2 CutTo(const Vector2& vector, float longest) {
    const float length = glm::length(vector);
    if (!std::isfinite(length)) return {0, 0};
    return length > longest ? vector * (longest / length) : vector;
}

}  // namespace

const ClassInfo& AnimalAbility::Class() {
    static const ClassInfo info = Describe<AnimalAbility>("OrvelEngine.AnimalAbility")
                                      .Field<&AnimalAbility::id>("id")
                                      .Field<&AnimalAbility::name>("name");
    return info;
}

const ClassInfo& AnimalMode::Class() {
    static const ClassInfo info = Describe<AnimalMode>("OrvelEngine.AnimalMode")
                                      .Field<&AnimalMode::id>("id")
                                      .Field<&AnimalMode::seconds>("seconds")
                                      .Field<&AnimalMode::allowsWalking>("allowsWalking")
                                      .Field<&AnimalMode::abilities>("abilities")
                                      .Field<&AnimalMode::onEntered>("onEntered");
    return info;
}

const ClassInfo& AnimalController::Class() {
    static const ClassInfo info = Describe<AnimalController, Component>("OrvelEngine.AnimalController")
                                      .Property<&AnimalController::Grounded, &AnimalController::SetGrounded>("Grounded")
                                      .Stored()
                                      .Field<&AnimalController::modes>("modes")
                                      .Field<&AnimalController::timeMultiplier>("timeMultiplier")
                                      .Field<&AnimalController::speedIndex>("speedIndex")
                                      .Field<&AnimalController::topSpeedIndex>("topSpeedIndex")
                                      .Field<&AnimalController::speeds>("speeds")
                                      .Field<&AnimalController::secondsToSpeed>("secondsToSpeed")
                                      .Field<&AnimalController::degreesPerSecond>("degreesPerSecond")
                                      .Field<&AnimalController::radius>("radius")
                                      .Field<&AnimalController::onDied>("onDied")
                                      .Method<&AnimalController::PlayMode>("PlayMode", "mode")
                                      .Method<&AnimalController::Reset>("Reset");
    return info;
}

void AnimalController::OnEnabled() {
    Animator& animator = OwnAnimator();
    Declare<int32_t>(animator, {"State", "Mode", "ModeStatus"});
    Declare<bool>(animator, {"StateOn", "ModeOn"});
    leftAt_.reset();
}

void AnimalController::OnUpdate() {
    OwnAnimator().speed = timeMultiplier;
    if (IsResting()) return;
    const float seconds = GetEngine().clock.DeltaTime() * timeMultiplier;
    if (!(seconds > 0)) return;
    modeSecondsLeft_ -= seconds;
    // Without a mode the countdown drops below 0 here, and EndMode sets it back to exactly 0,
    // which IsResting compares with.
    if (modeSecondsLeft_ <= 0) EndMode();
    Walk(seconds);
    Turn(seconds);
    animator_->Set(groundedHash, isGrounded_);
    // Chosen after the move, whose result it needs. A dead animal is left out, since another state
    // would revive it.
    if (!IsDead()) Enter(!isGrounded_ ? Fall : velocity_ != Vector2(0, 0) ? Locomotion : Idle);
}

std::string_view AnimalController::ActiveState() const {
    constexpr std::pair<State, std::string_view> names[] = {
        {Idle, "Idle"}, {Locomotion, "Locomotion"}, {Fall, "Fall"}, {Death, "Death"}};
    // Without an animator this is 0, the same as Idle; the test of animator_ in the loop keeps
    // that from being reported.
    const int32_t active = Read(stateHash);
    for (const auto& [state, name] : names)
        if (state == active && animator_) return name;
    return {};
}

bool AnimalController::IsDead() const { return Read(stateHash) == Death; }

const AnimalMode* AnimalController::PlayingMode() const {
    const int32_t id = Read(modeHash);
    return id == AnimalMode::None ? nullptr : const_cast<AnimalController*>(this)->FindMode(id);
}

std::string_view AnimalController::ActiveAbility() const {
    const AnimalMode* const mode = PlayingMode();
    if (!mode) return {};
    const auto found = std::ranges::find(mode->abilities, Read(abilityHash), &AnimalAbility::id);
    return found == mode->abilities.end() ? std::string_view() : found->name;
}

bool AnimalController::IsAttacking() const {
    const int32_t id = Read(modeHash);
    return id == AnimalMode::Attack || id == AnimalMode::SecondAttack;
}

AnimalMode* AnimalController::FindMode(int32_t id) {
    const auto found = std::ranges::find(modes, id, &AnimalMode::id);
    return found == modes.end() ? nullptr : &*found;
}

void AnimalController::ActivateMode(int32_t mode, int32_t ability) {
    const AnimalMode* const found = FindMode(mode);
    if (!found || !IsActive() || IsDead()) return;
    if (ability == -1) ability = found->abilities.empty() ? 0 : found->abilities.front().id;
    Animator& animator = OwnAnimator();
    animator.Set(modeHash, mode);
    animator.Set(abilityHash, ability);
    animator.SetTrigger(modeOnHash);
    // Even a mode of 0 seconds gets a tiny positive time. With exactly 0, IsResting could hold and
    // no update would end the mode.
    modeSecondsLeft_ = std::max(found->seconds, std::numeric_limits<float>::min());
    found->onEntered.Raise();
}

void AnimalController::Die() {
    if (IsDead()) return;
    // Damageable also finds inactive controllers, so the animal can die before OnEnabled has
    // declared the parameter.
    Declare<int32_t>(OwnAnimator(), {"State"});
    EndMode();
    wantedHeading_.reset();
    Enter(Death);
    if (const Ref<AIBrain> brain = GetObject().Get<AIBrain>(Where::Children, Inactive::Include)) brain->Play({});
    onDied.Raise();
}

void AnimalController::Reset() {
    // Must be read before Enter overwrites the state. The brain of a living animal is not
    // restarted.
    const bool wasDead = IsDead();
    EndMode();
    Enter(Idle);
    inputAxis = velocity_ = {0, 0};
    wantedHeading_.reset();
    leftAt_.reset();
    const Ref<AIBrain> brain = GetObject().Get<AIBrain>(Where::Children, Inactive::Include);
    if (wasDead && brain) brain->Play(brain->startState);
}

void AnimalController::Teleport(const Vector3& position) {
    GetTransform().SetPosition(position);
    velocity_ = {0, 0};
    leftAt_.reset();
}

// Measures the free way high above the feet but applies it at the old height, then lifts the
// landing point onto the surface there. Over lower ground the animal falls the rest.
void AnimalController::Leap(const Vector3& way) {
    const Vector3 from = GetTransform().Position();
    Teleport(OutOfTheGround(from + FreePartOf(way, from + skyward * heightOfLeap)));
}

// A heading of 0 points along z and 90 along x: (1, 0, 0) gives atan2(1, 0), which is 90 degrees.
void AnimalController::TurnToward(const Vector3& direction) {
    if (std::hypot(direction.x, direction.z) > 1e-5f && !IsDead())
        wantedHeading_ = glm::degrees(std::atan2(direction.x, direction.z));
}

Vector3 AnimalController::FreePartOf(const Vector3& way, const Vector3& from) const {
    const Vector3 knee = from + skyward * stepHeight, ahead = Normalized(way);
    // The ray is longer by the radius, so a wall just past the end counts too. A wall 3 ahead with
    // a radius of 0.4 leaves 2.6.
    const RayHit hit = FindScenery(knee, knee + way + ahead * radius);
    return hit.collider ? ahead * std::max(glm::distance(knee, hit.point) - radius, 0.0f) : way;
}

Animator& AnimalController::OwnAnimator() {
    if (!animator_) animator_ = GetObject().Get<Animator>();
    if (!animator_) animator_ = GetObject().Add<Animator>();
    return *animator_;
}

// Unlike OwnAnimator, this adds no animator, so a query leaves the object as it is. The fallback 0
// means both Idle and no mode.
int32_t AnimalController::Read(int32_t parameter) const {
    if (!animator_) animator_ = GetObject().Get<Animator>();
    return animator_ ? animator_->Get<int32_t>(parameter) : 0;
}

void AnimalController::Enter(State state) {
    if (Read(stateHash) == state) return;
    OwnAnimator().Set<int32_t>(stateHash, state);
    if (IsActive()) animator_->SetTrigger(stateOnHash);
}

void AnimalController::EndMode() {
    modeSecondsLeft_ = 0;
    if (Read(modeHash) == AnimalMode::None) return;
    animator_->Set(modeHash, AnimalMode::None);
    animator_->Set(abilityHash, 0);
}

// The index counts from 1: by default min(2, 3) = 2 selects speeds[1] = 4. An index out of range
// uses the nearest entry. The empty list must be handled first, because the clamp would get an
// upper bound below its lower one.
float AnimalController::Speed() const {
    if (speeds.empty()) return 0;
    return speeds[std::clamp(std::min(speedIndex, topSpeedIndex), 1, static_cast<int32_t>(speeds.size())) - 1];
}

/// Whether the animal is at rest, so that no raycast is needed.
bool AnimalController::IsResting() const {
    // Compares the local position, so an animal carried by a moving parent can stay at rest. It
    // wakes when its ground is gone or disabled.
    return inputAxis == Vector2(0, 0) && velocity_ == Vector2(0, 0) && modeSecondsLeft_ == 0 && !wantedHeading_ &&
           leftAt_ == GetTransform().LocalPosition() && ground_ && ground_->IsActive();
}

void AnimalController::Walk(float seconds) {
    const AnimalMode* const mode = PlayingMode();
    // A held or dead animal still goes through the whole method, so it brakes and falls to the
    // ground.
    const bool isHeld = IsDead() || (mode && !mode->allowsWalking);
    const Vector2 wanted = isHeld ? Vector2(0, 0) : CutTo(inputAxis, 1) * Speed();
    // The largest change of velocity in this frame. With a speed of 4, 0.15 seconds to reach it
    // and a frame of 0.03 seconds, that is 4 * 0.03 / 0.15 = 0.8.
    const float gain = std::max(Speed(), glm::length(velocity_)) * seconds / std::max(secondsToSpeed, 1e-3f);
    // Close to the wanted velocity it takes that value exactly, so a stopping animal reaches
    // exactly 0 and can rest.
    velocity_ = glm::distance(wanted, velocity_) <= gain ? wanted : velocity_ + CutTo(wanted - velocity_, gain);
    TurnToward({wanted.x, 0, wanted.y});

    Transform& transform = GetTransform();
    Vector3 feet = transform.Position();
    if (leftAt_ != transform.LocalPosition()) {
        feet = OutOfTheGround(feet);
        fallSpeed_ = 0;
    }
    // Move in short strides, so that a long frame cannot carry the animal into a slope.
    const int strides = 1 + static_cast<int>(std::min(glm::length(velocity_) * seconds / (stepHeight / 2), 32.0f));
    // At a speed of 6, a frame of 0.1 seconds covers 0.6. Divided by 0.225 that is 2.67, so there
    // are 1 + 2 = 3 strides of 0.2.
    const float strideSeconds = seconds / static_cast<float>(strides);
    for (int i = 0; i < strides; ++i)
        feet =
            OnTheGround(feet + AlongWalls(feet, Vector3(velocity_.x, 0, velocity_.y) * strideSeconds), strideSeconds);
    transform.SetPosition(feet);
    // Read back rather than computed, since converting to local space may round and the comparison
    // with leftAt_ is exact.
    leftAt_ = transform.LocalPosition();
}

void AnimalController::Turn(float seconds) {
    if (!wantedHeading_) return;
    const Vector3 forward = GetTransform().Forward();
    const float heading = glm::degrees(std::atan2(forward.x, forward.z));
    // Takes the shorter way round: from 350 to 10 degrees, the remainder of -340 is 20.
    const float missing = std::remainder(*wantedHeading_ - heading, 360.0f);
    const float most = std::abs(degreesPerSecond) * seconds;
    GetTransform().SetEulerAngles({0, heading + std::clamp(missing, -most, most), 0});
    if (std::abs(missing) <= most) wantedHeading_.reset();
}

/// Returns the step without the part that leads into a wall, or zero in a corner.
Vector3 AnimalController::AlongWalls(const Vector3& from, Vector3 step) const {
    const Vector3 knee = from + skyward * stepHeight;
    for (int walls = 0; walls < 2 && step != Vector3(0, 0, 0); ++walls) {
        const RayHit hit = FindScenery(knee, knee + step + Normalized(step) * radius);
        // A normal with y above 0.6 belongs to a slope of less than about 53 degrees, which
        // OnTheGround can follow.
        if (!hit.collider || hit.normal.y > flattestWall) return step;
        const Vector3 away = Normalized({hit.normal.x, 0, hit.normal.z});
        // A step of (0.2, 0, 0.1) against the normal (-1, 0, 0) becomes (0, 0, 0.1). The next pass
        // tests this rest against a second wall.
        step -= away * glm::dot(step, away);
    }
    return {0, 0, 0};
}

/// Lifts the position out of the ground. An animal that is placed inside a hill would fall for ever.
Vector3 AnimalController::OutOfTheGround(const Vector3& feet) const {
    // Looks below first, so that an animal in a house finds the floor and is not put on the roof.
    // Only if nothing lies below does the search start 15 above. Lower ground leaves the feet
    // where they are.
    RayHit ground = FindScenery(feet + skyward * stepHeight, feet - skyward * longestDrop);
    if (!ground.collider) ground = FindScenery(feet + skyward * deepestBurial, feet);
    return ground.collider && ground.point.y > feet.y ? ground.point : feet;
}

Vector3 AnimalController::OnTheGround(Vector3 feet, float seconds) {
    fallSpeed_ = std::min(fallSpeed_ + animalGravity * seconds, fastestFall);
    // On the ground it reaches down a whole step, so that the animal follows stairs and slopes
    // downhill without starting to fall. In the air it reaches only as far as it falls, or it
    // would snap to the ground early.
    const float drop = fallSpeed_ * seconds, reach = isGrounded_ ? std::max(drop, stepHeight) : drop;
    const RayHit hit = FindScenery(feet + skyward * stepHeight, feet - skyward * reach);
    ground_ = hit.collider;
    isGrounded_ = static_cast<bool>(ground_);
    if (isGrounded_) fallSpeed_ = 0;
    feet.y = isGrounded_ ? hit.point.y : feet.y - drop;
    return feet;
}

RayHit AnimalController::FindScenery(Vector3 from, const Vector3& to) const {
    Physics& physics = GetEngine().Get<Physics>();
    const Vector3 ahead = Normalized(to - from);
    // A raycast ignores the collider in which it begins.
    for (int passed = 0; passed < 8 && glm::dot(to - from, ahead) > 0; ++passed) {
        const RayHit hit = physics.CastRay(from, to, GetObject().GetScene());
        if (!hit.collider || IsSceneryFor(*this, *hit.collider)) return hit;
        // Starts again just behind the surface of a collider that does not block, which the next
        // ray then ignores. After eight of these the way counts as free.
        from = hit.point + ahead * 0.005f;
    }
    return {};
}

}  // namespace tessary::engine
