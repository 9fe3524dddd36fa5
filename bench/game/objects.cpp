/*
 * Measures time, allocations and heap for trainers and companions, with their TessarySync and
 * without. A Stage is one engine with figures that it moves by itself; a SharedStage joins two of
 * them through a local server in the same process, one that makes the figures and one that only
 * receives them. The benchmarks run the peers frame by frame in turn and time just the part in
 * question.
 */
#include <malloc.h>

#include "bench/support.h"
#include "engine/engine.h"
#include "engine_extras/looks/animator.h"
#include "foundation/platform.h"
#include "foundation/settings/development_settings.h"
#include "foundation/settings/runtime_settings.h"
#include "game/start.h"
#include "game_schema/definition.h"
#include "local/harness/simulated_connections.h"
#include "local/replication/server.h"
#include "packages/animals/animal_controller.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/sync/component_actions.h"
#include "toolkit/sync/tessary_sync.h"

/// What it costs that trainers and companions are networked, beside the same objects without their TessarySync.
namespace tessary::game {
namespace {

constexpr double objectsFrameSeconds = 1.0 / 60;
constexpr size_t figuresOfEachKind = 200;

double HeapInUse() {
    const auto heap = mallinfo2();
    // Large blocks are mapped outside the heap proper and counted in hblkhd alone, so both numbers
    // are needed.
    return static_cast<double>(heap.uordblks + heap.hblkhd);
}

/// The game in an empty scene, whose figures the benchmark moves itself.
class Stage {
public:
    // The templates are changed before anything is instantiated, so that every figure made later
    // has the changes. The settings belong to the process and are shared by all stages.
    explicit Stage(bool isNetworked) {
        Start(engine);
        RuntimeSettings::Instance().projectID.clear();
        RuntimeSettings::Instance().disableKeepAlive = true;
        engine.scenes.Create("Bench");
        if (isNetworked) bridge = engine.Create("Bridge").Add<TessaryBridge>();
        for (const auto& prefab : {trainer = Load("Trainer"), companion = Load("Sprig")}) {
            prefab->Get<TessarySync>()->componentActions.clear();
            prefab->Get<engine::AnimalController>()->SetEnabled(false);
            // This has to come last, as the actions are cleared on the very component that is
            // destroyed here.
            if (!isNetworked) engine::DestroyNow(*prefab->Get<TessarySync>());
        }
    }

    void Populate() {
        for (size_t i = 0; i < figuresOfEachKind; ++i)
            for (const auto& prefab : {trainer, companion})
                figures_.push_back(engine::Instantiate(prefab).Get<engine::Animator>());
    }
    /// Each walks its own circle, and its animator tells how fast.
    void Move() {
        // The stored angle grows by 0.01 a frame, which on a circle of 5 metres at 60 Hz is 3
        // metres per second. The local copy then runs 0.1 further for each figure, so that they
        // are spread around the circle.
        float angle = angle_ += 0.01f;
        for (const auto& figure : figures_) {
            angle += 0.1f;
            figure->GetTransform().SetPosition({5 * std::sin(angle), 0, 5 * std::cos(angle)});
            figure->GetTransform().SetRotation(glm::angleAxis(angle, Vector3(0, 1, 0)));
            figure->Set(engine::HashName("Vertical"), std::sin(angle));
        }
    }
    void RunFrame() {
        // The figures move first, so that the frame already works with their new places.
        Move();
        engine.RunFrame(objectsFrameSeconds);
    }

    // Declared before the references, so that it is destroyed after them.
    engine::Engine engine{{.content = Platform::Current().contentPath}};
    engine::Ref<TessaryBridge> bridge;
    engine::Ref<engine::SceneObject> trainer, companion;

private:
    engine::Ref<engine::SceneObject> Load(const std::string& name) {
        return engine.assets.Load<engine::SceneObject>("templates/" + name);
    }
    std::vector<engine::Ref<engine::Animator>> figures_;
    float angle_ = 0;
};

/// A server, a simulator and a client, in a time of their own.
class SharedStage {
public:
    // The server is a member declared earlier, so its port is known here. Only the owner connects
    // as a simulator. The 60 frames give both connections a second of simulated time to be made.
    SharedStage() {
        const EndpointData endpoint{.host = "127.0.0.1", .port = server_.UdpPort(), .region = "local"};
        owner.emplace(true).bridge->Connect(endpoint, ConnectionType::Simulator);
        visitor.emplace(true).bridge->Connect(endpoint);
        Run(60);
    }

