/*
 * Checks the rules for targets, conditions, moves and drops as plain functions, without an engine
 * or a world. Most tests are tables whose rows give the input and the expected result, with a
 * phrase that is printed on failure and often continues the row above. Where a rule draws at
 * random, LoadedDie fixes the draw at one end of the range, so a row can name the first and the
 * last option that may be chosen.
 */
#include "game/creatures/rules.h"

#include <gmock/gmock.h>

#include "foundation/random.h"
#include "game/creatures/drops.h"

namespace tessary::game {
namespace {

/// Always the first, or always the last, of whatever is drawn from.
struct LoadedDie : IRandom {
    explicit LoadedDie(double value) : value(value) {}
    double NextDouble() override { return value; }
    // Expected to be at least 0 and below 1. With 0.999 the last option is drawn as long as there
    // are far fewer than a thousand.
    double value;
};

TEST(CreatureRules, TheTargetIsTheNearestAllowedFoe) {
    // Each zone is given by its lowest x and z and then its highest x and z. The border belongs to
    // the zone, as the row with the corners shows.
    const SafeZone zones[] = {{-9, -9, -5, -5}, {20, 0, 25, 5}};
    const auto wild = [](float x, float z = 0) { return Fighter{{x, 0, z}}; };
    const auto companion = [](float x, int32_t level) { return Fighter{{x, 0, 0}, true, level}; };
    const auto fighting = [](float x) { return Fighter{.position = {x, 0, 0}, .isFighting = true}; };
    // At a distance of 29 it lies just within the reach of 30, so that it still matters to the
    // rule about companions.
    const Fighter dead{.position = {0, 0, 29}, .isDead = true};
    const struct {
        const char* what;
        std::vector<Fighter> candidates;
        // The position in the list of candidates, or empty if nobody may be attacked.
        std::optional<size_t> index;
        bool hasRefused = false;
        int32_t levelOfAttacker = 10;
        Vector3 place{0, 0, 0};
    } cases[] = {
        {"nearest", {wild(12), wild(8), wild(31)}, 1},
        {"the first of two as near", {wild(8), wild(-8)}, 0},
        {"just in reach", {wild(29.9f)}, 0},
        {"just out of reach", {wild(30)}, {}},
        {"on the corners of a zone", {wild(20, 5), wild(25, 0), wild(-5, -9)}, {}},
        {"just outside a zone", {wild(20, 5), wild(19.9f, 5.1f)}, 1},
        {"nowhere", {wild(NAN)}, {}},
        {"a companion that is old enough", {companion(5, 10)}, 0},
        {"a young companion", {companion(5, 9)}, {}, true},
        {"which hides nobody", {companion(5, 9), wild(10)}, 1},
        {"and is not refused out of reach", {companion(35, 1)}, {}},
        {"a young one leaves the others alone", {companion(5, 10)}, {}, true, 9},
        {"no companion near a wild creature", {companion(5, 10), wild(29)}, 1},
        {"not even near a dead one", {companion(5, 10), dead}, {}},
        {"from a zone only one that fights there",
         {wild(22), companion(22, 10), fighting(19), fighting(24)},
         3,
         false,
         10,
         {22, 0, 2}},
    };
    // In the last row the attacker stands at (22, 0, 2) inside the second zone. The first two
    // candidates are in the zone but do not fight, the third fights at x = 19 outside it, and so
    // only the fourth, fighting at x = 24, is left.
    for (const auto& it : cases) {
        const Fighter attacker{it.place, true, it.levelOfAttacker};
        const TargetChoice choice = ChooseTarget(attacker, it.candidates, zones);
        EXPECT_EQ(choice.index, it.index) << it.what;
        EXPECT_EQ(choice.hasRefusedCompanion, it.hasRefused) << it.what;
    }
}

TEST(CreatureRules, AConditionComparesLevelHealthOrMana) {
    const Fighter fighter{.level = 3, .health = 50, .mana = 0.3f};
    using enum Operator;
    // Whether the condition holds with a threshold just below, at and just above the fighter's
    // value. For GreaterThan, 3 is above 2.99 but neither above 3 nor 3.01. An operator outside
    // the enum lets everything pass.
    const std::pair<Operator, std::array<bool, 3>> belowAtAbove[] = {{GreaterThan, {true, false, false}},
                                                                     {LessThan, {false, false, true}},
                                                                     {GreaterThanOrEqual, {true, true, false}},
                                                                     {LessThanOrEqual, {false, true, true}},
                                                                     {Equal, {false, true, false}},
                                                                     {Operator(9), {true, true, true}}};
    // A type outside the enum is compared as if the fighter's value were 0.
    const std::pair<ConditionType, float> actuals[] = {
        {ConditionType::Level, 3}, {ConditionType::Health, 50}, {ConditionType::Mana, 0.3f}, {ConditionType(9), 0}};
    for (const auto& [op, holds] : belowAtAbove)
        for (const auto& [type, actual] : actuals)
            for (const int step : {-1, 0, 1})
                EXPECT_EQ((MoveCondition{0, type, op, actual + 0.01f * step}.Evaluate(fighter)), holds[step + 1])
                    << EnumName(op) << " " << actual << " " << step;
    // The threshold is a different float from 50, so this holds only because Equal allows a small
    // difference.
    EXPECT_TRUE((MoveCondition{0, ConditionType::Health, Equal, 50.00001f}.Evaluate(fighter)));
}

TEST(CreatureRules, CooldownsConditionsAndOrdersDecideTheMove) {
    // The fields are the move's number, its mana cost, its cooldown and the time when it is ready
    // again. At 12.9, the time used below, a move that is ready at 13 still waits, and one ready
    // at 12.9 may be used.
    const MoveOption one{1, 0, 3}, two{2, 0, 3}, basic{9999}, cooling{3, 0, 3, 13}, cooled{3, 0, 3, 12.9}, whenHurt{7};
    // Both rows belong to move 7, and both must hold: health 49 at level 1 is not enough, nor is
    // health 50 at level 2.
    const MoveCondition conditions[] = {{7, ConditionType::Health, Operator::LessThan, 50},
                                        {7, ConditionType::Level, Operator::GreaterThan, 1}};
    const Fighter wild{.health = 50}, companion{.isCompanion = true, .health = 50};
    const struct {
        const char* what;
        std::vector<MoveOption> moves;
        Fighter fighter;
        // Numbers of moves, not positions, with the newest order at the end.
        std::vector<int32_t> orders;
        // Expected positions for a draw of 0 and of 0.999. If they are equal, the rules have left
        // nothing to chance.
        size_t withLowDraw, withHighDraw;
        // Set when no move is allowed and one had to be taken regardless.
        bool isFallback = false;
    } cases[] = {
        {"a wild one takes any", {one, basic, two}, wild, {}, 0, 2},
        {"a companion its basic move", {one, basic, two}, companion, {}, 1, 1},
        {"or any, without one", {one, two}, companion, {}, 0, 1},
        {"none that cools down", {cooling, one, cooling}, wild, {}, 1, 1},
        {"until its time has come", {cooled, one}, wild, {}, 0, 1},
        {"the newest order comes first", {one, basic, two}, companion, {1, 2}, 2, 2},
        {"or while its move cools down, an older one", {basic, cooling, one}, companion, {1, 3}, 2, 2},
        {"or any move", {one, cooling, basic}, companion, {3}, 0, 2},
        {"or the first, if it is not allowed", {one, whenHurt, basic}, companion, {7}, 0, 0},
        {"one condition of two", {one, whenHurt}, {.level = 2, .health = 50}, {}, 0, 0},
        {"the other one", {one, whenHurt}, {.level = 1, .health = 49}, {}, 0, 0},
        {"both", {one, whenHurt}, {.level = 2, .health = 49}, {}, 0, 1},
        {"at worst one without a cooldown", {cooling, whenHurt}, wild, {}, 1, 1, true},
        {"or the first", {cooling, cooling}, wild, {}, 0, 0, true},
    };
    for (const auto& it : cases)
        for (LoadedDie die : {LoadedDie(0), LoadedDie(0.999)}) {
            const MoveChoice choice = ChooseMove(it.moves, conditions, it.fighter, it.orders, 12.9, die);
            EXPECT_EQ(choice.chosen, die.value == 0 ? it.withLowDraw : it.withHighDraw) << it.what;
            EXPECT_EQ(choice.isFallback, it.isFallback) << it.what;
        }
}

TEST(CreatureRules, OnlyAffordableMovesAreChosen) {
    // The last move costs nothing but is not among the positions 0, 1 and 2 passed as allowed, so
    // it must not be taken even when mana runs short.
    const MoveOption moves[] = {{1, 5}, {2, 3}, {3, 4}, {4, 0}};
    // With 5 mana the move already chosen, at position 0, is kept. With 4 the moves costing 3 and
    // 4 remain and the high draw takes the later one; with 3 only position 1 remains, and with 2.9
    // none.
    const std::pair<float, std::optional<size_t>> cases[] = {{5, 0}, {4, 2}, {3, 1}, {2.9f, {}}};
    LoadedDie die(0.999);
    for (const auto& [mana, move] : cases) EXPECT_EQ(ChooseAffordable(moves, {{0, 1, 2}, 0}, mana, die), move) << mana;
}

TEST(CreatureRules, TheRowsOfADropTableShareOneHundredPercent) {
    // The text lists runs of equal slots as length and row, so "10x0 20x1 70x0" is 10 slots for
    // row 0, 20 for row 1 and the unclaimed 70 for row 0 again. Rows that ask for more than is
    // left are cut off, and negative or NaN shares claim nothing.
    const std::pair<std::vector<float>, std::string_view> runsOfSlots[] = {
        {{0.5f, 0.3f, 0.2f}, "50x0 30x1 20x2"},
        {{0.1f, 0.2f}, "10x0 20x1 70x0"},
        {{0.5f, 0.75f, 0.1f}, "50x0 50x1"},
        {{0.6f, 0.4f}, "61x0 39x1"},  // 0.6 is a little more in single precision
        {{0, 1}, "100x1"},
        {{-1, NAN}, "100x0"}};
    for (const auto& [probabilities, expected] : runsOfSlots) {
        std::vector<GvlItem> items;
        for (const float probability : probabilities) items.push_back({.probability = probability});
        const DropSlots slots = SlotsOf(items);
        std::vector<std::string> runs;
        // Each pass moves end past the slots equal to the one at begin and then starts the next
        // run there.
        for (size_t begin = 0, end = 0; begin < slots.size(); begin = end) {
            while (end < slots.size() && slots[end] == slots[begin]) ++end;
            runs.push_back(Format("{0}x{1}", end - begin, slots[begin]));
        }
        EXPECT_EQ(Join(runs, " "), expected);
        LoadedDie die(0.999);
        // The draw of 0.999 falls on the last of the hundred slots. The result points into items
        // itself, so the addresses can be compared.
        EXPECT_EQ(ChooseDrop(items, die), &items[slots.back()]);
    }
}

}  // namespace
}  // namespace tessary::game
