/*
 * Builds a world of 200 signed-in players and measures what a frame of the game server takes, with
 * the players trading or standing still, and how long the text of 1000 player records takes.
 * CrowdedWorld holds the game server, one client with all the trainers, a local server between
 * them and scripted services, all on one simulated clock. Its constructor signs everyone in step
 * by step, with a pause after each step. Then the benchmark calls Play, RunOthers and
 * RunGameServer in that order, and only the last is measured.
 */
#include <ctime>
#include <nlohmann/json.hpp>

#include "bench/support.h"
#include "engine/engine.h"
#include "engine_extras/looks/terrain.h"
#include "foundation/platform.h"
#include "foundation/settings/development_settings.h"
#include "foundation/settings/runtime_settings.h"
#include "game/service/aws_client.h"
#include "game/service/player_handler.h"
#include "game/start.h"
#include "game/trainer/dialogue_sync.h"
#include "game_schema/definition.h"
#include "local/harness/scripted_services.h"
#include "local/harness/simulated_connections.h"
#include "local/replication/server.h"
#include "packages/animals/animal_controller.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/sync/component_actions.h"
#include "toolkit/sync/tessary_sync.h"

/// What signed-in players cost the game server, and what a snapshot costs beside the bare dump of its data.
namespace tessary::game {
namespace {

// CPU time of the calling thread, so waiting and the work of other threads are not in it.
double ThreadSeconds() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

/// The scene World, and one client that holds all trainers, each with an account and a companion.
class CrowdedWorld {
public:
    static constexpr size_t Players = 200;
    static constexpr int FramesPerSecond = 60;

    CrowdedWorld() {
        EngineConsole::SetSink([](const ConsoleEntry&) {});
        for (auto* game : {&gameServer, &client_}) Start(*game);
        RuntimeSettings::Instance().projectID.clear();
        RuntimeSettings::Instance().disableKeepAlive = true;
        // Set before the scene is loaded, so that its objects find the scripted services from the
        // start.
        gameServer.Get<Deployment>().settings = services.Settings();
        gameServer.scenes.LoadNow("World");
        // The client's scene is made empty, so the heights of the ground come from the game
        // server's.
        terrain_ = gameServer.scenes.FindFirst<engine::Terrain>();
        client_.scenes.Create("Bench");
        client_.Create("Dialogue").Add<GvlDialogueSync>();
        const EndpointData endpoint{.host = "127.0.0.1", .port = server_.UdpPort(), .region = "local"};
        gameServer.scenes.FindFirst<TessaryBridge>()->Connect(endpoint, ConnectionType::Simulator);
        // A player may not have that many trainers.
        client_.Create("Bridge").Add<TessaryBridge>().Connect(endpoint, ConnectionType::Simulator);
        // The client's scene has no PlayerHandler of its own. It has to arrive over the connection
        // before it can be found below.
        Settle(1);
        service_ = client_.scenes.FindFirst<PlayerHandler>();
        AddPlayers();
    }
    ~CrowdedWorld() { EngineConsole::SetSink({}); }

