/*
 * Describes the item component to the engine, listing the fields under which its state is known
 * there.
 */
#include "game/player/grovlin_item.h"

#include "engine/describe.h"

namespace tessary::game {

const engine::ClassInfo& GrovlinItem::Class() {
    using Self = GrovlinItem;
    // Built on the first call and shared afterwards. The names are separate strings, so renaming a
    // member does not rename its field.
    static const engine::ClassInfo info = engine::Describe<Self, Component>("GrovlinItem")
                                              .Field<&Self::itemId>("itemId")
                                              .Field<&Self::itemName>("itemName")
                                              .Field<&Self::amount>("amount")
                                              .Field<&Self::active>("active")
                                              .Field<&Self::taken>("taken")
                                              .Field<&Self::uiAlert>("uiAlert");
    return info;
}

}  // namespace tessary::game
