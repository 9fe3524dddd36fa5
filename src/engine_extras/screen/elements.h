#pragma once

#include "engine/component.h"
#include "foundation/vectors.h"

/// The UI components that give a Rectangle its look, apart from text, and arrange its children. They are plain data:
/// Screen lays them out, and a window draws them. The interactive controls are in controls.h.
namespace tessary::engine {

struct Sprite;

/// A rounded box, a sprite, or a sprite on a box. A box that can be seen keeps the pointer from what lies below it.
struct Image : Component {
    static const ClassInfo& Class();

    Ref<Sprite> sprite;  ///< in its own colours, as large as fits
    Color color;         ///< of the box
    Color edge;
    float radius = 0, edgeWidth = 0;
    float lip = 0;  ///< the same box in the colour of the edge, so much lower
};

/// A bar: the box of its object, with the corners of its Image, cut off at the value.
class Slider : public Component {
public:
    static const ClassInfo& Class();

    float Value() const { return value_; }
    /// Keeps it within 0 and 1; not-a-number counts as 0.
    void SetValue(float value);

    Color color{1, 1, 1, 1};

private:
    float value_ = 0;
};

/// Acts on its object and all below it.
struct CanvasGroup : Component {
    static const ClassInfo& Class();

    float alpha = 1;
    bool blocksInput = true;  ///< without it, pointer and keys pass as if nothing were there
};

/// Places the active children of its object from the upper left, whatever their own anchors say. Rows for which its
/// box has no room are left out, until the wheel, a drag or Tab brings them in.
struct Rows : Component {
    static const ClassInfo& Class();

    int32_t columns = 1;
    float gap = 8;

    // Screen keeps these up to date.
    int32_t firstRow = 0, shownRows = 0, allRows = 0;
};

}  // namespace tessary::engine
