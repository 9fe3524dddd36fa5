#pragma once

#include <string>
#include <vector>

#include "engine/scene_object.h"
#include "engine/stored_event.h"

namespace tessary {
class IRandom;
}
namespace tessary::engine {
struct Sprite;
}

namespace tessary::game {

struct ChestItem {
    static const engine::ClassInfo& Class();
    /// Rolls an amount from the minimum to the maximum, both included.
    void CalculateAmount(IRandom& random);

    std::string id, name;
    engine::Ref<engine::Sprite> icon;
    int32_t minAmount = 1, maxAmount = 1, amount = 1;
};

/// The contents of a chest.
struct ChestItems : engine::Component {
    static const engine::ClassInfo& Class();

    std::vector<ChestItem> items;
    engine::StoredEvent<> onClaimed;
};

/// Shows an open chest on the descendant "NewItemOverlay". Claimed items are bought at a price of zero.
class ChestController : public engine::Component {
public:
    static constexpr size_t MAX_ITEMS = 10;

    static const engine::ClassInfo& Class();
    void OnStart() override { StartRoutine(MakeSlots()); }

    /// Rolls the amounts and shows the items. The slots are created in the first ten frames, so an earlier call shows
    /// fewer items.
    void OpenChest(engine::Ref<ChestItems> chest);
    /// Claims all items, even those for which there was no slot. Claims nothing if the player is not signed in.
    void ClaimItems();

    engine::Ref<engine::SceneObject> slotTemplate;  ///< has the children "ItemIcon" and "Text"
    engine::StoredEvent<> onOpened;

private:
    engine::Routine MakeSlots();

    std::vector<engine::Ref<engine::SceneObject>> slots_;
    engine::Ref<ChestItems> chest_;
};

}  // namespace tessary::game
