#pragma once

#include <string>

#include "engine/component.h"
#include "foundation/enums.h"
#include "foundation/vectors.h"

namespace tessary::engine {

/// Top begins at the upper left; the others stand in the middle of the height.
TESSARY_ENUM(TextAlignment, int32_t, Left, Middle, Right, Top)

/// A text in the Rectangle of its object. Without one it hangs in the world, like a name over a head.
struct TextLabel : Component {
    static const ClassInfo& Class();

    std::string text;  ///< reads back exactly as set, else a synced one would be sent for ever
    Color color{1, 1, 1, 1};
    Color outline;
    float size = 20;
    TextAlignment alignment = TextAlignment::Middle;
};

}  // namespace tessary::engine
