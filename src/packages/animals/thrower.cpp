/*
 * Launches copies of a projectile at the AI control's target, or straight ahead if there is none.
 * A copy stays inactive until its aim, damage, velocity and lifetime are set and the listeners of
 * onThrown have seen it.
 */
#include "packages/animals/thrower.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/physics/rigidbody.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/attack_trigger.h"

namespace tessary::engine {
namespace {

constexpr float projectileGravity = 9.81f;

SceneObject& InstantiateAsleep(SceneObject& source, const Placement& placement) {
    const bool wasActive = source.IsActiveSelf();
    // A copy takes over the active state of its source, so the source is switched off for the
    // moment of copying and then restored.
    source.SetActive(false);
    SceneObject& copy = Instantiate(source, placement);
    source.SetActive(wasActive);
    return copy;
}

}  // namespace

const ClassInfo& Thrower::Class() {
    static const ClassInfo info = Describe<Thrower, Component>("OrvelEngine.Thrower")
                                      .Field<&Thrower::power>("power")
                                      .Field<&Thrower::damageMultiplier>("damageMultiplier")
                                      .Field<&Thrower::aimHeight>("aimHeight")
                                      .Field<&Thrower::lifetime>("lifetime")
                                      .Field<&Thrower::projectile>("projectile")
                                      .Field<&Thrower::onThrown>("onThrown")
                                      .Method<&Thrower::Fire>("Fire");
    return info;
}

void Thrower::Fire() {
    if (!projectile) return;
    const Ref<AIControl> control = AIControl::Of(GetObject());
    const Ref<Transform> target = control ? control->target : nullptr;
    const Vector3 way =
        target ? target->Position() + Vector3(0, aimHeight, 0) - GetTransform().Position() : GetTransform().Forward();
    // Turns only about y, so the copy stays level even if the target is higher. A way along +x
    // gives 90 degrees.
    const Quaternion heading = FromEulerAngles({0, glm::degrees(std::atan2(way.x, way.z)), 0});
    const Ref<SceneObject> copy = InstantiateAsleep(*projectile, {GetTransform().Position(), heading});
    // The copy is still inactive, so its triggers are found only if inactive ones are included.
    for (const Ref<AttackTrigger>& trigger : copy->GetAll<AttackTrigger>(Where::Children, Inactive::Include)) {
        trigger->Aim(GetObject(), target ? &target->GetObject() : nullptr);
        trigger->damage.modifier.Scale(damageMultiplier);
    }
    if (const Ref<Rigidbody> body = copy->Get<Rigidbody>(); body && power > 0) {
        // The flight takes about length / power seconds, and half of gravity times that makes up
        // for the fall. Over 30 metres at power 30, that is 1 second and a lift of 4.905, which
        // equals the drop of 4.905 metres.
        const float lift = body->usesGravity ? projectileGravity * glm::length(way) / power / 2 : 0;
        body->SetVelocity(Normalized(way) * power + Vector3(0, lift, 0));
    }
    Destroy(copy, lifetime);
    onThrown.Raise(copy);
    // A listener may have destroyed the copy.
    if (copy) copy->SetActive(true);
}

}  // namespace tessary::engine
