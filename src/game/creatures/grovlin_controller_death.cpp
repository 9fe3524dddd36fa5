/*
 * Takes a creature from its death to its removal or replacement. OnDie pays the killer and then
 * starts one of two waits: ReportDeath for a companion, whose death goes to the PlayerHandler, or
 * MakeRoom for a wild creature, which may drop an item and asks its spawner for a successor.
 * Respawn enters the MakeRoom path directly. The trainer, the service or the spawner can disappear
 * during a wait, so they are looked up or tested after it.
 */
#include "game/creatures/drops.h"
#include "game/creatures/grovlin_controller.h"
#include "game/creatures/gvl_spawner.h"
#include "game/creatures/telling.h"
#include "game/find.h"
#include "game/service/player_handler.h"
#include "game/trainer/trainer.h"
#include "packages/animals/ai_control.h"
#include "packages/dice.h"

namespace tessary::game {

using engine::Ref;
using engine::Routine;

namespace {

constexpr double secondsUntilDeathIsReported = 2, secondsUntilRespawn = 4;
// Counted from the failed report, so an unclaimed body goes about 2 + 5 = 7 seconds after the
// death.
constexpr double secondsOfUnclaimedBody = 5;

/// Logs the chain of references to the killer's trainer, up to the one that is missing.
void NoteWhyNobodyIsPaid(const Ref<engine::AIControl>& control) {
    const Ref<engine::Transform> target = control ? control->target : nullptr;
    const Ref<engine::SceneObject> object = target ? &target->GetObject() : nullptr;
    // The last link is a fixed null. PayKiller calls this only if the killer or its player is
    // missing, so once the other four are present, it must be the player.
    const std::pair<std::string_view, Ref<engine::Object>> links[] = {
        {"aiControl", control},
        {".Target", target},
        {".gameObject", object},
        {".GetComponent<GrovlinController>()", PartOf<GrovlinController>(object)},
        {".player", nullptr}};
    std::string way;
    for (const auto& [name, link] : links) {
        Note("[gvl] {0}: {1}", way += name, link ? link->ToString() : "");
        if (!link) return;
    }
}

}  // namespace

void GrovlinController::OnDie() {
    // A copy returns before the flag is touched. Elsewhere the first call sets it, and a repeated
    // one neither pays nor spawns again.
    if (IsCopy() || std::exchange(hasDied_, true)) return;
    DespiteFailure("[gvl] could not award exp: {0}", [&] { PayKiller(); });
    reports_.ClearBattleUI();
    possibleAttackers = {Target()};  // the killer, who decides whether a companion drops a gem
    // A companion's reference to its trainer keeps the id after the trainer has been destroyed.
    StartRoutine(player.InstanceId() != 0 ? ReportDeath() : MakeRoom());
}

void GrovlinController::PayKiller() {
    const Ref<GrovlinController> killer = PartOf<GrovlinController>(Target());
    if (!killer || !killer->player) return NoteWhyNobodyIsPaid(AIControl);
    const Ref<MPlayerController> trainer = killer->player->Get<MPlayerController>();
    // The product is only logged, and widened first so that it cannot overflow 32 bits. The
    // service receives level and yield separately.
    Note("[gvl] sending exp to playerHandler: {0}", int64_t{expYield} * level);
    Tell<&PlayerHandler::AddGvlExp>(FindOne<PlayerHandler>(GetEngine()), killer->GetObject().Get<TessarySync>(), level,
                                    expYield, !player);
    // The name is overloaded, so the pointer's type selects the version that takes a TessarySync.
    constexpr void (MPlayerController::*sendSpheres)(Ref<TessarySync>) =
        &MPlayerController::SendFloatingSpheresToCompanionExpUI;
    if (sync) return Tell<sendSpheres>(trainer, sync);
    if (trainer) trainer->SendFloatingSpheresToCompanionExpUI(SceneRef(GetObject()));
}

Routine GrovlinController::ReportDeath() {
    co_await engine::Seconds(secondsUntilDeathIsReported);
    const Ref<PlayerHandler> service = FindOne<PlayerHandler>(GetEngine());
    // The trainer may have been destroyed, which OnDie's test of the id does not reveal.
    if (service && player) {
        Tell<&PlayerHandler::KillGrovlin>(service, SceneRef(GetObject()));
    } else {
        Note("[gvl] no receiver is left for the death of {0}", Name());
        engine::Destroy(GetObject(), secondsOfUnclaimedBody);
    }
}

void GrovlinController::Respawn() { StartRoutine(MakeRoom()); }

Routine GrovlinController::MakeRoom() {
    co_await engine::Seconds(secondsUntilRespawn);
    DropItems();
    // A creature that never had a spawner was placed by hand, and stays. One whose spawner was destroyed does not.
    if (spawner.InstanceId() != 0) engine::Destroy(GetObject());
    // The field is emptied before the call, so that one creature cannot request two successors.
    if (const Ref<GvlSpawner> home = std::exchange(spawner, nullptr)) home->Spawn();
}

void GrovlinController::DropItems() {
    if (const GvlItem* const row = ChooseDrop(items, GetEngine().Get<engine::Dice>()))
        engine::Destroy(MakeDrop(*row, GetTransform().Position() + Vector3(0, 0.1f, 0)), secondsOfDrop);
}

}  // namespace tessary::game
