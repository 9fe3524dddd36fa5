#pragma once

#include <string>

#include "engine/scene_object.h"

namespace tessary {
class IRandom;
class TessarySync;
}  // namespace tessary

namespace tessary::game {

class GvlSpawner;

/// An inclusive range of integers.
struct Range {
    static const engine::ClassInfo& Class();

    /// Returns a random number in the range, or the minimum if the maximum is less.
    int32_t Roll(IRandom& random) const;

    int32_t min = 1, max = 1;
};

/// One row of the drop table of a creature or a tree.
struct GvlItem {
    static const engine::ClassInfo& Class();

    engine::Ref<engine::SceneObject> item;  ///< a template
    float probability = 0;
    int32_t minAmount = 1, maxAmount = 1;
};

/// An item in the world that a trainer can pick up. Its id and amount are not replicated, so each kind of item has its
/// own template. The template determines which of the other fields are replicated.
class GrovlinItem : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;

    /// Rolls the amount within its range, and updates the label.
    void CalculateAmount();
    /// Updates the label, if there is one: with the name, or for coins with the amount.
    void refreshName();
    void SetItemActive(bool isActive) { active = isActive; }
    int32_t GetAmount() const { return amount; }
    void Destroy();
    /// Called when a trainer has taken the item. Does nothing by default.
    virtual void OnPickUp(engine::Ref<TessarySync> /*trainer*/) {}

    std::string itemId, itemName;
    int32_t amount = 1;
    Range amountRange;
    bool active = true;  ///< whether it can be picked up; does not affect its visibility
    bool taken = false;
    bool uiAlert = true;              ///< whether to notify the player who gets it
    engine::Ref<GvlSpawner> spawner;  ///< the spawner that has created it, if any
};

}  // namespace tessary::game
