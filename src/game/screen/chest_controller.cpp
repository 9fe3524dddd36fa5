/*
 * Fills a pool of reusable item slots, shows the contents of one chest in them, and hands those
 * contents to the trainer's dialogue sync when they are claimed. MakeSlots builds the pool from
 * OnStart; OpenChest remembers the chest in chest_ and draws it; ClaimItems empties chest_ again.
 * The amounts rolled on opening are stored in the chest's own items, which is how the claim knows
 * them.
 */
#include "game/screen/chest_controller.h"

#include "engine/describe.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/sprite.h"
#include "foundation/log/console.h"
#include "game/find.h"
#include "game/items/grovlin_item.h"
#include "game/trainer/dialogue_sync.h"
#include "packages/dice.h"

namespace tessary::game {

const engine::ClassInfo& ChestItem::Class() {
    static const engine::ClassInfo info = engine::Describe<ChestItem>("ChestItem")
                                              .Field<&ChestItem::id>("id")
                                              .Field<&ChestItem::name>("name")
                                              .Field<&ChestItem::icon>("icon")
                                              .Field<&ChestItem::minAmount>("minAmount")
                                              .Field<&ChestItem::maxAmount>("maxAmount")
                                              .Field<&ChestItem::amount>("amount");
    return info;
}

void ChestItem::CalculateAmount(IRandom& random) { amount = Range{minAmount, maxAmount}.Roll(random); }

const engine::ClassInfo& ChestItems::Class() {
    static const engine::ClassInfo info = engine::Describe<ChestItems, Component>("ChestItems")
                                              .Field<&ChestItems::items>("items")
                                              .Field<&ChestItems::onClaimed>("onClaimed");
    return info;
}

const engine::ClassInfo& ChestController::Class() {
    using Self = ChestController;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("ChestController")
                                              .Field<&Self::slotTemplate>("slotTemplate")
                                              .Field<&Self::onOpened>("onOpened")
                                              .Method<&Self::OpenChest>("OpenChest", "chest")
                                              .Method<&Self::ClaimItems>("ClaimItems");
    return info;
}

engine::Routine ChestController::MakeSlots() {
    const engine::Ref<engine::Transform> list = GetTransform().Find("NewItemOverlay/Result/RewardItems");
    // Adds one hidden slot per frame, which spreads the cost of creating them. If the list or the
    // template is missing, the pool stays empty and OpenChest has no slots to fill.
    while (list && slotTemplate && slots_.size() < MAX_ITEMS) {
        Show(slots_.emplace_back(Instantiate(slotTemplate, {.parent = list})), false);
        co_await engine::NextFrame();
    }
}

void ChestController::OpenChest(engine::Ref<ChestItems> chest) {
    if (!chest) return;
    chest_ = chest;
    const auto overlay = ChildAt(GetObject(), "NewItemOverlay");
    Show(overlay, false);
    // Clears what an earlier, fuller chest left visible, since the loop below touches just the
    // slots it fills.
    for (const auto& slot : slots_) Show(slot, false);
    if (chest->items.size() > MAX_ITEMS) EngineConsole::Warning("Trying to show more items than the maximum allowed!");
    // With 5 items but 3 slots made so far, i runs from 0 to 2.
    for (size_t i = 0; i < std::min(chest->items.size(), slots_.size()); ++i) {
        // Must be a reference: the roll has to reach the chest, so that ClaimItems grants the
        // number shown here.
        ChestItem& item = chest->items[i];
        item.CalculateAmount(GetEngine().Get<engine::Dice>());
        Show(slots_[i], true);
        if (const auto icon = PartOf<engine::Image>(ChildAt(slots_[i], "ItemIcon"))) icon->sprite = item.icon;
        SetText(ChildAt(slots_[i], "Text"), Format("{0} ({1})", item.name, item.amount));
    }
    Show(overlay, true);
    PlaySound(GetObject(), "SFX/chest");
    onOpened.Raise();
}

void ChestController::ClaimItems() {
    // Taking the chest out of chest_ first means that a second click finds none and cannot claim
    // the items twice.
    const engine::Ref<ChestItems> chest = std::exchange(chest_, {});
    const engine::Ref<GvlDialogueSync> shop = FindOne<GvlDialogueSync>(GetEngine());
    if (!chest || !shop || !shop->active) return;
    for (const ChestItem& item : chest->items) shop->BuyItem(item.id, item.name, 0, item.amount);
    chest->onClaimed.Raise();
}

}  // namespace tessary::game
