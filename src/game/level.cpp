#include "game/level.h"

#include <algorithm>
#include <cmath>

#include "foundation/numbers.h"

namespace tessary::game {
namespace {

int64_t Cube(int64_t number) { return number * number * number; }

}  // namespace

int32_t LevelOf(int32_t experience) {
    // The computed root of a cube may be a little too low, so it is rounded and then checked.
    const auto nearest = static_cast<int32_t>(std::lround(std::cbrt(experience)));
    return std::max(1, Cube(nearest) > experience ? nearest - 1 : nearest);
}

int32_t ExperienceOf(int32_t level) { return SaturateCast<int32_t>(Cube(std::clamp(level, -2000, 2000))); }

}  // namespace tessary::game