    void RunServer() {
        // The shared clock moves only here, by a sixtieth of a second, so the speed of the machine
        // does not change how much time passes for the server.
        clock_->now += std::chrono::microseconds(16'667);
        server_.Update();
    }
    void Run(int frames) {
        while (frames-- > 0) {
            RunServer();
            owner->RunFrame();
            visitor->RunFrame();
        }
    }

private:
    std::shared_ptr<SettableClock> clock_ = std::make_shared<SettableClock>();
    const SimulatedConnections connections_{clock_};
    local::Server server_{
        {.definition = game_schema::definition, .secret = DevelopmentSettings::Load().LocalDevelopmentSecret},
        Logger(),
        clock_};

public:
    // Optional, because the constructor fills them once the server is there. Declared last, they
    // are also gone before the server is.
    std::optional<Stage> owner, visitor;
};

/// "bytes" is the memory of one object on both peers and the server together.
void FrameOfWalkingFigures(benchmark::State& state, bool isOwner) {
    SharedStage shared;
    // Read after both peers have connected, so that only what the figures add is counted.
    const double before = HeapInUse();
    shared.owner->Populate();
    // Twenty seconds, for the figures to reach the visitor and for buffers to grow to their
    // lasting size.
    shared.Run(1200);
    state.counters["bytes"] = (HeapInUse() - before) / (2 * figuresOfEachKind);
    // The owner makes 400 figures, so a smaller number tells that some have not arrived.
    state.counters["seen"] = static_cast<double>(shared.visitor->engine.scenes.FindAll<engine::Animator>().size());
    Stage &timed = isOwner ? *shared.owner : *shared.visitor, &other = isOwner ? *shared.visitor : *shared.owner;
    int64_t allocations = 0;
    for (auto _ : state) {
        // The server and the other peer have to run as well, or the timed one would have nothing
        // new to handle, but their time is left out.
        state.PauseTiming();
        shared.RunServer();
        other.RunFrame();
        state.ResumeTiming();
        // Subtracting the count before and adding it after leaves the difference: 1000 before and
        // 1012 after add 12. What the server and the other peer allocate is left out.
        allocations -= allocationCount;
        timed.RunFrame();
        allocations += allocationCount;
    }
    state.counters["allocs"] = benchmark::Counter(static_cast<double>(allocations), benchmark::Counter::kAvgIterations);
}
BENCHMARK_CAPTURE(FrameOfWalkingFigures, owner, true)->Unit(benchmark::kMicrosecond)->Iterations(2000);
BENCHMARK_CAPTURE(FrameOfWalkingFigures, visitor, false)->Unit(benchmark::kMicrosecond)->Iterations(2000);

void BareFrameOfWalkingFigures(benchmark::State& state) {
    Stage stage(false);
    const double before = HeapInUse();
    stage.Populate();
    for (int frame = 0; frame < 10; ++frame) stage.RunFrame();
    state.counters["bytes"] = (HeapInUse() - before) / (2 * figuresOfEachKind);
    const AllocationCounter allocations(state);
    for (auto _ : state) stage.RunFrame();
}
BENCHMARK(BareFrameOfWalkingFigures)->Unit(benchmark::kMicrosecond)->Iterations(2000);

/// "bytes" is the memory of one companion on the peer that has made it.
void MakeThousandCompanions(benchmark::State& state, bool isNetworked) {
    std::optional<SharedStage> shared;
    std::optional<Stage> alone;
    // Just one of the two worlds is built, and it lives in its optional until the benchmark ends.
    Stage& stage = isNetworked ? *shared.emplace().owner : alone.emplace(false);
    // Allocated before the heap is read, so that the list itself is not part of "bytes".
    std::vector<engine::Ref<engine::SceneObject>> made(1000);
    for (auto _ : state) {
        state.PauseTiming();
        const double before = HeapInUse();
        state.ResumeTiming();
        for (auto& object : made) object = engine::Instantiate(stage.companion);
        state.PauseTiming();
        // Each iteration overwrites the last, so the number reported is that of the final one.
        state.counters["bytes"] = (HeapInUse() - before) / static_cast<double>(made.size());
        // The reference is emptied before its object is destroyed, so that the list never refers
        // to a dead object.
        for (auto& object : made) engine::DestroyNow(*std::exchange(object, {}));
        if (isNetworked) {
            // Ten frames carry the removal to the server and the visitor, so that the next
            // iteration does not pay for it. Alone, no peer has to hear of it.
            shared->Run(10);
        } else {
            stage.RunFrame();
        }
        // The library expects the timer to run when an iteration ends.
        state.ResumeTiming();
    }
}
BENCHMARK_CAPTURE(MakeThousandCompanions, networked, true)->Unit(benchmark::kMillisecond)->Iterations(10);
BENCHMARK_CAPTURE(MakeThousandCompanions, bare, false)->Unit(benchmark::kMillisecond)->Iterations(10);

}  // namespace
}  // namespace tessary::game