    /// Each player walks in a circle, and buys something and changes a variable every five seconds.
    void Play() {
        ++frame_;
        for (size_t i = 0; i < Players; ++i) {
            Place(i);
            // The index shifts each player's turn: player 0 acts in frame 300, player 1 in frame
            // 299. With 200 players and 300 frames, no more than one acts in a frame, and the load
            // is even.
            if ((frame_ + i) % (5 * FramesPerSecond) != 0) continue;
            Ask<&PlayerHandler::BuyItem>(trainers_[i], "apple1", "Apple", 5, 1);
            // The frame number makes each value a new one, so no update repeats what is already
            // stored.
            Ask<&PlayerHandler::UpdateQuestVariable>(trainers_[i], "var#steps", ToText(frame_));
        }
    }
    /// All of a frame but the game server's.
    void RunOthers() {
        // The clock moves first, then the client sends and the server passes on, so that the game
        // server can get the messages in the same step.
        clock_->now += std::chrono::microseconds(16'667);
        client_.RunFrame(1.0 / FramesPerSecond);
        server_.Update();
    }
    void RunGameServer() { gameServer.RunFrame(1.0 / FramesPerSecond); }
    /// Time stands still while an answer is due.
    void Settle(int seconds) {
        for (int frame = 0; frame < seconds * FramesPerSecond; ++frame) {
            RunOthers();
            RunGameServer();
            // Waits in real time for all running calls before the simulated clock goes on, so that
            // the setup does not depend on how fast the answers come. The measured loop does not
            // wait like this.
            for (auto& aws = gameServer.Get<AwsClient>(); aws.RunningCalls() > 0;)
                aws.Wait(std::chrono::milliseconds(5));
        }
    }

private:
    template <auto command>
    void Ask(auto&&... arguments) {
        // Sent through the client's copy of the PlayerHandler, and only to the peer that has
        // authority over it.
        service_->GetObject().Get<TessarySync>()->SendOrderedCommand<command>(service_, MessageTarget::AuthorityOnly,
                                                                              arguments...);
    }

    void AddPlayers() {
        const auto prefab = client_.assets.Load<engine::SceneObject>("templates/Trainer");
        prefab->Get<TessarySync>()->componentActions.clear();
        // Place sets the positions, so the controller must not move the trainers as well.
        prefab->Get<engine::AnimalController>()->SetEnabled(false);
        for (size_t i = 0; i < Players; ++i) {
            trainers_.push_back(engine::Instantiate(prefab).Get<TessarySync>());
            Place(i);
        }
        // The trainers must be known to the game server before a command can refer to them.
        Settle(5);
        for (size_t i = 0; i < Players; ++i) {
            const std::string email = Format("player{0}@example.com", i);
            // The account has to exist before the login asks for it.
            services.AddAccount(email, "password");
            Ask<&PlayerHandler::PlayerLogin>(trainers_[i]->GetObject(), email, "password");
        }
        // The companions are asked for only after the logins have had time to be answered.
        Settle(5);
        for (size_t i = 0; i < Players; ++i) {
            Place(i);
            Ask<&PlayerHandler::SpawnCompanion>(trainers_[i]->GetObject());
        }
        Settle(25);
    }

    void Place(size_t player) {
        // The circle has a radius of 6 and the angle grows by 0.6 a second, which makes 3.6 metres
        // per second. Starting from the player's number keeps neighbours out of step.
        const float angle = static_cast<float>(player) + static_cast<float>(frame_) * 0.01f;
        // All over the safe zone, in 10 rows of 20.
        const float x = 340 + 13 * static_cast<float>(player % 10) + 6 * std::sin(angle);
        // Player 37 circles around x = 340 + 13 * 7 = 431 and z = 420 + 5 * 3 = 435.
        const float z = 420 + 5 * static_cast<float>(player / 10) + 6 * std::cos(angle);
        trainers_[player]->GetTransform().SetPosition({x, terrain_->Height(x, z), z});
        // The controller is disabled, so it is told that the trainer stands on the ground.
        trainers_[player]->GetObject().Get<engine::AnimalController>()->SetGrounded(true);
    }

    std::shared_ptr<SettableClock> clock_ = std::make_shared<SettableClock>();
    const SimulatedConnections connections_{clock_};
    local::Server server_{
        {.definition = game_schema::definition, .secret = DevelopmentSettings::Load().LocalDevelopmentSecret},
        Logger(),
        clock_};
    engine::Engine client_{{.content = Platform::Current().contentPath}};
    engine::Ref<engine::Terrain> terrain_;
    engine::Ref<PlayerHandler> service_;
    std::vector<engine::Ref<TessarySync>> trainers_;
    size_t frame_ = 0;

public:
    // Declared before the game server, so that it is still there while the game server is
    // destroyed.
    ScriptedServices services;
    engine::Engine gameServer{{.content = Platform::Current().contentPath}};
};

/// A frame of the game server, over 30 seconds of the game. "usPerPlayerSecond" and "longestMs" are its CPU time.
void FrameOfTheGameServer(benchmark::State& state, bool isPlayed) {
    CrowdedWorld world;
    // Uploads made during the setup are subtracted at the end.
    const size_t uploadsBefore = world.services.CountOf("PutItem");
    double total = 0, longest = 0;
    int64_t allocations = 0;
    for (auto _ : state) {
        if (isPlayed) world.Play();
        world.RunOthers();
        // Only what is allocated during the game server's frame is left after the addition below.
        allocations -= allocationCount;
        const double start = ThreadSeconds();
        world.RunGameServer();
        const double seconds = ThreadSeconds() - start;
        allocations += allocationCount;
        state.SetIterationTime(seconds);
        total += seconds;
        longest = std::max(longest, seconds);
    }
    const auto frames = static_cast<double>(state.iterations());
    // A number below 200 tells that some logins have failed, while the time is still divided by
    // all 200.
    state.counters["players"] =
        static_cast<double>(world.gameServer.scenes.FindFirst<PlayerHandler>()->ConnectedPlayerCount());
    state.counters["uploads"] = static_cast<double>(world.services.CountOf("PutItem") - uploadsBefore);
    // The mean time of a frame, times 60 frames, shared among the players: a mean of 2 ms gives
    // 2000 * 60 / 200 = 600 µs.
    state.counters["usPerPlayerSecond"] = 1e6 * total / frames * CrowdedWorld::FramesPerSecond / CrowdedWorld::Players;
    state.counters["longestMs"] = 1e3 * longest;
    state.counters["allocs"] = static_cast<double>(allocations) / frames;
}
BENCHMARK_CAPTURE(FrameOfTheGameServer, walkingAndTrading, true)
    ->Unit(benchmark::kMicrosecond)
    ->UseManualTime()
    ->Iterations(1800);
BENCHMARK_CAPTURE(FrameOfTheGameServer, standing, false)
    ->Unit(benchmark::kMicrosecond)
    ->UseManualTime()
    ->Iterations(1800);

void TextOfThousandRecords(benchmark::State& state, bool isBare) {
    PlayerRecords records;
    for (int32_t i = 0; i < 1000; ++i) {
        PlayerRecord& record = records.FindOrAdd(Format("player{0}@example.com", i));
        // The offset differs from record to record, so the numbers have many different digits to
        // be written.
        record.SetPosition(Vector3(420.1f, 1.98f, 465.7f) + 0.37f * static_cast<float>(i));
        for (const char* id : {"coin1", "apple1", "gem1", "greenleaf"}) record.AddItem(id, i);
        record.SetValue(PlayerRecord::Quests, "var#main.progress", "2");
        record.SetValue(PlayerRecord::Quests, "quest#First Steps", "Success");
        record.SetFloat(PlayerRecord::Health, 61.5f);
        record.SetFloat(PlayerRecord::Mana, 100);
        record.SetInteger(PlayerRecord::Experience, i);
    }
    // Parsed from the saved text, so both variants write the same data, and the difference is what
    // Save does beyond a dump.
    const Json bare = Json::parse(records.Save());
    for (auto _ : state) benchmark::DoNotOptimize(isBare ? bare.dump() : records.Save());
}
BENCHMARK_CAPTURE(TextOfThousandRecords, saved, false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(TextOfThousandRecords, bareDump, true)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tessary::game
