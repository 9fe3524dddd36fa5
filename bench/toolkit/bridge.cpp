#include <malloc.h>

#include "bench/support.h"
#include "core/client_core.h"
#include "engine/engine.h"
#include "foundation/settings/development_settings.h"
#include "foundation/settings/runtime_settings.h"
#include "interpolation/interpolation_settings.h"
#include "local/harness/simulated_connections.h"
#include "local/replication/server.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"
#include "toolkit/toolkit.h"

/// What the toolkit costs for many objects: a frame in which they rest, one in which they move, and joining their
/// world.
namespace tessary {
namespace {

constexpr double frameSeconds = 1.0 / 60;

/// An engine with a bridge and one template.
struct BridgedGame {
    BridgedGame() {
        Toolkit::Start(engine);
        engine.scenes.Create("Bench");
        bridge = engine.Create("Bridge").Add<TessaryBridge>();
        bridge->enableClientConnections = false;
        config = engine.assets.Load<TessarySyncConfig>("examples/BallConfig");
        engine.Get<TessarySyncConfigRegistry>().Register(config);
    }
    void SyncPlacement() {
        TessarySync& prefab = *config->Provider()->LoadAsset(config->ID());
        for (const char* name : {"tessaryPosition", "tessaryRotation", "tessaryLocalScale"})
            prefab.bindings.Bind(prefab, name).interpolationSettings = InterpolationSettings::CreateDefault(engine);
    }
    engine::Engine engine{{.content = Platform::Current().contentPath}};
    engine::Ref<TessaryBridge> bridge;
    engine::Ref<TessarySyncConfig> config;
};

/// A server with a game that has so many entities, and a second game that is still to join, in a time of their own.
class BridgedWorld {
public:
    explicit BridgedWorld(size_t count, bool syncsPlacement = false) {
        settings_.OnEnable();
        settings_.disableKeepAlive = true;
        owner.emplace();
        visitor.emplace();
        if (syncsPlacement) {
            owner->SyncPlacement();
            visitor->SyncPlacement();
        }
        for (size_t i = 0; i < count; ++i) owner->config->GetInstance();
        Connect(*owner);
        Connect(*visitor);
        while (visitor->bridge->EntityCount() < count) RunFrame();
    }

