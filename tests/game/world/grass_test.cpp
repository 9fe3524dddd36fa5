/*
 * Checks how grass tiles turn into sorted cells, GPU buffers and draw calls. RecordingDevice takes
 * the place of the graphics card and writes the calls of a frame down as short texts, while
 * TickingStopwatch makes the time budget of a rebuild countable. Rebuilding is spread over frames,
 * so many tests call Settle, which waits until a renderer is idle, and then compare the calls of
 * one frame, the cells or the uploaded positions. The fixture's destructor checks that no buffer
 * is left over.
 */
#include "game/world/grass.h"

#include <cstring>
#include <random>

#include "game/world/draw_grass.h"
#include "game/world/grass_tile.h"
#include "tests/support/engine_fixture.h"

namespace tessary::game {
namespace {

using namespace engine;
using testing::ElementsAre;
using testing::IsEmpty;
using FarGrass = InstancedIndirectGrassRenderer;
using NearGrass = Near_InstancedIndirectGrassRenderer;
using GrassTile = InstancedIndirectGrassPosDefine;

/// Keeps buffers and the calls of a frame, and fails the test when a buffer is used that does not exist.
struct RecordingDevice : GpuDevice {
    // Numbers start at 1 and are not used again, so a renderer that passes 0 or a released buffer
    // is caught by Known.
    uint32_t MakeBuffer(size_t octets, const void* data) override {
        buffers[++made].resize(octets);
        if (data) std::memcpy(buffers[made].data(), data, octets);
        return made;
    }
    void ReleaseBuffer(uint32_t buffer) override { EXPECT_EQ(buffers.erase(buffer), 1u); }
    void Bind(std::string_view name, uint32_t buffer) override { bound[std::string(name)] = Known(buffer); }
    void SetValue(std::string_view name, std::span<const float> value) override {
        values[std::string(name)] = value[0];
    }
    // The offsets are those set last, so a renderer has to set them before it dispatches. Offsets
    // 1 and 66 with two groups give "1 to 66 in 2".
    void Dispatch(std::string_view, uint32_t groups) override {
        calls.push_back(Format("{0} to {1} in {2}", values["_StartOffset"], values["_EndOffset"], groups));
    }
    void ResetCount(uint32_t buffer) override {
        Known(buffer);
        calls.emplace_back("reset");
    }
    void CopyCount(uint32_t buffer, uint32_t) override {
        Known(buffer);
        calls.emplace_back("count");
    }
    void DrawIndirect(const Material&, uint32_t vertices, uint32_t indices, uint32_t arguments,
                      ShadowCastingMode) override {
        Known(vertices);
        Known(indices);
        calls.push_back("draw " + Join(Read<uint32_t>(arguments), " "));
    }

    uint32_t Known(uint32_t buffer) const {
        EXPECT_TRUE(buffers.contains(buffer));
        return buffer;
    }
    template <class T>
    std::vector<T> Read(uint32_t buffer) const {
        std::vector<T> items(buffers.at(buffer).size() / sizeof(T));
        std::memcpy(items.data(), buffers.at(buffer).data(), items.size() * sizeof(T));
        return items;
    }

    uint32_t made = 0;
    std::map<uint32_t, std::vector<char>> buffers;
    std::map<std::string, uint32_t> bound;
    std::map<std::string, float> values;
    std::vector<std::string> calls;
};

/// Each reading takes a millisecond.
struct TickingStopwatch : IStopwatch {
    // The clock moves on by being read: the first reading after Restart is 1. The field longest
    // keeps the highest reading between two restarts, which shows how far a renderer went in one
    // go.
    int64_t ElapsedMilliseconds() const override {
        longest = std::max(longest, ++elapsed);
        return elapsed;
    }
    TimeSpan Elapsed() const override { return {}; }
    void Start() override {}
    void Reset() override {}
    void Restart() override { elapsed = 0; }
    void Stop() override {}
    mutable int64_t elapsed = 0, longest = 0;
};

class GrassTest : public EngineTest {
protected:
    GrassTest() : camera(engine->Create("Camera").Add<Camera>()) { engine->Get<Graphics>().device = &device; }
    ~GrassTest() override {
        // The engine must go first, while device still exists, because its renderers release their
        // buffers into it. Left to the base class, that would happen after device is gone.
        engine.reset();
        EXPECT_THAT(device.buffers, IsEmpty());
    }

