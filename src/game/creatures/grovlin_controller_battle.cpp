/*
 * Runs a creature's fight in rounds. AttackNow keeps or finds a foe and plays the fight state,
 * which calls BattleMakeDecision for each round. A round first checks whether the fight is over,
 * creates the shared battle record if there is none, then chooses a move, waits until one is
 * affordable and performs it. Mana is not paid at the choice but in CastAttackEvent, which reads
 * currentMove. The AI target ties these steps together: it names the foe, and LeaveFight clears
 * it.
 */
#include "game/creatures/ai_states.h"
#include "game/creatures/grovlin_controller.h"
#include "game/creatures/move.h"
#include "game/creatures/telling.h"
#include "game/find.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/tags.h"
#include "packages/animals/thrower.h"
#include "packages/dice.h"

namespace tessary::game {

using engine::Ref;
using engine::SceneObject;

namespace {

constexpr std::string_view tagsOfFoes[] = {"Tags/Enemy", "Tags/Companion"};
// Checked only for companions and only when they begin a battle. Exactly 10 is enough, and a
// running fight goes on below it.
constexpr float leastHealthToFight = 10;
constexpr double secondsBetweenRounds = 0.3, secondsToWaitForMana = 0.5;

// An object without an AnimalController around it counts as alive.
bool LiesDead(const Ref<SceneObject>& object) {
    const auto animal = FindAround<engine::AnimalController>(object);
    return animal && animal->IsDead();
}

std::string NamesOf(const std::vector<Ref<SceneObject>>& objects) {
    std::vector<std::string> names;
    for (const Ref<SceneObject>& object : objects)
        if (object) names.push_back(object->Name());
    return Join(names, ", ");
}

// The battle must already be owned by a shared_ptr, or shared_from_this throws. An object that is
// no creature is listed all the same, but holds no share of the record.
void Enlist(BattleState& battle, std::vector<Ref<SceneObject>>& side, const Ref<SceneObject>& object) {
    side.push_back(object);
    if (const auto creature = FindAround<GrovlinController>(object)) creature->BattleState = battle.shared_from_this();
}

}  // namespace

void BattleState::AddCompanion(const Ref<SceneObject>& object) { Enlist(*this, Companions, object); }
void BattleState::AddEnemy(const Ref<SceneObject>& object) { Enlist(*this, Enemies, object); }

std::string BattleState::ToString() const {
    return Format("Companions: {0} | Enemies: {1}", NamesOf(Companions), NamesOf(Enemies));
}

// The order to attack.

void GrovlinController::AttackNow() { AttackNow(MoveOption::NoOrder); }
// The argument does not choose the foe. The current target or FindFoe does.
void GrovlinController::AttackNow(SceneRef) { AttackNow(); }

// EndsFight is more than a test here: it may close the old fight and raise onBattleWon before
// FindFoe looks for the next foe. A target that is no creature, such as food or a way point, skips
// it, so no victory is raised for that. An id that matches none of the Moves still starts the
// fight but queues no order.
void GrovlinController::AttackNow(int32_t modeId) {
    if (!HasAuthority() || IsDead() || !AIControl) return;
    // The foe may have died since the last round. Then the order begins the next fight.
    const bool hasFoe = PartOf<GrovlinController>(Target()) && !EndsFight();
    if (!hasFoe && !FindFoe()) return;
    Play(states::fight);
    const bool isKnown = std::ranges::any_of(Moves, [&](const Ref<Move>& it) { return it && it->Id == modeId; });
    if (isKnown && modeId != MoveOption::Basic) orders_.Add(modeId);  // it uses the basic one anyway
}

/// Targets the nearest foe that may be attacked. If there is none, returns false and notifies the trainer of the
/// reason.
bool GrovlinController::FindFoe() {
    const std::vector<SceneRef> targets = listObjectsWithTag(tagsOfFoes, GetObject());
    NoteDetail(*this, "targets: {0}", targets.size());
    NoteDetail(*this, "{0}", NamesOf(targets));
    // Must stay parallel to targets, because choice.index is used to look up the foe there.
    // Skipping an entry would select the wrong object.
    std::vector<Fighter> candidates;
    for (const SceneRef& target : targets) {
        const auto creature = target->Get<GrovlinController>();
        candidates.push_back(creature
                                 ? creature->AsFighter()
                                 : Fighter{.position = target->GetTransform().Position(), .isDead = LiesDead(target)});
    }
    const TargetChoice choice = ChooseTarget(AsFighter(), candidates, safeZones);
    if (!choice.index) {
        const bool isSafe = IsInsideSafeZone(GetTransform().Position());
        reports_.SendNotifToPlayer(isSafe                       ? "You can't attack now, you are in a Safe Zone..."
                                   : choice.hasRefusedCompanion ? "Low level trainer Grovlin... You can't attack"
                                                                : "No Grovlin to attack nearby...");
        return false;
    }

    const SceneRef foe = targets[*choice.index], self = GetObject();
    AIControl->SetTarget(foe->GetTransform(), false);
    // An attacker that is attacked in return remains the one that has begun the duel.
    if (const auto creature = foe->Get<GrovlinController>(); creature && creature->Target() != self) {
        // Dropping null entries and counting first keeps each attacker listed once. Example: A
        // picks B while B targets C, so A joins B's list and B leaves A's. If B then picks A, A
        // already targets B and both lists stay as they are.
        std::erase(creature->possibleAttackers, nullptr);
        if (std::ranges::count(creature->possibleAttackers, self) == 0) creature->possibleAttackers.push_back(self);
        std::erase(possibleAttackers, foe);
    }
    reports_.ChangeHealthStat(self, "add", "Health", foe);
    return true;
}

// One matching tag is enough. Creatures with an empty team have no friends, so two of them can be
// foes. Dead objects are returned too; FindFoe passes their state on to ChooseTarget.
std::vector<Ref<SceneObject>> GrovlinController::listObjectsWithTag(std::span<const std::string_view> tags,
                                                                    const SceneRef& avoid) {
    std::vector<Ref<engine::Tag>> wanted;
    for (const std::string_view path : tags) wanted.push_back(GetEngine().assets.Load<engine::Tag>(path));
    std::vector<SceneRef> found;
    for (const Ref<engine::Tags>& tagged : GetEngine().scenes.FindAll<engine::Tags>()) {
        const SceneRef object = tagged->GetObject();
        const auto creature = object->Get<GrovlinController>();
        const bool isFriend = creature && !team.empty() && creature->team == team;
        const bool isWanted = std::ranges::any_of(wanted, [&](const auto& tag) { return tagged->Has(tag); });
        if (isWanted && object != avoid && !isFriend) found.push_back(object);
    }
    return found;
}

Fighter GrovlinController::AsFighter() {
    // The values are matched to the fields of Fighter by position, so a change of their order
    // there must be repeated here.
    return {GetTransform().Position(), static_cast<bool>(player), level, Health(), Mana(), IsDead(), IsFighting()};
}

// A round.

engine::Routine GrovlinController::BattleMakeDecision() {
    // Set before any exit, so that a round that ends early also delays the next. A round at 12.0
    // gives 12.3.
    nextRoundAt = GetEngine().clock.Time() + secondsBetweenRounds;
    // EndsFight must come first, because BeginsFight enlists the target without checking it. A
    // creature that its attacker has enlisted already has a record and skips BeginsFight,
    // including its health check and onBattleStart.
    if (EndsFight() || (!BattleState && !BeginsFight())) co_return;
    if (player) reports_.SetBattleUI();

    // A copy, so that the indices in options and choice stay valid across the waits below, even if
    // Moves changes.
    std::vector<Ref<Move>> moves = Moves;
    std::erase_if(moves, [](const Ref<Move>& move) { return !move || !move->State; });
    if (moves.empty()) {
        EngineConsole::Warning(Format("{0} has no move to fight with.", Name()));
        LeaveFight();
        co_return;
    }

    IRandom& dice = GetEngine().Get<engine::Dice>();
    std::vector<MoveOption> options;
    for (const Ref<Move>& move : moves)
        options.push_back({move->Id, move->Energy, move->Cooldown, orders_.ReadyAt(*move)});
    const MoveChoice choice =
        ChooseMove(options, moveConditions, AsFighter(), orders_.NextMoves(), GetEngine().clock.Time(), dice);
    if (choice.isFallback)
        EngineConsole::Warning(
            Format("No available moves meet conditions or aren't on cooldown for {0}. Using basic attack.", Name()));

    const Move& chosen = *moves[choice.chosen];
    // With Energy 30 and Mana 20 the order is dropped and the trainer told. With Mana 30 it stays.
    if (static_cast<float>(chosen.Energy) > Mana() && orders_.Remove(chosen.Id))
        reports_.SendNotifToPlayer(Format("{0} has too little Mana for {1}...", grovlinName, chosen.Name));
    std::optional<size_t> affordable;
    // Mana is read anew on each pass, while the choice stays the same. If the foe dies meanwhile,
    // the round just stops, and the next call of EndsFight closes the fight.
    while (!(affordable = ChooseAffordable(options, choice, Mana(), dice))) {
        co_await engine::Seconds(secondsToWaitForMana);
        if (!HasLivingTarget()) co_return;
    }
    co_await engine::NextFrame();
    if (const Ref<Move> move = moves[*affordable]; move && HasLivingTarget()) Perform(*move);
}

bool GrovlinController::HasLivingTarget() { return Target() && !LiesDead(Target()); }

// True means that the fight has already been closed, not that the caller should close it. The
// check for a living target must precede the later ones, which dereference Target().
bool GrovlinController::EndsFight() {
    if (IsDead()) {
        Note("[infight] self is dead, ending battle decisions");
        // Not LeaveFight, which could play the default state on a dead creature.
        EndFight();
        return true;
    }
    if (!HasLivingTarget()) {
        Note("[infight] target is dead, calling default");
        LeaveFight();
        // Listeners find the record and the target already cleared. A target that has vanished
        // counts as beaten, too.
        onBattleWon.Raise();
        return true;
    }
    if (Target() == player) {  // because it must never fight its own trainer, however the target was set
        LeaveFight();
        return true;
    }
    const Vector3 place = GetTransform().Position(), placeOfFoe = Target()->GetTransform().Position();
    const Ref<GrovlinController> rival = player ? PartOf<GrovlinController>(Target()) : nullptr;
    // Concerns only duels between two companions. One of them inside a zone is enough to end the
    // fight for both.
    if (rival && rival->player && (IsInsideSafeZone(place) || IsInsideSafeZone(placeOfFoe))) {
        constexpr const char* reason = "No Grovlin fights in a Safe Zone...";
        rival->EndDuelWith(*this, reason);
        EndDuelWith(*rival, reason);
        return true;
    }
    const float distance = glm::distance(place, placeOfFoe);
    // A companion never gives up because of distance. With the default of 40, a wild creature
    // fights on at 40.0 and leaves at 40.5, without onBattleWon.
    if (player || distance <= static_cast<float>(safeDistance)) return false;
    Note("[infight] target is far, calling default -> {0}", distance);
    LeaveFight();
    return true;
}

bool GrovlinController::BeginsFight() {
    if (player && Health() < leastHealthToFight) {
        Note("Can't start a fight");
        LeaveFight();
        reports_.SendNotifToPlayer("Your Grovlin can't fight. It needs more rest...");
        return false;
    }
    // The local pointer ends with this method, so the creatures' BattleState members keep the
    // record alive. The type needs its namespace because the member of the same name hides it.
    const auto battle = std::make_shared<game::BattleState>();
    // The sides tell who began the battle: a wild creature that begins one is listed under
    // Companions.
    battle->AddCompanion(GetObject());
    battle->AddEnemy(Target());
    onBattleStart.Raise();
    return true;
}

void GrovlinController::EndFight() {
    // Others may still attack it, and its recall must end their fights, too.
    std::erase_if(possibleAttackers, [&](const SceneRef& attacker) {
        const auto creature = PartOf<GrovlinController>(attacker);
        return !creature || creature->Target() != SceneRef(GetObject());
    });
    // Releases only this creature's share. The foe keeps the record until its own fight ends.
    BattleState.reset();
}

void GrovlinController::LeaveFight() {
    EndFight();
    if (AIControl) AIControl->target = nullptr;  // or an order to attack would resume this fight
    if (IsFighting()) Play(DefaultState);        // an order to attack ends the fight even during a meal
}

// The move needs a State, which BattleMakeDecision ensures by filtering the list.
void GrovlinController::Perform(Move& move) {
    orders_.OnPerformed(move, GetEngine().clock.Time());
    if (const auto thrower = move.Projectile ? FindAround<engine::Thrower>(GetObject()) : nullptr) {
        thrower->power = move.ProjectilePower;
        thrower->projectile = move.Projectile;
    }
    currentTarget = AIControl->target;
    // Set the current move before playing its state, which may strike at once and then pays for that move.
    const Ref<Move> lastMove = std::exchange(currentMove, move);
    // Repeating the same move sends no new notification.
    if (currentMove != lastMove) reports_.SendMoveNotification();
    Play(move.State);
}

void GrovlinController::CastAttackEvent() {
    // Only companions pay. Since AddTo makes no report, the trainers are informed separately
    // afterwards.
    if (!HasAuthority() || !player || !currentMove || currentMove->Energy == 0) return;
    AddTo("Mana", -static_cast<float>(currentMove->Energy));
    reports_.AddMPStat(GetObject());
}

}  // namespace tessary::game
