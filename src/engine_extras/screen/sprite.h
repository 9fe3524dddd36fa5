#pragma once

#include <array>
#include <vector>

#include "engine/value_type.h"

namespace tessary::engine {

TESSARY_ENUM(SpriteForm, int32_t, Disc, Box, Triangle)

/// One shape of a sprite. A content file writes it as a list: ["disc", x, y, radius, "coral"], ["box", x, y, width,
/// height, corner, "#EC5255"] or ["triangle", three points, "cream"]. A final "inner" omits the outline.
struct SpriteShape {
    void Load(const Json& json, const ContentReader& reader);
    void CopyFrom(const SpriteShape& other, const ObjectMap&) { *this = other; }

    SpriteForm form = SpriteForm::Disc;
    std::array<float, 6> numbers{};
    Color color;
    bool isInner = false;
};

/// A sprite is a small vector image of discs, boxes and triangles that is sharp at any size. The y axis points down.
struct Sprite : Asset {
    static const ClassInfo& Class();
    static constexpr float Side = 24;

    float outline = 1.2f;  ///< the width of the dark outline, which is drawn below all shapes
    std::vector<SpriteShape> shapes;
};

}  // namespace tessary::engine
