/*
 * Measures a frame of the engine with 1000 animals, once resting and once walking, and the
 * evaluation of one Lua condition of a dialogue. BareRestingLoop is the floor against which the
 * resting frame can be read. The two benchmarks with an engine start their AllocationCounter after
 * the setup, so the allocations of the setup are not counted.
 */
#include "bench/support.h"
#include "engine/engine.h"
#include "engine_extras/looks/terrain.h"
#include "packages/animals/ai_brain.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/damageable.h"
#include "packages/dialogue/dialogue.h"

namespace {

using namespace tessary;
using namespace tessary::engine;

constexpr int animalCount = 1000;
constexpr double frameSeconds = 1.0 / 60;

/// The minimum work needed to detect that no animal wants to move.
void BareRestingLoop(benchmark::State& state) {
    struct Bare {
        Vector3 position{0, 0, 0}, leftAt{0, 0, 0};
        Vector2 input{0, 0};
    };
    std::vector<Bare> animals(animalCount);
    for (auto _ : state)
        for (Bare& animal : animals)
            benchmark::DoNotOptimize(animal.input == Vector2(0, 0) && animal.position == animal.leftAt);
}
BENCHMARK(BareRestingLoop)->Unit(benchmark::kMicrosecond);

/// A whole frame of the engine, with controller, AI and stats on each animal.
void AnimalsFrame(benchmark::State& state, bool isWalking) {
    Engine engine;
    engine.scenes.Create("Meadow");
    Terrain& terrain = engine.Create("Land").Add<Terrain>();
    terrain.size = {200, 1, 200};
    terrain.hills = {{20, 20, 30, 3}};
    std::vector<AnimalController*> animals;
    for (int i = 0; i < animalCount; ++i) {
        SceneObject& animal = engine.Create("Animal");
        // Integer division lays out a grid of 32 columns, two units apart: animal 33 stands at (2,
        // 0, 2) and the last, 999, at (14, 0, 62).
        animal.GetTransform().SetPosition({i % 32 * 2, 0, i / 32 * 2});
        animals.push_back(&animal.Add<AnimalController>());
        animal.Add<AIControl>();
        animal.Add<AIBrain>();
        animal.Add<Stats>();
        animal.Add<Damageable>();
    }
    const auto runFrame = [&] {
        // Sine and cosine of the same time give an input of length one whose direction keeps
        // turning, so walking animals are never given a zero input.
        const Vector2 round(std::sin(engine.clock.Time()), std::cos(engine.clock.Time()));
        if (isWalking)
            for (AnimalController* animal : animals) animal->inputAxis = round;
        engine.RunFrame(frameSeconds);
    };
    // These frames come before the counter and the timed loop, so what happens once after the
    // start is not measured.
    for (int i = 0; i < 30; ++i) runFrame();

    AllocationCounter allocations(state);
    for (auto _ : state) runFrame();
    // Checked after the loop to stay out of the timing. An animal in the air would make the frame
    // do other work than the one meant here.
    if (!std::ranges::all_of(animals, &AnimalController::Grounded))
        state.SkipWithError("an animal has lost the ground");
}
BENCHMARK_CAPTURE(AnimalsFrame, resting, false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(AnimalsFrame, walking, true)->Unit(benchmark::kMicrosecond);

/// Conditions are asked after each change of a variable, an item or the experience, not in every frame.
void LuaCondition(benchmark::State& state) {
    Engine engine;
    Dialogue& dialogue = engine.Get<Dialogue>();
    dialogue.Set("main.progress", 1);
    // The variable must be 1 for this function to be called at all, because the "and" of Lua skips
    // its right side when the left is false.
    dialogue.Register("HasItem", [](LuaArguments given) { return LuaValue(NumberArgument(given, 1) <= 1); });
    const std::string condition = R"(Variable["main.progress"] == 1 and HasItem("apple1", 1))";
    AllocationCounter allocations(state);
    for (auto _ : state) benchmark::DoNotOptimize(dialogue.Holds(condition));
}
BENCHMARK(LuaCondition);

}  // namespace
