#include "game/creatures/ai_states.h"

#include "engine/describe.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"
#include "game/trainer/trainer.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"

namespace tessary::game {

using engine::AIBrain;
using engine::Ref;
using engine::Routine;

namespace {

constexpr double secondsToReachFoe = 1, secondsToReachFood = 15;
/// How long a wild creature rests if it could not reach its foe, which can then escape.
constexpr double secondsToCatchBreath = 0.6;
constexpr double secondsBetweenLooks = 0.5, secondsToRecoverAtHome = 50;
constexpr float distanceToFood = 0.7f, reachOfSmell = 10;
constexpr float speedOfBackingAway = 2.5f, roomBesideOther = 1;

/// Runs a routine, and stops it when the state that started it ends.
class Errand {
public:
    Errand(engine::Component& owner, Routine routine) : handle(owner.StartRoutine(std::move(routine))) {}
    Errand(const Errand&) = delete;
    ~Errand() { handle.Stop(); }

    engine::RoutineHandle handle;
};

/// The components that a state uses. Any of them may have been destroyed after a wait.
struct Actor {
    explicit Actor(AIBrain& brain)
        : creature(FindAround<GrovlinController>(brain.GetObject())),
          control(brain.Control()),
          animal(brain.Animal()),
          clock(brain.GetEngine().clock) {}
    explicit operator bool() const { return creature && control && animal; }

    /// Waits for the condition, until the time is up or a component has been destroyed.
    template <class Condition>
    auto Until(Condition condition, double seconds) const {
        return engine::Until(
            [=, this, end = clock.Time() + seconds] { return !*this || condition() || clock.Time() >= end; });
    }

