#pragma once

#include <memory>
#include <vector>

#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/height_grid.h"

namespace tessary::engine {

/// A terrain is an endless plain with hills, sand and dark patches. It is solid and painted within the x and z extent
/// of the collider's center and size. Its lists are relative to the object's position, ignore rotation and scale, and
/// are read when the terrain is first used. Queries take and return world coordinates.
class Terrain : public Collider {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;

    static constexpr float PathHalfWidth = 1.1f;
    static constexpr float FarFromPaths = 4;

    float Height(float x, float z) const;
    Vector3 Normal(float x, float z) const;
    /// Returns the distance to the middle of the nearest path, at most FarFromPaths. The edge of a square counts like
    /// the edge of a path.
    float DistanceToPath(float x, float z) const;

    std::shared_ptr<const HeightGrid> Heights() const override;
    // Grids with the same points as the heights: DistanceToPath, and the darkness of the ground from 0 to 1.
    const HeightGrid& PathDistances() const;
    HeightGrid MakeDarkness() const;

    using Rows = std::vector<std::vector<float>>;  ///< rows that are too short are ignored
    Rows hills;                                    ///< x, z, radius, height
    Rows darkGround;                               ///< x, z, radius, amount
    Rows squares;                                  ///< squares of sand: x, z, radius
    Rows paths;                                    ///< x and z of each point of a Catmull-Rom curve

private:
    HeightGrid MakeGrid(float value) const;
    Vector2 ToLocal(float x, float z) const;

    mutable std::shared_ptr<const HeightGrid> heights_, pathDistances_;
    ListPlace listPlace_;
};

}  // namespace tessary::engine
