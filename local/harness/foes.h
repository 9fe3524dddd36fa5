#pragma once

#include <string_view>

#include "foundation/vectors.h"

namespace tessary::game {

/// A kind of wild creature, and how a player beats it. The buttons of all moves are pressed whenever they are usable.
struct Foe {
    std::string_view kind;  ///< its template
    int32_t level;
    Vector2 place;            ///< from where a trainer can give orders
    std::string_view danger;  ///< the move after whose banner the companion is called back, until the banner is gone
    int apples = 0;           ///< to eat during the fight
};

/// From the weakest to the strongest.
inline constexpr Foe foes[] = {{"Mossback", 1, {492, 463}, ""},
                               {"Burdock", 3, {498, 504}, ""},
                               {"Russet", 5, {507, 411}, ""},
                               {"Cairn", 8, {351, 332}, "Stonefall"},
                               {"Old Mossback", 12, {572, 467}, "", 1}};

}  // namespace tessary::game
