#pragma once

#include <cstdint>
#include <string_view>

#include "foundation/enums.h"

/// The static data of each kind of item. Records and inventories contain only ids and amounts.
namespace tessary::game {

TESSARY_ENUM(ItemType, int32_t, Consumable, Equipment, Material, Special)
TESSARY_ENUM(ItemRarity, int32_t, Common, Uncommon, Rare, Epic, Legendary)

/// The ids that the rules of the game use. Coins are the currency and have no entry.
inline constexpr std::string_view coinItemId = "coin1", appleItemId = "apple1", gemItemId = "gem1";

struct ItemData {
    std::string_view id;
    std::string_view Name;
    ItemType Type;
    ItemRarity Rarity;
    std::string_view Description;
};

/// Returns the data of an item. For an unknown id, returns "Unknown Item" without an id.
const ItemData& GetItemData(std::string_view itemId);

}  // namespace tessary::game