    template <class Kind>
    Kind& AddRenderer() {
        Kind& renderer = engine->Create("Grass").Add<Kind>();
        renderer.instanceMaterial = engine->assets.Create<Material>("grass");
        renderer.grassDensityMultiplier = 1;
        renderer.stopwatch = std::make_unique<TickingStopwatch>();
        return renderer;
    }
    GrassTile& AddTile(std::vector<Vector3> positions, std::vector<float> bounds = {0, 0, 0, 40, 0, 10}) {
        SceneObject& object = engine->Create("Tile");
        // The tile is filled while its object is inactive, so that it has positions and bounds
        // when it first becomes active. Bounds are the lowest x, y, z and then the highest; the
        // default makes four cells of 10 by 10.
        object.SetActive(false);
        GrassTile& tile = object.Add<GrassTile>();
        tile.grassPos = tile.nearGrassPos = std::move(positions);
        tile.maxMins = std::move(bounds);
        object.SetActive(true);
        return tile;
    }
    /// The calls of the first frame in which the renderer has nothing left to rebuild.
    std::vector<std::string> Settle(const GrassRenderer& renderer) {
        for (int i = 0; i < 1000 && !renderer.IsIdle(); ++i) RunFrames();
        EXPECT_TRUE(renderer.IsIdle());
        device.calls.clear();
        RunFrames();
        return device.calls;
    }
    std::vector<Vector3> Uploaded() const { return device.Read<Vector3>(device.bound.at("_AllInstancesPosWSBuffer")); }

