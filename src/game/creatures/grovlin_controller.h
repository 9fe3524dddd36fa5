#pragma once

#include "engine/scene_object.h"

namespace tessary::game {

/// The brain of a creature, wild or a companion. The game server holds all creatures; copies show what arrives.
class GrovlinController : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    // Synced. Nothing runs when they are written: a new exp does not change the level.

    int32_t expYield = 9;  ///< factor of the experience that its defeat pays
    int32_t level = 1;
    int32_t exp = 0;  ///< in total
    float maxHealth = 100, maxMana = 100;
    engine::Ref<engine::Transform> currentTarget;

    // Commands; not every template has all. Any object may arrive as none.

    virtual void AttackNow();
    virtual void AttackNow(int32_t modeId);
    virtual void SetGrovlinTarget(engine::Ref<engine::SceneObject> target);
    virtual void SetPlayerTargetAndFollow();
    virtual void DestroyGrovlin(float time);
    virtual void AddExp(int32_t newExp);
    virtual void AttackNow(engine::Ref<engine::SceneObject> obj);
    virtual void SetPlayerTarget();
};

}  // namespace tessary::game
