/*
 * Reads values between grid points. Covers and At share Clamped, which makes a point relative to
 * the corner; with cells of one metre, that is already its column and row.
 */
#include "engine_extras/physics/height_grid.h"

namespace tessary::engine {

bool HeightGrid::Covers(const Vector2& point) const { return Clamped(point) == point - corner; }

float HeightGrid::At(const Vector2& point) const {
    const Vector2 place = Clamped(point);
    // On the last of 5 columns, the cell is 3 and `within` is 1, so the neighbours read below
    // still exist.
    const glm::ivec2 cell = glm::min(glm::ivec2(place), glm::ivec2(columns - 2, rows - 2));
    const Vector2 within = place - Vector2(cell);
    const float* const first = &values[cell.y * columns + cell.x];
    return glm::mix(glm::mix(first[0], first[1], within.x), glm::mix(first[columns], first[columns + 1], within.x),
                    within.y);
}

Vector2 HeightGrid::Clamped(const Vector2& point) const {
    const auto clamp = [](float value, int count) {
        return value > 0 ? std::min(value, static_cast<float>(count - 1)) : 0;
    };
    return {clamp(point.x - corner.x, columns), clamp(point.y - corner.y, rows)};
}

}  // namespace tessary::engine
