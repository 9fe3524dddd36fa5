#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "foundation/vectors.h"

namespace tessary::engine {

/// Stores a value for each point of a horizontal grid with cells of one metre. The grid has at least two points along
/// each axis.
struct HeightGrid {
    bool Covers(const Vector2& point) const;
    /// Returns the value at a point, interpolated between the four nearest grid points. Outside of the grid, returns
    /// the value at its edge.
    float At(const Vector2& point) const;

    /// Calls change(value, point) for the points in a square around a centre.
    template <class Change>
    void Around(const Vector2& centre, float radius, Change change) {
        const Vector2 from = Clamped(centre - radius), to = Clamped(centre + radius);
        for (int row = static_cast<int>(from.y); row <= static_cast<int>(to.y); ++row)
            for (int column = static_cast<int>(from.x); column <= static_cast<int>(to.x); ++column)
                change(values[row * columns + column], corner + Vector2(column, row));
    }

    Vector2 corner{0, 0};  ///< the smallest x and z
    int columns = 0, rows = 0;
    std::vector<float> values;  ///< row by row

private:
    /// Returns column and row, limited to the grid. Not-a-number also gives a point in the grid.
    Vector2 Clamped(const Vector2& point) const;
};

}  // namespace tessary::engine
