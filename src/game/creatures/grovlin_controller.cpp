/*
 * Carries out the orders that a creature gets from its trainer, its attackers and content events,
 * mostly by choosing the state that its AI brain plays. Such orders pass through Play, which
 * refuses them for a dead creature and does the clean-up when a fight begins or ends. Experience
 * and destruction are left to the peer with authority, while other peers follow the animator in
 * OnUpdate to replay sounds and events. The AI states call back into this class and share its
 * clock times, such as restsSince and nextRoundAt, so a change to either side must consider both.
 */
#include "game/creatures/grovlin_controller.h"

#include "engine/describe.h"
#include "engine_extras/looks/animator.h"
#include "game/creatures/ai_states.h"
#include "game/creatures/effect_parts.h"
#include "game/creatures/gvl_spawner.h"
#include "game/creatures/move.h"
#include "game/creatures/owner.h"
#include "game/creatures/telling.h"
#include "game/find.h"
#include "game/level.h"
#include "game/trainer/dialogue_sync.h"
#include "game/trainer/trainer.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/attack_trigger.h"
#include "packages/animals/thrower.h"

namespace tessary::game {

using engine::Ref;
using engine::Routine;

namespace {

constexpr float healthOfMeal = 100, secondsOfFadingEffect = 0.3f;
constexpr double secondsOfBeingNew = 3;
constexpr double secondsOfRetreat = 3;  ///< a little longer than the longest flight of a shot

/// Returns the creature that the object is a part or an effect of, or else the object itself.
Ref<engine::SceneObject> OwningCreature(const Ref<engine::SceneObject>& object) {
    // The animal is searched first, so a body part leads to its creature even if it also carries
    // an Owner mark. The owner of a mark can be null, so callers must check the result again.
    if (const auto animal = FindAround<engine::AnimalController>(object)) return animal->GetObject();
    const Ref<Owner> mark = FindAround<Owner>(object);
    return mark ? mark->owner : object;
}

// The object is passed by value, because the routine goes on after the caller's own reference is
// gone.
Routine ShowAfter(Ref<engine::SceneObject> object, bool isShown, float seconds) {
    co_await engine::Seconds(seconds);
    Show(object, isShown);
}

}  // namespace

void RegisterCreatureClasses() {
    RegisterMoveClasses();
    engine::RegisterClasses({&GrovlinController::Class(), &GvlSpawner::Class(), &SceneStart::Class()});
    engine::RegisterClasses(
        {&FightState::Class(), &MoveState::Class(), &EatState::Class(), &FollowState::Class(), &GoHomeState::Class()});
    engine::RegisterClasses({&Owner::Class(), &GvlExtras::Class(), &GvlMultiObjectMake::Class(), &MoveToTarget::Class(),
                             &DeleteComponents::Class(), &PhysicsApplier::Class()});
}

const engine::ClassInfo& RemoteEvent::Class() {
    static const engine::ClassInfo info = engine::Describe<RemoteEvent>("RemoteEvent")
                                              .Field<&RemoteEvent::modeId>("modeId")
                                              .Field<&RemoteEvent::onEnter>("onEnter")
                                              .Field<&RemoteEvent::onExit>("onExit");
    return info;
}

const engine::ClassInfo& GrovlinController::Class() {
    using Self = GrovlinController;
    // The quoted names are what content files and peers use, so they must stay the same when a
    // member is renamed. AttackNow is overloaded, and the casts select which version each entry
    // refers to.
    static const engine::ClassInfo info =
        engine::Describe<Self, Component>("Harvell.Controller.AI.GrovlinController")
            .Field<&Self::expYield>("expYield")
            .Field<&Self::level>("level")
            .Field<&Self::exp>("exp")
            .Field<&Self::maxHealth>("maxHealth")
            .Field<&Self::maxMana>("maxMana")
            .Field<&Self::currentTarget>("currentTarget")
            .Field<&Self::grovlinName>("grovlinName")
            .Field<&Self::team>("team")
            .Field<&Self::safeDistance>("safeDistance")
            .Field<&Self::safeZones>("safeZones")
            .Field<&Self::Moves>("Moves")
            .Field<&Self::moveConditions>("moveConditions")
            .Field<&Self::DefaultState>("DefaultState")
            .Field<&Self::items>("items")
            .Field<&Self::remoteEvents>("remoteEvents")
            .Field<&Self::onBattleStart>("onBattleStart")
            .Field<&Self::onBattleWon>("onBattleWon")
            .Field<&Self::player>("player")
            .Field<&Self::spawner>("spawner")
            .Method<static_cast<void (Self::*)()>(&Self::AttackNow)>("AttackNow")
            .Method<static_cast<void (Self::*)(int32_t)>(&Self::AttackNow)>("AttackNow", "modeId")
            .Method<static_cast<void (Self::*)(SceneRef)>(&Self::AttackNow)>("AttackNow", "obj")
            .Method<&Self::SetGrovlinTarget>("SetGrovlinTarget", "target")
            .Method<&Self::SetPlayerTarget>("SetPlayerTarget")
            .Method<&Self::SetPlayerTargetAndFollow>("SetPlayerTargetAndFollow")
            .Method<&Self::DestroyGrovlin>("DestroyGrovlin", "time")
            .Method<&Self::AddExp>("AddExp", "newExp")
            .Method<&Self::DoneEating>("DoneEating")
            .Method<&Self::RegenerateHealth>("RegenerateHealth", "amount")
            .Method<&Self::GrovlinDefaultState>("GrovlinDefaultState")
            .Method<&Self::ResetPatrolWayPoint>("ResetPatrolWayPoint")
            .Method<&Self::SetActiveAfter>("SetActiveAfter", "obj", "active", "seconds")
            .Method<&Self::SetTimeMultiplier>("SetTimeMultiplier", "multiplier", "revertTime")
            .Method<&Self::Evolve>("Evolve")
            .Method<&Self::ClearBattleUIAfterDelay>("ClearBattleUIAfterDelay")
            .Method<&Self::LerpHealth>("LerpHealth", "value")
            .Method<&Self::OnDie>("OnDie")
            .Method<&Self::Respawn>("Respawn")
            .Method<&Self::ActivateEffect>("ActivateEffect", "effect")
            .Method<&Self::ActivateEffectOnTarget>("ActivateEffectOnTarget", "effect")
            .Method<&Self::DestroyEffect>("DestroyEffect", "effect")
            .Method<&Self::FireProjectile>("FireProjectile", "delay")
            .Method<&Self::RotateToTarget>("RotateToTarget")
            .Method<&Self::Transport>("Transport");
    return info;
}

// Trainer, spawner and experience are set after OnWake, so nothing here may depend on them.
void GrovlinController::OnWake() {
    if (grovlinName.empty()) grovlinName = getGrovlinName();
    wokeAt_ = restsSince = GetEngine().clock.Time();
    // Other methods may have done the lookup before this wake, so the flag is cleared to repeat
    // it. ListenToNeighbours comes afterwards because it reads Animal.
    knowsNeighbours_ = false;
    FindNeighbours();
    ListenToNeighbours();
    StartRoutine(reports_.UpdateEveryXSeconds(1));
}

void GrovlinController::ListenToNeighbours() {
    if (const auto damageable = FindAround<engine::Damageable>(GetObject()))
        Listen(damageable->onReceived, [this](float amount) {
            if (Health() > 0) hasDied_ = false;  // because it has been revived
            reports_.SendDamageEvent(amount);
        });
    if (const auto thrower = FindAround<engine::Thrower>(GetObject()))
        Listen(thrower->onThrown, [this](const SceneRef& shot) { effects_.TakeOwnership(*shot); });
    if (!Animal) return;
    for (engine::AnimalMode& mode : Animal->modes) {
        if (mode.id == mode.Attack || mode.id == mode.SecondAttack)
            Listen(mode.onEntered, [this] { CastAttackEvent(); });
        if (mode.id == mode.Hurt) Listen(mode.onEntered, [this] { reports_.StoreStats(); });
    }
}

// Removes every prefix and keeps the text up to the first space, so "[Network] Grovlin (Clone)"
// gives "Grovlin". The prefix contains a space itself, so it has to go first, or only "[Network]"
// would be left. A name without a space is kept whole.
std::string GrovlinController::getGrovlinName() const {
    constexpr std::string_view prefix = "[Network] ";
    std::string name = Name();
    for (size_t at; (at = name.find(prefix)) != std::string::npos;) name.erase(at, prefix.size());
    return name.substr(0, name.find(' '));
}

// Remote copies.

void GrovlinController::OnUpdate() {
    // The peer with authority over the creature goes on only if it also has authority over the
    // trainer. It therefore stops here for a wild creature, while the copies on other peers go on.
    if (HasAuthority()) {
        const Ref<TessarySync> trainer = PartOf<TessarySync>(player);
        if (!trainer || !trainer->HasStateAuthority()) return;
    }
    if (!animator) return;
    // Compares with the last level seen instead of reacting in AddExp, which does nothing on
    // copies. A rise from 3 to 6 counts as one change, and a fall is ignored.
    if (level > lastLevel_) {
        scaling_.UpdateLevelText();  // because one template does not replicate this label
        RunConditions();
    }
    ReplayTriggers();
}

void GrovlinController::RunConditions() {
    Note("trying to execute conditions: {0} | {1}", level, lastLevel_);
    // Stored before the conditions run, so that a failing condition is logged once per rise and
    // not tried again in every frame.
    lastLevel_ = level;
    try {
        FindOne<GvlDialogueSync>(GetEngine())->ExecuteConditions();
    } catch (const std::exception& failure) {
        EngineConsole::Error(Format("Error executing conditions: {0}", failure.what()));
    }
}

void GrovlinController::ReplayTriggers() {
    // The update comes first, because the checks below read the changes that it finds. When the
    // mode goes from 1 to 2, the exit events of mode 1 are raised before the enter events of mode
    // 2.
    replay_.Update(*animator);
    if (replay_.state.IsChange() && replay_.state.to == engine::AnimalController::Death)
        PlaySound(GetObject(), "SFX/death");
    if (!replay_.mode.IsChange()) return;
    RaiseRemoteEvents(replay_.mode.from, &RemoteEvent::onExit);
    RaiseRemoteEvents(replay_.mode.to, &RemoteEvent::onEnter);
}

// The event is chosen by a pointer to member, so one loop serves both entering and leaving.
// Several entries may have the same mode, and all of them are raised in list order.
void GrovlinController::RaiseRemoteEvents(int32_t mode, engine::StoredEvent<> RemoteEvent::*event) {
    for (RemoteEvent& remote : remoteEvents)
        if (remote.modeId == mode) (remote.*event).Raise();
}

// The other components of the creature.

void GrovlinController::FindNeighbours() {
    // Tests and sets the flag in one step, so the search runs only once per wake even if it finds
    // nothing. A component that is added later stays unknown until the next wake.
    if (std::exchange(knowsNeighbours_, true)) return;
    sync = GetObject().Get<TessarySync>();
    animator = GetObject().Get<engine::Animator>();
    stats_ = GetObject().Get<engine::Stats>();
    Animal = FindAround<engine::AnimalController>(GetObject());
    AIControl = FindAround<engine::AIControl>(GetObject());
    AIBrain = FindAround<engine::AIBrain>(GetObject());
}

bool GrovlinController::HasAuthority() {
    FindNeighbours();
    return sync && sync->HasStateAuthority();
}

// HasAuthority must be called first, because it fills sync. Without a sync, both methods return
// false: such a creature can still regenerate health, but DestroyGrovlin and AddExp do nothing for
// it.
bool GrovlinController::IsCopy() { return !HasAuthority() && sync; }

bool GrovlinController::IsDead() {
    FindNeighbours();
    return Animal && Animal->IsDead();
}

bool GrovlinController::IsNew() const { return GetEngine().clock.Time() < wokeAt_ + secondsOfBeingNew; }
bool GrovlinController::IsRetreating() const { return GetEngine().clock.Time() < retreatsUntil_; }
bool GrovlinController::IsFighting() const { return AIBrain && IsPartOfFight(AIBrain->Playing()); }
// Being in the eat state is not enough. A creature that is still walking to its food does not
// count as eating, so it can still be given a foe.
bool GrovlinController::IsEating() const {
    return AIBrain && AIControl && dynamic_cast<EatState*>(AIBrain->Playing().OrNull()) && AIControl->HasArrived();
}

GrovlinController::SceneRef GrovlinController::Target() {
    FindNeighbours();
    return AIControl && AIControl->target ? &AIControl->target->GetObject() : nullptr;
}

engine::Stat* GrovlinController::FindStat(std::string_view name) {
    FindNeighbours();
    return stats_ ? stats_->Find(name) : nullptr;
}

// A stat that the creature lacks reads as 0, and AddTo ignores it, so callers need no check.
float GrovlinController::ValueOf(std::string_view stat) {
    const engine::Stat* const found = FindStat(stat);
    return found ? found->value : 0;
}

void GrovlinController::AddTo(std::string_view stat, float amount) {
    if (engine::Stat* const found = FindStat(stat)) found->Change(engine::StatChange::Add, amount);
}

// The current state is examined before the brain replaces it. Going from following to a fight
// drops old orders and ends a retreat. Going from a round to a move stays within the fight and
// keeps the orders. Going from a fight to any other state clears the battle display, if there is a
// trainer.
void GrovlinController::Play(const Ref<engine::AIState>& state) {
    if (IsDead() || !AIBrain) return;
    const bool isFight = IsPartOfFight(state);
    if (isFight) retreatsUntil_ = 0;
    if (isFight && !IsFighting()) orders_.Clear();  // because those of the last fight are no longer wanted
    if (player && IsFighting() && !isFight) reports_.ClearBattleUI();
    AIBrain->Play(state);
}

void GrovlinController::Play(std::string_view statePath) { Play(GetEngine().assets.Load<engine::AIState>(statePath)); }

// Orders.

void GrovlinController::StopMoving() { Play(states::stop); }
void GrovlinController::EatFood() {
    if (!IsEating()) Play(states::eat);
}

void GrovlinController::DoneEating() {
    if (IsDead()) return;
    restsSince = GetEngine().clock.Time();
    // EatState also calls this when the food is gone or was never reached, so everything is
    // checked again. If two creatures eat the same food, the first clears its tag and gains 100
    // Health, and the second ends up in the other branch.
    if (IsEating() && AIBrain->target && AIBrain->target->GetObject().tag == foodTag) {
        engine::SceneObject& food = AIBrain->target->GetObject();
        food.tag.clear();  // because it exists until the end of the frame, and must not feed another creature
        engine::Destroy(food);
        AddTo("Health", healthOfMeal);
        DespiteFailure("Error in done eating: {0}", [&] { reports_.AddHealthStat(GetObject()); });
    } else {
        Note("Error in done eating: {0} has no food", Name());
    }
    Play(DefaultState);
    Note("Done eating");
}

void GrovlinController::SetGrovlinTarget(SceneRef target) {
    if (!target || IsDead()) return;
    // Stands before the refusals below, so an order to attack the current target again has this
    // effect too.
    effects_.InterruptShots();
    target = OwningCreature(target);
    // Refusing the current target keeps repeated hits by the same foe from restarting the fight.
    if (!target || !AIControl || target == Target() || target == SceneRef(GetObject())) return;
    const Ref<GrovlinController> creature = target->Get<GrovlinController>();
    // An empty team has no allies, so two creatures without a team can fight each other.
    if (creature && !team.empty() && creature->team == team) return;
    // Even then, a fatal hit sets the attacker as target, because the target receives the experience.
    const auto damageable = FindAround<engine::Damageable>(GetObject());
    // The last damage is compared with the Health that is left. With 20 Health, a hit of 5 is
    // refused and a hit of 25 accepted; once Health is 0, a hit of any size passes.
    if ((IsRetreating() || IsEating()) && !(damageable && damageable->lastAmount >= Health())) return;
    // Anything can become the target, but only a creature starts a fight. GoHomeState repeats its
    // loop because of the other targets.
    AIControl->SetTarget(target->GetTransform(), false);
    if (creature) Play(states::fight);
}

void GrovlinController::SetPlayerTarget() { SetGrovlinTarget(player); }

void GrovlinController::SetPlayerTargetAndFollow() {
    if (!HasAuthority() || IsDead()) return;
    Note("Player calling");
    if (player) {
        // Only the one that was attacked can end a duel. Otherwise its attacker would always have the last blow.
        for (const SceneRef& attacker : std::vector(possibleAttackers))  // a copy, because its end may change the list
            if (const auto rival = PartOf<GrovlinController>(attacker))
                rival->EndDuelWith(*this, "The other Grovlin has been called back...");
        // For these 3 seconds SetGrovlinTarget refuses foes, so a shot still in flight does not
        // draw the creature back into the fight. The follow state played below does not reset the
        // time, because Play does that only for a fight.
        retreatsUntil_ = GetEngine().clock.Time() + secondsOfRetreat;
    }
    // Without a trainer this just clears the target, and FollowState then switches to the default
    // state if there is another one.
    if (AIControl) AIControl->SetTarget(player ? &player->GetTransform() : nullptr, false);
    Play(states::follow);
}

/// Ends its fight with the rival, as if its trainer had called it back, and notifies the trainer of the reason. If it
/// is eating, it forgets the rival, because its next order to attack would resume the fight.
void GrovlinController::EndDuelWith(const GrovlinController& rival, const std::string& reason) {
    // An attacker that has turned to another target since then keeps its fight.
    if (IsDead() || Target() != SceneRef(rival.GetObject())) return;
    retreatsUntil_ = GetEngine().clock.Time() + secondsOfRetreat;
    LeaveFight();
    reports_.SendNotifToPlayer(reason);
}

void GrovlinController::DestroyGrovlin(float time) {
    Note("trying estroying grovlin in {0} seconds", time);
    if (!HasAuthority()) return;
    Note("destroying grovlin in {0} seconds", time);
    engine::Destroy(GetObject(), time);
}

void GrovlinController::RegenerateHealth(float amount) {
    if (IsCopy() || IsDead()) return;
    NoteDetail(*this, "[gvl] regenerating health: {0} | {1}", amount, Health());
    AddTo("Health", amount);
    reports_.AddHealthStat(GetObject());
}

// The value is added to Mana, not to Health.
void GrovlinController::LerpHealth(float value) { StartRoutine(RefillMana(value)); }

// Raises Mana evenly over one second. From 20 with an amount of 40, it is 40 after half a second
// and 60 at the end. Each frame sets the value from the start instead of adding to it, and the cap
// at 1 makes the last frame land on the full amount however long it was. Death ends the refill
// early.
Routine GrovlinController::RefillMana(float amount) {
    const float start = Mana();
    for (float time = 0; time < 1 && !IsDead(); co_await engine::NextFrame()) {
        time += GetEngine().clock.DeltaTime();
        if (engine::Stat* const mana = FindStat("Mana"))
            mana->Change(engine::StatChange::Set, start + amount * std::min(time, 1.0f));
    }
}

void GrovlinController::GrovlinDefaultState() {
    Play(DefaultState);
    BattleState.reset();
}

void GrovlinController::ResetPatrolWayPoint() {
    if (IsDead() || !spawner || !AIControl) return;
    // Without a first way point this clears the target, which GoHomeState reads afterwards to
    // decide whether to patrol.
    AIControl->SetTarget(spawner->wayPoint1 ? &spawner->wayPoint1->GetTransform() : nullptr, true);
}

void GrovlinController::SetActiveAfter(SceneRef obj, bool active, float seconds) {
    StartRoutine(ShowAfter(obj, active, seconds));
}

void GrovlinController::SetTimeMultiplier(float multiplier, float revertTime) {
    // A pending revert must not cut the new pace short. If 0.5 is set for 3 seconds and 2 seconds
    // later 2 is set for 3 seconds, the old revert would come after only 1 second. A revertTime of
    // 0 keeps the pace until the next call.
    revert_.Stop();
    SetPace(multiplier);
    if (revertTime > 0) revert_ = StartRoutine(RevertTimeMultiplier(revertTime));
}

void GrovlinController::SetPace(float multiplier) {
    FindNeighbours();
    // The animator's own speed is set only if the animal controller is absent or disabled.
    if (Animal && Animal->IsEnabled()) {
        Animal->timeMultiplier = multiplier;
    } else if (animator) {
        animator->speed = multiplier;
    }
}

Routine GrovlinController::RevertTimeMultiplier(float seconds) {
    co_await engine::Seconds(seconds);
    // The pace returns to 1, not to the one before the change.
    SetPace(1);
    Note("[gvl][timemult] Reverting time multiplier: {0}", Name());
}

void GrovlinController::Evolve() { Note("Evolving..."); }
void GrovlinController::ClearBattleUIAfterDelay() { StartRoutine(reports_.ClearBattleUIAfterDelay()); }

// Effects of moves.

void GrovlinController::ActivateEffect(SceneRef effect) { StartRoutine(effects_.ActivateEffect(effect, effect)); }
void GrovlinController::ActivateEffectOnTarget(SceneRef effect) {
    // The target is read at the call, before the routine starts.
    StartRoutine(effects_.ActivateEffect(effect, Target()));
}
void GrovlinController::DestroyEffect(SceneRef effect) { engine::Destroy(effect, secondsOfFadingEffect); }
void GrovlinController::FireProjectile(float delay) { StartRoutine(effects_.FireProjectile(delay)); }
void GrovlinController::Transport() { StartRoutine(effects_.Transport()); }

void GrovlinController::RotateToTarget() {
    if (const SceneRef target = Target(); target && Animal)
        Animal->TurnToward(engine::Normalized(target->GetTransform().Position() - GetTransform().Position()));
}

void GrovlinController::OnParticleHit(engine::SceneObject& source) {
    NoteDetail(*this, "part collision: {0}", source.Name());
    const auto damageable = FindAround<engine::Damageable>(GetObject());
    const auto trigger = FindAround<engine::AttackTrigger>(source);
    if (!damageable || !trigger || !trigger->MayHit(*damageable)) return;
    // Works on a copy, because the direction and damager belong to this one hit and must not stay
    // in the trigger's settings.
    engine::Damage damage = trigger->damage;
    // This field receives the position of the source, not a unit vector.
    damage.direction = source.GetTransform().Position();
    damage.damager = source;
    damageable->Receive(damage);
}

// Experience and level.

void GrovlinController::AddExp(int32_t newExp) {
    if (!HasAuthority() || !player || IsDead()) return;
    Note("[gvl] adding exp: {0}", newExp);
    // The argument is the new total and not a gain: with 500, a call with 600 leaves 600.
    exp = newExp;
    // Determined before the level is overwritten, because the trainer is told of it further down.
    // The level can only rise here.
    const bool hasRisen = LevelOf(exp) > level;
    if (hasRisen) {
        level = LevelOf(exp);
        Note("[gvl] level up: {0}", level);
        scaling_.Apply();
    }
    if (!player->Get<TessarySync>()) return;
    Note("[gvl] sending updateCompanionExp: {0}", Name());
    Tell<&MPlayerController::UpdateCompanionExp>(player->Get<MPlayerController>(), exp, hasRisen);
}

// Sets the starting experience without asking for authority or life. Unlike AddExp, it can lower
// the level, applies the scaling every time, and reports to the trainer that no level was gained.
void GrovlinController::SetExp(int32_t initExp) {
    exp = initExp;
    level = LevelOf(exp);
    scaling_.Apply();
    if (PartOf<TessarySync>(player))
        Tell<&MPlayerController::UpdateCompanionExp>(player->Get<MPlayerController>(), exp, false);
}

}  // namespace tessary::game
