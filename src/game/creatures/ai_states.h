#pragma once

#include <string_view>

#include "engine/scene_object.h"
#include "packages/animals/ai_brain.h"

/// The AI states of the creatures. Each state is an asset that all creatures share. Each either leads to another state
/// or runs forever, so that no order from a peer can leave a creature stuck.
namespace tessary::game {

class GrovlinController;

namespace states {
inline constexpr std::string_view fight = "Moves/State - In Fight", stop = "Moves/State - Stop",
                                  eat = "Moves/State - Eat Food", follow = "Moves/State - Follow Custom Player",
                                  patrol = "Moves/State - Patrol";
}
inline constexpr std::string_view foodTag = "Food";

/// Runs one round after the other, until a round plays a move or ends the fight.
struct FightState : engine::AIState {
    static const engine::ClassInfo& Class();
    engine::Routine Run(engine::Ref<engine::AIBrain> brain) override;
};

/// Performs a move, and returns to the fight.
struct MoveState : engine::AIState {
    static const engine::ClassInfo& Class();
    engine::Routine Run(engine::Ref<engine::AIBrain> brain) override;

    int32_t mode = 1;      ///< the mode of the animal controller that starts the attack triggers
    float seconds = 1.2f;  ///< the time from the strike until the next round
    float reach = 0;       ///< the longest distance of a strike, or 0 for any; it first walks there for up to a second
    float room = 0;        ///< the distance to which it backs away after the strike, because bodies do not collide
    engine::Ref<engine::SceneObject> effectOnTarget;
    std::optional<float> projectileDelay;  ///< none if the move has no projectile

private:
    void Strike(GrovlinController& creature) const;
};

/// Whether it is the fight state or the state of a move.
bool IsPartOfFight(const engine::Ref<engine::AIState>& state);

/// Walks to the nearest food and eats it. Food from its own trainer comes first.
struct EatState : engine::AIState {
    static const engine::ClassInfo& Class();
    engine::Routine Run(engine::Ref<engine::AIBrain> brain) override;

    float seconds = 1.5f;
};

/// Follows the trainer and recovers all Mana and a part of Health, enough to fight again after a death. Eats nearby
/// food from its trainer, so that an interrupted meal is not lost.
struct FollowState : engine::AIState {
    static const engine::ClassInfo& Class();
    engine::Routine Run(engine::Ref<engine::AIBrain> brain) override;

    float restSeconds = 5;                                  ///< the time between two gains of health and mana
    float health = 0.04f, mostHealth = 0.6f, mana = 0.15f;  ///< shares of the maxima

private:
    void Recover(GrovlinController& creature) const;
};

/// Clears the target, patrols from the first way point of the creature's spawner, and recovers all Health within a
/// minute.
struct GoHomeState : engine::AIState {
    static const engine::ClassInfo& Class();
    engine::Routine Run(engine::Ref<engine::AIBrain> brain) override;
};

}  // namespace tessary::game
