#pragma once

#include "engine/component.h"
#include "engine_extras/looks/terrain.h"
#include "game/world/grass_cells.h"

namespace tessary::game {

class GrassRenderer;

/// A tile of grass. While it is enabled, the renderers have its positions. A tile is identified by its object, so
/// several tiles can share a terrain.
class InstancedIndirectGrassPosDefine : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;

    int64_t TileId() const;
    void QueueNearGrass(GrassRenderer& renderer) const;

    engine::Ref<engine::Terrain> terrain;
    std::vector<Vector3> grassPos, nearGrassPos;
    std::vector<float> maxMins;  ///< minX, minY, minZ, maxX, maxY, maxZ

    /// If not 0, a tile without stored positions scatters grass within its bounds: on the terrain except its paths, or
    /// without a terrain on a flat disc.
    int32_t seed = 0;
    float perSquareMetre = 3, nearPerSquareMetre = 15;

private:
    std::array<float, 6> Bounds() const;
    void QueueWith(GrassRenderer& renderer, const std::vector<Vector3>& stored, float density) const;
    std::vector<Vector3> Scatter(float density) const;

    engine::ListPlace listPlace_;
};

}  // namespace tessary::game
