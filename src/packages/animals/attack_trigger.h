#pragma once

#include <optional>

#include "packages/animals/damageable.h"

namespace tessary::engine {

class AIControl;
class AnimalController;
class Collider;

/// Deals damage while it is enabled. In an animal with an AI control it is a melee attack: it is triggered by a mode
/// and hits only that control's target, so that bystanders stay out of the fight. Anywhere else it hits each object
/// that enters its object's trigger collider once, except its damager. After Aim, it hits only that target.
class AttackTrigger : public Component {
public:
    static const ClassInfo& Class();
    void OnWake() override;
    void OnDisabled() override;

    /// Sets damager and target of a projectile or an effect. Without a living target, it hits nothing.
    void Aim(const Ref<SceneObject>& damager, const Ref<SceneObject>& target);
    bool MayHit(const Damageable& victim) const;

    Damage damage;  ///< if it has no damager, that is the animal or, without one, this object
    float criticalChance = 0, criticalMultiplier = 1.5f;

    // For melee attacks.
    int32_t mode = 1;
    float delay = 0.2f;  ///< from the start of the mode
    float reach = 2.2f;  ///< the longest distance between the feet of animal and target

    bool isSpentByHit = false;               ///< whether the first hit destroys its object, as for a projectile
    StoredEvent<Ref<SceneObject>> onStruck;  ///< the argument is the object that was hit

private:
    Routine Swing(Ref<AnimalController> animal, Ref<AIControl> control);
    void Touch(const Ref<Collider>& collider);
    void Hit(Damageable& victim, SceneObject& attacker);

    RoutineHandle swing_;
    std::optional<Ref<SceneObject>> target_;  ///< none until Aim is called
    std::vector<Ref<Damageable>> touched_;
};

}  // namespace tessary::engine
