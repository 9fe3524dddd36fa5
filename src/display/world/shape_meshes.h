#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "foundation/vectors.h"

/// The procedural meshes that Renderer::mesh can name. Each fills the box given by the scale of its object.
namespace tessary::engine {

/// The position of a vertex is stretched * half size + rounded * edge radius, so that edges stay round at any size.
struct ShapeVertex {
    Vector3 stretched{0, 0, 0}, rounded{0, 0, 0}, normal{0, 0, 0};
    float glint = 0, shade = 1;
};

struct ShapeMesh {
    std::vector<ShapeVertex> vertices;
    std::vector<uint32_t> indices;
};

struct Shape {
    static constexpr int DetailCount = 4;  ///< from the finest, 0, to the coarsest

    ShapeMesh Make(int detail) const;

    std::string_view name;
    ShapeMesh (*make)(float fineness);
    float roundness = 0;  ///< the radius of the edges, relative to the shortest half side
    bool isFace = false;  ///< whether it is a part of a face, which has no outline, shadow or lighter top
};

std::span<const Shape> AllShapes();

}  // namespace tessary::engine
