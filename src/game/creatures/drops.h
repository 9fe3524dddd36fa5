#pragma once

#include <array>
#include <span>

#include "game/items/grovlin_item.h"

/// Chooses and creates the item that a dead creature or a tree drops from its drop table.
namespace tessary::game {

inline constexpr double secondsOfDrop = 50;  ///< until a creature's drop or a companion's food disappears

/// The row index for each of a hundred equal chances. Chances that no row claims go to the first row. If the
/// probabilities add up to more than 1, the last rows lose the excess.
using DropSlots = std::array<int32_t, 100>;
DropSlots SlotsOf(std::span<const GvlItem> items);

/// Returns null if the table is empty.
const GvlItem* ChooseDrop(std::span<const GvlItem> items, IRandom& random);
/// Creates the item of a row, with an amount in the row's range. If the row has no template, logs an error and returns
/// none.
engine::Ref<engine::SceneObject> MakeDrop(const GvlItem& row, const Vector3& position);

}  // namespace tessary::game
