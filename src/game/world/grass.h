#pragma once

#include <deque>
#include <optional>
#include <set>

#include "engine/component.h"
#include "engine/transform.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/material.h"
#include "foundation/clock.h"
#include "game/world/grass_cells.h"
#include "game/world/instanced_mesh.h"

/// Renders the grass of all tiles, culled on the GPU and drawn with one call. Two renderers run side by side: one for
/// the sparse grass away from the player, and one for the dense grass in front of the camera.
namespace tessary::game {

/// The base class of both renderers. It takes the tiles' chunks one at a time and re-sorts all its grass for each,
/// using a few milliseconds per frame. Without a GPU device it only maintains its state.
class GrassRenderer : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnUpdate() override;
    void OnLateUpdate() override;
    void OnDisabled() override;

    /// Queues the grass of a tile. If the tile's grass is already there, the renderer keeps the old one.
    void Queue(GrassChunk chunk) { newGrassQueue_.push_back(std::move(chunk)); }
    /// Removes the grass of a tile when the next chunk is rebuilt. Grass that is queued after this call stays.
    void QueueRemoval(int64_t tileId);
    /// Whether it has the grass of a tile. False if the tile is about to be removed.
    bool Holds(int64_t tileId) const;

    /// Returns true from the start of a rebuild to its commit.
    bool IsRebuilding() const { return !rebuild_.IsDone() || staged_; }
    bool IsIdle() const { return newGrassQueue_.empty() && !IsRebuilding(); }
    const GrassCells& Cells() const { return cells_; }

    float drawDistance = 125;
    engine::Ref<engine::Material> instanceMaterial;
    engine::Ref<engine::Transform> player;
    int32_t distance = 10;  ///< the far renderer skips the cells within this distance of the player
    int32_t grassDensityMultiplier = 2;
    std::string cullingComputeShader = "grass_culling";
    float cellSizeX = 10, cellSizeZ = 10;
    bool shouldBatchDispatch = true;

    std::vector<int32_t> visibleCellIDList;  ///< the cells that are drawn in this frame
    int32_t dispatchCount = -1;              ///< the number of compute dispatches in this frame
    std::unique_ptr<IStopwatch> stopwatch = std::make_unique<SystemStopwatch>();

protected:
    explicit GrassRenderer(int64_t millisecondsPerFrame) : millisecondsPerFrame_(millisecondsPerFrame) {}
    /// Fills visibleCellIDList, in ascending order.
    virtual void ChooseCells(const engine::Camera& camera) = 0;

    engine::ListPlace listPlace_;

private:
    struct Buffers {
        Buffers(engine::GpuDevice& device, const std::vector<Vector3>& blades);
        GpuBuffer positions, visibleIds;
        InstancedMesh clump;
    };

    engine::Routine Rebuild();
    void MakeRemovals();
    void Commit();
    void Cull(engine::GpuDevice& device, const engine::Camera& camera);
    void Dispatch(engine::GpuDevice& device, uint32_t start, uint32_t end);

    const int64_t millisecondsPerFrame_;
    std::deque<GrassChunk> newGrassQueue_;  ///< the first stays while it is rebuilt, in case the routine is stopped
    std::set<int64_t> pendingGrassToRemove_;
    engine::RoutineHandle rebuild_;
    std::optional<GrassSorter> staged_;
    std::vector<GrassChunk> chunks_;
    GrassCells cells_;
    std::optional<Buffers> buffers_;  ///< created from the cells when they are first drawn
};

/// Draws all cells except those around the player.
class InstancedIndirectGrassRenderer : public GrassRenderer {
public:
    static const engine::ClassInfo& Class();
    static engine::Ref<InstancedIndirectGrassRenderer> instance(engine::Engine& engine);  ///< none if disabled
    InstancedIndirectGrassRenderer() : GrassRenderer(10) {}
    void OnEnabled() override;
    void OnDisabled() override;

private:
    void ChooseCells(const engine::Camera& camera) override;
};

/// Draws the cells that the camera sees.
class Near_InstancedIndirectGrassRenderer : public GrassRenderer {
public:
    static const engine::ClassInfo& Class();
    static engine::Ref<Near_InstancedIndirectGrassRenderer> instance(engine::Engine& engine);  ///< none if disabled
    Near_InstancedIndirectGrassRenderer() : GrassRenderer(5) {}
    /// Queues the grass of the tiles that were enabled before it.
    void OnEnabled() override;
    void OnDisabled() override;

private:
    void ChooseCells(const engine::Camera& camera) override;
};

}  // namespace tessary::game
