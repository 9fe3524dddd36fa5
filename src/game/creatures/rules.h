#pragma once

#include <optional>
#include <span>
#include <vector>

#include "foundation/enums.h"
#include "foundation/vectors.h"

namespace tessary {
class IRandom;
namespace engine {
struct ClassInfo;
}
}  // namespace tessary

/// The rules of a fight, as functions over plain data. GrovlinController gathers the data and acts on the results.
namespace tessary::game {

/// An area in which no fight may start. The bounds are inclusive.
struct SafeZone {
    static const engine::ClassInfo& Class();

    float minX = 0, minZ = 0, maxX = 0, maxZ = 0;
};
bool IsInside(std::span<const SafeZone> zones, const Vector3& position);

/// The data of a creature that the rules need.
struct Fighter {
    Vector3 position{0, 0, 0};
    bool isCompanion = false;
    int32_t level = 1;
    float health = 0, mana = 0;
    bool isDead = false, isFighting = false;
};

struct TargetChoice {
    std::optional<size_t> index;
    bool hasRefusedCompanion = false;  ///< whether a companion was in reach, but its level or the attacker's is too low
};
/// Chooses the nearest candidate that is in reach of an order and outside the safe zones. From inside one, only a wild
/// creature that is fighting there may be attacked. Companions attack each other only above level 9, because a weaker
/// attacker would be hurt when its target hits back. They never do so while a wild creature is in reach, not even a
/// dead one, because the order after a kill is meant for the next wild creature.
TargetChoice ChooseTarget(const Fighter& attacker, std::span<const Fighter> candidates,
                          std::span<const SafeZone> zones);

TESSARY_ENUM(ConditionType, int32_t, Level, Health, Mana)
TESSARY_ENUM(Operator, int32_t, GreaterThan, LessThan, GreaterThanOrEqual, LessThanOrEqual, Equal)

/// A condition for using a move. All conditions with the id of the move must be true.
struct MoveCondition {
    static const engine::ClassInfo& Class();

    bool Evaluate(const Fighter& fighter) const;

    int32_t moveId = 0;
    ConditionType type = ConditionType::Level;
    Operator op = Operator::GreaterThan;
    float value = 0;
};

/// The data of a move that the rules need.
struct MoveOption {
    static constexpr int32_t NoOrder = -1;
    static constexpr int32_t Basic = 9999;  ///< the move that a companion uses without an order

    int32_t id = 0;
    int32_t energy = 0;
    float cooldown = 0;
    double readyAt = 0;
};

/// The result of ChooseMove, as indices into the list of moves.
struct MoveChoice {
    std::vector<size_t> available;
    size_t chosen = 0;
    bool isFallback = false;  ///< whether no move was available
};
/// Chooses a move. The list must not be empty. Of the ordered moves, whose ids are in `orders`, the last one that is
/// available comes first.
MoveChoice ChooseMove(std::span<const MoveOption> moves, std::span<const MoveCondition> conditions,
                      const Fighter& fighter, std::span<const int32_t> orders, double now, IRandom& random);
/// Returns the chosen move, or if it costs more than the Mana, any available move that does not.
std::optional<size_t> ChooseAffordable(std::span<const MoveOption> moves, const MoveChoice& choice, float mana,
                                       IRandom& random);

/// Return the factors of a level: for Health, Mana and the damage dealt, and for the damage received.
float StrengthAt(int32_t level);
float VulnerabilityAt(int32_t level);

}  // namespace tessary::game
