/*
 * Decides whom a creature attacks, which move it uses and how its level scales a fight, working
 * only on the values passed in. ChooseTarget stands alone, while the moves take two steps:
 * ChooseMove reduces the list to the available moves and picks one, then ChooseAffordable checks
 * that pick against the Mana. Both steps must get the same list in the same order, because
 * MoveChoice holds indices into it. Nothing is remembered between calls, and chance comes only
 * from the IRandom of the caller.
 */
#include "game/creatures/rules.h"

#include <algorithm>
#include <ranges>

#include "engine/describe.h"
#include "engine/math.h"
#include "foundation/random.h"

namespace tessary::game {
namespace {

constexpr float reachOfOrder = 30;
constexpr int32_t lastProtectedLevel = 9;

// Level 9 is still protected and level 10 is not. Wild creatures are never protected, whatever
// their level.
bool IsProtected(const Fighter& fighter) { return fighter.isCompanion && fighter.level <= lastProtectedLevel; }

// `places` must not be empty, because the drawn number is used as an index at once.
size_t AnyOf(std::span<const size_t> places, IRandom& random) {
    return places[random.NextInteger(0, static_cast<int32_t>(places.size()))];
}

// Works on its own copy, so the caller can still fall back on the full list when nothing is left.
template <class Test>
std::vector<size_t> Narrowed(std::vector<size_t> places, Test isKept) {
    std::erase_if(places, std::not_fn(isKept));
    return places;
}

// Never returns an empty `available`, so the callers can index into it without a check.
MoveChoice FindAvailable(std::span<const MoveOption> moves, std::span<const MoveCondition> conditions,
                         const Fighter& fighter, double now) {
    MoveChoice choice;
    for (size_t i = 0; i < moves.size(); ++i) {
        // Conditions with the id of another move are ignored, so a move without conditions depends
        // on its cooldown alone.
        const auto forbids = [&](const MoveCondition& it) { return it.moveId == moves[i].id && !it.Evaluate(fighter); };
        if (now >= moves[i].readyAt && std::ranges::none_of(conditions, forbids)) choice.available.push_back(i);
    }
    if (choice.available.empty()) {
        // The fallback ignores both conditions and readiness: it takes the first move with a
        // cooldown of exactly 0, or else the first of the list.
        const auto basic = std::ranges::find(moves, 0.0f, &MoveOption::cooldown);
        choice.available.push_back(basic == moves.end() ? 0 : basic - moves.begin());
        choice.isFallback = true;
    }
    return choice;
}

// Needs at least one order. With orders {4, 7}, it tries 7 first and then 4. If neither is
// available and 7 is ready at 12, then at time 10 it draws a random available move. If 7 is not
// cooling down but unknown or forbidden by a condition, it takes the first available move.
size_t FollowOrder(std::span<const MoveOption> moves, std::span<const size_t> available,
                   std::span<const int32_t> orders, double now, IRandom& random) {
    for (const int32_t order : orders | std::views::reverse) {
        const auto found = std::ranges::find(available, order, [&](size_t i) { return moves[i].id; });
        if (found != available.end()) return *found;
    }
    const auto newest = std::ranges::find(moves, orders.back(), &MoveOption::id);
    return newest != moves.end() && now < newest->readyAt ? AnyOf(available, random) : available.front();
}

}  // namespace

const engine::ClassInfo& SafeZone::Class() {
    static const engine::ClassInfo info = engine::Describe<SafeZone>("SafeZone")
                                              .Field<&SafeZone::minX>("minX")
                                              .Field<&SafeZone::minZ>("minZ")
                                              .Field<&SafeZone::maxX>("maxX")
                                              .Field<&SafeZone::maxZ>("maxZ");
    return info;
}

// Height is ignored, and without zones every position is outside.
bool IsInside(std::span<const SafeZone> zones, const Vector3& position) {
    return std::ranges::any_of(zones, [&](const SafeZone& zone) {
        return zone.minX <= position.x && position.x <= zone.maxX && zone.minZ <= position.z && position.z <= zone.maxZ;
    });
}

TargetChoice ChooseTarget(const Fighter& attacker, std::span<const Fighter> candidates,
                          std::span<const SafeZone> zones) {
    const auto distanceTo = [&](const Fighter& it) { return glm::distance(attacker.position, it.position); };
    const bool isSafe = IsInside(zones, attacker.position);
    // Does not look at isDead or at zones, unlike the loop below, so a wild creature that cannot
    // be chosen still keeps companions from each other.
    const bool isHunting =
        std::ranges::any_of(candidates, [&](auto& it) { return !it.isCompanion && distanceTo(it) < reachOfOrder; });
    TargetChoice choice;
    // Shrinks with each accepted candidate. The comparison is strict, so a candidate at exactly 30
    // is out of reach, and of two at equal distance the earlier one wins.
    float nearest = reachOfOrder;
    for (size_t i = 0; i < candidates.size(); ++i) {
        const Fighter& candidate = candidates[i];
        const float distance = distanceTo(candidate);
        // Attacker and candidate must both be inside zones or both outside, though not necessarily
        // in the same zone.
        if (!(distance < nearest) || candidate.isDead || IsInside(zones, candidate.position) != isSafe) continue;
        const bool isSpared = candidate.isCompanion ? isSafe || isHunting : isSafe && !candidate.isFighting;
        if (isSpared) continue;
        // A refused companion leaves `nearest` alone, so a farther candidate can still win. For a
        // companion of level 12, a rival of level 5 at distance 4 sets the flag, and one of level
        // 12 at distance 10 still becomes the target.
        if (candidate.isCompanion && (IsProtected(candidate) || IsProtected(attacker))) {
            choice.hasRefusedCompanion = true;
        } else {
            choice.index = i;
            nearest = distance;
        }
    }
    return choice;
}

const engine::ClassInfo& MoveCondition::Class() {
    static const engine::ClassInfo info = engine::Describe<MoveCondition>("MoveCondition")
                                              .Field<&MoveCondition::moveId>("moveId")
                                              .Field<&MoveCondition::type>("type")
                                              .Field<&MoveCondition::op>("op")
                                              .Field<&MoveCondition::value>("value");
    return info;
}

bool MoveCondition::Evaluate(const Fighter& fighter) const {
    const float actual = type == ConditionType::Level    ? static_cast<float>(fighter.level)
                         : type == ConditionType::Health ? fighter.health
                         : type == ConditionType::Mana   ? fighter.mana
                                                         : 0;
    // Equal allows a small tolerance, because Health and Mana are fractions. A value outside the
    // enum forbids nothing.
    switch (op) {
        case Operator::GreaterThan:
            return actual > value;
        case Operator::LessThan:
            return actual < value;
        case Operator::GreaterThanOrEqual:
            return actual >= value;
        case Operator::LessThanOrEqual:
            return actual <= value;
        case Operator::Equal:
            return engine::Approximately(actual, value);
    }
    return true;
}

MoveChoice ChooseMove(std::span<const MoveOption> moves, std::span<const MoveCondition> conditions,
                      const Fighter& fighter, std::span<const int32_t> orders, double now, IRandom& random) {
    MoveChoice choice = FindAvailable(moves, conditions, fighter, now);
    if (!orders.empty()) {
        choice.chosen = FollowOrder(moves, choice.available, orders, now, random);
        return choice;
    }
    // Reached only without orders. Replacing `available`, not just the pick, also keeps
    // ChooseAffordable from switching to another kind of move.
    if (fighter.isCompanion) {
        auto basics = Narrowed(choice.available, [&](size_t i) { return moves[i].id == MoveOption::Basic; });
        if (!basics.empty()) choice.available = std::move(basics);
    }
    choice.chosen = AnyOf(choice.available, random);
    return choice;
}

// Returns nothing if no available move can be paid. After a fallback there is no alternative,
// since `available` then holds only the chosen move.
std::optional<size_t> ChooseAffordable(std::span<const MoveOption> moves, const MoveChoice& choice, float mana,
                                       IRandom& random) {
    const auto isPaid = [&](size_t i) { return static_cast<float>(moves[i].energy) <= mana; };
    if (isPaid(choice.chosen)) return choice.chosen;
    const std::vector<size_t> affordable = Narrowed(choice.available, isPaid);
    return affordable.empty() ? std::nullopt : std::optional(AnyOf(affordable, random));
}

// Level 1 gives 1 and level 11 gives 2, with no upper limit.
float StrengthAt(int32_t level) { return 1 + 0.1f * static_cast<float>(level - 1); }
// Level 1 gives 1 and level 11 gives 0.5. From level 19 on, the result stays at 0.1.
float VulnerabilityAt(int32_t level) {
    constexpr float least = 0.1f;  // with 0, creatures above level 20 could never end a fight
    return std::max(least, 1 - 0.05f * static_cast<float>(level - 1));
}

}  // namespace tessary::game
