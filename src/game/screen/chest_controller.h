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
    /// From the least to the greatest, both included.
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

    /// Rolls the amounts. The slots are made in the first ten frames; it shows as many items as there are by then.
    void OpenChest(engine::Ref<ChestItems> chest);
    /// All of them, also those for which the view had no room. Nothing while the player is not signed in.
    void ClaimItems();

    engine::Ref<engine::SceneObject> slotTemplate;  ///< with "ItemIcon" and "Text"
    engine::StoredEvent<> onOpened;

private:
    engine::Routine MakeSlots();

    std::vector<engine::Ref<engine::SceneObject>> slots_;
    engine::Ref<ChestItems> chest_;
};

}  // namespace tessary::game