    void Connect(BridgedGame& game) {
        game.bridge->Connect({.host = "127.0.0.1", .port = server_.UdpPort(), .region = "local"});
    }
    void RunServer() {
        clock_->now += std::chrono::microseconds(16'667);
        server_.Update();
    }
    /// Runs one frame of every peer except the visitor.
    void RunOthers() {
        RunServer();
        owner->engine.RunFrame(frameSeconds);
    }
    void RunFrame() {
        RunOthers();
        visitor->engine.RunFrame(frameSeconds);
    }

private:
    RuntimeSettings settings_;
    std::shared_ptr<SettableClock> clock_ = std::make_shared<SettableClock>();
    const SimulatedConnections connections_{clock_};
    local::Server server_{{.secret = DevelopmentSettings::Load().LocalDevelopmentSecret}, Logger(), clock_};

public:
    std::optional<BridgedGame> owner, visitor;
};

/// The whole frame of a game that has 10,000 objects of another peer: four stages over each of them.
void FrameOverBoundObjects(benchmark::State& state) {
    BridgedWorld world(10'000);
    int64_t allocations = 0;
    for (int frame = 0; frame < 120; ++frame) world.RunFrame();
    for (auto _ : state) {
        state.PauseTiming();
        world.RunOthers();
        state.ResumeTiming();
        const int64_t before = allocationCount;
        world.visitor->engine.RunFrame(frameSeconds);
        allocations += allocationCount - before;
    }
    state.counters["allocs"] = benchmark::Counter(static_cast<double>(allocations), benchmark::Counter::kAvgIterations);
    state.counters["objects"] = static_cast<double>(world.visitor->bridge->EntityCount());
}
BENCHMARK(FrameOverBoundObjects)->Unit(benchmark::kMicrosecond)->Iterations(2000);

/// The whole frame of one of the two games while 200 objects move and turn.
void FrameOverMovingObjects(benchmark::State& state, bool isOwner) {
    BridgedWorld world(200, true);
    const auto objects = world.owner->engine.scenes.FindAll<TessarySync>();
    engine::Engine& timed = (isOwner ? world.owner : world.visitor)->engine;
    engine::Engine& other = (isOwner ? world.visitor : world.owner)->engine;
    float angle = 0;
    const auto runOthers = [&] {
        angle += 0.01f;
        for (const auto& object : objects) {
            object->SetTessaryPosition({std::sin(angle), 0, std::cos(angle)});
            object->SetTessaryRotation(glm::angleAxis(angle, Vector3(0, 1, 0)));
        }
        world.RunServer();
        other.RunFrame(frameSeconds);
    };
    for (int frame = 0; frame < 1200; ++frame) {
        runOthers();
        timed.RunFrame(frameSeconds);
    }
    int64_t allocations = 0;
    for (auto _ : state) {
        state.PauseTiming();
        runOthers();
        state.ResumeTiming();
        const int64_t before = allocationCount;
        timed.RunFrame(frameSeconds);
        allocations += allocationCount - before;
    }
    state.counters["allocs"] = benchmark::Counter(static_cast<double>(allocations), benchmark::Counter::kAvgIterations);
}
BENCHMARK_CAPTURE(FrameOverMovingObjects, owner, true)->Unit(benchmark::kMicrosecond)->Iterations(2000);
BENCHMARK_CAPTURE(FrameOverMovingObjects, visitor, false)->Unit(benchmark::kMicrosecond)->Iterations(2000);

/// The longest frame of a game in which the maker of 1,000 objects leaves. They form one chain of parents or, as the
/// baseline, stand alone.
void LongestFrameWhenTheirMakerLeaves(benchmark::State& state, bool isChain, bool preservesChildren) {
    for (auto _ : state) {
        BridgedWorld world(1'000, true);
        const auto objects = world.owner->engine.scenes.FindAll<TessarySync>();
        for (size_t i = 1; isChain && i < objects.size(); ++i)
            objects[i]->GetTransform().SetParent(objects[i - 1]->GetTransform());
        for (const auto& copy : world.visitor->engine.scenes.FindAll<TessarySync>())
            copy->preserveChildren = preservesChildren;
        for (int frame = 0; frame < 600; ++frame) world.RunFrame();

        world.owner->bridge->Disconnect();
        std::chrono::duration<double> longest{0};
        while (world.visitor->engine.scenes.FindFirst<TessarySync>()) {
            world.RunServer();
            const auto start = std::chrono::steady_clock::now();
            world.visitor->engine.RunFrame(frameSeconds);
            longest = std::max<std::chrono::duration<double>>(longest, std::chrono::steady_clock::now() - start);
        }
        state.SetIterationTime(longest.count());
    }
}
void OnceInMilliseconds(benchmark::internal::Benchmark* run) {
    run->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(1);
}
BENCHMARK_CAPTURE(LongestFrameWhenTheirMakerLeaves, alone, false, false)->Apply(OnceInMilliseconds);
BENCHMARK_CAPTURE(LongestFrameWhenTheirMakerLeaves, chain, true, false)->Apply(OnceInMilliseconds);
BENCHMARK_CAPTURE(LongestFrameWhenTheirMakerLeaves, preservingChain, true, true)->Apply(OnceInMilliseconds);

struct BareObject {
    virtual ~BareObject() = default;
    virtual void Step() = 0;
};
/// There are two types so that the compiler cannot devirtualise the call.
template <int Stride>
struct BareCounter final : BareObject {
    [[gnu::noinline]] void Step() override { steps += Stride; }
    int64_t steps = 0;
};

void BareLoopOfAsManyVirtualCalls(benchmark::State& state) {
    std::vector<std::unique_ptr<BareObject>> objects(10'000);
    for (auto& object : objects) object = std::make_unique<BareCounter<1>>();
    objects.back() = std::make_unique<BareCounter<2>>();
    for (auto _ : state)
        for (int stage = 0; stage < 4; ++stage)
            for (const auto& object : objects) object->Step();
}
BENCHMARK(BareLoopOfAsManyVirtualCalls)->Unit(benchmark::kMicrosecond);

/// The frames of a game in which entities arrive, from its connect until it has all objects; the network's part is in
/// it. They come a packet at a time, so the stages run only as far as Receive. "kept" is the memory that a visit
/// leaves behind.
void JoinAWorld(benchmark::State& state) {
    const auto count = static_cast<size_t>(state.range(0));
    BridgedWorld world(count);
    BridgedGame& game = *world.visitor;
    const auto leave = [&] {
        game.bridge->Disconnect();
        for (int frame = 0; frame < 30; ++frame) world.RunFrame();
        const auto heap = mallinfo2();
        return static_cast<double>(heap.uordblks + heap.hblkhd);
    };
    std::vector<double> memory{leave()};
    memory.reserve(static_cast<size_t>(state.max_iterations) + 1);
    for (auto _ : state) {
        world.Connect(game);
        while (game.bridge->EntityCount() < count) {
            state.PauseTiming();
            game.bridge->Client()->UpdateSending();
            for (int frame = 0; frame < 3; ++frame) world.RunOthers();
            state.ResumeTiming();
            game.bridge->ReceiveFromNetwork();
        }
        state.PauseTiming();
        memory.push_back(leave());
        state.ResumeTiming();
    }
    state.counters["kept"] = (memory.back() - memory[memory.size() - 6]) / 5;  // once the lists have their sizes
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(JoinAWorld)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond)->Iterations(10);

void BareCopiesOfAsManyTemplates(benchmark::State& state) {
    engine::Engine engine({.content = Platform::Current().contentPath});
    Toolkit::Start(engine);
    const auto prefab = engine.assets.Load<engine::SceneObject>("examples/Ball");
    prefab->Get<TessarySync>()->SetEnabled(false);
    for (auto _ : state) {
        const engine::Scene scene = engine.scenes.Create("Bench");
        for (int64_t i = 0; i < state.range(0); ++i) engine::Instantiate(prefab);
        state.PauseTiming();
        engine.scenes.Unload(scene);
        engine.RunFrame(frameSeconds);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(BareCopiesOfAsManyTemplates)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond)->Iterations(10);

}  // namespace
}  // namespace tessary
