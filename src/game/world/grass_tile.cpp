/*
 * Passes a tile's grass to the far and near renderers when the tile is enabled, and asks them to
 * remove it when the tile is disabled. The positions are either stored or scattered from the seed;
 * both kinds go through QueueWith, which packs them into a chunk under the tile's id. The same id
 * is used for the removal, and a renderer that does not exist is skipped.
 */
#include "game/world/grass_tile.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "foundation/random.h"
#include "game/world/grass.h"

namespace tessary::game {
namespace {

using GrassTile = InstancedIndirectGrassPosDefine;

constexpr float mostScattered = 1e6f;

}  // namespace

const engine::ClassInfo& GrassTile::Class() {
    static const engine::ClassInfo info = engine::Describe<GrassTile, Component>("InstancedIndirectGrassPosDefine")
                                              .Field<&GrassTile::terrain>("terrain")
                                              .Field<&GrassTile::grassPos>("grassPos")
                                              .Field<&GrassTile::nearGrassPos>("nearGrassPos")
                                              .Field<&GrassTile::maxMins>("maxMins")
                                              .Field<&GrassTile::seed>("seed")
                                              .Field<&GrassTile::perSquareMetre>("perSquareMetre")
                                              .Field<&GrassTile::nearPerSquareMetre>("nearPerSquareMetre");
    return info;
}

void GrassTile::OnEnabled() {
    GetEngine().Get<engine::ActiveList<GrassTile>>().Add(*this, listPlace_);
    if (const auto far = InstancedIndirectGrassRenderer::instance(GetEngine()))
        QueueWith(*far, grassPos, perSquareMetre);
    if (const auto near = Near_InstancedIndirectGrassRenderer::instance(GetEngine())) QueueNearGrass(*near);
}

void GrassTile::OnDisabled() {
    GetEngine().Get<engine::ActiveList<GrassTile>>().Remove(listPlace_);
    if (const auto far = InstancedIndirectGrassRenderer::instance(GetEngine())) far->QueueRemoval(TileId());
    if (const auto near = Near_InstancedIndirectGrassRenderer::instance(GetEngine())) near->QueueRemoval(TileId());
}

int64_t GrassTile::TileId() const { return GetObject().InstanceId(); }

void GrassTile::QueueNearGrass(GrassRenderer& renderer) const {
    // A tile with stored far grass but no stored near grass gives the near renderer nothing, even
    // if it has a seed.
    if (!nearGrassPos.empty() || (seed != 0 && grassPos.empty())) QueueWith(renderer, nearGrassPos, nearPerSquareMetre);
}

void GrassTile::QueueWith(GrassRenderer& renderer, const std::vector<Vector3>& stored, float density) const {
    const bool isScattered = seed != 0 && grassPos.empty() && nearGrassPos.empty();
    // The chunk gets its own vector, so positions is never null, and later changes to the tile's
    // lists do not reach it.
    renderer.Queue(
        {TileId(), std::make_shared<std::vector<Vector3>>(isScattered ? Scatter(density) : stored), Bounds()});
}

std::array<float, 6> GrassTile::Bounds() const {
    std::array<float, 6> bounds{};
    // Missing numbers stay 0 and surplus ones are ignored. An empty maxMins thus has no area and
    // scatters nothing.
    std::copy_n(maxMins.begin(), std::min(maxMins.size(), bounds.size()), bounds.begin());
    return bounds;
}

std::vector<Vector3> GrassTile::Scatter(float density) const {
    const auto [minX, minY, minZ, maxX, maxY, maxZ] = Bounds();
    const float wanted = (maxX - minX) * (maxZ - minZ) * density;
    // A tile of 20 x 20 at a density of 3 gets 1200 attempts. A negative or NaN product gives
    // none, and the upper limit keeps the cast in range.
    const auto count = static_cast<uint32_t>(wanted > 0 ? std::min(wanted, mostScattered) : 0);
    SystemRandom random(static_cast<uint64_t>(seed) << 32 | count);  // so that far and near grass differ
    std::vector<Vector3> positions;
    positions.reserve(count);
    for (uint32_t i = 0; i < count; ++i) {
        // Braces are evaluated from left to right, so the first number is always for x. Both are
        // drawn before the test below, so a rejected position does not shift the random numbers of
        // later ones.
        const Vector2 share{random.NextDouble(), random.NextDouble()};
        const float x = glm::mix(minX, maxX, share.x), z = glm::mix(minZ, maxZ, share.y);
        const float verge = engine::Terrain::PathHalfWidth + 0.03f * static_cast<float>(i % 8);  // for a frayed edge
        if (terrain ? terrain->DistanceToPath(x, z) > verge : glm::length(share - 0.5f) < 0.5f)
            positions.emplace_back(x, terrain ? terrain->Height(x, z) : minY, z);
    }
    return positions;
}

}  // namespace tessary::game
