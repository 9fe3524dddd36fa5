/*
 * Decides when an attack lands and hands its damage to the victim. OnWake chooses one of two ways:
 * with an animal and its control, entering the mode starts Swing, which waits and then checks the
 * distance; otherwise a collider's enter event leads to Touch, which filters the victims. Both end
 * in Hit, which completes a copy of the damage and delivers it.
 */
#include "packages/animals/attack_trigger.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/physics/collider.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/dice.h"

namespace tessary::engine {

const ClassInfo& AttackTrigger::Class() {
    static const ClassInfo info = Describe<AttackTrigger, Component>("OrvelEngine.AttackTrigger")
                                      .Field<&AttackTrigger::damage>("damage")
                                      .Field<&AttackTrigger::criticalChance>("criticalChance")
                                      .Field<&AttackTrigger::criticalMultiplier>("criticalMultiplier")
                                      .Field<&AttackTrigger::mode>("mode")
                                      .Field<&AttackTrigger::delay>("delay")
                                      .Field<&AttackTrigger::reach>("reach")
                                      .Field<&AttackTrigger::isSpentByHit>("isSpentByHit")
                                      .Field<&AttackTrigger::onStruck>("onStruck");
    return info;
}

void AttackTrigger::OnWake() {
    const Ref<AnimalController> animal = GetObject().Get<AnimalController>(Where::Parents);
    const Ref<AIControl> control = AIControl::Of(GetObject());
    if (animal && control) {
        AnimalMode* const attack = animal->FindMode(mode);
        // Fails on waking, since an attack whose mode is missing could not be triggered.
        if (!attack) throw InvalidOperationException(Format("{0} has no mode {1} to strike in", animal->Name(), mode));
        Listen(attack->onEntered, [this, animal, control] {
            // A new swing replaces one that is still waiting. The listener also runs while this
            // component is disabled, hence the check.
            swing_.Stop();
            if (IsActive()) swing_ = StartRoutine(Swing(animal, control));
        });
    } else if (const Ref<Collider> collider = GetObject().Get<Collider>()) {
        Listen(collider->onEntered, [this](const Ref<Collider>& other) { Touch(other); });
    }
}

void AttackTrigger::OnDisabled() {
    swing_.Stop();
    // After it is enabled again, it may hit the same objects once more.
    touched_.clear();
}

void AttackTrigger::Aim(const Ref<SceneObject>& damager, const Ref<SceneObject>& target) {
    damage.damager = damager;
    target_ = target;
}

bool AttackTrigger::MayHit(const Damageable& victim) const {
    const SceneObject& source = damage.damager ? *damage.damager : GetObject();
    if (source.Get<Damageable>(Where::Parents, Inactive::Include).OrNull() == &victim) return false;
    // An unset target_ allows everyone. One that is set but empty, because the target is gone,
    // allows nobody.
    return !target_ || (*target_ && (*target_)->Get<Damageable>(Where::Children).OrNull() == &victim);
}

Routine AttackTrigger::Swing(Ref<AnimalController> animal, Ref<AIControl> control) {
    // Measured in the animal's own time, like its mode.
    for (float left = delay; left > 0 && animal;) {
        // Read before the wait, as the animal may be gone after it. With a multiplier of 2, a
        // delay of 0.2 takes 0.1 seconds.
        const float pace = animal->timeMultiplier;
        co_await NextFrame();
        left -= GetEngine().clock.DeltaTime() * pace;
    }
    // Checked only after the delay, so a target can still step out of reach. The negated
    // comparison also rejects a NaN.
    if (!animal || animal->IsDead() || !control || !(control->DistanceToTarget() <= reach)) co_return;
    if (const Ref<Damageable> victim = control->target->GetObject().Get<Damageable>(Where::Children))
        Hit(*victim, animal->GetObject());
}

void AttackTrigger::Touch(const Ref<Collider>& collider) {
    if (!IsActive() || !collider || collider->isTrigger) return;
    const Ref<Damageable> victim = collider->GetObject().Get<Damageable>(Where::Parents);
    // A victim with several colliders is hit once, and an attack that is spent by its first hit
    // takes no second victim.
    if (!victim || std::ranges::count(touched_, victim) > 0 || (isSpentByHit && !touched_.empty())) return;
    if (!MayHit(*victim)) return;
    touched_.push_back(victim);
    Hit(*victim, GetObject());
}

void AttackTrigger::Hit(Damageable& victim, SceneObject& attacker) {
    // A copy, so that a critical hit does not scale the field for later hits.
    Damage dealt = damage;
    if (!dealt.damager) dealt.damager = attacker;
    dealt.direction = Normalized(victim.GetTransform().Position() - attacker.GetTransform().Position());
    if (criticalChance > 0 && GetEngine().Get<Dice>().NextDouble() < criticalChance) {
        dealt.isCritical = true;
        dealt.modifier.Scale(criticalMultiplier);
    }
    // Destroy must leave this component alive until the method returns, since onStruck is raised
    // afterwards.
    if (isSpentByHit) Destroy(GetObject());
    victim.Receive(dealt);
    onStruck.Raise(victim.GetObject());
}

}  // namespace tessary::engine
