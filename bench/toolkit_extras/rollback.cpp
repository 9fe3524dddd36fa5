/*
 * Measures a fixed step of a race with rollback and, as a baseline, the bare calls of Simulate and
 * CreateState for as many frames. RaceTrack first joins all players to a local server from one
 * engine, then keeps the race of the last player. After that its Step alone moves things on: it
 * hands over the inputs of the others, as late as asked, and advances the network time. Both
 * benchmarks run 200 steps before timing.
 */
#include <thread>

#include "bench/support.h"
#include "core/client_core.h"
#include "examples/rollback_game.h"
#include "foundation/settings/development_settings.h"
#include "foundation/settings/runtime_settings.h"
#include "local/replication/server.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/input/input_manager.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"
#include "toolkit/toolkit.h"

/// What a fixed step of a rollback simulation costs, beside the calls of the game that it makes. The arguments are the
/// players, and the frames by which the inputs of the others are late.
namespace tessary {
namespace {

// The using declarations make both functions public here, so that the baseline can call them
// directly.
struct MeasuredRace final : Race {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<MeasuredRace, Race>("MeasuredRace");
        return info;
    }
    using Race::CreateState;
    using Race::Simulate;
};

/// One player's race after so many have joined. From then on the network rests, and the inputs are handed over here.
class RaceTrack {
public:
    explicit RaceTrack(size_t players) {
        settings_.OnEnable();
        engine::RegisterClasses({&MoveCarrier::Class()});
        Toolkit::Start(engine_);
        const auto config = engine_.assets.Load<TessarySyncConfig>("examples/RacerConfig");
        engine_.Get<TessarySyncConfigRegistry>().Register(config);
        Race::RegisterScript(engine_);
        // Each player has a scene and a bridge of its own. The member is overwritten in each
        // round, so in the end it refers to the last player, whose object gets the race.
        for (size_t i = 0; i < players; ++i) {
            engine_.scenes.SetActive(engine_.scenes.Create(ToText(i)));
            bridge = engine_.Create("Bridge").Add<TessaryBridge>();
            bridge->controlTimeScale = false;
            bridge->ClientConnectionEntry = config;
            bridge->Connect({.host = "127.0.0.1", .port = server_.UdpPort(), .region = "local"});
        }
        race = bridge->GetObject().Add<MeasuredRace>();
        race->keepsHistory = false;
        while (race->AllClients().size() < players) {
            server_.Update();
            engine_.RunFrame(0.005);
            // The sleep is as long as the frame, so the engine's time keeps roughly to real time
            // while the connections are being made.
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        bridge->NetworkTime()->MultiClientMode = false;
        // Step adds to this value, so the network time goes on from the engine's time instead of
        // starting again at zero.
        seconds_ = engine_.clock.UnscaledTime();
        nextFrame_ = bridge->ClientFixedSimulationFrame() + 1;
        for (const auto& client : race->AllClients())
            if (!client->IsMyConnection) client->Sync()->Input()->Buffer()->BeginRowAfter(nextFrame_ - 1);
        // A negative lateness hands inputs over in advance: at frame 100 the first call supplies
        // frames 101 to 111.
        for (int step = 0; step < 10; ++step) Step(-10);  // so that there are snapshots to go back to
    }

    /// Each move differs from the one before, so one that is late was mispredicted.
    void Step(int64_t framesLate) {
        // With the current frame at 100, a lateness of 0 supplies inputs up to frame 101 and one
        // of 15 up to frame 86. nextFrame_ only grows, so each frame is handed over once and in
        // order, and nothing is handed over while the limit is behind it.
        for (; nextFrame_ <= bridge->ClientFixedSimulationFrame() + 1 - framesLate; ++nextFrame_) {
            move_[0] = static_cast<int32_t>(nextFrame_ % 2);
            for (const auto& client : race->AllClients())
                if (!client->IsMyConnection) client->Sync()->Input()->HandleInputReceived(move_, nextFrame_);
        }
        bridge->InputManager()->Update();
        bridge->NetworkTime()->Step(seconds_ += bridge->NetworkTime()->FixedTimeStep);
    }

private:
    // Members are destroyed from last to first: the references go before the engine, and the
    // engine before the server to which its bridges connect.
    RuntimeSettings settings_;
    local::Server server_{{.secret = DevelopmentSettings::Load().LocalDevelopmentSecret}, Logger()};
    engine::Engine engine_{{.content = Platform::Current().contentPath}};
    InputRecord move_{0};
    int64_t nextFrame_ = 0;
    double seconds_ = 0;

public:
    engine::Ref<TessaryBridge> bridge;
    engine::Ref<MeasuredRace> race;
};

void SimulationStep(benchmark::State& state) {
    RaceTrack track(static_cast<size_t>(state.range(0)));
    int64_t framesAgain = 0;
    const Subscription rollbacks =
        track.race->onRollback.Subscribe([&](int64_t from, int64_t to) { framesAgain += from - to - 1; });
    // The constructor supplied inputs ahead, so lateness takes effect after a delay. If a step
    // advances one frame, a lateness of 30 needs about 40 steps, well within these 200.
    for (int step = 0; step < 200; ++step) track.Step(state.range(1));
    framesAgain = 0;
    {
        // The block ends the counter's life right after the loop, so the lines below do not add to
        // its allocations.
        const AllocationCounter allocations(state);
        for (auto _ : state) track.Step(state.range(1));
    }
    state.counters["again"] = benchmark::Counter(static_cast<double>(framesAgain), benchmark::Counter::kAvgIterations);
}

void BareSimulateAndCreateState(benchmark::State& state) {
    RaceTrack track(static_cast<size_t>(state.range(0)));
    for (int step = 0; step < 200; ++step) track.Step(state.range(1));
    const int64_t current = track.bridge->ClientFixedSimulationFrame();
    for (auto _ : state) {
        // Both ends are included, so a lateness of 15 gives 16 frames and one of 0 gives a single
        // frame. The current frame stays the same throughout the timing.
        for (int64_t frame = current - state.range(1); frame <= current; ++frame) {
            track.race->Simulate(frame);
            benchmark::DoNotOptimize(track.race->CreateState());
        }
    }
}

void RaceSizes(benchmark::internal::Benchmark* benchmark) {
    // Gives six pairs of players and lateness, each with a fixed number of iterations.
    benchmark->ArgsProduct({{4, 16}, {0, 15, 30}})->Iterations(20'000);
}
BENCHMARK(SimulationStep)->Apply(RaceSizes);
BENCHMARK(BareSimulateAndCreateState)->Apply(RaceSizes);

}  // namespace
}  // namespace tessary
