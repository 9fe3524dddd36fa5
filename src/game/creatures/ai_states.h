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

    int32_t mode = 1;      ///< of the animal controller; its attack triggers strike with it
    float seconds = 1.2f;  ///< from then until the next round
    float reach = 0;       ///< it first walks so near, and gives up after a second; 0 for a move from afar
    float room = 0;        ///< nearer than this, it backs away after its blow, for bodies do not stop each other
    engine::Ref<engine::SceneObject> effectOnTarget;
    std::optional<float> projectileDelay;  ///< none for a move that does not shoot

private:
    void Strike(GrovlinController& creature) const;
};

/// True for the fight state and the states of moves.
bool IsPartOfFight(const engine::Ref<engine::AIState>& state);

/// Walks to the nearest food and eats it. Food from its own trainer comes first.
struct EatState : engine::AIState {
    static const engine::ClassInfo& Class();
    engine::Routine Run(engine::Ref<engine::AIBrain> brain) override;

    float seconds = 1.5f;
};

/// Stays with the trainer, and recovers a little: enough to fight again after a death. It goes to food from its
/// trainer that lies near, so that an interrupted meal is not lost.
struct FollowState : engine::AIState {
    static const engine::ClassInfo& Class();
    engine::Routine Run(engine::Ref<engine::AIBrain> brain) override;

    float restSeconds = 5;  ///< for each of these gains
    float health = 2, mostHealth = 20, mana = 5;

private:
    void Recover(GrovlinController& creature) const;
};

/// Forgets the foe, and patrols from the first way point of its spawner.
struct GoHomeState : engine::AIState {
    static const engine::ClassInfo& Class();
    engine::Routine Run(engine::Ref<engine::AIBrain> brain) override;
};

}  // namespace tessary::game
