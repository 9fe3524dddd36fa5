/*
 * Builds the triangle meshes of a fixed set of named shapes at several levels of detail.
 * Shape::Make chooses a fineness and calls the function from shapeTable, which lays one or more
 * grids with AddSheet; many shapes are a profile turned about the y axis. The box, the capsule and
 * the disc split each position into a stretched and a rounded part, whose sum lies on the unit
 * sphere. The grid functions need not care about the winding of triangles, because Shape::Make
 * turns them outwards at the end.
 */
#include "display/world/shape_meshes.h"

#include <algorithm>
#include <cmath>

namespace tessary::engine {
namespace {

constexpr float halfCircle = glm::pi<float>();

// Rounds to the nearest number: 18 segments at a fineness of 0.34 become 6. The minimum keeps
// coarse shapes closed and avoids division by zero in Share where it is at least 1.
int Segments(int usual, float fineness, int least) {
    return std::max(static_cast<int>(std::lround(static_cast<float>(usual) * fineness)), least);
}

float Share(int step, int steps) { return static_cast<float>(step) / static_cast<float>(steps); }

/// Returns a point on the unit sphere. `around` is a share of the full turn about y, and `above` the latitude in
/// radians.
Vector3 OnSphere(float around, float above) {
    // A share of 0 points along z and 0.25 along x.
    const float angle = 2 * halfCircle * around;
    return {std::sin(angle) * std::cos(above), std::sin(above), std::cos(angle) * std::cos(above)};
}

/// Adds a grid of cells whose corners are vertexAt(column, row).
template <class VertexAt>
void AddSheet(ShapeMesh& mesh, int columns, int rows, VertexAt vertexAt) {
    const auto first = static_cast<uint32_t>(mesh.vertices.size());
    for (int row = 0; row <= rows; ++row)
        for (int column = 0; column <= columns; ++column) mesh.vertices.push_back(vertexAt(column, row));
    for (int cell = 0; cell < columns * rows; ++cell) {
        // Each row has one vertex more than it has cells, so a skips one vertex for each finished
        // row. With 3 columns, cell 4 is the second of the second row and starts at vertex 4 + 1 =
        // 5. Vertex c lies one row after a.
        const uint32_t a = first + cell + cell / columns, b = a + 1, c = b + columns, d = c + 1;
        mesh.indices.insert(mesh.indices.end(), {a, c, b, b, c, d});
    }
}

/// Returns a surface of revolution. The profile returns radius and height, from the bottom at 0 to the top at 1.
ShapeMesh Turned(int around, int along, float fineness, Vector2 (*profile)(float)) {
    const int columns = Segments(around, fineness, 6), rows = Segments(along, fineness, 4);
    ShapeMesh mesh;
    AddSheet(mesh, columns, rows, [&](int column, int row) {
        const float t = Share(row, rows);
        // The slope is the difference of two nearby points of the profile, one-sided at the ends.
        // Turned by a right angle it gives the normal: where only the height grows, this points
        // straight outwards, and where only the radius grows, as under a cone, straight down.
        const Vector2 point = profile(t),
                      slope = profile(std::min(t + 0.01f, 1.0f)) - profile(std::max(t - 0.01f, 0.0f));
        const Vector3 outwards = OnSphere(Share(column, columns), 0);
        return ShapeVertex{.stretched = outwards * point.x + Vector3(0, point.y, 0),
                           .normal = glm::normalize(outwards * slope.y - Vector3(0, slope.x, 0))};
    });
    return mesh;
}

Vector2 SphereProfile(float t) { return {std::sin(t * halfCircle), -std::cos(t * halfCircle)}; }

// Narrows the sphere towards the top and widens it towards the bottom: the factor in brackets is
// 0.68 at a height of 1 and 1.12 at -1.
Vector2 DropProfile(float t) {
    const Vector2 p = SphereProfile(t);
    return {p.x * (1 - 0.22f * p.y - 0.1f * p.y * p.y) * 0.93f, p.y};
}

// The profile has three parts that must meet: a flat base out to a radius of 0.9, a rounded rim
// that ends near (0.98, -0.84), and a slightly bulging side that starts there and ends at (0, 1).
Vector2 ConeProfile(float t) {
    if (t < 0.12f) return {t / 0.12f * 0.9f, -1};
    // The limit on u keeps the square root below from a negative number if rounding takes u past
    // 1.
    const float rim = (t - 0.12f) / 0.18f * 2.2f, u = std::min((t - 0.3f) / 0.7f, 1.0f);
    if (t < 0.3f) return {0.9f + 0.1f * std::sin(rim), -0.9f - 0.1f * std::cos(rim)};
    return {0.98f * (1 - u) * (1 + 0.12f * u) + 0.1f * u * std::sqrt(1 - u), -0.84f + 1.84f * u};
}

// The hem curves from the axis at -1 out to (0.98, -0.9), where the side starts. The side narrows
// slowly until t is 0.93; then the root falls from 1 to 0 and closes the top.
Vector2 BellProfile(float t) {
    const float hem = t / 0.18f * halfCircle / 2, u = (t - 0.18f) / 0.82f, top = std::max(t - 0.93f, 0.0f) / 0.07f;
    if (t < 0.18f) return {0.98f * std::sin(hem), -0.9f - 0.1f * std::cos(hem)};
    return {(0.98f - 0.4f * std::pow(u, 1.25f)) * std::sqrt(std::max(1 - top * top, 0.0f)), -0.9f + 1.9f * u};
}

// In these grids only the last row has a t above 0.995, so it shrinks to a point and closes the
// top. The bottom has a radius of 1 and stays open.
Vector2 TrunkProfile(float t) { return {t > 0.995f ? 0 : 0.55f + 0.45f * std::pow(1 - t, 3.0f), 2 * t - 1}; }

// The leaf is widest near t = 0.42, below the middle, where t to the power of 0.8 is a half.
// Without abs, a sine that rounding makes slightly negative at the tip would turn the power into
// NaN.
Vector2 LeafProfile(float t) {
    return {std::pow(std::abs(std::sin(halfCircle * std::pow(t, 0.8f))), 1.15f) * (1 - 0.15f * t), 2 * t - 1};
}

/// Returns a sphere cut into eighths that are moved to the corners of a box.
ShapeMesh MakeBox(float fineness) {
    // Each edge is rounded in bend steps on both sides of one flat cell. The finenesses 1.8, 1,
    // 0.6 and 0.34 give 2, 1, 1 and 0 steps.
    const int bend = Segments(1, fineness, 0), cells = 2 * bend + 1;
    const auto side = [&](int i) { return i <= bend ? -1.0f : 1.0f; };
    // Runs from -1 at one edge to 0 at both sides of the flat cell and on to 1, with 1 step as -1,
    // 0, 0, 1. The tangent makes the steps equal in angle, and as all faces end at 1, neighbours
    // meet without a gap.
    const auto lean = [&](int i) {
        return bend == 0 ? side(i) : std::tan(Share(i <= bend ? i - bend : i - bend - 1, bend) * halfCircle / 4);
    };
    ShapeMesh mesh;
    for (int face = 0; face < 6; ++face) {
        const auto onFace = [&](float u, float v) {
            Vector3 point;
            point[face % 3] = face < 3 ? 1 : -1;
            point[(face + 1) % 3] = u;
            point[(face + 2) % 3] = v;
            return point;
        };
        AddSheet(mesh, cells, cells, [&](int column, int row) {
            // The corner is one of the box's eight, and the rounded part leads from there to the
            // sphere. Without bend steps the whole face gets one flat normal.
            const Vector3 corner = onFace(side(column), side(row)),
                          out = glm::normalize(onFace(lean(column), lean(row)));
            return ShapeVertex{corner, out - corner, bend == 0 ? onFace(0, 0) : out};
        });
    }
    return mesh;
}

/// Returns a sphere whose halves are moved apart. With a rim of 1 they also widen to a disc, whose middle is closed by
/// the outer rows.
ShapeMesh MakePill(int around, int bend, float rim) {
    // Each half has bend + 1 rows of vertices, plus one for the lid of a disc. The one remaining
    // row of cells joins the two equators and forms the wall.
    const int lids = rim > 0, rows = 2 * (bend + lids) + 1;
    ShapeMesh mesh;
    AddSheet(mesh, around, rows, [&](int column, int row) {
        const float side = row <= rows / 2 ? -1 : 1;
        const int fromEquator = side < 0 ? rows / 2 - row : row - rows / 2 - 1;
        const Vector3 normal =
            OnSphere(Share(column, around), side * Share(std::min(fromEquator, bend), bend) * halfCircle / 2);
        // A row beyond the bend has its anchor on the axis and the normal of the pole, so its
        // rounded part is zero and it closes the flat lid. With a rim of 0, all anchors of a half
        // are the same point.
        const Vector3 anchor =
            OnSphere(Share(column, around), 0) * (fromEquator > bend ? 0 : rim) + Vector3(0, side, 0);
        return ShapeVertex{anchor, normal - anchor, normal};
    });
    return mesh;
}

/// Returns the radius, in a direction, of 13 balls that are merged around a central one.
float PuffRadius(const Vector3& direction) {
    constexpr float sharpness = 14;
    // The sum of exponentials is a soft maximum of the distances. It starts with the central ball
    // of radius 0.74, so it is never zero and the logarithm below is defined where a direction
    // misses all the others.
    float sum = std::exp(sharpness * (0.74f - 1));
    for (float k = 0; k < 13; ++k) {
        // What a ball loses in radius its centre gains in distance, so every ball reaches out to
        // 0.99.
        const float uneven = 0.05f * std::sin(k * 5.1f), radius = 0.43f - uneven;
        // The centres follow a spiral with steps of the golden angle and even steps in height,
        // from 12/13 down to -12/13, which spreads them evenly over the sphere.
        const Vector3 centre = OnSphere(0.25f - k * 0.381966f, std::asin(1 - (2 * k + 1) / 13)) * (0.56f + uneven);
        const float along = glm::dot(direction, centre),
                    rest = radius * radius - glm::dot(centre, centre) + along * along;
        // The distance at which the ray from the middle leaves the ball. A negative rest means
        // that the ray misses it.
        if (rest > 0) sum += std::exp(sharpness * (along + std::sqrt(rest) - 1));
    }
    return 1 + std::log(sum) / sharpness;
}

ShapeMesh MakePuff(float fineness) {
    const int columns = Segments(24, fineness, 8), rows = Segments(16, fineness, 5);
    const auto surface = [](const Vector3& way) { return glm::normalize(way) * PuffRadius(glm::normalize(way)); };
    ShapeMesh mesh;
    AddSheet(mesh, columns, rows, [&](int column, int row) {
        const Vector3 out = OnSphere(Share(column, columns), (Share(row, rows) - 0.5f) * halfCircle),
                      point = surface(out);
        // Near the poles the y axis is almost parallel to the direction and the cross product
        // would vanish, so the x axis takes its place.
        const Vector3 u =
            0.1f * glm::normalize(glm::cross(out, std::abs(out.y) < 0.9f ? Vector3(0, 1, 0) : Vector3(1, 0, 0)));
        const Vector3 v = glm::cross(out, u);
        // The surface has no simple formula for its normal, so it comes from two differences
        // across the point. As v is out cross u, the result points outwards.
        const Vector3 normal = glm::cross(surface(out + u) - surface(out - u), surface(out + v) - surface(out - v));
        // A quarter of the plain sphere's normal softens the creases. The shade darkens them: a
        // radius of 0.86 gives 0.72, and 0.96 gives 0.92.
        return ShapeVertex{.stretched = point,
                           .normal = glm::normalize(glm::mix(glm::normalize(normal), out, 0.25f)),
                           .shade = std::clamp(0.72f + 2 * (glm::length(point) - 0.86f), 0.7f, 1.04f)};
    });
    return mesh;
}

/// Returns a pair of eyes on the curve of a head, each with two highlights.
ShapeMesh MakeEyes(float fineness) {
    const struct {
        Vector3 centre, size;
        float fineness, glint;
    } balls[] = {{{0, 0, 0}, {1, 1, 1}, 1, 0},
                 {{0.3f, 0.4f, 0.72f}, {0.3f, 0.255f, 0.24f}, 0.5f, 1},
                 {{-0.34f, -0.38f, 0.78f}, {0.15f, 0.13f, 0.12f}, 0.4f, 1}};
    ShapeMesh mesh;
    for (const float side : {-1.0f, 1.0f}) {
        for (const auto& ball : balls) {
            const ShapeMesh sphere = Turned(16, 10, fineness * ball.fineness, SphereProfile);
            // The indices have to be added before the vertices, because the current vertex count
            // is their offset.
            for (const uint32_t index : sphere.indices) mesh.indices.push_back(index + mesh.vertices.size());
            for (const ShapeVertex& vertex : sphere.vertices) {
                // Each ball is flattened in x, and the eyes are then moved 0.66 to either side, so
                // they reach out to 1. Their outer parts are pushed back in z to follow the head.
                // The highlights are not mirrored, so they sit on the same side in both eyes.
                const Vector3 p = (vertex.stretched * ball.size + ball.centre) * Vector3(0.34f, 1, 1);
                mesh.vertices.push_back({.stretched = p + side * Vector3(0.66f, 0, -0.35f * p.x),
                                         .normal = vertex.normal + Vector3(0.24f * side * vertex.normal.z, 0, 0),
                                         .glint = ball.glint});
            }
        }
    }
    return mesh;
}

constexpr Shape shapeTable[] = {
    {"sphere", [](float f) { return Turned(18, 12, f, SphereProfile); }},
    {"drop", [](float f) { return Turned(18, 12, f, DropProfile); }},
    {"cone", [](float f) { return Turned(18, 9, f, ConeProfile); }},
    {"bell", [](float f) { return Turned(18, 12, f, BellProfile); }},
    {"trunk", [](float f) { return Turned(12, 6, f, TrunkProfile); }},
    {"leaf", [](float f) { return Turned(14, 12, f, LeafProfile); }},
    {"puff", MakePuff},
    {"eyes", MakeEyes, 0, true},
    {"box", MakeBox, 0.44f},
    {"capsule", [](float f) { return MakePill(Segments(12, f, 5), Segments(3, f, 1), 0); }, 1},
    {"disc", [](float f) { return MakePill(Segments(20, f, 8), Segments(2, f, 1), 1); }, 0.9f}};

}  // namespace

std::span<const Shape> AllShapes() { return shapeTable; }

// Detail 0 is the finest and must stay below DetailCount, as it is not checked. A sphere has 32 by
// 22 cells at detail 0 and 6 by 4 at detail 3.
ShapeMesh Shape::Make(int detail) const {
    constexpr float finenesses[DetailCount] = {1.8f, 1, 0.6f, 0.34f};
    const ShapeMesh made = make(finenesses[detail]);

    // Grids may have either orientation, and contain triangles without area at their poles.
    ShapeMesh mesh{made.vertices};
    for (size_t i = 0; i < made.indices.size(); i += 3) {
        const uint32_t a = made.indices[i], b = made.indices[i + 1], c = made.indices[i + 2];
        // Triangles are judged on a partly rounded shape. With the stretched part alone, a capsule
        // would shrink to a line and lose all its triangles; fully rounded, the flat cells of the
        // box and the wall of a pill would have no area.
        const auto place = [&](uint32_t k) { return made.vertices[k].stretched + 0.3f * made.vertices[k].rounded; };
        const Vector3 face = glm::cross(place(b) - place(a), place(c) - place(a));
        if (glm::length(face) < 1e-6f) continue;
        // The sum of the three normals tells which side is outside. Swapping b and c turns the
        // triangle, so that all are counterclockwise when seen from outside.
        const bool isOutward =
            glm::dot(face, made.vertices[a].normal + made.vertices[b].normal + made.vertices[c].normal) > 0;
        mesh.indices.insert(mesh.indices.end(), {a, isOutward ? b : c, isOutward ? c : b});
    }
    return mesh;
}

}  // namespace tessary::engine
