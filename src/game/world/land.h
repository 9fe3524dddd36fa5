#pragma once

#include <map>
#include <string>

#include "engine/component.h"
#include "engine/scene_object.h"
#include "engine_extras/looks/terrain.h"

namespace tessary::game {

/// Populates the terrain of its object, which must be at the origin, from short lists. On wake it creates walls,
/// fences, things, islands and grass tiles. A kind of thing is the name of a template in looks/bodies. Units are metres
/// and degrees. A row that is too short, or an unknown kind, is skipped with a warning.
class Land : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;

    /// Returns the point on the ground at x and z.
    Vector3 At(float x, float z) const;

    using Row = std::vector<float>;
    using Rows = std::vector<Row>;
    using RowsByKind = std::map<std::string, Rows>;

    bool hasOnlySolids = false;  ///< set on a server, which needs neither flowers nor grass
    /// The new parent of the lamps of all things, so that they are switched on and off together.
    engine::Ref<engine::SceneObject> nightlights;

    Row bounds;               ///< minimum x, z, maximum x, z; along them are walls, displayed as hedges
    Rows fences;              ///< x, z of the corners
    Rows grass;               ///< one tile per row: like the bounds, then a seed
    RowsByKind things;        ///< x, z, turn, size, and optionally y, if the thing is not on the ground
    RowsByKind patches;       ///< x, z, radius, count, seed, size
    Rows islands;             ///< x, y, z of the top
    RowsByKind islandThings;  ///< like things, relative to the middle of each island

private:
    bool IsWhole(const Row& row, size_t length, std::string_view list) const;
    engine::SceneObject& AddChild(std::string name) const;
    engine::Ref<engine::SceneObject> FindKind(const std::string& kind) const;
    void Put(const engine::Ref<engine::SceneObject>& kind, const Vector3& place, const Vector3& angles,
             const Vector3& size) const;

    void PutWalls() const;
    void PutHedge(const Vector3& from, const Vector3& to) const;
    void PutFence(const Vector2& from, const Vector2& to) const;
    void PutThings(const RowsByKind& all, const std::optional<Vector3>& island) const;
    void PutPatch(const engine::Ref<engine::SceneObject>& kind, const Row& patch) const;
    void PutGrass(const Vector3& least, const Vector3& greatest, float seed, bool isOnTerrain) const;

    engine::Ref<engine::Terrain> terrain_;
};

}  // namespace tessary::game