    const Ref<GrovlinController> creature;
    const Ref<engine::AIControl> control;
    const Ref<engine::AnimalController> animal;
    const engine::Clock& clock;
};

Ref<engine::AIState> StateAt(const AIBrain& brain, std::string_view path) {
    return brain.GetEngine().assets.Load<engine::AIState>(path);
}

/// Returns the horizontal direction from the target to the creature.
Vector3 AwayFromTarget(const Actor& actor) {
    const Vector3 away = actor.animal->GetTransform().Position() - actor.control->target->Position();
    return engine::Normalized(Vector3(away.x, 0, away.z));
}

/// Moves the creature until a wall or fence stops it.
void Shift(const Actor& actor, const Vector3& way) {
    engine::Transform& body = actor.animal->GetTransform();
    const Vector3 feet = body.Position();
    body.SetPosition(feet + actor.animal->FreePartOf(way, feet));
}

void BackAway(const Actor& actor, float room) {
    const float step = std::min(room - actor.control->DistanceToTarget(), speedOfBackingAway * actor.clock.DeltaTime());
    if (step > 0) Shift(actor, AwayFromTarget(actor) * step);
}

/// Lets a companion walk around its foe while another creature, which has attacked the foe before it, stands in the
/// same place. All walk to the same side, so that they do not block each other.
void StepAside(const Actor& actor) {
    const Ref<engine::SceneObject> self = actor.creature->GetObject();
    const auto foe = actor.creature->player ? PartOf<GrovlinController>(actor.creature->Target()) : nullptr;
    if (!foe) return;
    for (const Ref<engine::SceneObject>& other : foe->possibleAttackers) {
        if (other == self) return;
        const float distance =
            other ? glm::distance(other->GetTransform().Position(), self->GetTransform().Position()) : INFINITY;
        if (distance >= roomBesideOther) continue;
        const Vector3 away = AwayFromTarget(actor);
        return Shift(actor, Vector3(away.z, 0, -away.x) * speedOfBackingAway * actor.clock.DeltaTime());
    }
}

Ref<engine::Transform> NearestFood(std::span<const Ref<engine::SceneObject>> objects, const engine::Transform& from,
                                   float within = INFINITY) {
    Ref<engine::Transform> nearest;
    for (const Ref<engine::SceneObject>& object : objects) {
        if (!object || !object->IsActive() || object->tag != foodTag) continue;
        const float distance = glm::distance(object->GetTransform().Position(), from.Position());
        if (distance >= within) continue;
        nearest = object->GetTransform();
        within = distance;
    }
    return nearest;
}

/// Returns the nearest food that the eater's trainer has put down.
Ref<engine::Transform> OwnFood(const GrovlinController& eater, float within = INFINITY) {
    const Ref<MPlayerController> trainer = PartOf<MPlayerController>(eater.player);
    return trainer ? NearestFood(trainer->food, eater.GetTransform(), within) : nullptr;
}

}  // namespace

const engine::ClassInfo& FightState::Class() {
    static const engine::ClassInfo info = engine::Describe<FightState, AIState>("FightState");
    return info;
}

Routine FightState::Run(Ref<AIBrain> brain) {
    const Actor actor(*brain);
    for (;;) {
        // Wait at least one frame. The hit that started this state may be about to kill the creature, and then the
        // target must remain the killer.
        co_await engine::Until([&] { return !actor || actor.clock.Time() >= actor.creature->nextRoundAt; });
        if (!actor) co_return;
        brain->target = actor.control->target;
        const Errand round(*actor.creature, actor.creature->BattleMakeDecision());
        co_await round.handle;
    }
}

const engine::ClassInfo& MoveState::Class() {
    static const engine::ClassInfo info = engine::Describe<MoveState, AIState>("MoveState")
                                              .Field<&MoveState::mode>("mode")
                                              .Field<&MoveState::seconds>("seconds")
                                              .Field<&MoveState::reach>("reach")
                                              .Field<&MoveState::room>("room")
                                              .Field<&MoveState::effectOnTarget>("effectOnTarget")
                                              .Field<&MoveState::projectileDelay>("projectileDelay");
    return info;
}

Routine MoveState::Run(Ref<AIBrain> brain) {
    const Actor actor(*brain);
    // A tiny target never comes into reach, because the distance counts in sizes.
    const auto isInReach = [&] {
        const engine::AIControl& control = *actor.control;
        return reach <= 0 || control.DistanceToTarget() <= reach || (control.IsFollowing() && control.HasArrived());
    };
    if (actor && !isInReach()) {
        actor.control->SetTarget(actor.control->target, true);
        co_await actor.Until([&] { return isInReach() || !actor.creature->HasLivingTarget(); }, secondsToReachFoe);
    }
    if (!actor) co_return;
    // Another creature may have killed the foe meanwhile. The fight state then ends the fight.
    if (!actor.creature->HasLivingTarget()) co_return brain->Play(StateAt(*brain, states::fight));
    if (isInReach()) {
        Strike(*actor.creature);
        for (const double end = actor.clock.Time() + seconds; actor.clock.Time() < end; co_await engine::NextFrame()) {
            if (!actor) continue;
            BackAway(actor, room);
            StepAside(actor);
        }
    } else if (!actor.creature->player) {
        actor.control->Stop();
        co_await engine::Seconds(secondsToCatchBreath);
    }
    brain->Play(StateAt(*brain, states::fight));
}

void MoveState::Strike(GrovlinController& creature) const {
    creature.restsSince = GetEngine().clock.Time();
    creature.nextRoundAt = creature.restsSince + seconds;
    creature.RotateToTarget();
    creature.AIControl->Stop();
    creature.Animal->ActivateMode(mode);
    if (effectOnTarget) creature.ActivateEffectOnTarget(effectOnTarget);
    if (projectileDelay) creature.FireProjectile(*projectileDelay);
}

bool IsPartOfFight(const Ref<engine::AIState>& state) {
    return dynamic_cast<FightState*>(state.OrNull()) || dynamic_cast<MoveState*>(state.OrNull());
}

const engine::ClassInfo& EatState::Class() {
    static const engine::ClassInfo info =
        engine::Describe<EatState, AIState>("EatState").Field<&EatState::seconds>("seconds");
    return info;
}

Routine EatState::Run(Ref<AIBrain> brain) {
    const Actor actor(*brain);
    Ref<engine::Transform> food = actor ? OwnFood(*actor.creature) : nullptr;
    if (!food) food = NearestFood(brain->GetEngine().scenes.FindByTag(foodTag), brain->GetTransform());
    brain->target = food;
    if (actor && food) {
        const Vector3 way = food->Position() - brain->GetTransform().Position();
        actor.control->GoTo(food->Position() - engine::Normalized(Vector3(way.x, 0, way.z)) * distanceToFood);
        co_await actor.Until([&] { return !food || actor.control->HasArrived(); }, secondsToReachFood);
    }
    if (actor && food && actor.control->HasArrived()) {
        actor.animal->TurnToward(food->Position() - brain->GetTransform().Position());
        actor.animal->ActivateMode(engine::AnimalMode::Action);
        co_await engine::Seconds(seconds);
    }
    if (actor) actor.creature->DoneEating();
}

const engine::ClassInfo& FollowState::Class() {
    static const engine::ClassInfo info = engine::Describe<FollowState, AIState>("FollowState")
                                              .Field<&FollowState::restSeconds>("restSeconds")
                                              .Field<&FollowState::health>("health")
                                              .Field<&FollowState::mostHealth>("mostHealth")
                                              .Field<&FollowState::mana>("mana");
    return info;
}

Routine FollowState::Run(Ref<AIBrain> brain) {
    const Actor actor(*brain);
    for (; actor; co_await engine::Seconds(secondsBetweenLooks)) {
        GrovlinController& creature = *actor.creature;
        if (!creature.player && creature.DefaultState && creature.DefaultState.OrNull() != this) {
            brain->Play(creature.DefaultState);  // because any peer can call a wild creature
            co_return;
        }
        if (!creature.IsRetreating() && OwnFood(creature, reachOfSmell)) co_return creature.EatFood();
        brain->target = creature.player ? &creature.player->GetTransform() : nullptr;
        if (actor.control->target != brain->target || !actor.control->IsFollowing())
            actor.control->SetTarget(brain->target, true);
        actor.control->KeepBeside({1.3f, 0, 0.6f});  // not behind, where it would hide the trainer from the camera
        if (actor.clock.Time() < creature.restsSince + restSeconds) continue;
        creature.restsSince = actor.clock.Time();
        Recover(creature);
    }
}

void FollowState::Recover(GrovlinController& creature) const {
    creature.AddTo("Mana", mana * creature.maxMana);
    const float missing = mostHealth * creature.maxHealth - creature.Health();
    if (missing > 0) creature.RegenerateHealth(std::min(health * creature.maxHealth, missing));
}

const engine::ClassInfo& GoHomeState::Class() {
    static const engine::ClassInfo info = engine::Describe<GoHomeState, AIState>("GoHomeState");
    return info;
}

Routine GoHomeState::Run(Ref<AIBrain> brain) {
    const Actor actor(*brain);
    const Ref<engine::AIState> patrol = StateAt(*brain, states::patrol);
    const auto shareRecovered = static_cast<float>(secondsBetweenLooks / secondsToRecoverAtHome);
    // Repeat this, because any peer can set a target that is not a creature, which stops the walk.
    while (actor) {
        actor.control->SetTarget(nullptr, false);
        actor.creature->ResetPatrolWayPoint();
        brain->target = actor.control->target;
        std::optional<Errand> walk;
        if (patrol && brain->target) walk.emplace(*brain, patrol->Run(brain));
        do {
            co_await engine::Seconds(secondsBetweenLooks);
            if (actor) actor.creature->AddTo("Health", actor.creature->maxHealth * shareRecovered);
        } while (actor && actor.control->IsFollowing());
    }
}

}  // namespace tessary::game
