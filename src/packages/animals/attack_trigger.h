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

    /// For a shot or an effect. With no target, or one that is gone, it hits nothing.
    void Aim(const Ref<SceneObject>& damager, const Ref<SceneObject>& target);
    bool MayHit(const Damageable& victim) const;

    Damage damage;  ///< without a damager, the animal or else this object is named
    float criticalChance = 0, criticalMultiplier = 1.5f;

    // Of a blow.
    int32_t mode = 1;
    float delay = 0.2f;  ///< from the beginning of the mode
    float reach = 2.2f;  ///< from the animal's feet to those of its target

    bool isSpentByHit = false;               ///< its object is destroyed by the first hit, like a projectile
    StoredEvent<Ref<SceneObject>> onStruck;  ///< with the object that was hit

private:
    Routine Swing(Ref<AnimalController> animal, Ref<AIControl> control);
    void Touch(const Ref<Collider>& collider);
    void Hit(Damageable& victim, SceneObject& attacker);

    RoutineHandle swing_;
    std::optional<Ref<SceneObject>> target_;  ///< none until it is aimed
    std::vector<Ref<Damageable>> touched_;
};

}  // namespace tessary::engine
