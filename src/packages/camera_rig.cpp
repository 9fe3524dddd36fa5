#include "packages/camera_rig.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "engine_extras/input.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/terrain.h"
#include "engine_extras/screen/event_system.h"

namespace tessary::engine {
namespace {

// The camera covers two thirds of the way in these times, and so never overshoots.
constexpr float followSeconds = 0.1f, recentreSeconds = 0.35f;
constexpr float startSeconds = 0.5f;                        ///< the time until it moves at full speed to another view
constexpr float jumpDistance = 40;                          ///< beyond this distance the camera cuts instead of moving
constexpr float normalSpan = 3.5f, growthPerMetre = 0.14f;  ///< the span of a view, and how it widens beyond that
constexpr float degreesPerPixel = 0.25f;
/// How much of a turn a walking target causes, compared to a rope between it and the camera. With 1, the player would
/// often miss what the target walks towards.
constexpr float ropeShare = 0.5f;
/// How much wider than high the window must be for a fight, so that both fighters are in the picture.
constexpr float fightAspect = 1.6f;
/// The more the target walks towards the camera, the faster that turns, up to this much more. So the player can turn
/// round without a drag.
constexpr float gainTowardsCamera = 3.1f;
constexpr float fastestWalk = 10;  ///< in metres per second; a target that moves faster has been placed elsewhere
constexpr float groundClearance = 0.5f;

float ShareOfTheWay(float seconds, float pace) { return 1 - std::exp(-seconds / pace); }

Vector3 HeadingVector(float degrees) { return {std::sin(glm::radians(degrees)), 0, std::cos(glm::radians(degrees))}; }

/// Moves the camera by a share of the way to the view from `eye` towards `aim`. The target glides to its new place in
/// the picture, so the camera goes around it. On a straight line, it would pass through the trainer.
void Approach(Camera& camera, const Vector3& target, const Vector3& eye, const Vector3& aim, float share) {
    Transform& transform = camera.GetTransform();
    const auto targetInView = [&] { return glm::conjugate(transform.Rotation()) * (target - transform.Position()); };
    const Quaternion rotation = transform.Rotation();
    const Vector3 before = targetInView();
    transform.SetPosition(eye);
    camera.LookAt(aim);
    const Vector3 after = targetInView();

    const Quaternion turned = glm::slerp(rotation, transform.Rotation(), share);
    camera.LookAt(eye + turned * Vector3(0, 0, glm::distance(eye, aim)));  // never rolls
    transform.SetPosition(target - transform.Rotation() * glm::mix(before, after, share));
}

}  // namespace

const ClassInfo& CameraView::Class() {
    static const ClassInfo info = Describe<CameraView>("OrvelEngine.CameraView")
                                      .Field<&CameraView::distance>("distance")
                                      .Field<&CameraView::height>("height")
                                      .Field<&CameraView::aimAhead>("aimAhead")
                                      .Field<&CameraView::aimHeight>("aimHeight")
                                      .Field<&CameraView::fieldOfView>("fieldOfView")
                                      .Field<&CameraView::lead>("lead")
                                      .Field<&CameraView::turn>("turn");
    return info;
}

const ClassInfo& CameraTarget::Class() {
    static const ClassInfo info =
        Describe<CameraTarget, Component>("OrvelEngine.CameraTarget").Field<&CameraTarget::view>("view");
    return info;
}

void CameraTarget::OnEnabled() {
    span = 0;
    GetEngine().Get<ActiveList<CameraTarget>>().Add(*this, listPlace_);
}

void CameraTarget::OnDisabled() { GetEngine().Get<ActiveList<CameraTarget>>().Remove(listPlace_); }

const ClassInfo& CameraRig::Class() {
    static const ClassInfo info =
        Describe<CameraRig, Component>("OrvelEngine.CameraRig")
            .ExecutionOrder(-100)  // before grass and labels, which use the camera of this frame
            .Field<&CameraRig::isRecentring>("isRecentring")
            .Field<&CameraRig::headingBias>("headingBias");
    return info;
}

/// Forgets how far the pointer has moved meanwhile, because a drag may have lasted all the time.
void CameraRig::OnEnabled() {
    lastPointer_ = GetEngine().Get<Input>().pointer;
    speed_ = 0;
}

void CameraRig::OnLateUpdate() {
    const Ref<Camera> camera = Camera::Main(GetEngine());
    const CameraTarget* const target = GetEngine().Get<ActiveList<CameraTarget>>().Last();
    if (!camera || !target) return;
    const Vector3 place = target->GetTransform().Position();
    if (!std::isfinite(place.x + place.y + place.z)) return;
    const CameraTarget* const last = std::exchange(followed_, target);
    const Vector3 way = place - std::exchange(lastTarget_, place);
    const bool isJump = !last || glm::length(way) > jumpDistance;
    // A cut to another target keeps the heading, so that the movement keys keep their directions.
    if (isJump && (!last || last == target)) {
        heading = target->GetTransform().EulerAngles().y;
        lift = 0;
    }

    const CameraView& view = target->view;
    const float seconds = GetEngine().clock.DeltaTime();
    Turn(view, way, seconds);
    const float widening = isRecentring ? std::max(target->span - normalSpan, 0.0f) : 0;
    const Vector3 middle = place + HeadingVector(headingBias) * (isRecentring ? view.lead + widening / 2 : 0);
    const Vector2 window = GetEngine().Get<Input>().windowSize;
    const bool isFight = isRecentring && view.turn != 0;
    const float narrowness = isFight ? std::max(fightAspect * window.y / std::max(window.x, 1.0f), 1.0f) : 1;
    const float growth = (1 + widening * growthPerMetre) * narrowness;
    Vector3 eye = middle + FromEulerAngles({lift, heading, 0}) * Vector3(0, view.height, -view.distance) * growth;
    eye = AboveGround(eye, place);
    // From above, a point ahead is far up in the picture, and the buttons would hide the target.
    const float aimAhead = view.aimAhead * (1 - lift / 60);
    const Vector3 aim = middle + HeadingVector(heading) * aimAhead + Vector3(0, view.aimHeight - lift / 30, 0);

    if (isJump) {
        speed_ = 1;
    } else if (last != target && speed_ == 1) {
        speed_ = 0;
    }
    speed_ = std::min(speed_ + seconds / startSeconds, 1.0f);
    const float share = isJump ? 1 : ShareOfTheWay(seconds * speed_, followSeconds);
    Approach(*camera, place, eye, aim, share);
    // There may be a hill on its way around the target, too.
    camera->GetTransform().SetPosition(AboveGround(camera->GetTransform().Position(), place));
    camera->fieldOfView = glm::mix(camera->fieldOfView, view.fieldOfView, share);
    // In a wide view, trees would hide the fight.
    camera->foreground = glm::mix(camera->foreground, Camera::NormalForeground * growth, share);
}

/// Returns by how many degrees the player turns the camera to the right and upwards, or nothing if no drag lasts.
std::optional<Vector2> CameraRig::ReadDrag() {
    if (const auto& provider = GetEngine().Get<CameraAxes>().provider)
        return Vector2(provider("Mouse X"), provider("Mouse Y"));
    const Input& input = GetEngine().Get<Input>();
    const Vector2 moved = input.pointer - std::exchange(lastPointer_, input.pointer);
    const Ref<EventSystem> events = EventSystem::Current(GetEngine());
    const int32_t button = input.mouse.IsHeld(1) || (events && events->HasPointer()) ? 1 : 0;
    if (!input.mouse.IsHeld(button)) return {};
    return input.mouse.WentDown(button) ? Vector2(0, 0) : moved * degreesPerPixel;
}

void CameraRig::Turn(const CameraView& view, const Vector3& way, float seconds) {
    const std::optional<Vector2> drag = ReadDrag();
    float turn = 0;
    if (isRecentring) {
        turn = std::remainder(headingBias + view.turn - heading, 360.0f) * ShareOfTheWay(seconds, recentreSeconds);
    } else if (!drag && glm::length(way) < fastestWalk * seconds) {
        const float towardsCamera = std::max(-glm::dot(Normalized(way), HeadingVector(heading)), 0.0f);
        turn = glm::degrees(glm::dot(way, HeadingVector(heading + 90)) / view.distance) * ropeShare *
               (1 + gainTowardsCamera * towardsCamera);
    }
    const Vector2 axes = drag.value_or(Vector2(0, 0));
    if (!std::isfinite(turn + axes.x + axes.y)) return;
    heading = std::remainder(heading + turn - axes.x, 360.0f);
    lift = std::clamp(lift - axes.y, -12.0f, 35.0f);
}

/// Returns the position, lifted out of the ground unless the target is below it too.
Vector3 CameraRig::AboveGround(Vector3 eye, const Vector3& target) const {
    const Terrain* const terrain = GetEngine().Get<ActiveList<Terrain>>().First();
    if (terrain && target.y >= terrain->Height(target.x, target.z) - 1)
        eye.y = std::max(eye.y, terrain->Height(eye.x, eye.z) + groundClearance);
    return eye;
}

}  // namespace tessary::engine
