/*
 * Holds the fixed table of item kinds and finds an entry by its id. The lookup goes through the
 * table in order and returns a reference to the matching entry or to one shared placeholder, so a
 * caller gets usable data for any id. Both are compile-time constants, so the references and the
 * text they point to stay valid for the whole run.
 */
#include "game/items/item_database.h"

#include <algorithm>

namespace tessary::game {
namespace {

// Records and inventories store the ids, so changing one here would turn items already stored into
// unknown ones. Ids must be unique, because the first match wins. Quantities in the descriptions,
// such as 100 HP, are display text and set no rule of the game.
constexpr ItemData knownItems[] = {
    {"grovsense", "GrovSense", ItemType::Special, ItemRarity::Common,
     "An ancient crystalline device that resonates with Grovlin energy. When activated, it emits a soft blue glow and "
     "gentle vibrations to give details about the nearby Grovlin. Legend says it was created by the first Grovlin "
     "Trainers."},
    {"inventorybag", "Inventory Bag", ItemType::Special, ItemRarity::Common,
     "A sturdy bag that can store up to 100 items. It can be used to transport items and trade between Grovlin "
     "Trainers."},
    {"apple1", "Apple", ItemType::Consumable, ItemRarity::Common,
     "A perfectly ripe apple from the Trees. Its crimson skin sparkles with restorative essence, capable of healing "
     "100 HP when consumed. Grovlins particularly enjoy its sweet, energizing properties."},
    {"greenleaf", "Green Leaf", ItemType::Material, ItemRarity::Common,
     "A mystical leaf from the ancient Rada. Its surface perpetually emanates a soft green luminescence, believed to "
     "contain traces of pure nature energy and can be used to craft interesting items."},
    {"brokenchestarmor", "Broken Chest Armor", ItemType::Equipment, ItemRarity::Common,
     "A weathered piece of Grovlin Trainer armor. Though cracked from battles with wild Grovlins, the enchanted metal "
     "still holds defensive properties. Some collectors value these as artifacts from fallen Trainers."},
    {"applejuicerblueprintpart", "Apple Juicer Blueprint Part", ItemType::Material, ItemRarity::Common,
     "A fragment of an ancient schematic showing intricate designs for a device that extracts the essence of common "
     "apples. When combined with other parts, it could be used to create interesting Structures."},
    {"shinyleaf", "Shiny Leaf", ItemType::Material, ItemRarity::Uncommon,
     "A rare leaf pulsing with green-colored energy. Grovlin researchers believe these special leaves are crucial "
     "catalysts in Grovlin evolution, containing concentrated evolutionary energy from the Evolution Valley."},
    {"hpbooster", "HP Booster", ItemType::Consumable, ItemRarity::Uncommon,
     "A mysterious sphere containing swirling crimson essence. When consumed, it permanently strengthens a Grovlin's "
     "life force by 10 HP through ancient alchemical magic."},
    {"tokenvaucher", "$GVL Token Voucher", ItemType::Special, ItemRarity::Common,
     "A shimmering digital scroll marked with the official Grovlin League seal. It can be exchanged for $GVL tokens, "
     "connecting the physical and digital realms of the Grovverse."},
    {"uncommongiftbox", "Uncommon Gift Box", ItemType::Special, ItemRarity::Uncommon,
     "A mysterious box containing a random uncommon item. It can be opened only in Dededive Fields."},
    {"gem1", "Gem", ItemType::Special, ItemRarity::Rare,
     "A mysterious gem that can be used to craft Soul Balls. Soul Balls are used to catch wild Grovlins."},
};

// Coins get this entry too if they are looked up, since "coin1" is not in the table.
constexpr ItemData unknownItem{"", "Unknown Item", ItemType::Material, ItemRarity::Common,
                               "This item's data is not registered in the database."};

}  // namespace

const ItemData& GetItemData(std::string_view itemId) {
    // Compares the ids alone, exactly and with case: "apple1" stops at the third entry, while
    // "Apple1" runs to the end.
    const auto found = std::ranges::find(knownItems, itemId, &ItemData::id);
    // The end must be ruled out before the iterator is dereferenced. Both branches name lasting
    // objects, so the returned reference never points to a temporary.
    return found == std::end(knownItems) ? unknownItem : *found;
}

}  // namespace tessary::game
