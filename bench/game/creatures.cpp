/*
 * Times a 60 Hz frame of an engine full of creatures that rest, walk or fight, beside a bare loop
 * that only moves as many positions. FrameOfCreatures starts the game, makes a scene with a
 * terrain, fills it through Populate and lets the creatures run in before it measures. The
 * benchmarks take the same counts and iterations from Crowds, so that their rows can be compared.
 */
#include "bench/support.h"
#include "engine/engine.h"
#include "engine_extras/looks/terrain.h"
#include "foundation/platform.h"
#include "game/creatures/grovlin_controller.h"
#include "game/start.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/damageable.h"

/// A frame of the game server's creatures. What it costs to send them is measured in objects.cpp.
namespace tessary::game {
namespace {

constexpr double creaturesFrameSeconds = 1.0 / 60;
enum class Doing { Rest, Walk, Fight };

// The inverted rate is the time for one creature in one frame: 1000 creatures in a frame of 2 ms
// give 2 µs. It stays comparable between the two counts.
void CountPerCreature(benchmark::State& state) {
    state.counters["each"] =
        benchmark::Counter(static_cast<double>(state.range(0)),
                           benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

/// In pairs, ten metres from the next pair. No creature can be hurt, so that the fights go on.
void Populate(engine::Engine& engine, Doing doing, int64_t count) {
    // The template must have both a Damageable and a GrovlinController, as both are used without a
    // check.
    const auto add = [&](const char* path, const Vector3& place) -> GrovlinController& {
        engine::SceneObject& object = engine::Instantiate(engine.assets.Load<engine::SceneObject>(path), {place});
        object.Get<engine::Damageable>()->multiplier = 0;
        return *object.Get<GrovlinController>();
    };
    // An odd count is rounded down to whole pairs. There are 32 pairs in a row, so pair 33 stands
    // at x = 10, z = 10.
    for (int64_t pair = 0; pair < count / 2; ++pair) {
        const Vector3 place(pair % 32 * 10, 0, pair / 32 * 10);
        GrovlinController &one = add("templates/Mossback", place),
                          &other = add("templates/Mossback", place + Vector3(1.5f, 0, 0));
        // Both come from one template, so without this they would be of the same team.
        one.team.clear();
        if (doing == Doing::Fight) other.SetGrovlinTarget(one.GetObject());
        if (doing != Doing::Walk) continue;
        for (GrovlinController* walker : {&one, &other}) {
            walker->StopMoving();
            // The goal stays out of reach: the run lasts 480 frames, or 8 seconds, and 500 metres
            // in that time would take more than 62 metres per second.
            walker->AIControl->GoTo(walker->GetTransform().Position() + Vector3(0, 0, 500));
        }
    }
}

void FrameOfCreatures(benchmark::State& state, Doing doing) {
    engine::Engine engine({.content = Platform::Current().contentPath});
    Start(engine);
    engine.scenes.Create("Bench");
    engine.Create("Ground").Add<engine::Terrain>().size = {800, 1, 800};
    Populate(engine, doing, state.range(0));
    // Three seconds of the game, so that the work of the first frames is not timed.
    for (int frame = 0; frame < 180; ++frame) engine.RunFrame(creaturesFrameSeconds);

    CountPerCreature(state);
    int64_t framesThatAllocate = 0;
    const AllocationCounter allocations(state);
    for (auto _ : state) {
        // Counts frames, not allocations: a frame that allocates a thousand times adds 1, like one
        // that allocates once.
        const int64_t before = allocationCount;
        engine.RunFrame(creaturesFrameSeconds);
        framesThatAllocate += allocationCount != before;
    }
    state.counters["framesThatAllocate"] = static_cast<double>(framesThatAllocate);
}
void Crowds(benchmark::internal::Benchmark* crowds) {
    crowds->Arg(1000)->Arg(2000)->Unit(benchmark::kMicrosecond)->Iterations(300);
}
BENCHMARK_CAPTURE(FrameOfCreatures, rest, Doing::Rest)->Apply(Crowds);
BENCHMARK_CAPTURE(FrameOfCreatures, walk, Doing::Walk)->Apply(Crowds);
BENCHMARK_CAPTURE(FrameOfCreatures, fight, Doing::Fight)->Apply(Crowds);

void BareFrameOfCreatures(benchmark::State& state) {
    std::vector<Vector3> positions(state.range(0), Vector3(0, 0, 0));
    const Vector3 goal(500, 0, 500);
    CountPerCreature(state);
    for (auto _ : state) {
        // A step of 0.06 is 3.6 metres per second. The goal is about 707 metres off, so 300 steps
        // never bring a position onto it, where normalize would divide by zero.
        for (Vector3& position : positions) position += glm::normalize(goal - position) * 0.06f;
        benchmark::DoNotOptimize(positions.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(BareFrameOfCreatures)->Apply(Crowds);

}  // namespace
}  // namespace tessary::game
