/*
 * Describes world items and their drop data to the engine, and keeps each item's label in step
 * with its name and amount. CalculateAmount rolls the amount with the engine's dice and then
 * rewrites the label; on waking, the label is written from the amount already set, without a roll.
 */
#include "game/items/grovlin_item.h"

#include "engine/describe.h"
#include "engine_extras/screen/text_label.h"
#include "game/find.h"
#include "packages/dice.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {

const engine::ClassInfo& Range::Class() {
    static const engine::ClassInfo info =
        engine::Describe<Range>("Range").Field<&Range::min>("min").Field<&Range::max>("max");
    return info;
}

int32_t Range::Roll(IRandom& random) const {
    // The difference is taken in 64 bits because two 32-bit bounds can lie further apart than 32
    // bits hold. The range 2 to 5 gives 4 values; a reversed range gives 1, which leaves just the
    // minimum.
    const int64_t count = std::max<int64_t>(int64_t{max} - min + 1, 1);
    // In the range 2 to 5, a draw of 0.6 gives 2.4, cut to 2, and so 4. Draws must stay below 1,
    // or the result would pass the maximum.
    return static_cast<int32_t>(min + static_cast<int64_t>(random.NextDouble() * static_cast<double>(count)));
}

const engine::ClassInfo& GvlItem::Class() {
    static const engine::ClassInfo info = engine::Describe<GvlItem>("GvlItem")
                                              .Field<&GvlItem::item>("item")
                                              .Field<&GvlItem::probability>("probability")
                                              .Field<&GvlItem::minAmount>("minAmount")
                                              .Field<&GvlItem::maxAmount>("maxAmount");
    return info;
}

const engine::ClassInfo& GrovlinItem::Class() {
    using Self = GrovlinItem;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("GrovlinItem")
                                              .Field<&Self::itemId>("itemId")
                                              .Field<&Self::itemName>("itemName")
                                              .Field<&Self::amount>("amount")
                                              .Field<&Self::amountRange>("amountRange")
                                              .Field<&Self::active>("active")
                                              .Field<&Self::taken>("taken")
                                              .Field<&Self::uiAlert>("uiAlert")
                                              .Method<&Self::CalculateAmount>("CalculateAmount")
                                              .Method<&Self::refreshName>("refreshName")
                                              .Method<&Self::SetItemActive>("SetItemActive", "isActive")
                                              .Method<&Self::Destroy>("Destroy");
    return info;
}

void GrovlinItem::OnWake() {
    // A remote copy does not know the amount, and receives the label instead.
    const auto sync = GetObject().Get<TessarySync>();
    if (!sync || sync->HasStateAuthority()) refreshName();
}

void GrovlinItem::CalculateAmount() {
    amount = amountRange.Roll(GetEngine().Get<engine::Dice>());
    refreshName();
}

void GrovlinItem::refreshName() {
    const auto label = FindAround<engine::TextLabel>(GetObject());
    // The name is searched for the word, case-sensitively, and is then replaced: "Gold Coins" with
    // an amount of 25 reads "25 Coins".
    if (itemName.find("Coins") != std::string::npos) return SetText(label, Format("{0} Coins", amount));
    SetText(label, itemName.empty() ? "???" : itemName);
}

// The qualification selects the engine's function instead of this method. The whole object goes,
// not just this component.
void GrovlinItem::Destroy() { engine::Destroy(GetObject()); }

}  // namespace tessary::game
