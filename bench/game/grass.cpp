/*
 * Measures how long it takes to sort 200,000 blades of grass into cells, once with a plain
 * counting sort and once with the renderer that the game uses. Both get their blades from
 * MakeMeadow. The renderer spreads its work over frames, so RebuildGrass queues the chunk and runs
 * the engine until nothing is left to do.
 */
#include "game/world/grass.h"

#include <ctime>
#include <numeric>
#include <random>

#include "bench/support.h"
#include "engine/engine.h"

namespace {

using namespace tessary;
using namespace tessary::game;

constexpr int grassSide = 200, grassCell = 10, grassColumns = grassSide / grassCell;

GrassChunk MakeMeadow() {
    // The fixed seed gives every run the same meadow.
    std::mt19937 random(1);
    // The bound stays below 200, so that a blade at the far edge falls into column 19 and not into
    // a column 20 that does not exist.
    std::uniform_real_distribution<float> anywhere(0, grassSide - 0.01f);
    auto positions = std::make_shared<std::vector<Vector3>>(200'000);
    for (Vector3& position : *positions) position = {anywhere(random), 0, anywhere(random)};
    return {1, positions, {0, 0, 0, grassSide, 0, grassSide}};
}

/// Count, add up, place.
void SortBladesBare(benchmark::State& state) {
    const GrassChunk meadow = MakeMeadow();
    const auto cellOf = [](const Vector3& p) { return int(p.x / grassCell) + int(p.z / grassCell) * grassColumns; };
    for (auto _ : state) {
        std::vector<uint32_t> next(grassColumns * grassColumns + 1);
        // Counting one slot further makes the sums the starts of the cells: counts of 2, 0 and 3
        // are stored as 0, 2, 0, 3 and add up to 0, 2, 2, 5.
        for (const Vector3& position : *meadow.positions) ++next[cellOf(position) + 1];
        std::partial_sum(next.begin(), next.end(), next.begin());
        std::vector<Vector3> sorted(meadow.positions->size());
        // Each start moves on as its cell fills, so blades of one cell keep their order.
        for (const Vector3& position : *meadow.positions) sorted[next[cellOf(position)]++] = position;
        benchmark::DoNotOptimize(sorted.data());
    }
}
BENCHMARK(SortBladesBare)->Unit(benchmark::kMillisecond);

/// By the near renderer, whose budget is 5 ms a frame. With the multiplier 2 there are 800,000 blades.
void RebuildGrass(benchmark::State& state) {
    engine::Engine engine;
    GrassRenderer& renderer = engine.Create("Grass").Add<Near_InstancedIndirectGrassRenderer>();
    renderer.grassDensityMultiplier = static_cast<int32_t>(state.range(0));
    const GrassChunk meadow = MakeMeadow();
    double frames = 0, longest = 0;
    for (auto _ : state) {
        for (renderer.Queue(meadow); !renderer.IsIdle(); ++frames) {
            const std::clock_t start = std::clock();
            // No game time passes, only the work of the frame.
            engine.RunFrame(0);
            // The clock counts the CPU time of the whole process, so work on other threads is in
            // it too.
            longest = std::max(longest, 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
        }
    }
    state.counters["frames"] = {frames, benchmark::Counter::kAvgIterations};
    state.counters["longest_ms"] = longest;
}
BENCHMARK(RebuildGrass)->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

}  // namespace
