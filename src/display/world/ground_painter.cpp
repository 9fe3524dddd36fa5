/*
 * Draws the ground around the eye as square patches and gives all shaders the hills and the paint
 * of the current terrain. The constructor builds one grid that every patch shares. Bind uploads
 * the terrain's data when another terrain comes, and Draw collects patches through the recursive
 * AddPatches in two lists, with and without shadows, each of which becomes one instanced draw. The
 * upload methods work on whatever buffer and texture are bound, so they may only run from within
 * Bind.
 */
#include "display/world/ground_painter.h"

#include <glm/packing.hpp>

#include "display/gl_objects.h"
#include "engine/transform.h"
#include "engine_extras/looks/terrain.h"

namespace tessary::engine {
namespace {

constexpr int patchCells = 8;
constexpr float smallestPatch = 8, largestPatch = 128, farthestGround = 520;
constexpr float deepestEye = 50;  ///< if the camera is further below the ground, the ground is not drawn

/// The layout matches content/shaders/common.glsl.
struct GroundValues {
    // World x and z of the corner of the paint texture, then the factors from metres to texture
    // coordinates.
    Vector4 paintedArea{0, 0, 0, 0};
    float level = 0, hillCount = 0, padding[2]{};
    std::array<Vector4, 64> hills{};
};

}  // namespace

GroundPainter::GroundPainter() {
    constexpr int side = patchCells + 3;  // including the skirt
    std::vector<Vector3> vertices;
    std::vector<uint32_t> indices;
    // The grid has 11 by 11 points, numbered from -1 to 9. The outer ones are clamped to the edge
    // and lowered by 1, so they hang straight down and hide gaps between patches of different
    // sizes: point (-1, 3) becomes (0, -1, 0.375).
    for (uint32_t i = 0; i < side * side; ++i) {
        const glm::ivec2 point = glm::ivec2(i % side, i / side) - 1, within = glm::clamp(point, 0, patchCells);
        vertices.push_back(Vector3(within.x, point == within ? 0 : -patchCells, within.y) / float{patchCells});
        // The last column and row start no cell, which leaves 100 cells with two triangles each.
        if (point.x <= patchCells && point.y <= patchCells)
            indices.insert(indices.end(), {i, i + side, i + 1, i + 1, i + side, i + side + 1});
    }
    indexCount_ = static_cast<GLsizei>(indices.size());
    vertexArray_ = MakeVertexArray();
    MakeGlBuffer(GL_ELEMENT_ARRAY_BUFFER, std::span(indices).size_bytes(), indices.data());
    MakeGlBuffer(GL_ARRAY_BUFFER, std::span(vertices).size_bytes(), vertices.data());
    SetAttributes(0, {3}, false);
    patchBuffer_ = MakeGlBuffer(GL_ARRAY_BUFFER, 0, nullptr);
    SetAttributes(1, {3}, true);
    hillBuffer_ = MakeGlBuffer(GL_UNIFORM_BUFFER, 0, nullptr);
    paint_ = MakeTexture();
}

void GroundPainter::Bind(const Terrain* terrain) {
    glBindBufferBase(GL_UNIFORM_BUFFER, 1, hillBuffer_);
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, paint_);
    // No terrain counts as 0, while terrainId_ starts at -1, so the first call uploads even
    // without a terrain. Afterwards only a different InstanceId leads to an upload.
    if (const int64_t id = terrain ? terrain->InstanceId() : 0; id != std::exchange(terrainId_, id)) {
        UploadHills(terrain);
        UploadPaint(terrain);
    }
    // Leaves unit 0 active, so that later texture calls do not replace the paint on unit 1.
    glActiveTexture(GL_TEXTURE0);
}

void GroundPainter::UploadHills(const Terrain* terrain) const {
    GroundValues values;
    if (terrain) {
        const Vector3 origin = terrain->GetTransform().Position();
        const HeightGrid& grid = terrain->PathDistances();
        // The shift by half a metre puts grid points on the centres of texels: with 100 columns,
        // the point at the corner gets the coordinate 0.5 / 100.
        values.paintedArea = {grid.corner + Vector2(origin.x, origin.z) - 0.5f,
                              1.0f / Vector2(grid.columns, grid.rows)};
        values.level = origin.y;
        size_t count = 0;
        // Hills with fewer than four numbers or without a positive third one are skipped, as are
        // those beyond the 64 that fit. Each of them leads to the warning below.
        for (const std::vector<float>& hill : terrain->hills)
            if (hill.size() >= 4 && hill[2] > 0 && count < values.hills.size())
                values.hills[count++] = {hill[0] + origin.x, hill[1] + origin.z, hill[2], hill[3]};
        values.hillCount = static_cast<float>(count);
        if (count < terrain->hills.size())
            EngineConsole::Warning(Format("Only {0} of the hills of {1} can be drawn", count, terrain->Name()));
    }
    glBufferData(GL_UNIFORM_BUFFER, sizeof values, &values, GL_STATIC_DRAW);
}

