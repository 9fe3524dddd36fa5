#pragma once

#include "engine/scene_object.h"

namespace tessary::engine {
class CameraRig;
}

namespace tessary::game {

class MPlayerController;

/// Chooses what the player's camera shows: the trainer, the companion's battle or a conversation. It owns the routines
/// that do so, because one that is left over would take the camera out of the next battle or conversation. They are
/// sequences of the trainer, so they end with the sign-in.
class TrainerCamera {
public:
    explicit TrainerCamera(MPlayerController& trainer) : trainer_(trainer) {}
    TrainerCamera(const TrainerCamera&) = delete;

    /// Shows the trainer or the companion's battle after some seconds, in place of a switch that is still pending.
    void SwitchCameraTarget(bool toMainTarget, float delay);
    /// Shows a battle from the side. Meanwhile the walking keys keep their directions, and afterwards the camera
    /// returns to its previous heading.
    void Aim(bool isAtBattle) const;
    /// Stays behind a trainer that walks by itself, or lets the player turn the camera again.
    void StayBehind(bool isBehind) const;
    /// Lets all trainers dissolve near the camera while it shows a battle, because they would hide the companion. Their
    /// names are shown only while it follows the player's trainer.
    void YieldToCamera() const;

    void BeginShoulderShot();
    void EndShoulderShot();

private:
    engine::Ref<engine::CameraRig> Rig() const;
    engine::Routine Switch(bool toMainTarget, float delay);
    engine::Routine FollowBattle();
    engine::Routine PauseInput();
    engine::Routine LookOverShoulder();

    MPlayerController& trainer_;
    engine::RoutineHandle switch_, battle_, shoulderShot_;
};

}  // namespace tessary::game
