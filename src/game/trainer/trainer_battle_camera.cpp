#include "engine_extras/looks/figure.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"
#include "game/trainer/trainer.h"
#include "packages/animals/animal_input.h"
#include "packages/camera_rig.h"

namespace tessary::game {

using engine::Ref;

/// Cancels a pending switch first, because a delayed switch back would take the camera out of the next battle.
void MPlayerController::SwitchCameraTarget(bool toMainTarget, float delay) {
    cameraSwitch_.Stop();
    cameraSwitch_ = StartSequence(SwitchCamera(toMainTarget, delay));
}

engine::Routine MPlayerController::SwitchCamera(bool toMainTarget, float delay) {
    if (delay > 0) co_await engine::Seconds(delay);
    Show(ChildAt(GetObject(), "Internal Components/CM Main Target"), toMainTarget);
    AimCamera(!toMainTarget && companion);
    const bool hasShownBattle = !battleCamera_.IsDone();
    battleCamera_.Stop();
    if (!companion) co_return;
    Show(ChildAt(companion, "Internal Components/CM Target"), !toMainTarget);
    if (!toMainTarget) {
        battleCamera_ = StartSequence(FollowBattle());
    } else if (hasShownBattle) {
        StartSequence(PauseInput());
    }
}

/// Shows a battle from the side. Meanwhile the walking keys keep their directions, and afterwards the camera returns to
/// its previous heading.
void MPlayerController::AimCamera(bool isAtBattle) const {
    const Ref<engine::CameraRig> rig = Rig();
    if (!rig) return;
    rig->isRecentring = isAtBattle;
    YieldToCamera();
    const Ref<engine::AnimalInput> input = GetObject().Get<engine::AnimalInput>();
    if (!input) return;
    if (isAtBattle) {
        input->heading = input->heading.value_or(rig->heading);
    } else {
        rig->heading = std::exchange(input->heading, {}).value_or(rig->heading);
    }
}

/// Lets the trainer dissolve near the camera during a battle, because it would hide the companion. The name is shown
/// only while the camera follows the trainer.
void MPlayerController::YieldToCamera() const {
    const Ref<engine::CameraRig> rig = Rig();
    if (!rig) return;
    const Ref<engine::Figure> body = GetObject().Get<engine::Figure>(engine::Where::Children);
    if (body) body->yieldsToCamera = rig->isRecentring && rig->IsActive();
    Show(ChildAt(GetObject(), "Internal Components/Name"), !rig->isRecentring && rig->IsActive());
}

engine::Routine MPlayerController::PauseInput() {
    AllowInput(false);
    co_await engine::Seconds(0.5);
    AllowInput(true);
}

/// Turns the camera with the fight, and shows both fighters while they are not too far apart.
engine::Routine MPlayerController::FollowBattle() {
    // Two limits, so that the view does not change at each step of a foe that stays at one of them.
    constexpr float longestSpan = 16, longestSpanAgain = 14;
    const Ref<GrovlinController> creature = PartOf<GrovlinController>(companion);
    const Ref<engine::CameraTarget> view = FindAround<engine::CameraTarget>(companion);
    const Ref<engine::CameraRig> rig = Rig();
    for (bool isFoeShown = true; creature && view && rig; co_await engine::NextFrame()) {
        if (!creature->currentTarget) continue;
        const Vector3 way = creature->currentTarget->Position() - creature->GetTransform().Position();
        const float distance = std::hypot(way.x, way.z), share = std::min(1.0f, 2 * GetEngine().clock.DeltaTime());
        const float turn = std::remainder(glm::degrees(std::atan2(way.x, way.z)) - rig->headingBias, 360.0f);
        if (!std::isfinite(turn + distance)) continue;
        isFoeShown = distance < (isFoeShown ? longestSpan : longestSpanAgain);
        rig->headingBias += turn * share;
        view->span = glm::mix(view->span, isFoeShown ? distance : 0, share);
    }
}

}  // namespace tessary::game
