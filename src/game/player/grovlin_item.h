#pragma once

#include <string>

#include "engine/scene_object.h"

namespace tessary::game {

/// Something in the world that a trainer can pick up. Id and amount do not travel, so each kind has a template of its
/// own; which of the others do depends on that template.
class GrovlinItem : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    std::string itemId, itemName;
    int32_t amount = 1;
    bool active = true;  ///< it can be picked up; it hides nothing
    bool taken = false;
    bool uiAlert = true;  ///< the player is told when he gets it
};

}  // namespace tessary::game
