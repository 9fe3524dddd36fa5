/*
 * Runs a game server and a player's game as two engines in one process, on one simulated clock.
 * The constructor installs RunPeers as eachFrame: it moves the clock on, runs the server before
 * the player, and then holds the frame in real time until pending calls are answered. Seed,
 * deployment and account endpoint are read when a peer starts, so a later change waits for the
 * next start.
 */
#include "local/harness/local_game.h"

#include <thread>

#include "cloud/services/endpoint_records.h"
#include "foundation/platform.h"
#include "foundation/settings/simulator.h"
#include "foundation/tasks/main_thread.h"
#include "game/find.h"
#include "game/service/aws_client.h"
#include "game/service/player_handler.h"
#include "game/start.h"
#include "local/harness/simulated_connections.h"
#include "packages/dice.h"
#include "toolkit/bridge/tessary_bridge.h"

namespace tessary::game {
namespace {

std::unique_ptr<engine::Engine> EngineOfTheGame(uint64_t seed) {
    auto made = std::make_unique<engine::Engine>(engine::EngineSettings{.content = Platform::Current().contentPath});
    Start(*made);
    made->Get<engine::Dice>().Seed(seed);
    return made;
}

}  // namespace

LocalGame::LocalGame(double frameSeconds) : frameSeconds(frameSeconds) {
    settings.disableKeepAlive = true;  // the keep-alive thread runs in real time
    connections_ = std::make_unique<SimulatedConnections>(clock);
    eachFrame = [this] { RunPeers(); };
}

LocalGame::~LocalGame() { EndPeers(); }

void LocalGame::EndPeers() {
    // The player goes first, while its server still exists. A second call finds nothing left, so
    // the destructor may repeat it.
    game = nullptr;
    gameServer = nullptr;
    killed_.clear();
}

void LocalGame::StartGameServer() {
    SimulatorUtility::SetIsSimulator(true);
    gameServer = EngineOfTheGame(seed);
    gameServer->Get<Deployment>().settings = deployment;
    gameServer->scenes.LoadNow("World");
    gameServer->scenes.FindFirst<TessaryBridge>()->JoinWorld(WorldData::GetLocalWorld(settings.localHost));
    // The flag is static and so shared by both engines; a player started later must not find it
    // set.
    SimulatorUtility::SetIsSimulator(false);
}

void LocalGame::KillGameServer() {
    gameServer->scenes.FindFirst<PlayerHandler>()->dryRun = true;
    // Moving leaves gameServer null, so RunPeers gives the killed engine no more frames.
    killed_.push_back(std::move(gameServer));
}

void LocalGame::StartPlayer() {
    // Assigning directly would build the new engine while the old one still existed.
    game = nullptr;
    game = EngineOfTheGame(seed);
    PreparePlayer(*game);
    game->scenes.LoadNow("Client");
    Trainer().accountCreationEndpoint = accountEndpoint;
    player = std::make_unique<ScriptedPlayer>(*game, [this] { Frame(); });
}

MPlayerController& LocalGame::Trainer() const { return *FindOne<MPlayerController>(*game); }

void LocalGame::RunPeers() {
    clock->now += std::chrono::duration_cast<TimeSpan>(std::chrono::duration<double>(frameSeconds));
    for (engine::Engine* peer : {gameServer.get(), game.get()})
        if (peer) RunFrameOf(*peer);
    AwaitAnswers();
}

void LocalGame::AwaitAnswers() {
    using namespace std::chrono;
    AwsClient* const calls = gameServer ? gameServer->Find<AwsClient>() : nullptr;
    const auto due = [&] { return (calls ? calls->RunningCalls() : 0) + (game && Trainer().IsCreatingAccount()); };
    // Two running calls and an account request make three; with one held back, the wait ends at
    // one. After 30 real seconds it gives up and the frame goes on.
    for (const auto end = steady_clock::now() + seconds(30); due() > HeldAnswers() && steady_clock::now() < end;) {
        if (calls && calls->RunningCalls() > 0) {
            calls->Wait(milliseconds(5));
        } else {
            std::this_thread::sleep_for(milliseconds(1));
        }
        MainThreadQueue::Instance().Drain();
    }
}

}  // namespace tessary::game
