/*
 * Turns lists of hills, squares, paths and dark patches into grids with one point per metre, and
 * answers queries from them. MakeGrid gives all grids the same points, and each list entry then
 * changes the points near it. Heights and PathDistances keep their grid after the first call, so
 * later changes to the lists do not reach it, while MakeDarkness computes a new grid each time.
 * World coordinates pass through ToLocal before a grid is read.
 */
#include "engine_extras/looks/terrain.h"

#include <ranges>

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"

namespace tessary::engine {
namespace {

constexpr float widestTerrain = 4096;

// Skips short rows, so that callers can index the first `length` numbers unchecked. The result
// refers to `rows`, which must outlive it.
auto RowsOf(const Terrain::Rows& rows, size_t length) {
    return rows | std::views::filter([length](const std::vector<float>& row) { return row.size() >= length; });
}

/// Returns the height that a hill adds at a point. A hill is a row of x, z, radius and height.
float HillAt(const std::vector<float>& hill, const Vector2& point) {
    const Vector2 way = (point - Vector2(hill[0], hill[1])) / hill[2];
    // At half the radius, `way` has length 0.5, so `inside` is 0.75 and a hill of height 4 adds
    // 2.25. Squaring makes the slope fade to zero at the rim. A radius of zero gives minus
    // infinity or not-a-number, and both add nothing.
    const float inside = 1 - glm::dot(way, way);
    return inside > 0 ? hill[3] * inside * inside : 0;
}

void AddHills(HeightGrid& grid, const Terrain::Rows& hills) {
    for (const auto& hill : RowsOf(hills, 4))
        grid.Around({hill[0], hill[1]}, hill[2], [&](float& value, Vector2 point) { value += HillAt(hill, point); });
}

void AddSand(HeightGrid& distances, const Vector2& centre, float radius) {
    distances.Around(centre, radius + Terrain::FarFromPaths, [&](float& distance, Vector2 point) {
        // The old distance is the upper limit, so the nearest sand wins in any order. At the edge
        // of a square the result is 1.1, as at the edge of a path. For a path the radius equals
        // PathHalfWidth, which leaves the plain distance to its middle.
        distance = std::clamp(glm::distance(point, centre) - radius + Terrain::PathHalfWidth, 0.0f, distance);
    });
}

void AddPath(HeightGrid& distances, const std::vector<float>& path) {
    // Fewer than two points give no segment, and an odd number at the end is ignored.
    const int last = static_cast<int>(path.size() / 2) - 1;
    const auto point = [&](int i) {
        // The curve needs a neighbour on both sides of each segment, so the first and last points
        // are repeated.
        i = std::clamp(i, 0, last);
        return Vector2(path[2 * i], path[2 * i + 1]);
    };
    for (int i = 0; i < last; ++i) {
        const Vector2 a = point(i - 1), b = point(i), c = point(i + 1), d = point(i + 2);
        // Places samples about 0.3 metres apart: a segment of 3 metres gets a step of 0.1. The
        // lower limit avoids a division by zero for equal points, and the upper one keeps the
        // number of steps bounded.
        const float step = 0.3f / std::clamp(glm::distance(b, c), 0.3f, widestTerrain);
        for (float t = 0; t <= 1; t += step) {
            // The curve passes through b at t = 0 and through c at t = 1, so consecutive segments
            // join.
            const Vector2 bend = 2.0f * a - 5.0f * b + 4.0f * c - d + t * (3.0f * (b - c) + d - a);
            AddSand(distances, b + t / 2 * (c - a + t * bend), Terrain::PathHalfWidth);
        }
    }
}

}  // namespace

const ClassInfo& Terrain::Class() {
    static const ClassInfo info = Describe<Terrain, Collider>("OrvelEngine.Terrain")
                                      .Field<&Terrain::hills>("hills")
                                      .Field<&Terrain::darkGround>("darkGround")
                                      .Field<&Terrain::squares>("squares")
                                      .Field<&Terrain::paths>("paths");
    return info;
}

void Terrain::OnEnabled() {
    Collider::OnEnabled();
    GetEngine().Get<ActiveList<Terrain>>().Add(*this, listPlace_);
}

void Terrain::OnDisabled() {
    Collider::OnDisabled();
    GetEngine().Get<ActiveList<Terrain>>().Remove(listPlace_);
}

float Terrain::Height(float x, float z) const {
    if (!heights_) Heights();
    const Vector2 point = ToLocal(x, z);
    float height = GetTransform().Position().y;
    if (heights_->Covers(point)) return height + heights_->At(point);
    // Outside the grid, At would only repeat the edge value, so hills that reach beyond it are
    // added up directly.
    for (const auto& hill : RowsOf(hills, 4)) height += HillAt(hill, point);
    return height;
}

Vector3 Terrain::Normal(float x, float z) const {
    // Takes the slope from heights two metres apart. Ground that rises one metre per metre along x
    // gives (-2, 2, 0) before normalizing.
    return glm::normalize(Vector3(Height(x - 1, z) - Height(x + 1, z), 2, Height(x, z - 1) - Height(x, z + 1)));
}

float Terrain::DistanceToPath(float x, float z) const {
    const Vector2 point = ToLocal(x, z);
    return PathDistances().Covers(point) ? PathDistances().At(point) : FarFromPaths;
}

std::shared_ptr<const HeightGrid> Terrain::Heights() const {
    if (heights_) return heights_;
    HeightGrid grid = MakeGrid(0);
    AddHills(grid, hills);
    return heights_ = std::make_shared<HeightGrid>(std::move(grid));
}

const HeightGrid& Terrain::PathDistances() const {
    if (pathDistances_) return *pathDistances_;
    HeightGrid grid = MakeGrid(FarFromPaths);
    for (const auto& square : RowsOf(squares, 3)) AddSand(grid, {square[0], square[1]}, square[2]);
    for (const auto& path : paths) AddPath(grid, path);
    return *(pathDistances_ = std::make_shared<HeightGrid>(std::move(grid)));
}

HeightGrid Terrain::MakeDarkness() const {
    HeightGrid grid = MakeGrid(0);
    AddHills(grid, darkGround);
    for (float& value : grid.values)
        value = std::clamp(1.6f * value, 0.0f, 1.0f);  // so that the middle is completely dark
    return grid;
}

HeightGrid Terrain::MakeGrid(float value) const {
    // A side of 10.5 gives 11 cells and thus 12 points. Negative sides and not-a-number fail the
    // comparison and give one cell, which keeps the two points per axis that HeightGrid needs.
    const auto cells = [](float side) { return side > 1 ? std::ceil(std::min(side, widestTerrain)) : 1; };
    const Vector2 sides(cells(size.x), cells(size.z));
    HeightGrid grid;
    grid.corner = Vector2(center.x, center.z) - sides / 2.0f;
    grid.columns = static_cast<int>(sides.x) + 1;
    grid.rows = static_cast<int>(sides.y) + 1;
    grid.values.assign(grid.columns * grid.rows, value);
    return grid;
}

Vector2 Terrain::ToLocal(float x, float z) const {
    const Vector3 origin = GetTransform().Position();
    return {x - origin.x, z - origin.z};
}

}  // namespace tessary::engine
