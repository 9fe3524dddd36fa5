/*
 * Plays one game per seed with a single cheat and another with eight, and passes when the honest
 * side has recorded no harm.
 */
#include <gmock/gmock.h>

#include "tests/soak/cheated_game.h"
#include "tests/support/seed_count.h"

namespace tessary::game {
namespace {

/// More seeds: TESSARY_SEEDS=100 soak_tests --gtest_filter='ACheatAmongHonestPlayers*'
class ACheatAmongHonestPlayers : public testing::TestWithParam<int> {};
// Range leaves out its end, so a SeedCount of 4 gives the seeds 1 to 4.
INSTANTIATE_TEST_SUITE_P(, ACheatAmongHonestPlayers, testing::Range(1, SeedCount(4) + 1),
                         testing::PrintToStringParamName());

TEST_P(ACheatAmongHonestPlayers, HarmsNobody) { EXPECT_THAT(PlayCheatedGame(GetParam()).harms, testing::IsEmpty()); }

TEST_P(ACheatAmongHonestPlayers, HarmsNobodyWithEightConnections) {
    EXPECT_THAT(PlayCheatedGame(GetParam(), 8).harms, testing::IsEmpty());
}

}  // namespace
}  // namespace tessary::game
