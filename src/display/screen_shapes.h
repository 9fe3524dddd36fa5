#pragma once

#include "foundation/vectors.h"

struct ImDrawList;

namespace tessary::engine {

struct Sprite;

/// A rectangle in pixels, measured from the upper left corner of the window as in Dear ImGui.
struct PixelBox {
    Vector2 Size() const { return high - low; }
    PixelBox Grown(float by) const { return {low - by, high + by}; }
    PixelBox Lowered(float by) const { return {low + Vector2(0, by), high + Vector2(0, by)}; }

    Vector2 low, high;
};

/// Adds anti-aliased shapes to a draw list. A brush is a plain value that is created for one element.
struct Brush {
    void Fill(const PixelBox& box, float radius, const Color& color) const;
    /// Draws a line along the inside of the box.
    void Stroke(const PixelBox& box, float radius, float width, const Color& color) const;
    /// Draws the sprite in the middle of the box, as large as fits.
    void Draw(const Sprite& sprite, const PixelBox& box) const;

    /// Returns the colour in the format of a vertex, with the brush's alpha.
    uint32_t Pack(const Color& color) const;

    ImDrawList& list;
    float alpha = 1;

private:
    void TraceBox(const PixelBox& box, float radius) const;
    void TraceTriangle(Vector2 a, Vector2 b, Vector2 c, float grown) const;
    void TraceArc(const Vector2& middle, float radius, float from, float to) const;
    void ClosePath() const;
};

}  // namespace tessary::engine
