#include <gtest/gtest.h>

#include "tests/soak/bridged_world.h"
#include "tests/soak/mixed_world.h"
#include "tests/soak/random_world.h"

namespace tessary {
namespace {

/// Five worlds of each kind. `worlds --seeds N --story ENTITY` shows how one went wrong.
class RandomWorlds : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(, RandomWorlds, testing::Range(0u, 6u));

TEST_P(RandomWorlds, EndInAgreement) {
    for (uint32_t seed = GetParam() * 5 + 1; seed <= GetParam() * 5 + 5; ++seed)
        EXPECT_NO_THROW(local::PlayRandomWorld(seed)) << "seed " << seed;
}

// In the later seeds, the target of a reference or a parent is destroyed while the authority is being transferred.
class BridgedWorlds : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Seeds, BridgedWorlds, testing::Values(1, 2, 3, 4, 5, 6, 79, 96, 150, 366));
TEST_P(BridgedWorlds, EndInAgreement) { PlayBridgedWorld(GetParam(), {}); }

// The later seeds found rare faults: a unique group that had lost a child, children whose group was destroyed while
// their owner had no object for them, the target of a reference that came and went for ever, and a child that was
// destroyed by one owner of its group and returned with the next.
class MixedWorlds : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Seeds, MixedWorlds, testing::Values(1, 2, 3, 4, 5, 6, 7, 13, 29, 72, 858, 2192, 3563));
TEST_P(MixedWorlds, EndInAgreement) {
    for (const Features features : {Features::All, Features::RandomHalf}) PlayMixedWorld(GetParam(), features, {});
}

}  // namespace
}  // namespace tessary
