#pragma once

#include <string>
#include <vector>

#include "engine/asset.h"
#include "engine/scene_object.h"
#include "foundation/enums.h"

namespace tessary::engine {
struct AIState;
}

namespace tessary::game {

TESSARY_ENUM(Type, int32_t, Physical, Special)
TESSARY_ENUM(Element, int32_t, Neutral, Fire, Water, Nature, Electric, Psychic, Air, Soul, Rock)

/// An action that a creature can take in one round of a fight. All creatures that know a move share the asset, and its
/// AI state performs it.
struct Move : engine::Asset {
    static const engine::ClassInfo& Class();

    // Battles use neither. Content files may name Move itself, so these are not left to the kinds of moves.
    virtual int32_t GetWeight() const { return 1; }
    virtual std::vector<std::string> GetRules() const { return {}; }

    engine::Ref<engine::AIState> State;  ///< also the key of its cooldown
    int32_t Id = 0;
    std::string Name;    ///< in the trainer's banner
    int32_t Damage = 0;  ///< nominal: what hurts is an attack trigger
    game::Type Type = game::Type::Physical;
    game::Element Element = game::Element::Neutral;
    int32_t Energy = 0;        ///< Mana
    bool offensive = true;     ///< if false, no hit identifies the attacker, so the effect does
    float Cooldown = 3;        ///< 0 marks a basic attack
    double SpeedModifier = 1;  ///< any other value slows the target down
    double Poison = 0, Paralize = 0, Confuse = 0, Burn = 0, Heal = 0;
    float ProjectilePower = 30;
    engine::Ref<engine::SceneObject> Projectile;  ///< a template
    bool AdjustProjectileRotation = false;        ///< its particles are turned to the creature's heading
};

/// Move, and the kinds of moves, which are only names for content files.
void RegisterMoveClasses();

}  // namespace tessary::game
