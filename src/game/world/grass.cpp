/*
 * Sorts the blades of queued tiles into grid cells and draws the cells that pass a choice on the
 * CPU and culling on the GPU. OnUpdate starts a rebuild, which works on its own data over several
 * frames and leaves its result in staged_. OnLateUpdate commits that result, then culls and draws,
 * so the old grass stays visible until the new is ready. The two renderers share all this and
 * differ in their time per frame and in ChooseCells: one goes by distance from the player, the
 * other by the camera's view.
 */
#include "game/world/grass.h"

#include <glm/gtc/type_ptr.hpp>

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "game/world/grass_tile.h"

namespace tessary::game {
namespace {

using FarGrass = InstancedIndirectGrassRenderer;
using NearGrass = Near_InstancedIndirectGrassRenderer;

constexpr Vector3 clumpVertices[] = {{-0.15f, 0, 0},   {0.25f, 0, 0}, {0.1f, 0.35f, 0},
                                     {-0.1f, 0.5f, 0}, {0.75f, 0, 0}, {0.5f, 0.6f, 0}};
constexpr uint32_t clumpTriangles[] = {2, 1, 0, 3, 2, 0, 5, 4, 1};

void SetNumber(engine::GpuDevice& device, std::string_view name, float number) { device.SetValue(name, {&number, 1}); }

}  // namespace

const engine::ClassInfo& GrassRenderer::Class() {
    static const engine::ClassInfo info = engine::Describe<GrassRenderer, Component>("GrassRenderer")
                                              .ExecutionOrder(-10)  // enabled before the tiles of its scene
                                              .Field<&GrassRenderer::drawDistance>("drawDistance")
                                              .Field<&GrassRenderer::instanceMaterial>("instanceMaterial")
                                              .Field<&GrassRenderer::player>("player")
                                              .Field<&GrassRenderer::distance>("distance")
                                              .Field<&GrassRenderer::grassDensityMultiplier>("grassDensityMultiplier")
                                              .Field<&GrassRenderer::cullingComputeShader>("cullingComputeShader")
                                              .Field<&GrassRenderer::cellSizeX>("cellSizeX")
                                              .Field<&GrassRenderer::cellSizeZ>("cellSizeZ")
                                              .Field<&GrassRenderer::shouldBatchDispatch>("shouldBatchDispatch");
    return info;
}

// There is room for the id of every blade, in case all are visible. The ids have no initial data,
// because the culling shader writes them in each frame.
GrassRenderer::Buffers::Buffers(engine::GpuDevice& device, const std::vector<Vector3>& blades)
    : positions(device, blades),
      visibleIds(device, blades.size() * sizeof(uint32_t), nullptr),
      clump(device, clumpVertices, clumpTriangles, blades.size()) {}

// Only the GPU buffers go. The cells stay, so the grass can be drawn again after enabling without
// a new rebuild.
void GrassRenderer::OnDisabled() { buffers_.reset(); }

void GrassRenderer::QueueRemoval(int64_t tileId) {
    // Rebuild ends by popping the front of the queue. If it went on after its chunk had been
    // erased, it would pop the chunk of another tile.
    if (!newGrassQueue_.empty() && newGrassQueue_.front().tileId == tileId) rebuild_.Stop();
    std::erase_if(newGrassQueue_, [&](const GrassChunk& chunk) { return chunk.tileId == tileId; });
    pendingGrassToRemove_.insert(tileId);
}

bool GrassRenderer::Holds(int64_t tileId) const {
    // Only committed chunks count: a tile whose chunk is still queued or staged gives false.
    return std::ranges::count(chunks_, tileId, &GrassChunk::tileId) > 0 && !pendingGrassToRemove_.contains(tileId);
}

void GrassRenderer::OnUpdate() {
    if (newGrassQueue_.empty() || IsRebuilding()) return;
    // Rebuild pops its chunk without staging anything if there are no blades at all. The loop then
    // goes straight on to the next chunk instead of waiting for another frame.
    MakeRemovals();
    while (!newGrassQueue_.empty() && !IsRebuilding()) rebuild_ = StartRoutine(Rebuild());
}

engine::Routine GrassRenderer::Rebuild() {
    stopwatch->Restart();
    const GrassChunk& chunk = newGrassQueue_.front();
    // The sorter gets a copy, because chunks_ and cells_ must keep matching what is drawn until
    // Commit.
    std::vector<GrassChunk> chunks = chunks_;
    // A tile can be queued twice before its first chunk is committed, so the check is made again
    // here. The second chunk is then dropped and the old one kept.
    if (!Holds(chunk.tileId)) chunks.push_back(chunk);
    if (std::ranges::any_of(chunks, [](const GrassChunk& each) { return !each.positions->empty(); })) {
        GrassSorter sorter(std::move(chunks), {cellSizeX, cellSizeZ}, grassDensityMultiplier);
        while (sorter.Step()) {
            // The time is checked after each step, so a frame overruns its limit by about one
            // small step. The limit is 10 ms for the far renderer and 5 ms for the near one.
            if (stopwatch->ElapsedMilliseconds() < millisecondsPerFrame_) continue;
            co_await engine::NextFrame();
            stopwatch->Restart();
        }
        // While staged_ is set, IsRebuilding stays true. Otherwise OnUpdate could start the next
        // rebuild from chunks_ that lack this tile.
        staged_ = std::move(sorter);
    }
    newGrassQueue_.pop_front();
}

/// Removes the chunks of removed tiles. Call it between two rebuilds, because a running one would bring them back.
void GrassRenderer::MakeRemovals() {
    std::erase_if(chunks_, [this](const GrassChunk& chunk) { return pendingGrassToRemove_.contains(chunk.tileId); });
    // A tile that is removed and then queued again must not be removed a second time by the next
    // call.
    pendingGrassToRemove_.clear();
}

void GrassRenderer::Commit() {
    chunks_ = std::move(staged_->chunks);
    cells_ = std::move(staged_->cells);
    staged_.reset();
    // The size and contents of the buffers come from the old cells, so they are made anew at the
    // next draw.
    buffers_.reset();
}

void GrassRenderer::OnLateUpdate() {
    if (instanceMaterial) {
        const Vector3 pivot = GetTransform().Position(), scale = GetTransform().LocalScale();
        instanceMaterial->colors["_PivotPosWS"] = {pivot.x, pivot.y, pivot.z, 0};
        instanceMaterial->colors["_BoundSize"] = {scale.x, scale.z, 0, 0};
    }
    // This comes before the test for a device, so that rebuilds also finish without one.
    if (staged_) Commit();

    engine::GpuDevice* const device = GetEngine().Get<engine::Graphics>().device;
    const engine::Ref<engine::Camera> camera = engine::Camera::Main(GetEngine());
    if (!device || !camera || !instanceMaterial || cells_.blades.empty()) return;
    if (!buffers_) buffers_.emplace(*device, cells_.blades);
    visibleCellIDList.clear();
    ChooseCells(*camera);
    Cull(*device, *camera);
    device->Bind("_AllInstancesTransformBuffer", buffers_->positions.Id());
    device->Bind("_VisibleInstanceOnlyTransformIDBuffer", buffers_->visibleIds.Id());
    buffers_->clump.Draw(*device, *instanceMaterial, engine::ShadowCastingMode::On);
}

/// Binds the buffers in every frame, because the other renderer uses the same names.
void GrassRenderer::Cull(engine::GpuDevice& device, const engine::Camera& camera) {
    const glm::mat4 worldToClip = camera.Projection() * camera.WorldToCamera();
    device.Bind("_AllInstancesPosWSBuffer", buffers_->positions.Id());
    device.Bind("_VisibleInstancesOnlyPosWSIDBuffer", buffers_->visibleIds.Id());
    device.SetValue("_VPMatrix", {glm::value_ptr(worldToClip), 16});
    SetNumber(device, "_MaxDrawDistance", drawDistance);
    // Without the reset, the ids of this frame would be added to those of the last.
    device.ResetCount(buffers_->visibleIds.Id());
    dispatchCount = 0;
    // Cells with consecutive numbers have adjoining blades and can share a dispatch. Visible cells
    // 3, 4, 5 and 9 give two: starts[3] to starts[6], and starts[9] to starts[10]. This relies on
    // the ascending order of the list.
    for (auto cell = visibleCellIDList.begin(); cell != visibleCellIDList.end(); ++cell) {
        const uint32_t start = cells_.starts[*cell];
        while (shouldBatchDispatch && cell + 1 != visibleCellIDList.end() && cell[1] == *cell + 1) ++cell;
        Dispatch(device, start, cells_.starts[*cell + 1]);
    }
    // The number of visible blades goes directly into the draw arguments, without being read back
    // to the CPU.
    device.CopyCount(buffers_->visibleIds.Id(), buffers_->clump.arguments.Id());
}

void GrassRenderer::Dispatch(engine::GpuDevice& device, uint32_t start, uint32_t end) {
    if (start == end) return;
    constexpr uint32_t group = engine::GpuDevice::ThreadsPerGroup;
    SetNumber(device, "_StartOffset", static_cast<float>(start));
    SetNumber(device, "_EndOffset", static_cast<float>(end));  // because the last group extends into the next cell
    // Rounds up, so that a remainder gets a group too. With groups of 64, for example, 100 blades
    // would need 2.
    device.Dispatch(cullingComputeShader, (end - start + group - 1) / group);
    ++dispatchCount;
}

const engine::ClassInfo& FarGrass::Class() {
    static const engine::ClassInfo info = engine::Describe<FarGrass, GrassRenderer>("InstancedIndirectGrassRenderer");
    return info;
}

engine::Ref<FarGrass> FarGrass::instance(engine::Engine& engine) {
    return engine.Get<engine::ActiveList<FarGrass>>().Last();
}

void FarGrass::OnEnabled() { GetEngine().Get<engine::ActiveList<FarGrass>>().Add(*this, listPlace_); }

void FarGrass::OnDisabled() {
    GetEngine().Get<engine::ActiveList<FarGrass>>().Remove(listPlace_);
    GrassRenderer::OnDisabled();
}

void FarGrass::ChooseCells(const engine::Camera&) {
    // Without a player the distance to each cell is infinite, so all cells are drawn.
    const Vector3 place = player ? player->Position() : Vector3(INFINITY);
    for (int32_t cell = 0; cell < Cells().Count(); ++cell)
        if (glm::distance(Cells().Centre(cell), {place.x, place.z}) > static_cast<float>(distance))
            visibleCellIDList.push_back(cell);
}

const engine::ClassInfo& NearGrass::Class() {
    static const engine::ClassInfo info =
        engine::Describe<NearGrass, GrassRenderer>("Near_InstancedIndirectGrassRenderer");
    return info;
}

engine::Ref<NearGrass> NearGrass::instance(engine::Engine& engine) {
    return engine.Get<engine::ActiveList<NearGrass>>().Last();
}

void NearGrass::OnEnabled() {
    GetEngine().Get<engine::ActiveList<NearGrass>>().Add(*this, listPlace_);
    GetEngine().Get<engine::ActiveList<InstancedIndirectGrassPosDefine>>().Walk([this](auto& tile) {
        // A renderer that is enabled again still has its chunks, so only tiles that it lacks or is
        // about to remove are queued.
        if (!Holds(tile.TileId())) tile.QueueNearGrass(*this);
    });
}

void NearGrass::OnDisabled() {
    GetEngine().Get<engine::ActiveList<NearGrass>>().Remove(listPlace_);
    GrassRenderer::OnDisabled();
}

void NearGrass::ChooseCells(const engine::Camera& camera) {
    const GrassCells& cells = Cells();
    const engine::ViewVolume view = camera.VolumeUpTo(drawDistance);
    // The actual cell width along x serves for all three axes. Grass 95 wide with a cellSizeX of
    // 10 has 10 cells, each 9.5 wide.
    const Vector3 size(cells.extent.x / static_cast<float>(cells.cellCountX));
    for (int32_t cell = 0; cell < cells.Count(); ++cell) {
        const Vector2 centre = cells.Centre(cell);
        // The first blade stands for the height of the whole cell. An empty cell has none, and its
        // start may even be the end of the array.
        const float height = cells.starts[cell] < cells.starts[cell + 1] ? cells.blades[cells.starts[cell]].y : 0;
        if (view.TouchesBox({centre.x, height, centre.y}, size)) visibleCellIDList.push_back(cell);
    }
}

}  // namespace tessary::game