void GroundPainter::UploadPaint(const Terrain* terrain) const {
    const glm::ivec2 size = terrain ? glm::ivec2(terrain->Heights()->columns, terrain->Heights()->rows) : glm::ivec2(1);
    // The default texel means far from paths, not dark and level; 0.5 stands for no tilt.
    std::vector<uint32_t> texels(size.x * size.y, glm::packUnorm4x8({1, 0, 0.5f, 0.5f}));
    if (terrain) {
        const HeightGrid darkness = terrain->MakeDarkness();
        const std::vector<float>&heights = terrain->Heights()->values, &distances = terrain->PathDistances().values;
        // The edge stays plain meadow, because the texture repeats it up to the horizon.
        for (int row = 1; row < size.y - 1; ++row) {
            // Skipping the edge also keeps the four neighbours within the grid. The same index is
            // used for heights, distances and darkness, so these grids must have equal sizes.
            for (int i = row * size.x + 1; i < (row + 1) * size.x - 1; ++i) {
                // A height difference of -2 to 2 between opposite neighbours is mapped to 0 to 1,
                // so a difference of 1 is stored as 0.75. Packing clamps steeper slopes.
                const Vector2 tilt(heights[i - 1] - heights[i + 1], heights[i - size.x] - heights[i + size.x]);
                texels[i] =
                    glm::packUnorm4x8({distances[i] / Terrain::FarFromPaths, darkness.values[i], tilt / 4.0f + 0.5f});
            }
        }
    }
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size.x, size.y, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
}

void GroundPainter::Draw(const Terrain& terrain, const FrameView& view, Shaders& shaders) {
    if (view.eye.y < terrain.Height(view.eye.x, view.eye.z) - deepestEye) return;
    shadowed_.clear();
    plain_.clear();
    // The reach is 5, so 11 by 11 of the largest patches are tried. AddPatches drops those that
    // are too far away.
    constexpr int reach = static_cast<int>(farthestGround / largestPatch) + 1;
    // Patches start at multiples of their size, not at the eye, so their vertices do not slide
    // over the hills when the camera moves.
    const Vector2 here = glm::floor(Vector2(view.eye.x, view.eye.z) / largestPatch);
    for (int z = -reach; z <= reach; ++z)
        for (int x = -reach; x <= reach; ++x)
            AddPatches(terrain, view, (here + Vector2(x, z)) * largestPatch, largestPatch);

    glBindVertexArray(vertexArray_);
    for (const auto& [variant, patches] : {std::pair("SHADOWED", &shadowed_), std::pair("PLAIN", &plain_)}) {
        if (patches->empty() || !shaders.Use("ground", variant)) continue;
        // Near patches first, because the parts behind them then need no shading.
        std::ranges::sort(*patches, {}, [](const Vector3& patch) { return patch.z; });
        Stream<Vector3>(GL_ARRAY_BUFFER, patchBuffer_, *patches);
        glDrawElementsInstanced(GL_TRIANGLES, indexCount_, GL_UNSIGNED_INT, nullptr,
                                static_cast<GLsizei>(patches->size()));
    }
}

void GroundPainter::AddPatches(const Terrain& terrain, const FrameView& view, const Vector2& corner, float size) {
    const Vector2 middle = corner + size / 2;
    const float distance = glm::distance(middle, Vector2(view.eye.x, view.eye.z));
    // Only the height in the middle is known here, so the box grows in height with the patch to
    // make room for slopes.
    const Vector3 centre(middle.x, terrain.Height(middle.x, middle.y), middle.y), box(size, size * 0.8f, size);
    if (!(distance < farthestGround) || !view.seen.TouchesBox(centre, box)) return;
    // A patch of 128 is split below a distance of 332.8, one of 64 below 166.4, one of 32 below
    // 51.2 and one of 16 below 25.6. Each quarter is tested again for distance and visibility.
    if (size > smallestPatch &&
        distance < (size > 32 ? 2.6f : 1.6f) * size) {  // finer near the horizon line, where corners are most visible
        for (const Vector2 quarter : {Vector2(0, 0), Vector2(1, 0), Vector2(0, 1), Vector2(1, 1)})
            AddPatches(terrain, view, corner + quarter * size / 2.0f, size / 2);
    } else {
        (view.shadowed && view.shadowed->TouchesBox(centre, box) ? shadowed_ : plain_).emplace_back(corner, size);
    }
}

}  // namespace tessary::engine