    RecordingDevice device;
    Camera& camera;
};

TEST_F(GrassTest, BladesAreMultipliedAndSortedIntoCells) {
    FarGrass& far = AddRenderer<FarGrass>();
    far.grassDensityMultiplier = 2;
    far.GetTransform().SetPosition({1, 2, 3});
    // The bounds join to 21 by 15, which takes 3 by 2 cells. Multiplier 2 makes 2 by 2 blades of
    // each position, half a unit apart. Both positions lie outside the bounds and are put into the
    // nearest cell, the first and the last. Cell i runs from starts[i] to starts[i + 1], so cell 0
    // has blades 0 to 4 and cell 5 has 4 to 8.
    AddTile({{99, 1, 99}}, {0, 0, 0, 10, 0, 15});
    AddTile({{-5, 2, 7.25f}}, {10, 0, 0, 21, 0, 10});

    EXPECT_THAT(Settle(far), ElementsAre("reset", "0 to 8 in 1", "count", "draw 9 8 0 0 0"));
    EXPECT_THAT(far.Cells().starts, ElementsAre(0, 4, 4, 4, 4, 4, 8));
    EXPECT_EQ(Uploaded(), (std::vector<Vector3>{{-5, 2, 7.25f},
                                                {-5, 2, 7.75f},
                                                {-4.5f, 2, 7.25f},
                                                {-4.5f, 2, 7.75f},
                                                {99, 1, 99},
                                                {99, 1, 99.5f},
                                                {99.5f, 1, 99},
                                                {99.5f, 1, 99.5f}}));
    EXPECT_EQ(far.instanceMaterial->colors["_PivotPosWS"], (Color{1, 2, 3, 0}));
    const uint32_t made = device.made;
    RunFrames(5);
    EXPECT_EQ(device.made, made);
}

TEST_F(GrassTest, EmptyOrInvalidBoundsHaveOneCell) {
    for (const std::vector<float>& bounds :
         {std::vector<float>{5, 0, 5, 5, 0, 5}, {9, 0, 9, 1, 0, 1}, {NAN, 0, NAN, NAN, 0, NAN}, {}}) {
        FarGrass& far = AddRenderer<FarGrass>();
        // A blade whose z is not a number still has to land in the one cell, or the count of 2
        // would be short.
        AddTile({{5, 0, 5}, {7, 0, NAN}}, bounds);
        Settle(far);
        EXPECT_THAT(far.Cells().starts, ElementsAre(0, 2));
    }
}

TEST_F(GrassTest, TheFarRendererMergesAllCellsExceptThePlayers) {
    FarGrass& far = AddRenderer<FarGrass>();
    std::vector<Vector3> positions(60, {35, 0, 5});
    positions.insert(positions.end(), 5, {45, 0, 5});
    positions.emplace_back(15, 0, 5);
    AddTile(positions, {0, 0, 0, 50, 0, 10});
    far.player = engine->Create("Trainer").GetTransform();
    // Cells are 10 wide, and x 20 is the border between cells 1 and 2, so both are left out. The
    // one blade of cell 1 is sorted first; cell 3 then has blades 1 to 61 and cell 4 has 61 to 66.
    // Merged they are 65 blades, which take two groups, while 60 and 5 fit into one each.
    far.player->SetPosition({20, 70, 5});

    EXPECT_THAT(Settle(far), ElementsAre("reset", "1 to 66 in 2", "count", testing::_));
    EXPECT_THAT(far.visibleCellIDList, ElementsAre(0, 3, 4));
    far.shouldBatchDispatch = false;
    EXPECT_THAT(Settle(far), ElementsAre("reset", "1 to 61 in 1", "61 to 66 in 1", "count", testing::_));
    EXPECT_EQ(far.dispatchCount, 2);
}

TEST_F(GrassTest, TheNearRendererDrawsOnlyVisibleTiles) {
    AddTile({{5, 0, 5}, {15, 0, 5}, {25, 0, 5}, {35, 0, 5}});
    NearGrass& near = AddRenderer<NearGrass>();
    near.drawDistance = 12;
    // The camera looks along x from 13. Cell 0 lies behind it and cell 3 begins 17 away, beyond
    // the draw distance of 12, which leaves blades 1 and 2 of cells 1 and 2.
    camera.GetTransform().SetPosition({13, 1, 5});
    camera.LookAt({99, 1, 5});
    EXPECT_THAT(Settle(near), ElementsAre("reset", "1 to 3 in 1", "count", testing::_));
}

TEST_F(GrassTest, TilesChangeWithTheNextRebuild) {
    FarGrass& far = AddRenderer<FarGrass>();
    const Vector3 a(1, 0, 1), b(2, 0, 2), c(3, 0, 3);
    GrassTile& first = AddTile({a});
    Settle(far);
    far.Queue({first.TileId(), std::make_shared<std::vector<Vector3>>(1, c), {}});
    AddTile({b}).SetEnabled(false);
    Settle(far);
    EXPECT_THAT(Uploaded(), ElementsAre(a)) << "a tile keeps its first data, and one that went early never shows";

    // Removing a tile alone starts no rebuild, so its blade stays in the buffer until c is added.
    first.SetEnabled(false);
    Settle(far);
    EXPECT_THAT(Uploaded(), ElementsAre(a));
    AddTile({c});
    Settle(far);
    EXPECT_THAT(Uploaded(), ElementsAre(c));
}

TEST_F(GrassTest, ARebuildKeepsToTheBudgetOfItsRenderer) {
    GrassRenderer &far = AddRenderer<FarGrass>(), &near = AddRenderer<NearGrass>();
    AddTile(std::vector<Vector3>(3000, {1, 0, 1}));
    // Three frames are too few for 3000 blades at one tick a reading, and nothing may be drawn
    // until the first rebuild is done.
    RunFrames(3);
    EXPECT_TRUE(far.IsRebuilding());
    EXPECT_THAT(device.calls, IsEmpty());
    Settle(near);
    EXPECT_EQ(static_cast<TickingStopwatch&>(*far.stopwatch).longest, 10);
    EXPECT_EQ(static_cast<TickingStopwatch&>(*near.stopwatch).longest, 5);
    EXPECT_EQ(far.Cells().blades.size(), 3000u);
}

TEST_F(GrassTest, ARendererKeepsItsGrassAfterBeingDisabled) {
    for (unsigned seed = 0; seed < 100; ++seed) {
        std::mt19937 random(seed);
        FarGrass& far = AddRenderer<FarGrass>();
        size_t blades = 0;
        for (int step = 0; step < 30; ++step) {
            const bool isOn = random() % 3;
            const size_t count = random() % 900 + 1;
            // The component and its object are switched independently, and the renderer is active
            // only when both are on. That is why both are switched on after the loop.
            if (random() % 2) {
                far.SetEnabled(isOn);
            } else {
                far.GetObject().SetActive(isOn);
            }
            ASSERT_EQ(bool(FarGrass::instance(*engine)), far.IsActive());
            ASSERT_TRUE(far.IsActive() || device.buffers.empty());
            if (far.IsActive() && random() % 3 == 0) {
                AddTile(std::vector<Vector3>(count, {1, 0, 1}));
                blades += count;
            }
            RunFrames();
        }
        far.SetEnabled(true);
        far.GetObject().SetActive(true);
        const std::vector<std::string> calls = Settle(far);
        // Without grass a frame has no calls, and the buffer last bound may then be missing or
        // stem from an earlier seed.
        ASSERT_EQ(calls.empty() ? 0 : Uploaded().size(), blades) << "seed " << seed;
        DestroyNow(far.GetObject());
    }
}

TEST_F(GrassTest, OnlyEnabledTilesHaveGrassInTheEnd) {
    for (unsigned seed = 0; seed < 200; ++seed) {
        std::mt19937 random(seed);
        NearGrass& near = AddRenderer<NearGrass>();
        std::vector<Ref<GrassTile>> tiles;
        for (const size_t count : {0, 100, 700, 1500})
            tiles.emplace_back(AddTile(std::vector<Vector3>(count, {1, 0, 1})));
        for (int step = 0; step < 30; ++step) {
            GrassTile& tile = *tiles[random() % tiles.size()];
            // Positions change only while the tile is off, since the count at the end takes the
            // present size of each enabled tile.
            if (!tile.IsEnabled()) tile.nearGrassPos.resize(random() % 1500, {1, 0, 1});
            tile.SetEnabled(!tile.IsEnabled());
            // With 0 frames several switches fall into one frame; with 1 or 2 a switch can hit a
            // rebuild halfway.
            RunFrames(static_cast<int>(random() % 3));
        }
        tiles.emplace_back(AddTile({{1, 0, 1}}));  // removals wait for a rebuild
        Settle(near);

        size_t blades = 0;
        for (const Ref<GrassTile>& tile : tiles) {
            if (tile->IsEnabled()) blades += tile->nearGrassPos.size();
            DestroyNow(tile->GetObject());
        }
        ASSERT_EQ(near.Cells().blades.size(), blades) << "seed " << seed;
        DestroyNow(near.GetObject());
    }
}

TEST_F(GrassTest, SimpleGrassStandsOnItsTerrainWithinItsRange) {
    DrawGrass& grass = engine->Create("Blades").Add<DrawGrass>();
    grass.SetEnabled(false);
    grass.count = 50;
    grass.range = 8;
    grass.material = engine->assets.Create<Material>("blades");
    grass.terrain = engine->Create("Ground").Add<Terrain>();
    grass.terrain->hills = {{0, 0, 20, 5}};
    grass.SetEnabled(true);
    RunFrames();

    EXPECT_THAT(device.calls, ElementsAre("draw 3 50 0 0 0"));
    // Column 3 of the matrix is the place and blade[1].y the height. A blade is centred on its
    // place, so one of height 0.6 has its place 0.3 above the ground.
    for (const glm::mat4& blade : device.Read<glm::mat4>(device.bound.at("_PerInstanceData"))) {
        const Vector4 place = blade[3];
        EXPECT_TRUE(place.x >= 0 && place.x <= 8 && place.z >= 0 && place.z <= 8 && blade[1].y >= 0.3f &&
                    blade[1].y <= 0.9f);
        EXPECT_NEAR(place.y, grass.terrain->Height(place.x, place.z) + blade[1].y / 2, 1e-4f);
    }
    grass.SetEnabled(false);
    EXPECT_THAT(device.buffers, IsEmpty());
}

}  // namespace
}  // namespace tessary::game
