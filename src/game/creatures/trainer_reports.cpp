#include "game/creatures/trainer_reports.h"

#include "game/creatures/grovlin_controller.h"
#include "game/creatures/move.h"
#include "game/creatures/telling.h"
#include "game/find.h"
#include "game/service/player_handler.h"
#include "game/trainer/trainer.h"
#include "packages/animals/damageable.h"

namespace tessary::game {

using engine::Ref;
using engine::Routine;
using engine::SceneObject;

namespace {

Ref<GrovlinController> AsCompanion(const Ref<SceneObject>& object) {
    const Ref<GrovlinController> creature = PartOf<GrovlinController>(object);
    return creature && creature->player ? creature : nullptr;
}

/// Returns the companion in a creature's fight: the creature itself, its target or one of its attackers.
Ref<GrovlinController> getRelatedPlayer(const Ref<SceneObject>& grovlin) {
    const Ref<GrovlinController> creature = PartOf<GrovlinController>(grovlin);
    if (!creature || creature->player) return creature;
    if (const Ref<GrovlinController> foe = AsCompanion(creature->Target())) return foe;
    for (const Ref<SceneObject>& attacker : creature->possibleAttackers)
        if (const Ref<GrovlinController> companion = AsCompanion(attacker)) return companion;
    return nullptr;
}

Ref<MPlayerController> RelatedTrainer(const Ref<SceneObject>& grovlin) {
    const Ref<GrovlinController> companion = getRelatedPlayer(grovlin);
    return companion ? companion->player->Get<MPlayerController>() : nullptr;
}

/// Returns the trainers who see the stats of a creature: the related one, and each whose companion fights it.
std::vector<Ref<MPlayerController>> AllRelatedTrainers(const Ref<SceneObject>& grovlin) {
    std::vector<Ref<MPlayerController>> trainers{RelatedTrainer(grovlin)};
    // Not only its possible attackers, because a companion that hits back is not among them.
    for (const Ref<GrovlinController>& companion : grovlin->GetEngine().scenes.FindAll<GrovlinController>()) {
        if (!companion->player || companion->Target() != grovlin) continue;
        const Ref<MPlayerController> trainer = companion->player->Get<MPlayerController>();
        if (std::ranges::count(trainers, trainer) == 0) trainers.push_back(trainer);
    }
    return trainers;
}

/// Sends a stat of a creature to a trainer. If the creature is not networked, a command could not refer to it, so this
/// calls the trainer on this peer directly.
template <auto command>
void TellStat(const Ref<MPlayerController>& trainer, const Ref<SceneObject>& subject, const std::string& stat,
              float value) {
    if (!trainer) return;
    const Ref<TessarySync> sync = subject->Get<TessarySync>(), receiver = trainer->GetObject().Get<TessarySync>();
    if (!sync) return (*trainer.*command)(nullptr, stat, value, subject);
    // An ordered command can arrive before an object that it refers to. An unordered one waits for the object.
    const Ref<GrovlinController> creature = subject->Get<GrovlinController>();
    if (creature && creature->IsNew() && receiver && !receiver->HasStateAuthority() && !HasLeftTheNetwork(*receiver)) {
        receiver->SendCommand<command>(trainer, MessageTarget::AuthorityOnly, sync, stat, value, subject);
    } else {
        Tell<command>(trainer, sync, stat, value, subject);
    }
}

}  // namespace

// Health and Mana.

Routine TrainerReports::UpdateEveryXSeconds(float seconds) {
    for (;; co_await engine::Seconds(seconds)) {
        if (creature_.IsCopy() || !creature_.FindStat("Health")) continue;
        const float hp = creature_.Health(), mp = creature_.Mana();
        if (creature_.IsDead() || hp <= 0) co_return;
        if (!creature_.sync || !creature_.player || !creature_.IsEnabled()) continue;
        const Ref<MPlayerController> trainer = creature_.player->Get<MPlayerController>();
        if (std::exchange(lastHP_, hp) != hp) {
            NoteDetail(creature_, "[updateX] sending add for {0} | Health -> {1}", creature_.Name(), hp);
            TellStat<&MPlayerController::AddStat>(trainer, creature_.GetObject(), "Health", hp);
        }
        if (std::exchange(lastMP_, mp) != mp)
            TellStat<&MPlayerController::AddStat>(trainer, creature_.GetObject(), "Mana", mp);
    }
}

void TrainerReports::ChangeHealthStat(const SceneRef& grovlin, std::string_view type, const std::string& stat,
                                      const SceneRef& externalObj) {
    if (creature_.IsCopy() || !getRelatedPlayer(grovlin)) return;
    const SceneRef subject = externalObj ? externalObj : grovlin;
    const Ref<engine::Stats> stats = subject->Get<engine::Stats>();
    const engine::Stat* const shown = stats ? stats->Find(stat) : nullptr;
    if (!shown) return;
    const auto tell = type == "add" ? TellStat<&MPlayerController::AddStat> : TellStat<&MPlayerController::RemoveStat>;
    for (const auto& trainer : AllRelatedTrainers(subject)) tell(trainer, subject, stat, shown->value);
    StoreStats();
}

void TrainerReports::StoreStats() {
    if (creature_.IsCopy()) return;
    try {
        Tell<&PlayerHandler::UpdateGrovlinStats>(FindOne<PlayerHandler>(creature_.GetEngine()),
                                                 SceneRef(creature_.GetObject()));
    } catch (const std::exception&) {
        Note("error sending update grovlin stats for {0}", creature_.Name());
    }
}

// Damage.

void TrainerReports::SendDamageEvent(float dmg) {
    NoteDetail(creature_, "trying to send damage event: {0}", dmg);
    if (!creature_.HasAuthority()) return;
    NoteDetail(creature_, "trying to send damage event2: {0}", dmg);
    if (const auto damageable = FindAround<engine::Damageable>(creature_.GetObject()))
        _SendDamageEvent(creature_.GetObject(), damageable->lastAmount, damageable->wasLastCritical,
                         damageable->lastDamager);
}

/// Sends the new Health to all trainers who see the creature's stats, but the number only to those of the two that are
/// involved. Otherwise thirty companions at one foe would flood the commands of the game server.
void TrainerReports::_SendDamageEvent(const SceneRef& grovlin, float damage, bool isCritical, const SceneRef& damager) {
    const Ref<GrovlinController> striker = FindAround<GrovlinController>(damager);
    const Ref<MPlayerController> own = RelatedTrainer(grovlin),
                                 other = striker ? PartOf<MPlayerController>(striker->player) : nullptr;
    const float health = creature_.Health();
    NoteDetail(creature_, "sending damage event:{0} | hp: {1}", damage, health);
    // The striker may have been called back, or have another target, since it fired.
    for (const Ref<MPlayerController>& trainer : {own, other == own ? nullptr : other})
        Tell<&MPlayerController::NewDamageEvent>(trainer, grovlin->Get<TessarySync>(), damage, isCritical);
    for (const Ref<MPlayerController>& trainer : AllRelatedTrainers(grovlin))
        TellStat<&MPlayerController::AddStat>(trainer, grovlin, "Health", std::max(health - damage, 0.0f));
}

// The battle on the trainer's screen.

void TrainerReports::SetBattleUI() {
    const Ref<MPlayerController> trainer = RelatedTrainer(creature_.GetObject());
    if (!trainer) return;
    NoteDetail(creature_, "Sending set battle ui: {0}", trainer->Name());
    DespiteFailure("Error in set battle ui: {0}", [&] { Tell<&MPlayerController::SetBattleUI>(trainer); });
}

void TrainerReports::ClearBattleUI() {
    const Ref<GrovlinController> companion = getRelatedPlayer(creature_.GetObject());
    if (!companion) return Note("No companion reference: {0}", creature_.Name());
    Note("Sending clear battle ui: {0} | {1} from -> {2}", companion->player->Name(), companion->Name(),
         creature_.Name());
    DespiteFailure("Error in clear battle ui: {0}",
                   [&] { Tell<&MPlayerController::ClearBattleUI>(RelatedTrainer(creature_.GetObject()), false); });
}

Routine TrainerReports::ClearBattleUIAfterDelay() {
    co_await engine::Seconds(1);
    ClearBattleUI();
}

void TrainerReports::SendMoveNotification() {
    const Ref<MPlayerController> trainer = RelatedTrainer(creature_.GetObject());
    if (!trainer || !creature_.currentMove || creature_.currentMove->Name.empty()) return;
    NoteDetail(creature_, "Sending move notification: {0}", trainer->Name());
    DespiteFailure("Error in send move notification: {0}", [&] {
        Tell<&MPlayerController::SendBattleMoveNotification>(trainer,
                                                             std::string(EnumName(creature_.currentMove->Element)),
                                                             creature_.grovlinName, creature_.currentMove->Name);
    });
}

void TrainerReports::SendNotifToPlayer(const std::string& text) {
    Tell<&MPlayerController::Notify>(PartOf<MPlayerController>(creature_.player), text);
}

}  // namespace tessary::game
