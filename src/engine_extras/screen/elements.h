#pragma once

#include "engine/component.h"
#include "foundation/vectors.h"

/// The UI components that give a Rectangle its look, apart from text, and arrange its children. They are plain data:
/// Screen lays them out, and a window draws them. The interactive controls are in controls.h.
namespace tessary::engine {

struct Sprite;

/// A rounded box, a sprite, or a sprite on a box. A visible box blocks the pointer for the elements below it.
struct Image : Component {
    static const ClassInfo& Class();

    Ref<Sprite> sprite;  ///< drawn in its own colours, as large as the box allows
    Color color;         ///< the colour of the box
    Color edge;
    float radius = 0, edgeWidth = 0;
    float lip = 0;  ///< draws the box again in the colour of the edge, this far below
};

/// A progress bar. It fills the box of its object, with the corners of its Image, up to the value.
class Slider : public Component {
public:
    static const ClassInfo& Class();

    float Value() const { return value_; }
    /// Sets the value, limited to the range from 0 to 1. Not-a-number counts as 0.
    void SetValue(float value);

    Color color{1, 1, 1, 1};

private:
    float value_ = 0;
};

/// Affects its object and all children.
struct CanvasGroup : Component {
    static const ClassInfo& Class();

    float alpha = 1;
    bool blocksInput = true;  ///< if false, the elements ignore pointer and keys
};

/// Arranges the active children of its object from the upper left, regardless of their anchors. Rows that do not fit
/// are hidden until the player scrolls to them with the wheel, a drag or Tab.
struct Rows : Component {
    static const ClassInfo& Class();

    int32_t columns = 1;
    float gap = 8;

    // Screen keeps these up to date.
    int32_t firstRow = 0, shownRows = 0, allRows = 0;
};

}  // namespace tessary::engine
