/*
 * Draws the trainer's items into the slots of a grid, tracks which one is focused, and uses it on
 * request. The slots hold no item data: a slot stands for the item whose index in ShownItems
 * equals the slot's place in the grid. OpenInventory redraws the slots and passes the focused one
 * to SelectItem, which a click on a slot also calls and which fills the details. The focus is kept
 * both as a slot, for the frame around it, and as an item id, which survives closing and which
 * UseItem looks up.
 */
#include "game/screen/inventory_manager.h"

#include "engine/describe.h"
#include "engine_extras/screen/controls.h"
#include "foundation/log/console.h"
#include "game/find.h"
#include "game/items/item_database.h"
#include "game/screen/pictures.h"
#include "game/trainer/trainer.h"

namespace tessary::game {

using engine::Ref;
using engine::SceneObject;

namespace {

constexpr std::string_view itemPictures = "ItemImages";

/// Returns the descendant with a name. Searches the children first, then the descendants of each.
Ref<SceneObject> DescendantNamed(const Ref<SceneObject>& object, std::string_view name) {
    // Passes a missing object on as null, so a path with an unknown part ends in null, not in a
    // crash.
    if (!object) return nullptr;
    if (const Ref<SceneObject> child = ChildAt(object, name)) return child;
    // Searches one child's whole subtree before the next, so a deep match below the first child
    // beats a shallower one below the second.
    for (const auto& child : object->GetTransform().Children())
        if (const Ref<SceneObject> found = DescendantNamed(child->GetObject(), name)) return found;
    return nullptr;
}

/// Returns the descendant at a path. The path may skip levels, so that a layout can put frames between the parts.
Ref<SceneObject> DescendantAt(Ref<SceneObject> object, std::string_view path) {
    // "GradeFrame/ItemIcon" finds a GradeFrame at whatever depth, then an ItemIcon at whatever
    // depth below it. It does not go back: if the first GradeFrame has no ItemIcon, the result is
    // null even if another one does.
    for (const std::string_view name : Split(path, '/')) object = DescendantNamed(object, name);
    return object;
}

}  // namespace

const engine::ClassInfo& InventoryManager::Class() {
    using Self = InventoryManager;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("InventoryManager")
                                              .Field<&Self::playerController>("playerController")
                                              .Field<&Self::grid>("grid")
                                              .Field<&Self::details>("details")
                                              .Field<&Self::onOpen>("onOpen")
                                              .Field<&Self::onClose>("onClose")
                                              .Method<&Self::OpenInventory>("OpenInventory")
                                              .Method<&Self::CloseInventory>("CloseInventory")
                                              .Method<&Self::SelectItem>("SelectItem", "slot")
                                              .Method<&Self::SetFocusedItem>("SetFocusedItem", "itemId")
                                              .Method<&Self::UseItem>("UseItem");
    return info;
}

void InventoryManager::OnWake() {
    if (!grid) return;
    // Includes inactive buttons because OpenInventory hides the slots it does not need. Slots
    // added to the grid after this get no listener.
    for (const auto& button : grid->GetAll<engine::Button>(engine::Where::Children, engine::Inactive::Include))
        Listen(button->onClicked, [this, slot = Ref(button->GetObject())] { SelectItem(slot); });
}

std::vector<InventoryItem> InventoryManager::ShownItems() const {
    // Works on a copy, so the trainer's inventory keeps its coins. Without a trainer the list is
    // empty. OpenInventory and SelectItem must both index this filtered list, or a click would
    // pick a neighbouring item.
    std::vector<InventoryItem> items = playerController ? playerController->inventory : std::vector<InventoryItem>();
    std::erase_if(items, [](const InventoryItem& item) { return item.itemId == coinItemId; });
    return items;
}

void InventoryManager::OpenInventory() {
    const std::vector<InventoryItem> items = ShownItems();
    if (focusedItemId_.empty() && !items.empty()) focusedItemId_ = items.front().itemId;
    // SelectItem shows the details again if the focused item is still in a slot. If it is gone,
    // they stay hidden.
    Show(details, false);
    for (size_t i = 0; grid && i < grid->GetTransform().ChildCount(); ++i) {
        SceneObject& slot = grid->GetTransform().Child(i).GetObject();
        // With 3 items and 8 slots, slots 0 to 2 are shown. Items beyond the last slot are not
        // drawn.
        Show(slot, i < items.size());
        if (i >= items.size()) continue;
        ShowPicture(DescendantAt(slot, "GradeFrame/ItemIcon"), itemPictures, items[i].itemId);
        SetText(DescendantAt(slot, "Text (TMP)"), ToText(items[i].amount));
        Show(DescendantAt(slot, "Focus"), false);
        // Must come after the slot's focus frame is hidden, because SelectItem shows it.
        if (items[i].itemId == focusedItemId_) SelectItem(slot);
    }
    Show(DescendantAt(GetObject(), "Items/Empty"), items.empty());
    Show(DescendantAt(GetObject(), "Panel"), true);
    onOpen.Raise();
}

void InventoryManager::CloseInventory() {
    Show(DescendantAt(GetObject(), "Panel"), false);
    onClose.Raise();
}

void InventoryManager::SelectItem(Ref<SceneObject> slot) {
    if (!slot) return;
    // Hides the old frame before showing the new one. In the reverse order, clicking the focused
    // slot again would leave it without a frame.
    Show(DescendantAt(std::exchange(focusedSlot_, slot), "Focus"), false);
    Show(DescendantAt(slot, "Focus"), true);
    const std::vector<InventoryItem> items = ShownItems();
    const size_t index = slot->GetTransform().SiblingIndex();
    // The inventory may have shrunk since the slots were drawn. The focused id and the details
    // then stay as they were.
    if (index >= items.size()) return;
    focusedItemId_ = items[index].itemId;
    ShowDetails(items[index]);
}

void InventoryManager::ShowDetails(const InventoryItem& item) const {
    const ItemData& data = GetItemData(item.itemId);
    Show(details, true);
    ShowPicture(DescendantAt(details, "Item/GradeFrame/Item"), itemPictures, item.itemId);
    SetText(DescendantAt(details, "Item/BottomText"), ToText(item.amount));
    SetText(DescendantAt(details, "Text"), data.Name);
    SetText(DescendantAt(details, "Item Info/Description/Text"), data.Description);
    // The types exclude each other, so at most one of the three buttons is visible. A Special item
    // gets none.
    Show(DescendantAt(details, "Item Info/UseButton"), data.Type == ItemType::Consumable);
    Show(DescendantAt(details, "Item Info/CraftButton"), data.Type == ItemType::Material);
    Show(DescendantAt(details, "Item Info/EquipButton"), data.Type == ItemType::Equipment);
}

void InventoryManager::SetFocusedItem(const std::string& itemId) {
    // Set before opening, since OpenInventory selects the slot with this id. An empty id selects
    // the first item.
    focusedItemId_ = itemId;
    OpenInventory();
}

void InventoryManager::UseItem() {
    EngineConsole::Log("UseItem called");
    if (!focusedSlot_) return EngineConsole::Log("No item focused");
    const std::vector<InventoryItem> items = ShownItems();
    const std::string id = focusedItemId_;
    // Looks the item up again by id, because the inventory may have changed since the slot was
    // selected.
    const auto item = std::ranges::find(items, id, &InventoryItem::itemId);
    if (item == items.end())
        return Refuse(Format("Item with ID {0} not found in inventory", id), "This item is not in your inventory...");
    if (item->amount <= 0) return Refuse(Format("Item with ID {0} has no amount", id), "This item is out of stock...");

    const ItemData& data = GetItemData(id);
    EngineConsole::Log(Format("Using item: {0} (Type: {1})", data.Name, data.Type));
    switch (data.Type) {
        case ItemType::Equipment:
            return Refuse("Equipment use not implemented", "You can't equip this item yet...");
        case ItemType::Material:
            return Refuse("Material use not implemented", "You can't craft with this item yet...");
        case ItemType::Special:
            return Refuse("Special item use not implemented", "This item cannot be used yet...");
        case ItemType::Consumable:
            if (id != appleItemId)
                return Refuse(Format("Consumable {0} not implemented", id), "This item cannot be used yet...");
            EngineConsole::Log("Using apple1");
            // The trainer needs no check here: without one, ShownItems is empty and the item would
            // have been refused above as not found.
            playerController->GiveFood();
            CloseInventory();
    }
}

void InventoryManager::Refuse(std::string_view logLine, const std::string& notice) const {
    EngineConsole::Log(logLine);
    // Needs the check, because UseItem also gets here when there is no trainer.
    if (playerController) playerController->Notify(notice);
}

}  // namespace tessary::game
