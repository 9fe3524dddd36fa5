/*
 * Turns boxes, discs and triangles into convex outlines for ImGui's draw list. The Trace methods
 * add points to the list's current path, clockwise on the screen, and Fill, Stroke or Draw then
 * paints the path, which also empties it. Nothing may therefore return between tracing and
 * painting, or the points would join the next shape.
 */
#include "display/screen_shapes.h"

#include <imgui.h>

#include <numbers>

#include "engine_extras/screen/palette.h"
#include "engine_extras/screen/sprite.h"

namespace tessary::engine {
namespace {

constexpr float quarterTurn = std::numbers::pi_v<float> / 2;
/// By how many pixels triangles overlap. Otherwise the outline below them would be visible between two triangles.
constexpr float triangleOverlap = 0.35f;

bool AreOnePoint(const ImVec2& a, const ImVec2& b) { return std::abs(a.x - b.x) + std::abs(a.y - b.y) < 0.05f; }

}  // namespace

uint32_t Brush::Pack(const Color& color) const {
    return ImGui::ColorConvertFloat4ToU32({color.r, color.g, color.b, color.a * alpha});
}

void Brush::TraceArc(const Vector2& middle, float radius, float from, float to) const {
    // With so many pieces, the error of the arc is below a twentieth of a pixel. Equal points would dent the smooth
    // edge.
    const float wanted = std::ceil((to - from) * std::sqrt(radius) * 1.6f);
    // A quarter turn takes 11 pieces at a radius of 16 and 6 at a radius of 4. At radius 0 both
    // ends of the single piece coincide, and only one point is added.
    const int pieces = wanted > 1 ? static_cast<int>(std::min(wanted, 64.0f)) : 1;
    for (int i = 0; i <= pieces; ++i) {
        const float angle = from + (to - from) * i / pieces;
        const ImVec2 point(middle.x + radius * std::cos(angle), middle.y + radius * std::sin(angle));
        if (list._Path.empty() || !AreOnePoint(list._Path.back(), point)) list.PathLineTo(point);
    }
}

// A closed path joins its ends by itself, so a last point on top of the first would form a side
// without length.
void Brush::ClosePath() const {
    if (list._Path.size() > 1 && AreOnePoint(list._Path.front(), list._Path.back())) list._Path.pop_back();
}

void Brush::TraceBox(const PixelBox& box, float radius) const {
    // A radius that is too large gives round ends, and a negative one, as Stroke can pass for a
    // wide line, gives sharp corners.
    radius = std::max(0.0f, std::min({radius, box.Size().x / 2, box.Size().y / 2}));
    const auto [low, high] = box.Grown(-radius);
    // Angle 0 points right and y points down, so the first quarter turn belongs to the lower right
    // corner and the order must match the angles.
    const Vector2 corners[] = {high, {low.x, high.y}, low, {high.x, low.y}};
    for (int i = 0; i < 4; ++i) TraceArc(corners[i], radius, i * quarterTurn, (i + 1) * quarterTurn);
    ClosePath();
}

void Brush::TraceTriangle(Vector2 a, Vector2 b, Vector2 c, float grown) const {
    if ((b.x - a.x) * (c.y - a.y) < (b.y - a.y) * (c.x - a.x))
        std::swap(b, c);  // clockwise, so that the anti-aliased edge is outside
    // The angle of the side's outward normal (y, -x). The top side of a clockwise shape runs
    // right, (1, 0), and its normal (0, -1) points up.
    const auto outwards = [](const Vector2& side) { return std::atan2(-side.x, side.y); };
    // Two corners are repeated so that each of the three has a neighbour on both sides.
    const Vector2 corners[] = {c, a, b, c, a};
    for (int i = 1; i <= 3; ++i) {
        const float from = outwards(corners[i] - corners[i - 1]), to = outwards(corners[i + 1] - corners[i]);
        // Keeps the arc turning forwards when the angle wraps: from 170 to -70 degrees becomes 170
        // to 290.
        TraceArc(corners[i], grown, from, to < from ? to + 4 * quarterTurn : to);
    }
    ClosePath();
}

void Brush::Fill(const PixelBox& box, float radius, const Color& color) const {
    if (!(color.a > 0 && box.Size().x > 0 && box.Size().y > 0)) return;
    TraceBox(box, radius);
    list.PathFillConvex(Pack(color));
}

void Brush::Stroke(const PixelBox& box, float radius, float width, const Color& color) const {
    if (!(color.a > 0 && width > 0)) return;
    // PathStroke centres the line on the path, so the path lies half a width inside the box. The
    // radius shrinks equally to keep the corners parallel.
    TraceBox(box.Grown(-width / 2), radius - width / 2);
    list.PathStroke(Pack(color), ImDrawFlags_Closed, width);
}

void Brush::Draw(const Sprite& sprite, const PixelBox& box) const {
    const float scale = std::min(box.Size().x, box.Size().y) / Sprite::Side;
    const Vector2 origin = (box.low + box.high - Sprite::Side * scale) / 2.0f;
    // The meaning of the numbers depends on the form: centre and radius for a disc; corner, size
    // and corner radius for a box; three points for a triangle. They are in sprite units, whereas
    // grown is in pixels.
    const auto draw = [&](const SpriteShape& shape, float grown, const Color& color) {
        const auto& numbers = shape.numbers;
        const auto pair = [&](size_t first) { return Vector2(numbers[first], numbers[first + 1]) * scale; };
        const Vector2 place = origin + pair(0);
        switch (shape.form) {
            case SpriteForm::Disc:
                // A box without size, grown by its own radius, is a circle.
                grown += numbers[2] * scale;
                return Fill(PixelBox{place, place}.Grown(grown), grown, color);
            case SpriteForm::Box:
                return Fill(PixelBox{place, place + pair(2)}.Grown(grown), numbers[4] * scale + grown, color);
            case SpriteForm::Triangle:
                TraceTriangle(place, origin + pair(2), origin + pair(4), std::max(grown, triangleOverlap));
                return list.PathFillConvex(Pack(color));
        }
    };
    // The outlines are drawn in a separate pass before the colours, so that where shapes meet, the
    // colours cover the lines between them.
    for (const SpriteShape& shape : sprite.shapes)
        if (!shape.isInner && sprite.outline > 0) draw(shape, sprite.outline * scale, palette::ink);
    for (const SpriteShape& shape : sprite.shapes) draw(shape, 0, shape.color);
}

}  // namespace tessary::engine
