/*
 * Creates, replaces, watches and ends the creatures that accompany trainers, and carries their
 * state to and from the player records. SpawnCompanion makes a creature from the template, fills
 * it from the record and only then assigns it. Afterwards UpdateGrovlinStats and AddGvlExp write
 * health, mana and experience back. A death goes through KillGrovlin to StoreDefeat, and
 * HasLostCompanion lets the code for leaving players store a defeat that has not been reported
 * yet. CheckCompanions brings back companions that have got lost.
 */
#include "foundation/log/printable.h"
#include "foundation/numbers.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"
#include "game/items/item_database.h"
#include "game/service/companion_rules.h"
#include "game/service/player_handler.h"
#include "game/service_commands.h"
#include "game/trainer/trainer.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/stats.h"

// Commands look for a creature only on the object that they refer to, never on its parents or children, because a
// client can attach its own objects to any creature.
namespace tessary::game {
namespace {

constexpr float corpseSeconds = 5, newCompanionStat = 100;
/// Where players start, beside the spawn point, so that those who arrive together see each other, the guide and all
/// companions, each of which stands 1.3 m to the left of its trainer.
constexpr float metresAside[] = {0, -2.6f, 3.9f, -5.2f, 6.5f};

template <class T>
T& NeededPart(const engine::SceneObject& creature) {
    if (const auto part = creature.Get<T>()) return *part;
    const std::string_view name = TypeName<T>();
    // Keeps what follows the last colon: "a::b::Stats" gives "Stats". Without a colon, rfind
    // returns npos, and npos + 1 wraps to 0, so the whole name stays.
    throw InvalidOperationException(Format("The companion has no {0}.", name.substr(name.rfind(':') + 1)));
}

// Returns none if the creature has no Stats or no stat of that name. UpdateGrovlinStats then
// stores nothing, while AddGvlExp treats missing health as 0, and so as death.
std::optional<float> StatOfCreature(const engine::SceneObject& creature, std::string_view name) {
    const auto stats = creature.Get<engine::Stats>();
    const engine::Stat* const stat = stats ? stats->Find(name) : nullptr;
    return stat ? std::optional(stat->value) : std::nullopt;
}

// Gives none for an object without a GrovlinController and for a creature without a trainer, which
// lets KillGrovlin tell players' creatures from wild ones.
engine::Ref<engine::SceneObject> TrainerOfCreature(const engine::Ref<engine::SceneObject>& creature) {
    const auto brain = PartOf<GrovlinController>(creature);
    return brain ? brain->player : nullptr;
}

// Sent as a command, because the authority over the creature may lie elsewhere. The delay is 0,
// where KillGrovlin grants the corpse 5 seconds.
void EndCompanion(const engine::Ref<engine::SceneObject>& companion) {
    SendToAuthority<&GrovlinController::DestroyGrovlin>(PartOf<GrovlinController>(companion), 0.0f);
}

void RestoreCompanion(engine::SceneObject& companion, engine::SceneObject& trainer, const PlayerRecord& record) {
    auto& stats = NeededPart<engine::Stats>(companion);
    auto& brain = NeededPart<GrovlinController>(companion);
    brain.player = trainer;
    brain.SetExp(record.Integer(PlayerRecord::Experience).value_or(0));  // first, because it raises the maxima
    // A record without these values gives the companion 100 of each.
    for (const auto& [name, key] : {std::pair{"Health", PlayerRecord::Health}, {"Mana", PlayerRecord::Mana}})
        if (engine::Stat* const stat = stats.Find(name))
            stat->Change(engine::StatChange::Set, record.Float(key).value_or(newCompanionStat));
    NeededPart<engine::AnimalController>(companion).Reset();
}

}  // namespace

void PlayerHandler::SpawnCompanion(engine::Ref<engine::SceneObject> trainer) {
    EngineConsole::Log("[SpawnCompanion] Starting companion spawn process");
    if (!HasAuthority()) return EngineConsole::Log("[SpawnCompanion] Error: No state authority");
    const auto sync = FindAround<TessarySync>(trainer);
    if (!sync) return EngineConsole::Log("[SpawnCompanion] Error: Could not find TessarySync component on trainer");
    const auto receiver = sync->GetObject().Get<MPlayerController>();
    const Entity entity = sync->EntityID();
    const Player player = Find(sync);
    if (!player) {
        EngineConsole::Log(Format(
            "[SpawnCompanion] Error: Player not found in connectedPlayers dictionary with EntityID: {0}", entity));
        SendToAuthority<&MPlayerController::LoginError>(receiver, Format("Invalid Token: {0}", entity));
        return;
    }

    // Declared outside the try block, so that the handler can destroy a creature that was made but
    // not assigned.
    engine::Ref<engine::SceneObject> companion;
    try {
        companion = MakeCompanion(player);
        NeededPart<TessarySync>(*companion).tessaryTag = "user:" + player.entry->userName;
        RestoreCompanion(*companion, sync->GetObject(), *player.record);
        // Unordered, because only an unordered command waits for the new creature that it refers to.
        if (!sync->SendCommand<&MPlayerController::AssignCompanion>(receiver, MessageTarget::AuthorityOnly, companion))
            throw InvalidOperationException("The trainer cannot be told.");
        // The entry changes only after the command has been sent, so a failure before that leaves
        // the former companion in place. With A as the newest and B as the older one, a new C
        // makes A the older one and ends B. If A has already disappeared, B stays where it is.
        if (const auto previous = std::exchange(player.entry->companion, companion))
            EndCompanion(std::exchange(player.entry->olderCompanion, previous));
        EngineConsole::Log("[SpawnCompanion] Companion spawn completed successfully");
    } catch (const Exception& error) {
        engine::Destroy(companion);
        EngineConsole::Error("[SpawnCompanion] Critical error during companion spawn: " + error.Message());
        EngineConsole::Error("[SpawnCompanion] Stack trace: " + error.ToString());
        SendToAuthority<&MPlayerController::LoginError>(
            receiver, Format("Error assigning companion to player: {0} - {1}", entity, error.Message()));
    }
}

engine::Ref<engine::SceneObject> PlayerHandler::MakeCompanion(const Player& player) {
    const engine::SceneObject& trainer = player.entry->trainer->GetObject();
    // The stored position goes first, because after a sign-in the trainer may not have moved there
    // yet.
    const Vector3 feet = player.record->Position().value_or(trainer.GetTransform().Position());
    const Vector3 place = FreePlaceNear(trainer, feet, companionOffset) + Vector3(0, 0.1f, 0);
    try {
        return engine::Instantiate(companionTemplate, {place, Quaternion(1, 0, 0, 0)});
    } catch (const Exception& error) {
        EngineConsole::Error("[SpawnCompanion] Error instantiating companion: " + error.Message());
        throw;
    }
}

/// Returns the first place beside the spawn point that the fewest players have.
float PlayerHandler::ChooseAside() const {
    // min_element returns the first of equal minima. With players at 0 and -2.6 the counts are 1,
    // 1, 0, 0, 0, which gives 3.9. With one player at each place it is 0 again. Comparing floats
    // exactly works because the result is an unchanged element of the table.
    return *std::ranges::min_element(metresAside, {}, [this](float aside) {
        return std::ranges::count_if(connectedPlayers_, [&](const auto& each) { return each.second.aside == aside; });
    });
}

/// Whether the newest companion has died, and perhaps disappeared since.
bool PlayerHandler::HasLostCompanion(const ConnectedPlayer& player) {
    const auto companion = PartOf<GrovlinController>(player.companion);
    // A reference to a destroyed object tests as none but keeps its id. An id of 0 thus means that
    // there has been no companion yet, which is no defeat.
    return companion ? companion->IsDead() : player.companion.InstanceId() != 0;
}

/// Stores how a player comes back after the death of the companion, and returns the place. Call it also for players who
/// leave, because the death is reported only after some seconds.
Vector3 PlayerHandler::StoreDefeat(const ConnectedPlayer& player) {
    PlayerRecord& record = playerInfo.FindOrAdd(player.email);
    // The player's own offset runs along z: a spawn point at z = 10 and an offset of -2.6 give z =
    // 7.4.
    const Vector3 start = getPlayerSpawnPoint(record) + Vector3(0, 0, player.aside);
    record.SetPosition(start);
    record.SetFloat(PlayerRecord::Health, 1);
    return start;
}

void PlayerHandler::KillGrovlin(engine::Ref<engine::SceneObject> grovlin) {
    EngineConsole::Log("[KillGrovlin] Starting kill sequence for grovlin");
    const auto brain = PartOf<GrovlinController>(grovlin);
    if (!brain) return;
    const engine::Ref<engine::SceneObject> trainer = brain->player;
    Vector3 respawn = spawnSpots[0];
    if (const Player player = Find(trainer)) {
        // One possible attacker with a trainer is enough to cost the player a gem. Against wild
        // creatures alone, nothing is dropped.
        if (std::ranges::any_of(brain->possibleAttackers,
                                [](const auto& foe) { return bool(TrainerOfCreature(foe)); })) {
            EngineConsole::Log(Format("[DropItem] Dropping item: {0}", gemItemId));
            // A failed drop must not stop the rest, or the defeat would be neither stored nor
            // announced.
            try {
                DropItem(player.entry->sync, std::string(gemItemId));
            } catch (const Exception& error) {
                EngineConsole::Error("[KillGrovlin] Could not drop the gem: " + error.Message());
            }
        } else {
            EngineConsole::Log("[DropItem] no player attacker, not dropping gem");
        }
        respawn = StoreDefeat(*player.entry);
    } else {
        EngineConsole::Log("[KillGrovlin] Warning: Player not found in connected players");
    }
    SendToAuthority<&GrovlinController::DestroyGrovlin>(brain, corpseSeconds);
    SendToAuthority<&MPlayerController::CompanionDied>(PartOf<MPlayerController>(trainer), respawn);
}

void PlayerHandler::DespawnPlayer(engine::Ref<TessaryBridge>, const NetworkEntityState& state, DestroyReason) {
    if (!HasAuthority()) return;
    // A trainer can leave while its sign-in still runs, so both maps are searched, each on its
    // own.
    if (const auto signIn = signIns_.extract(state.EntityID)) signIn.mapped().request_stop();
    const auto entry = connectedPlayers_.extract(state.EntityID);
    if (!entry || !entry.mapped().companion) EngineConsole::Log("Could not destroy companion");
    if (!entry) return;
    // Must come before EndCompanion, since a companion that has ended counts as lost and would
    // turn a normal departure into a defeat.
    if (HasLostCompanion(entry.mapped())) StoreDefeat(entry.mapped());
    EndCompanion(entry.mapped().companion);
    EndCompanion(entry.mapped().olderCompanion);
}

void PlayerHandler::RelocateCompanion(engine::Ref<engine::SceneObject> trainer) {
    const Player player = HasAuthority() ? Find(trainer) : Player{};
    if (!player) return;
    EngineConsole::Log("[server] relocating companion");
    const auto companion = PartOf<GrovlinController>(player.entry->companion);
    if (!companion) return;
    companion->StopMoving();
    const engine::Transform& place = trainer->GetTransform();
    // The 3 m run along the world's x axis, whichever way the trainer faces: the offset is (4.5,
    // 0, 0) when it faces +x, and (1.5, 0, 0) when it faces -x.
    companion->GetTransform().SetPosition(
        FreePlaceNear(*trainer, place.Position(), place.Forward() * 1.5f + Vector3(3, 0, 0)));
    StartRoutine(MakeGrovlinFollowPlayer(companion, 0.2));
}

void PlayerHandler::CheckCompanions() { ForEachPlayer("error checking integrity", &PlayerHandler::CheckCompanion); }

void PlayerHandler::CheckCompanion(ConnectedPlayer& player) {
    // Thrown rather than ignored, because ForEachPlayer catches it and logs it together with the
    // player.
    if (!player.companion) throw InvalidOperationException("There is no companion.");
    auto& brain = NeededPart<GrovlinController>(*player.companion);
    auto& animal = NeededPart<engine::AnimalController>(*player.companion);
    const Vector3 trainerPlace = brain.player->GetTransform().Position();
    // The height is signed: a companion at y = 12 with its trainer at y = 10 gives 2, and one that
    // has fallen below the trainer gives a negative value.
    if (!IsLost({.isTrainerGrounded = brain.player->Get<engine::AnimalController>()->Grounded(),
                 .isGrounded = animal.Grounded(),
                 .isInBattle = bool(brain.BattleState),
                 .isDead = animal.IsDead(),
                 .heightAboveTrainer = animal.GetTransform().Position().y - trainerPlace.y}))
        return;
    EngineConsole::Log(
        Format("[server] companion not grounded or far in Y ({0}): relocating...", ToPrintable(player.email)));
    // The companion stops first, is then moved, and follows again after half a second.
    brain.StopMoving();
    animal.Teleport(FreePlaceNear(*brain.player, trainerPlace, companionOffset));
    StartRoutine(MakeGrovlinFollowPlayer(brain, 0.5));
}

engine::Routine PlayerHandler::MakeGrovlinFollowPlayer(engine::Ref<GrovlinController> companion, double delay) {
    co_await engine::Seconds(delay);
    // The companion may have been destroyed during the delay, so the reference is tested only now.
    if (companion) companion->SetPlayerTargetAndFollow();
}

// Serves as a command and as a step of Refresh, which calls it about once a second for a signed-in
// player. Its log lines therefore depend on logsStats_.
void PlayerHandler::UpdateGrovlinStats(engine::Ref<engine::SceneObject> gvl) {
    const auto log = [this](std::string_view pattern, const auto&... values) {
        if (logsStats_) EngineConsole::Log(Format(pattern, values...));
    };
    log("[UpdateGrovlinStats][s1] Updating gvl hp");
    const engine::Ref<engine::SceneObject> trainer = TrainerOfCreature(gvl);
    if (!trainer) return;
    log("[s2] Updating gvl hp");
    const auto sync = FindAround<TessarySync>(trainer);
    if (!sync) return;
    log("[s3] Updating gvl hp");
    const Player player = Find(sync);
    if (!player) return;
    log("[s4] Updating gvl hp: {0}", player.record->Float(PlayerRecord::Health).has_value());

    const std::optional<float> health = StatOfCreature(*gvl, "Health"), mana = StatOfCreature(*gvl, "Mana");
    if (!health || !mana) return;
    const float healthToStore = *health < 0.01f ? 1 : *health;  // so that the companion is alive when it returns
    // Kept in a variable so that both setters run: the one for mana stands before the &&, so a
    // change of health cannot skip it. The last log line appears only if one of them reports a
    // change.
    const bool hasChanged = player.record->SetFloat(PlayerRecord::Health, healthToStore);
    if (!player.record->SetFloat(PlayerRecord::Mana, *mana) && !hasChanged) return;
    log("[UpdateGrovlinStats] Updating gvl hp: {0}", healthToStore);
}

void PlayerHandler::AddGvlExp(engine::Ref<TessarySync> gvlSync, int32_t level, int32_t expYield, bool isWild) {
    if (!gvlSync) return EngineConsole::Log("[AddGvlExp] gvlSync");
    const auto brain = gvlSync->GetObject().Get<GrovlinController>();
    if (!brain) return EngineConsole::Log("[AddGvlExp] gvlController is null");
    if (StatOfCreature(gvlSync->GetObject(), "Health").value_or(0) == 0)
        return EngineConsole::Log("[AddGvlExp] gvl is dead");
    const Player player = Find(brain->player);
    if (!player) return EngineConsole::Log("[AddGvlExp] connPlayer is null");

    const float gain = ExperienceGain(level, expYield, isWild);
    const std::optional<int32_t> stored = player.record->Integer(PlayerRecord::Experience);
    if (!stored) EngineConsole::Log("No exp in playerInfo, defaulting to 0");
    // Both steps saturate: 2147483000 plus a gain of 1000 gives 2147483647 instead of overflowing.
    const int32_t total = SaturateAdd(stored.value_or(0), SaturateCast<int32_t>(gain));
    EngineConsole::Log(
        Format(stored ? "[AddGvlExp] updating exp: {0} (gained: {1})" : "[AddGvlExp] adding exp: {0}", total, gain));
    player.record->SetInteger(PlayerRecord::Experience, total);
    EngineConsole::Log(Format("[AddGvlExp] sending exp to gvl: {0}", total));
    // Sends the new total and not the gain: with 250 stored and a gain of 40, the creature
    // receives 290.
    SendToAuthority<&GrovlinController::AddExp>(brain, total);
}

void PlayerHandler::AbandonCompanionAuthority(engine::Ref<TessarySync> playerSync,
                                              engine::Ref<TessarySync> companionSync) {
    // Accept only the player's own companion. Otherwise any client could make the game server take authority over the
    // entities of others.
    const Player player = Find(playerSync);
    // companionSync is tested before the comparison, because a none reference could equal that of
    // a player without a companion. The older companion is refused as well.
    if (!player || !companionSync || companionSync != PartOf<TessarySync>(player.entry->companion)) return;
    if (!companionSync->HasStateAuthority()) companionSync->RequestAuthority(AuthorityType::State);
}

}  // namespace tessary::game
