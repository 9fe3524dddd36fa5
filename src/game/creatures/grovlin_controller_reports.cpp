/*
 * Keeps trainers informed about the stats and battles of creatures. A message first needs its
 * trainer: getRelatedPlayer finds the companion involved, RelatedTrainer its trainer, and
 * AllRelatedTrainers adds those whose companions target the same creature. Stats then go through
 * TellStat, which also copes with creatures that are not networked or are still new, and the rest
 * through Tell. UpdateEveryXSeconds polls for changes, while the other methods report single
 * events. Failures of the battle display and of storing stats are logged, so that they do not stop
 * the fight.
 */
#include "game/creatures/grovlin_controller.h"
#include "game/creatures/move.h"
#include "game/creatures/telling.h"
#include "game/find.h"
#include "game/service/player_handler.h"
#include "game/trainer/trainer.h"
#include "packages/animals/attack_trigger.h"

namespace tessary::game {

using engine::Ref;
using engine::Routine;
using engine::SceneObject;

namespace {

// A creature counts as a companion exactly if its player is set; for a wild creature or another
// object the result is null.
Ref<GrovlinController> AsCompanion(const Ref<SceneObject>& object) {
    const Ref<GrovlinController> creature = PartOf<GrovlinController>(object);
    return creature && creature->player ? creature : nullptr;
}

/// Sends a stat of a creature to a trainer. If the creature is not networked, a command could not refer to it, so this
/// calls the trainer on this peer directly.
template <auto command>
void TellStat(const Ref<MPlayerController>& trainer, const Ref<SceneObject>& subject, const std::string& stat,
              float value) {
    // AllRelatedTrainers can return a list that contains null, so this case is normal.
    if (!trainer) return;
    const Ref<TessarySync> sync = subject->Get<TessarySync>(), receiver = trainer->GetObject().Get<TessarySync>();
    // The subject itself is passed along, because there is no sync by which to identify it.
    if (!sync) return (*trainer.*command)(nullptr, stat, value, subject);
    // An ordered command can arrive before an object that it refers to. An unordered one waits for the object.
    const Ref<GrovlinController> creature = subject->Get<GrovlinController>();
    // The unordered command is needed only if another peer has authority over the trainer. If this
    // peer has it, or the trainer has left the network, Tell takes over.
    if (creature && creature->IsNew() && receiver && !receiver->HasStateAuthority() && !HasLeftTheNetwork(*receiver)) {
        receiver->SendCommand<command>(trainer, MessageTarget::AuthorityOnly, sync, stat, value, subject);
    } else {
        Tell<command>(trainer, sync, stat, value, subject);
    }
}

Routine ClearLater(GrovlinController& creature) {
    co_await engine::Seconds(1);
    creature.ClearBattleUI();
}

}  // namespace

// Finds the companion through which a creature is connected to a trainer. A companion is its own
// answer. For a wild creature its current target comes first, then the first companion among its
// possible attackers, so the order of that list decides if several trainers attack. The result is
// null if the object is no creature or no companion is involved.
Ref<GrovlinController> GrovlinController::getRelatedPlayer(const SceneRef& grovlin) {
    const Ref<GrovlinController> creature = PartOf<GrovlinController>(grovlin);
    // Covers two cases: null for something that is no creature, and the creature itself if it has
    // a player.
    if (!creature || creature->player) return creature;
    if (const Ref<GrovlinController> foe = AsCompanion(creature->Target())) return foe;
    for (const SceneRef& attacker : creature->possibleAttackers)
        if (const Ref<GrovlinController> companion = AsCompanion(attacker)) return companion;
    return nullptr;
}

Ref<MPlayerController> GrovlinController::RelatedTrainer(const SceneRef& grovlin) {
    const Ref<GrovlinController> companion = getRelatedPlayer(grovlin);
    // The player needs no test, because getRelatedPlayer returns only creatures that have one.
    return companion ? companion->player->Get<MPlayerController>() : nullptr;
}

/// Returns the trainers who see the stats of a creature: the related one, and each whose companion fights it.
std::vector<Ref<MPlayerController>> GrovlinController::AllRelatedTrainers(const SceneRef& grovlin) {
    // This first entry is null if no companion is related, so callers must tolerate a null
    // trainer.
    std::vector<Ref<MPlayerController>> trainers{RelatedTrainer(grovlin)};
    // Not only its possible attackers, because a companion that hits back is not among them.
    for (const Ref<GrovlinController>& companion : GetEngine().scenes.FindAll<GrovlinController>()) {
        if (!companion->player || companion->Target() != grovlin) continue;
        const Ref<MPlayerController> trainer = companion->player->Get<MPlayerController>();
        // A trainer with two companions at the same foe is listed once and gets each message once.
        if (std::ranges::count(trainers, trainer) == 0) trainers.push_back(trainer);
    }
    return trainers;
}

// Health and Mana.

Routine GrovlinController::UpdateEveryXSeconds(float seconds) {
    // The wait is the loop's step, so the first check runs immediately and every continue still
    // waits.
    for (;; co_await engine::Seconds(seconds)) {
        // Keeps polling instead of ending, so that reports begin once the stats exist or this is
        // no longer a copy.
        if (IsCopy() || !FindStat("Health")) continue;
        const float hp = Health(), mp = Mana();
        // Death ends the polling for good; a later rise of Health does not resume it.
        if (IsDead() || hp <= 0) co_return;
        if (!sync || !player || !IsEnabled()) continue;
        const Ref<MPlayerController> trainer = player->Get<MPlayerController>();
        // Stores and compares in one step: if 80 was sent last and hp is 75, 75 is sent, and the
        // next round finds 75 and stays silent.
        if (std::exchange(lastHP_, hp) != hp) {
            NoteDetail(*this, "[updateX] sending add for {0} | Health -> {1}", Name(), hp);
            TellStat<&MPlayerController::AddStat>(trainer, GetObject(), "Health", hp);
        }
        if (std::exchange(lastMP_, mp) != mp) TellStat<&MPlayerController::AddStat>(trainer, GetObject(), "Mana", mp);
    }
}

void GrovlinController::ChangeHealthStat(const SceneRef& grovlin, std::string_view type, const std::string& stat,
                                         const SceneRef& externalObj) {
    // The relation to a companion is tested for grovlin, even if externalObj is the one whose stat
    // is shown.
    if (IsCopy() || !getRelatedPlayer(grovlin)) return;
    const SceneRef subject = externalObj ? externalObj : grovlin;
    const Ref<engine::Stats> stats = subject->Get<engine::Stats>();
    const engine::Stat* const shown = stats ? stats->Find(stat) : nullptr;
    if (!shown) return;
    // Any type other than "add" selects RemoveStat.
    const auto tell = type == "add" ? TellStat<&MPlayerController::AddStat> : TellStat<&MPlayerController::RemoveStat>;
    // The current value is sent, not the change: after a drop from 50 to 40 the trainers receive
    // 40.
    for (const auto& trainer : AllRelatedTrainers(subject)) tell(trainer, subject, stat, shown->value);
    StoreStats();
}

void GrovlinController::StoreStats() {
    if (IsCopy()) return;
    // Callers report stats in the middle of a fight, so a failed update is logged here and does
    // not reach them.
    try {
        Tell<&PlayerHandler::UpdateGrovlinStats>(FindOne<PlayerHandler>(GetEngine()), SceneRef(GetObject()));
    } catch (const std::exception&) {
        Note("error sending update grovlin stats for {0}", Name());
    }
}

// Raises Mana, not Health, by the value over one second.
void GrovlinController::LerpHealth(float value) { StartRoutine(RefillMana(value)); }

Routine GrovlinController::RefillMana(float amount) {
    // Each frame sets a value computed from this start, so rounding does not add up. With start 20
    // and amount 30, Mana is 35 after half a second; a last frame that ends at 1.02 is capped to 1
    // and gives exactly 50.
    const float start = Mana();
    for (float time = 0; time < 1 && !IsDead(); co_await engine::NextFrame()) {
        time += GetEngine().clock.DeltaTime();
        if (engine::Stat* const mana = FindStat("Mana"))
            mana->Change(engine::StatChange::Set, start + amount * std::min(time, 1.0f));
    }
}

// Damage.

void GrovlinController::OnParticleHit(SceneObject& source) {
    NoteDetail(*this, "part collision: {0}", source.Name());
    const auto damageable = FindAround<engine::Damageable>(GetObject());
    const auto trigger = FindAround<engine::AttackTrigger>(source);
    if (!damageable || !trigger || !trigger->MayHit(*damageable)) return;
    // A copy, so that the position and source of this hit are not written into the trigger's own
    // damage.
    engine::Damage damage = trigger->damage;
    damage.direction = source.GetTransform().Position();
    damage.damager = source;
    damageable->Receive(damage);
}

// The argument is only logged. The amount that is sent, the critical flag and the damager come
// from the Damageable's record of its last hit.
void GrovlinController::SendDamageEvent(float dmg) {
    NoteDetail(*this, "trying to send damage event: {0}", dmg);
    // Other peers stop here, so that one hit is not announced by several of them.
    if (!HasAuthority()) return;
    NoteDetail(*this, "trying to send damage event2: {0}", dmg);
    if (const auto damageable = FindAround<engine::Damageable>(GetObject()))
        _SendDamageEvent(GetObject(), damageable->lastAmount, damageable->wasLastCritical, damageable->lastDamager);
}

/// Sends the new Health to all trainers who see the creature's stats, but the number only to those of the two that are
/// involved. Otherwise thirty companions at one foe would flood the commands of the game server.
void GrovlinController::_SendDamageEvent(const SceneRef& grovlin, float damage, bool isCritical,
                                         const SceneRef& damager) {
    const Ref<GrovlinController> striker = FindAround<GrovlinController>(damager);
    // The trainer on the side of the creature that was hit, and the trainer of the striker. The
    // second is null if the striker is wild or not a creature.
    const Ref<MPlayerController> own = RelatedTrainer(grovlin),
                                 other = striker ? PartOf<MPlayerController>(striker->player) : nullptr;
    // Taken as the Health before the hit, so the damage is subtracted below: 30 Health and 45
    // damage are sent as 0, not as -15.
    const float health = Health();
    NoteDetail(*this, "sending damage event:{0} | hp: {1}", damage, health);
    for (const Ref<MPlayerController>& trainer : AllRelatedTrainers(grovlin)) {
        if (trainer == own || trainer == other)
            Tell<&MPlayerController::NewDamageEvent>(trainer, grovlin->Get<TessarySync>(), damage, isCritical);
        TellStat<&MPlayerController::AddStat>(trainer, grovlin, "Health", std::max(health - damage, 0.0f));
    }
}

// The battle on the trainer's screen.

void GrovlinController::SetBattleUI() {
    const Ref<MPlayerController> trainer = RelatedTrainer(GetObject());
    if (!trainer) return;
    NoteDetail(*this, "Sending set battle ui: {0}", trainer->Name());
    DespiteFailure("Error in set battle ui: {0}", [&] { Tell<&MPlayerController::SetBattleUI>(trainer); });
}

void GrovlinController::ClearBattleUI() {
    const Ref<GrovlinController> companion = getRelatedPlayer(GetObject());
    // Without a companion there is no trainer whose display could be cleared, so only a note is
    // left.
    if (!companion) return Note("No companion reference: {0}", Name());
    Note("Sending clear battle ui: {0} | {1} from -> {2}", companion->player->Name(), companion->Name(), Name());
    DespiteFailure("Error in clear battle ui: {0}",
                   [&] { Tell<&MPlayerController::ClearBattleUI>(RelatedTrainer(GetObject()), false); });
}

// The companion is looked up after the second has passed, so the trainer is the one related at
// that time.
void GrovlinController::ClearBattleUIAfterDelay() { StartRoutine(ClearLater(*this)); }

void GrovlinController::SendMoveNotification() {
    const Ref<MPlayerController> trainer = RelatedTrainer(GetObject());
    // A move without a name has nothing to show in the banner and is skipped.
    if (!trainer || !currentMove || currentMove->Name.empty()) return;
    NoteDetail(*this, "Sending move notification: {0}", trainer->Name());
    DespiteFailure("Error in send move notification: {0}", [&] {
        Tell<&MPlayerController::SendBattleMoveNotification>(trainer, std::string(EnumName(currentMove->Element)),
                                                             grovlinName, currentMove->Name);
    });
}

void GrovlinController::SendNotifToPlayer(const std::string& text) {
    // Addresses the creature's own player only, and does not search for a related companion as the
    // battle messages do.
    Tell<&MPlayerController::Notify>(PartOf<MPlayerController>(player), text);
}

}  // namespace tessary::game
