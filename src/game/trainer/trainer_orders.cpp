/*
 * Passes the trainer's orders to the companion and moves the trainer between places. Orders such
 * as follow and attack go to whoever has authority over the creature, while spawning and
 * relocating are asked of a service. Death and transport are routines of timed steps, which place
 * the trainer first and deal with the companion at the end. The flag hasLostCompanion_ links the
 * two halves: CompanionDied sets it, and AssignCompanion clears it when a creature is assigned.
 */
#include "engine_extras/open_url.h"
#include "engine_extras/screen/palette.h"
#include "engine_extras/screen/text_label.h"
#include "foundation/log/console.h"
#include "game/creatures/grovlin_controller.h"
#include "game/items/item_database.h"
#include "game/screen/effects.h"
#include "game/trainer/companion_authority.h"
#include "game/trainer/conditions.h"
#include "game/trainer/requests.h"
#include "game/trainer/sign_in.h"
#include "game/trainer/trainer.h"
#include "game/trainer/trainer_camera.h"
#include "game/world/tree_controller.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/runtime_set.h"
#include "packages/dialogue/dialogue.h"

namespace tessary::game {

using engine::Ref;

namespace {

constexpr int32_t orderGesture = 62;  ///< an ability of the mode Action

}  // namespace

// With an AnimalController, only the free part of the offset is added to feet. Without one, the
// whole offset is used and nothing is checked for obstacles.
Vector3 FreePlaceNear(const engine::SceneObject& trainer, const Vector3& feet, const Vector3& offset) {
    const auto animal = trainer.Get<engine::AnimalController>();
    return feet + (animal ? animal->FreePartOf(offset, feet) : offset);
}

void MPlayerController::SpawnCompanion() { AskService<&PlayerHandler::SpawnCompanion>(GetEngine(), GetObject()); }

void MPlayerController::AssignCompanion(ObjectRef creature) {
    if (!IsOwn()) return;
    // Has to be set first, since OrderFollowPlayer and the steps below read the field instead of
    // taking the creature as an argument.
    companion = creature;
    // On a bad line, its Health may have arrived before, as that of a foe.
    if (statSet && std::ranges::count(statSet->All(), companion) > 0) {
        statSet->Remove(companion);
        RefreshGrovlinStats();
    }
    // Other trainers have equal companions with the same name.
    if (const auto name = PartOf<engine::TextLabel>(ChildAt(companion, "Internal Components/Name")))
        name->color = engine::palette::honey;
    OrderFollowPlayer();
    ClearBattleUI(true);
    if (const auto brain = PartOf<GrovlinController>(companion)) UpdateCompanionExp(brain->exp, false);
    CloseScreens();
    Show(mobileCanvas, true);
    Show(cmMainTarget, true);
    // Reads and clears the flag in one step, so only the first assignment after a death plays the
    // sound of a return.
    PlaySound(GetObject(), std::exchange(hasLostCompanion_, false) ? "SFX/come-back" : "SFX/sprig");
}

void MPlayerController::OrderFollowPlayer() {
    SendToAuthority<&GrovlinController::SetPlayerTargetAndFollow>(PartOf<GrovlinController>(companion));
    if (isBattle_) ClearBattleUI(false);
}

void MPlayerController::OrderAttackNow(int32_t attack) {
    // AttackNow is overloaded, and a template argument must name one exact function. The declared
    // pointer types make that choice.
    constexpr void (GrovlinController::*withAnyMove)() = &GrovlinController::AttackNow;
    constexpr void (GrovlinController::*withMove)(int32_t) = &GrovlinController::AttackNow;
    const Ref<GrovlinController> creature = PartOf<GrovlinController>(companion);
    // Without a companion, the trainer makes no gesture either.
    if (!creature) return;
    if (!signIn_->HasWorlds()) creature->AttackNow(attack);
    if (attack == MoveOption::NoOrder) {
        SendToAuthority<withAnyMove>(creature);
    } else {
        SendToAuthority<withMove>(creature, attack);
    }
    if (const auto animal = Animal(); animal && !isBattle_)
        animal->ActivateMode(engine::AnimalMode::Action, orderGesture);
}

void MPlayerController::GiveFood() {
    AskService<&PlayerHandler::DropItem>(GetEngine(), Sync(), std::string(appleItemId));
    if (const auto creature = PartOf<GrovlinController>(companion); creature && authority_->IsHeld())
        creature->EatFood();
}

void MPlayerController::MP_GiveFood() {
    if (!meatObject) return;
    const engine::Transform& own = GetTransform();
    meatObject->GetTransform().SetRotation(own.Rotation());
    // Placed before it is activated, so it doesn't show up at its last position. A trainer at (10,
    // 0, 4) with the forward direction (0, 0, 1) gets it at (10, 1, 5.5).
    meatObject->GetTransform().SetPosition(own.Position() + own.Forward() * 1.5f + Vector3(0, 1, 0));
    meatObject->SetActive(true);
    if (const auto creature = PartOf<GrovlinController>(companion)) creature->EatFood();
}

void MPlayerController::RequestCompanionAuthority() { authority_->Request(); }

void MPlayerController::AbandonCompanionAuthority() { authority_->Abandon(); }

void MPlayerController::CompanionDied(const Vector3& spawnPoint) {
    if (!IsOwn()) return;
    hasLostCompanion_ = true;
    // A second death restarts the sequence. If both ran, the earlier one would allow input and
    // spawn a companion in the middle of the later one.
    death_.Stop();
    death_ = StartSequence(ShowDeath(spawnPoint));
}

// Takes the point by value, because the routine outlives the call that passed it. From the veil to
// the new companion, it lasts about 10.3 seconds.
engine::Routine MPlayerController::ShowDeath(Vector3 spawnPoint) {
    const Ref<ImageFadeOverTime> fade = FindOne<ImageFadeOverTime>(GetEngine());
    const ObjectRef veil = fade ? &fade->GetObject() : nullptr;
    Show(veil, true);
    co_await engine::Seconds(5);
    Place(Vector3(-1000));
    co_await engine::Seconds(0.3);
    EngineConsole::Log(Format("resetting player position: {0}", spawnPoint));
    GetTransform().SetEulerAngles({0, 90, 0});  // as at the first arrival; the camera then looks the same way
    if (const auto animal = Animal()) animal->TurnToward(GetTransform().Forward());  // replaces an unfinished turn
    Place(spawnPoint);
    AllowInput(false);  // or a held key would lead the trainer away in the dark
    co_await engine::Seconds(5);
    AllowInput(true);
    Show(veil, false);
    SpawnCompanion();
}

// Moves at once and keeps the rotation, while TransportTo hides the move behind a fade and also
// turns the trainer.
void MPlayerController::MoveTo(ObjectRef place) {
    if (!place) return;
    EngineConsole::Log(Format("Moving player to: {0} | {1}", place->Name(), place->GetTransform().Position()));
    Place(place->GetTransform().Position());
}

void MPlayerController::TransportTo(ObjectRef place) {
    if (!place) return;
    // The routine and the sequence below run side by side and are matched only by their times. The
    // fade takes 1 second, the trainer is moved after 1.1 and the picture returns from second 2
    // on, so a change to one needs a change to the other.
    StartSequence(Transport(place));
    GetEngine().Get<engine::Dialogue>().PlaySequence(
        Format("Fade(stay,1);\nSetVariable(Alert,{0});\nShowAlert(4.5)@0.5;\nFade(unstay,1)@2;", place->Name()));
}

engine::Routine MPlayerController::Transport(ObjectRef place) {
    co_await engine::Seconds(1.1);
    // The place may have been destroyed during the wait.
    if (!place) co_return;
    const Vector3 arrival = place->GetTransform().Position();
    Place(arrival);
    GetTransform().SetRotation(place->GetTransform().Rotation());
    co_await engine::Seconds(1);

    const Ref<engine::AIControl> walker = GetObject().Get<engine::AIControl>();
    Enable(walker, true);
    // A short walk out of the arrival point: from (5, 0, 5) with the forward direction (0, 0, 1),
    // the goal is (5, 0, 8). It gets one second before the walker is switched off.
    if (walker) walker->GoTo(arrival + GetTransform().Forward() * 3.0f);
    camera_->StayBehind(true);
    co_await engine::Seconds(1);

    // Switched off before input is allowed, so that the walker and the player don't steer at the
    // same time.
    Enable(walker, false);
    AllowInput(true);
    camera_->StayBehind(false);
    if (const auto conditions = PartOf<GvlGeneralConditions>(place)) conditions->TryConditions();
    co_await engine::Seconds(2);

    AskService<&PlayerHandler::RelocateCompanion>(GetEngine(), GetObject());
    for (const Ref<TreeController>& tree : GetEngine().scenes.FindAll<TreeController>()) {
        // One tree per frame spreads the work. A tree may vanish during these waits, hence the
        // test.
        if (tree) tree->onExplodeReset.Raise();
        co_await engine::NextFrame();
    }
}

void MPlayerController::OpenBrowser(const std::string& url) { engine::OpenURL(url); }

}  // namespace tessary::game
