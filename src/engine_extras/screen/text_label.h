#pragma once

#include <optional>
#include <string>

#include "engine/component.h"
#include "foundation/enums.h"
#include "foundation/vectors.h"

namespace tessary::engine {

/// Top starts at the upper left. The others are vertically centred.
TESSARY_ENUM(TextAlignment, int32_t, Left, Middle, Right, Top)

/// Shows text in the Rectangle of its object. Without a rectangle, the label is drawn in the world, like a name above a
/// head, as a single line that ends in an ellipsis if it is too long.
struct TextLabel : Component {
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;

    std::string text;  ///< never normalised, because a synced text that reads back differently would be sent for ever
    Color color{1, 1, 1, 1};
    Color outline;
    float size = 20;
    TextAlignment alignment = TextAlignment::Middle;
    Vector2 offset{0, 0};  ///< of a label in the world, in screen units, so that it is the same from any distance
    float priority = 0;    ///< how many metres nearer a label in the world counts where it would cross another
    /// The position of a text field's caret, in octets. The text is then a single line, scrolled so that the caret is
    /// visible.
    std::optional<size_t> caret;

private:
    ListPlace listPlace_;
};

}  // namespace tessary::engine
