#pragma once

#include "engine/component.h"
#include "foundation/vectors.h"

namespace tessary::engine {

/// What makes an object part of the screen: a box within the nearest rectangle above it, or within the window. y points
/// up. Where a "rectangle transform" is asked for, an object with this component is meant.
struct Rectangle : Component {
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;

    Vector2 anchor{0.5f, 0.5f};         ///< a point of the parent's rectangle, from 0 to 1
    Vector3 anchoredPosition{0, 0, 0};  ///< from there to the middle
    Vector2 size{100, 100};

private:
    ListPlace placeOnStage_;
};

}  // namespace tessary::engine
