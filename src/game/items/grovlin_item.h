#pragma once

#include <string>

#include "engine/scene_object.h"

namespace tessary {
class IRandom;
class TessarySync;
}  // namespace tessary

namespace tessary::game {

class GvlSpawner;

/// Whole numbers from the one to the other, both included.
struct Range {
    static const engine::ClassInfo& Class();

    /// The minimum when the maximum is below it.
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

/// Something in the world that a trainer can pick up. Id and amount do not travel, so each kind has a template of its
/// own; which of the others do depends on that template.
class GrovlinItem : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;

    /// Rolls the amount within its range, and shows it.
    void CalculateAmount();
    /// Writes the label, where there is one: the name, or for a pile of coins how many they are.
    void refreshName();
    void SetItemActive(bool isActive) { active = isActive; }
    int32_t GetAmount() const { return amount; }
    void Destroy();
    /// For kinds of items that do something when they are taken.
    virtual void OnPickUp(engine::Ref<TessarySync> /*trainer*/) {}

    std::string itemId, itemName;
    int32_t amount = 1;
    Range amountRange;
    bool active = true;  ///< it can be picked up; it hides nothing
    bool taken = false;
    bool uiAlert = true;              ///< the player is told when he gets it
    engine::Ref<GvlSpawner> spawner;  ///< the one that has made it, if any
};

}  // namespace tessary::game
