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

/// An item in the world that a trainer can pick up. Its id and amount are not replicated, so each kind of item has its
/// own template. The template determines which of the other fields are replicated.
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
    bool uiAlert = true;              ///< notify the player who gets it
    engine::Ref<GvlSpawner> spawner;  ///< the one that has made it, if any
};

}  // namespace tessary::game
