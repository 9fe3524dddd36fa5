#pragma once

#include <array>
#include <span>

#include "game/items/grovlin_item.h"

/// Chooses and creates the item that a dead creature or a tree drops from its drop table.
namespace tessary::game {

inline constexpr double secondsOfDrop = 50;  ///< until an uncollected drop or food disappears

/// A hundred equal chances, each with the place of a row. The first row also takes what the others leave over; what
/// goes beyond the hundred is left out.
using DropSlots = std::array<int32_t, 100>;
DropSlots SlotsOf(std::span<const GvlItem> items);

/// Null for an empty table.
const GvlItem* ChooseDrop(std::span<const GvlItem> items, IRandom& random);
/// Makes the item of a row, with an amount in the row's range. A row without a template is logged, and gives none.
engine::Ref<engine::SceneObject> MakeDrop(const GvlItem& row, const Vector3& position);

}  // namespace tessary::game
