#include "game/trainer/trainer_camera.h"

#include "engine_extras/looks/figure.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"
#include "game/trainer/trainer.h"
#include "packages/animals/animal_input.h"
#include "packages/camera_rig.h"
#include "packages/dialogue/dialogue.h"

namespace tessary::game {

using engine::Ref;

Ref<engine::CameraRig> TrainerCamera::Rig() const { return FindAround<engine::CameraRig>(trainer_.cameraBrain); }

void TrainerCamera::SwitchCameraTarget(bool toMainTarget, float delay) {
    switch_.Stop();
    switch_ = trainer_.StartSequence(Switch(toMainTarget, delay));
}

engine::Routine TrainerCamera::Switch(bool toMainTarget, float delay) {
    if (delay > 0) co_await engine::Seconds(delay);
    Show(ChildAt(trainer_.GetObject(), "Internal Components/CM Main Target"), toMainTarget);
    // While the battle's routine still runs, so that trainers also yield to the camera on its way back.
    Aim(!toMainTarget && trainer_.companion);
    const bool hasShownBattle = !battle_.IsDone();
    battle_.Stop();
    if (!trainer_.companion) co_return;
    Show(ChildAt(trainer_.companion, "Internal Components/CM Target"), !toMainTarget);
    if (!toMainTarget) {
        battle_ = trainer_.StartSequence(FollowBattle());
        YieldToCamera();
    } else if (hasShownBattle) {
        trainer_.StartSequence(PauseInput());
    }
}

void TrainerCamera::Aim(bool isAtBattle) const {
    const Ref<engine::CameraRig> rig = Rig();
    if (!rig) return;
    rig->isRecentring = isAtBattle;
    YieldToCamera();
    const Ref<engine::AnimalInput> input = trainer_.GetObject().Get<engine::AnimalInput>();
    if (!input) return;
    if (isAtBattle) {
        input->heading = input->heading.value_or(rig->heading);
    } else {
        rig->heading = std::exchange(input->heading, {}).value_or(rig->heading);
    }
}

void TrainerCamera::YieldToCamera() const {
    const Ref<engine::CameraRig> rig = Rig();
    if (!rig) return;
    const bool showsBattle = !battle_.IsDone();
    for (const Ref<MPlayerController>& trainer : trainer_.GetEngine().scenes.FindAll<MPlayerController>()) {
        const Ref<engine::Figure> body = trainer->GetObject().Get<engine::Figure>(engine::Where::Children);
        if (body) body->yieldsToCamera = showsBattle && rig->IsActive();
        Show(ChildAt(trainer->GetObject(), "Internal Components/Name"), !showsBattle && rig->IsActive());
    }
}

engine::Routine TrainerCamera::PauseInput() {
    trainer_.AllowInput(false);
    co_await engine::Seconds(0.5);
    trainer_.AllowInput(true);
    YieldToCamera();  // the camera is behind the trainer again
}

/// Turns the camera with the fight, and shows both fighters while they are not too far apart.
engine::Routine TrainerCamera::FollowBattle() {
    // Two limits, so that the view does not change at each step of a foe that stays at one of them.
    constexpr float longestSpan = 16, longestSpanAgain = 14;
    const Ref<GrovlinController> creature = PartOf<GrovlinController>(trainer_.companion);
    const Ref<engine::CameraTarget> view = FindAround<engine::CameraTarget>(trainer_.companion);
    const Ref<engine::CameraRig> rig = Rig();
    for (bool isFoeShown = true; creature && view && rig; co_await engine::NextFrame()) {
        if (!creature->currentTarget) continue;
        const Vector3 way = creature->currentTarget->Position() - creature->GetTransform().Position();
        const float distance = std::hypot(way.x, way.z);
        const float share = std::min(1.0f, 2 * trainer_.GetEngine().clock.DeltaTime());
        const float turn = std::remainder(glm::degrees(std::atan2(way.x, way.z)) - rig->headingBias, 360.0f);
        if (!std::isfinite(turn + distance)) continue;
        isFoeShown = distance < (isFoeShown ? longestSpan : longestSpanAgain);
        // After a battle, the companion runs to its trainer. The view must not turn round to the foe behind it.
        if (trainer_.isInBattle()) rig->headingBias += turn * share;
        view->span = glm::mix(view->span, isFoeShown ? distance : 0, share);
    }
}

void TrainerCamera::StayBehind(bool isBehind) const {
    const Ref<engine::CameraRig> rig = Rig();
    if (!rig) return;
    rig->isRecentring = isBehind;
    if (isBehind) rig->headingBias = trainer_.GetTransform().EulerAngles().y;
}

void TrainerCamera::BeginShoulderShot() {
    Show(trainer_.cameraBrain, false);
    YieldToCamera();
    Show(ChildAt(trainer_.companion, "Internal Components/Name"), false);  // because it would cover the speaker's face
    shoulderShot_.Stop();
    shoulderShot_ = trainer_.StartSequence(LookOverShoulder());
}

engine::Routine TrainerCamera::LookOverShoulder() {
    co_await engine::Seconds(0.5);
    trainer_.GetEngine().Get<engine::Dialogue>().PlaySequence("Camera(OTS Left2,Vivi,1.0); None()@600;");
}

void TrainerCamera::EndShoulderShot() {
    shoulderShot_.Stop();
    Show(trainer_.cameraBrain, true);
    YieldToCamera();
    Show(ChildAt(trainer_.companion, "Internal Components/Name"), true);
}

}  // namespace tessary::game
