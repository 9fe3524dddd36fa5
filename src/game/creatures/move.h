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

    // Battles use neither. They are not pure virtual, because content files may use Move itself.
    virtual int32_t GetWeight() const { return 1; }
    virtual std::vector<std::string> GetRules() const { return {}; }

    engine::Ref<engine::AIState> State;  ///< performs the move; also the key of its cooldown
    int32_t Id = 0;
    std::string Name;    ///< shown in the trainer's banner
    int32_t Damage = 0;  ///< nominal; an attack trigger determines the real damage
    game::Type Type = game::Type::Physical;
    game::Element Element = game::Element::Neutral;
    int32_t Energy = 0;        ///< the cost in Mana
    bool offensive = true;     ///< if false, no hit identifies the attacker to the target, so the effect does
    float Cooldown = 3;        ///< 0 marks a basic attack
    double SpeedModifier = 1;  ///< any value except 1 slows the target down
    double Poison = 0, Paralize = 0, Confuse = 0, Burn = 0, Heal = 0;
    float ProjectilePower = 30;
    engine::Ref<engine::SceneObject> Projectile;  ///< a template
    bool AdjustProjectileRotation = false;        ///< whether its particles are turned to the creature's heading
};

/// Registers Move and its subclasses, which only exist as names for content files.
void RegisterMoveClasses();

}  // namespace tessary::game
