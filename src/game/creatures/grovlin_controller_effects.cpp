/*
 * Carries out what a creature's moves do in the scene: effect objects, projectiles, slowed
 * targets, turns and leaps. The public calls that involve a delay start a routine on the creature,
 * and each routine tests again after its wait whether the creature still lives. MakeEffect leaves
 * its template in currentEffect, where MoveBy later finds the delay of a leap. Affect reads
 * currentMove at the moment the effect appears, not when it was requested.
 */
#include "engine_extras/physics/collider.h"
#include "game/creatures/effect_parts.h"
#include "game/creatures/grovlin_controller.h"
#include "game/creatures/move.h"
#include "game/creatures/owner.h"
#include "game/creatures/telling.h"
#include "game/find.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/attack_trigger.h"
#include "packages/animals/thrower.h"
#include "packages/dice.h"

namespace tessary::game {

using engine::Ref;
using engine::Routine;
using engine::SceneObject;

namespace {

constexpr float secondsOfEffect = 7, secondsOfFadingEffect = 0.3f, secondsOfSlowness = 2;

/// Runs on the slowed animal, so that it continues if the attacker is destroyed.
Routine SlowDown(engine::AnimalController& animal) {
    // Index 3 is set afterwards whatever the index was before, so the routine needs no saved
    // state.
    animal.topSpeedIndex = 1;
    co_await engine::Seconds(secondsOfSlowness);
    animal.topSpeedIndex = 3;
}

float LeapAlongAxis(IRandom& random) {
    // Each call draws twice, first the length and then the sign, so no leap along an axis is close
    // to zero.
    const auto length = static_cast<float>(random.NextInteger(10, 30));
    return random.NextInteger(0, 2) == 0 ? -length : length;
}

}  // namespace

void GrovlinController::ActivateEffect(SceneRef effect) { StartRoutine(MakeEffect(effect, effect)); }
// The target is chosen now, but its position is read only after the delay, so the effect appears
// where the target has moved to.
void GrovlinController::ActivateEffectOnTarget(SceneRef effect) { StartRoutine(MakeEffect(effect, Target())); }
void GrovlinController::DestroyEffect(SceneRef effect) { engine::Destroy(effect, secondsOfFadingEffect); }

// The references are taken by value because the routine outlives the call that starts it.
Routine GrovlinController::MakeEffect(SceneRef effect, SceneRef anchor) {
    // Read it before the wait, because a companion that is called back meanwhile has its trainer as target.
    const SceneRef target = Target();
    // Read from the template, since the delay is needed before an instance exists.
    const Ref<GvlExtras> extras = FindAround<GvlExtras>(effect);
    currentEffect = effect;
    if (extras) co_await engine::Seconds(extras->delay);
    // Template and anchor may both have been destroyed during the wait.
    if (!effect || !anchor || IsDead()) co_return;

    const engine::Transform& place = anchor->GetTransform();
    // The offset is added without rotation: (0, 0, 2) shifts the effect along the scene's z axis,
    // whichever way the anchor faces.
    const Vector3 offset = extras ? extras->addPosition : Vector3(0, 0, 0);
    SceneObject& made = engine::Instantiate(effect, {place.Position() + offset, place.Rotation()});
    // The removal is scheduled at once. A destroyAfter of 0 counts as not set and gives 7 seconds.
    engine::Destroy(made, extras && extras->destroyAfter != 0 ? extras->destroyAfter : secondsOfEffect);
    // The owner is set before activation, so that it is known as soon as the object is switched
    // on.
    TakeOwnership(made);
    made.SetActive(true);
    Enable(FindAround<engine::Collider>(made), true);
    if (const auto trigger = FindAround<engine::AttackTrigger>(made)) {
        // Aimed before it is enabled, so that it has its attacker and target from the first
        // contact.
        trigger->Aim(GetObject(), target);
        trigger->SetEnabled(true);
    }
    if (const auto maker = FindAround<GvlMultiObjectMake>(made)) {
        maker->owner = GetObject();
        maker->target = target;
    }
    Affect(target);
}

void GrovlinController::TakeOwnership(SceneObject& made) {
    // A template may bring its own Owner; it is then reused, so that the object does not get a
    // second one.
    const Ref<Owner> mark = made.Get<Owner>();
    (mark ? *mark : made.Add<Owner>()).owner = GetObject();
}

void GrovlinController::Affect(const SceneRef& target) {
    if (!currentMove) return;
    NoteDetail(*this, "speed mod: {0}", currentMove->SpeedModifier);
    // Only the difference from 1 counts, not the size: modifiers of 0.5 and 0.9 both slow an
    // active animal for the same 2 seconds.
    const auto animal = FindAround<engine::AnimalController>(target);
    if (currentMove->SpeedModifier != 1 && animal && animal->GetObject().IsActive())
        animal->StartRoutine(SlowDown(*animal));
    if (const auto creature = PartOf<GrovlinController>(target); creature && !currentMove->offensive)
        creature->SetGrovlinTarget(GetObject());
}

void GrovlinController::FireProjectile(float delay) { StartRoutine(FireAfter(delay)); }

Routine GrovlinController::FireAfter(float delay) {
    // Serves as a stamp: only whether it changes during the delay matters, not its value.
    const int64_t damageBefore = lastDamage;
    co_await engine::Seconds(delay);
    if (lastDamage != damageBefore || IsDead()) co_return;  // it was hit meanwhile
    if (player && Target() == player) co_return;            // it was called back meanwhile
    if (const auto thrower = FindAround<engine::Thrower>(GetObject())) thrower->Fire();
}

void GrovlinController::TurnParticles(SceneObject& shot) {
    const auto configOf = [](const SceneRef& object) {
        const auto sync = PartOf<TessarySync>(object);
        return sync ? sync->tessarySyncConfig : nullptr;
    };
    // Remote copies do not know the current move.
    const auto isTurned = [&](const Ref<Move>& move) {
        // The shot is an instance and Projectile a template, so the two are matched by the sync
        // config they share.
        return move && move->AdjustProjectileRotation && configOf(move->Projectile) == configOf(shot);
    };
    const auto particles = FindAround<engine::ParticleSystem>(shot);
    // Taking off a full turn keeps the direction: a heading of 90 degrees becomes -270, about
    // -4.71 radians.
    if (particles && std::ranges::any_of(Moves, isTurned))
        particles->startRotation.y = glm::radians(GetTransform().EulerAngles().y - 360);
}

void GrovlinController::RotateToTarget() {
    // From (1, 0, 1) to a target at (4, 0, 5) the difference is (3, 0, 4), which is normalized to
    // (0.6, 0, 0.8).
    if (const SceneRef target = Target(); target && Animal)
        Animal->TurnToward(engine::Normalized(target->GetTransform().Position() - GetTransform().Position()));
}

void GrovlinController::Transport() {
    IRandom& dice = GetEngine().Get<engine::Dice>();
    // The offset is drawn before the wait in MoveBy; y stays 0, so the leap is level.
    StartRoutine(MoveBy({LeapAlongAxis(dice), 0, LeapAlongAxis(dice)}));
}

Routine GrovlinController::MoveBy(Vector3 offset) {
    const Ref<GvlExtras> extras = FindAround<GvlExtras>(currentEffect);
    if (extras && extras->delay2 != 0) co_await engine::Seconds(extras->delay2);
    if (Animal && !IsDead()) Animal->Leap(offset);
}

}  // namespace tessary::game
