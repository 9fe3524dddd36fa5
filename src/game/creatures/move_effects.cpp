/*
 * Performs the effects of a creature's moves on behalf of the creature it refers to.
 * ActivateEffect, FireProjectile and Transport are routines that the caller has to start, and each
 * tests the creature again after its wait. They share two fields: currentEffect_, from which
 * Transport takes its delay, and lastDamage_, by which InterruptShots cancels shots that are still
 * waiting.
 */
#include "game/creatures/move_effects.h"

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

constexpr float secondsOfEffect = 7, secondsOfSlowness = 2;

/// Runs on the slowed animal, so that it continues if the attacker is destroyed.
Routine SlowDown(engine::AnimalController& animal) {
    // The wait runs between two fixed indices; the animal's earlier index is not kept.
    animal.topSpeedIndex = 1;
    co_await engine::Seconds(secondsOfSlowness);
    animal.topSpeedIndex = 3;
}

float LeapAlongAxis(IRandom& random) {
    const auto length = static_cast<float>(random.NextInteger(10, 30));
    return random.NextInteger(0, 2) == 0 ? -length : length;
}

}  // namespace

Routine MoveEffects::ActivateEffect(SceneRef effect, SceneRef anchor) {
    // Read it before the wait, because a companion that is called back meanwhile has its trainer as target.
    const SceneRef target = creature_.Target();
    const Ref<GvlExtras> extras = FindAround<GvlExtras>(effect);
    // Set before the wait, so that a Transport that starts meanwhile already finds this effect.
    currentEffect_ = effect;
    // Without extras there is no wait, and the effect appears at once.
    if (extras) co_await engine::Seconds(extras->delay);
    if (!effect || !anchor || creature_.IsDead()) co_return;

    const engine::Transform& place = anchor->GetTransform();
    const Vector3 offset = extras ? extras->addPosition : Vector3(0, 0, 0);
    SceneObject& made = engine::Instantiate(effect, {place.Position() + offset, place.Rotation()});
    // Scheduled right after creation, so the object is removed even if no later step deals with
    // it.
    engine::Destroy(made, extras && extras->destroyAfter != 0 ? extras->destroyAfter : secondsOfEffect);
    TakeOwnership(made);
    made.SetActive(true);
    Enable(FindAround<engine::Collider>(made), true);
    if (const auto trigger = FindAround<engine::AttackTrigger>(made)) {
        // The attacker is the creature, not the effect object, and the target is the one from
        // before the wait.
        trigger->Aim(creature_.GetObject(), target);
        trigger->SetEnabled(true);
    }
    if (const auto maker = FindAround<GvlMultiObjectMake>(made)) {
        maker->owner = creature_.GetObject();
        maker->target = target;
    }
    // Applies to the creature's target even if the effect is anchored elsewhere, such as at the
    // creature itself.
    Affect(target);
}

void MoveEffects::TakeOwnership(SceneObject& made) const {
    const Ref<Owner> mark = made.Get<Owner>();
    (mark ? *mark : made.Add<Owner>()).owner = creature_.GetObject();
}

void MoveEffects::Affect(const SceneRef& target) const {
    // Without a current move there is neither a speed modifier nor an offensive flag to go by.
    if (!creature_.currentMove) return;
    NoteDetail(creature_, "speed mod: {0}", creature_.currentMove->SpeedModifier);
    const auto animal = FindAround<engine::AnimalController>(target);
    if (creature_.currentMove->SpeedModifier != 1 && animal && animal->GetObject().IsActive())
        animal->StartRoutine(SlowDown(*animal));
    if (const auto creature = PartOf<GrovlinController>(target); creature && !creature_.currentMove->offensive)
        creature->SetGrovlinTarget(creature_.GetObject());
}

// The time serves only as a value that differs from the one a waiting FireProjectile has noted; no
// duration is computed from it.
void MoveEffects::InterruptShots() { lastDamage_ = engine::UtcFileTime(); }

Routine MoveEffects::FireProjectile(float delay) {
    // Noted before the wait: a shot with a delay of 1 second is dropped if InterruptShots runs
    // half a second later, while a shot started after that notes the new value and fires.
    const int64_t damageBefore = lastDamage_;
    co_await engine::Seconds(delay);
    if (lastDamage_ != damageBefore || creature_.IsDead()) co_return;           // it was hit meanwhile
    if (creature_.player && creature_.Target() == creature_.player) co_return;  // it was called back meanwhile
    // A creature without a thrower simply fires nothing.
    if (const auto thrower = FindAround<engine::Thrower>(creature_.GetObject())) thrower->Fire();
}

Routine MoveEffects::Transport() {
    IRandom& dice = creature_.GetEngine().Get<engine::Dice>();
    // The elements of a braced list are evaluated from left to right, so x takes its two draws
    // before z.
    const Vector3 offset{LeapAlongAxis(dice), 0, LeapAlongAxis(dice)};
    const Ref<GvlExtras> extras = FindAround<GvlExtras>(currentEffect_);
    // A delay2 of 0 leaps at once instead of waiting for an empty interval.
    if (extras && extras->delay2 != 0) co_await engine::Seconds(extras->delay2);
    if (creature_.Animal && !creature_.IsDead()) creature_.Animal->Leap(offset);
}

}  // namespace tessary::game
