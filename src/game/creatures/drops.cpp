/*
 * Turns a drop table into a hundred slots, picks one at random and creates the item of its row.
 */
#include "game/creatures/drops.h"

#include "engine/engine.h"
#include "foundation/random.h"

namespace tessary::game {

DropSlots SlotsOf(std::span<const GvlItem> items) {
    DropSlots slots{};
    size_t filled = 0;
    float sum = 0;  // not a double, because the rounding decides which row gets a slot
    for (size_t row = 0; row < items.size(); ++row) {
        // Adds up percentages and fills slots up to the sum. With 0.25 and 0.5, row 0 gets slots 0
        // to 24 and row 1 gets 25 to 74. Slots 75 to 99 keep their initial 0, so row 0 has 50
        // chances.
        sum += items[row].probability * 100;
        while (static_cast<float>(filled) < sum && filled < slots.size()) slots[filled++] = static_cast<int32_t>(row);
    }
    return slots;
}

const GvlItem* ChooseDrop(std::span<const GvlItem> items, IRandom& random) {
    return items.empty() ? nullptr : &items[SlotsOf(items)[random.NextInteger(0, std::tuple_size_v<DropSlots>)]];
}

engine::Ref<engine::SceneObject> MakeDrop(const GvlItem& row, const Vector3& position) {
    if (!row.item) {
        EngineConsole::Error("A row of a drop table has no item.");
        return nullptr;
    }
    engine::SceneObject& drop = engine::Instantiate(row.item, {position, engine::noRotation});
    // Includes inactive objects, because the drop is activated only after its amount is set.
    for (const auto& item : drop.GetAll<GrovlinItem>(engine::Where::Children, engine::Inactive::Include)) {
        item->amountRange = {row.minAmount, row.maxAmount};
        item->CalculateAmount();
        EngineConsole::Log(Format("amount: {0} | {1} -> {2}", row.minAmount, row.maxAmount, item->amount));
    }
    drop.SetActive(true);
    return drop;
}

}  // namespace tessary::game
