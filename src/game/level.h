#pragma once

#include <cstdint>

/// Converts between a creature's total experience and its level.
namespace tessary::game {

/// The whole cube root, at least 1.
int32_t LevelOf(int32_t experience);
/// Where that level begins: its cube, as far as that fits.
int32_t ExperienceOf(int32_t level);

}  // namespace tessary::game
