#include "tests/soak/mixed_world.h"

#include <gtest/gtest.h>

namespace tessary {
namespace {

// The later seeds met rare faults: a connection object whose parent goes with its scene, a scaled parent without an
// entity, and scene loads or queries that cross a transfer.
class MixedWorlds : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Seeds, MixedWorlds, testing::Values(1, 2, 3, 4, 5, 6, 72, 91, 151, 1742, 2332, 2365));
TEST_P(MixedWorlds, EndInAgreement) { PlayMixedWorld(GetParam(), {}); }

}  // namespace
}  // namespace tessary
