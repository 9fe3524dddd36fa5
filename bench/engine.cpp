/*
 * Measures what the engine's objects cost: updating components, copying and destroying objects,
 * and unloading a scene whose routines still run. Plain virtual calls stand beside the frame, and
 * plain shared pointers beside the copying, as the floor to compare with. Counter and BareCounter
 * do the same single addition, so the difference lies in what surrounds it.
 */
#include <memory>
#include <vector>

#include "bench/support.h"
#include "engine/describe.h"
#include "engine/engine.h"

namespace {

using namespace tessary::engine;

constexpr int objectCount = 10'000;

/// Three of these stand on each object.
class Counter : public Component {
public:
    static const ClassInfo& Class() {
        static const ClassInfo info =
            Describe<Counter, Component>("Counter").Field<&Counter::step>("step").Field<&Counter::friendOfMine>(
                "friend");
        return info;
    }
    void OnUpdate() override { count += step; }

    int64_t step = 1;
    int64_t count = 0;
    Ref<Counter> friendOfMine;
};

class Callee {
public:
    virtual ~Callee() = default;
    virtual void OnUpdate() = 0;
};
class BareCounter : public Callee {
public:
    void OnUpdate() override { count += step; }
    int64_t step = 1;
    int64_t count = 0;
    // On a 64-bit machine the virtual table pointer and the two integers take 24 bytes, which are
    // three pointers. If Counter had 120 bytes, this would be 96 and bring the sum back to 120.
    char other[sizeof(Counter) - 3 * sizeof(void*)];  // the same distance in memory
};

void BareVirtualCalls(benchmark::State& state) {
    std::vector<std::unique_ptr<Callee>> callees;
    for (int i = 0; i < 3 * objectCount; ++i) callees.push_back(std::make_unique<BareCounter>());
    for (auto _ : state)
        for (const auto& callee : callees) callee->OnUpdate();
}
BENCHMARK(BareVirtualCalls)->Unit(benchmark::kMicrosecond);

SceneObject& CreateCounting(Engine& engine) {
    SceneObject& object = engine.Create("Counting");
    // The right side of an assignment is evaluated first, so Get runs before the Add of the same
    // pass: the object then has no Counter in the first pass, one in the second and two in the
    // third.
    for (int i = 0; i < 3; ++i) object.Add<Counter>().friendOfMine = object.Get<Counter>();
    return object;
}

void Frame(benchmark::State& state) {
    Engine engine;
    engine.scenes.Create("Bench");
    for (int i = 0; i < objectCount; ++i) CreateCounting(engine);
    engine.RunFrame(0.02);
    const AllocationCounter allocations(state);
    for (auto _ : state) engine.RunFrame(0.02);
}
BENCHMARK(Frame)->Unit(benchmark::kMicrosecond);

/// The memory alone: an object, its transform and three components.
void BareNewAndDelete(benchmark::State& state) {
    std::vector<std::shared_ptr<BareCounter>> made;
    // Room for all blocks at once; clear() keeps it, so the timed loop allocates nothing but the
    // counters.
    made.reserve(5 * objectCount);
    for (auto _ : state) {
        for (int i = 0; i < 5 * objectCount; ++i) made.push_back(std::make_shared<BareCounter>());
        made.clear();
    }
    // An item is a whole object of five blocks, as in CopyAndDestroy, so that the two rates
    // compare directly.
    state.SetItemsProcessed(state.iterations() * objectCount);
}
BENCHMARK(BareNewAndDelete)->Unit(benchmark::kMillisecond);

void CopyAndDestroy(benchmark::State& state) {
    Engine engine;
    engine.scenes.Create("Bench");
    SceneObject& source = CreateCounting(engine);
    std::vector<Ref<SceneObject>> copies;
    copies.reserve(objectCount);
    for (auto _ : state) {
        for (int i = 0; i < objectCount; ++i) copies.emplace_back(Instantiate(source));
        for (const Ref<SceneObject>& copy : copies) Destroy(copy);
        copies.clear();
        // Timed with the rest, so that work which Destroy leaves to the frame is counted too. The
        // references are gone by then.
        engine.RunFrame(0.02);
    }
    state.SetItemsProcessed(state.iterations() * objectCount);
}
BENCHMARK(CopyAndDestroy)->Unit(benchmark::kMillisecond);

Routine Idle() {
    // Never ends by itself, so each routine is still waiting when its scene is unloaded.
    for (;;) co_await NextFrame();
}

/// Ten times as many objects must take ten times as long.
void UnloadWithRoutines(benchmark::State& state) {
    Engine engine;
    for (auto _ : state) {
        // Building the scene is left out of the time; the unloading and the frame after it are
        // what count.
        state.PauseTiming();
        const Scene scene = engine.scenes.Create("Bench");
        for (int i = 0; i < state.range(); ++i) engine.Create("Idle").Add<Counter>().StartRoutine(Idle());
        state.ResumeTiming();
        engine.scenes.Unload(scene);
        engine.RunFrame(0.02);
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(UnloadWithRoutines)->Arg(objectCount / 10)->Arg(objectCount)->Unit(benchmark::kMillisecond);

}  // namespace
