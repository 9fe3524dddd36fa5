#pragma once

#include <optional>
#include <string>

#include "engine/component.h"
#include "foundation/enums.h"
#include "foundation/vectors.h"

namespace tessary::engine {

/// Top begins at the upper left; the others stand in the middle of the height.
TESSARY_ENUM(TextAlignment, int32_t, Left, Middle, Right, Top)

/// Shows text in the Rectangle of its object. Without a rectangle, the label is drawn in the world, like a name above a
/// head, as a single line that ends in an ellipsis if it is too long.
struct TextLabel : Component {
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;

    std::string text;  ///< reads back exactly as set, else a synced one would be sent for ever
    Color color{1, 1, 1, 1};
    Color outline;
    float size = 20;
    TextAlignment alignment = TextAlignment::Middle;
    Vector2 offset{0, 0};  ///< of a label in the world: units of the screen, so the same from any distance
    /// Where a text field has its caret, in octets. The text is then one line, moved so that the caret shows.
    std::optional<size_t> caret;

private:
    ListPlace placeOnStage_;
};

}  // namespace tessary::engine
