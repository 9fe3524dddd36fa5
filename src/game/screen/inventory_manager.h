#pragma once

#include <string>
#include <vector>

#include "engine/scene_object.h"
#include "engine/stored_event.h"

namespace tessary::game {

struct InventoryItem;
class MPlayerController;

/// The inventory screen. It shows the trainer's items on the descendant "Panel", listens to the buttons of its slots,
/// and uses the selected item.
class InventoryManager : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;

    void OpenInventory();
    void CloseInventory();
    void SelectItem(engine::Ref<engine::SceneObject> slot);
    void SetFocusedItem(const std::string& itemId);
    void UseItem();

    engine::Ref<MPlayerController> playerController;
    engine::Ref<engine::SceneObject> grid, details;  ///< the children of the grid are the slots
    engine::StoredEvent<> onOpen, onClose;

private:
    /// Returns all items except the coins, which have their own counter.
    std::vector<InventoryItem> ShownItems() const;
    void ShowDetails(const InventoryItem& item) const;
    void Refuse(std::string_view logLine, const std::string& notice) const;

    std::string focusedItemId_;  ///< kept while the inventory is closed
    engine::Ref<engine::SceneObject> focusedSlot_;
};

}  // namespace tessary::game
