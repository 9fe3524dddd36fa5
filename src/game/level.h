#pragma once

#include <cstdint>

/// Converts between a creature's total experience and its level.
namespace tessary::game {

/// Returns the cube root of the experience, rounded down, but at least 1.
int32_t LevelOf(int32_t experience);
/// Returns the experience at which a level begins: its cube, limited to 32 bits.
int32_t ExperienceOf(int32_t level);

}  // namespace tessary::game
