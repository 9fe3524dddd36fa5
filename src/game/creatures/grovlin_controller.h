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

    // Only where it has authority.

    engine::Ref<engine::SceneObject> player;                          ///< its trainer; none for a wild one
    std::shared_ptr<struct BattleState> BattleState;                  ///< the running fight
    std::vector<engine::Ref<engine::SceneObject>> possibleAttackers;  ///< those that have chosen it as their target

    /// For a creature that was just made. The level follows, and with it the maxima of Health and Mana.
    void SetExp(int32_t initExp);
    void StopMoving();
    void EatFood();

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
