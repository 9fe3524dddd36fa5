#pragma once

#include "engine/component.h"
#include "foundation/vectors.h"

namespace tessary::engine {

/// Makes its object a UI element: a box that is placed within the nearest rectangle above it, or within the window. The
/// y axis points up. The term "rectangle transform" means an object with this component.
struct Rectangle : Component {
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;

    Vector2 anchor{0.5f, 0.5f};         ///< a point of the parent's rectangle, from 0 to 1
    Vector3 anchoredPosition{0, 0, 0};  ///< the offset from the anchor to the middle of this rectangle
    Vector2 size{100, 100};

private:
    ListPlace listPlace_;
};

}  // namespace tessary::engine
