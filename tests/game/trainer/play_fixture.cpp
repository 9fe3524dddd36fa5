#include "tests/game/trainer/play_fixture.h"

#include "cloud/services/endpoint_records.h"
#include "foundation/platform.h"
#include "foundation/settings/simulator.h"
#include "game/player/aws_client.h"
#include "game/start.h"
#include "packages/dice.h"
#include "tests/local/replication/world.h"
#include "toolkit/bridge/tessary_bridge.h"

namespace tessary::game {
namespace {

std::unique_ptr<engine::Engine> EngineOfTheGame() {
    auto made = std::make_unique<engine::Engine>(engine::EngineSettings{.content = Platform::Current().contentPath});
    Start(*made);
    made->Get<engine::Dice>().Seed(1);
    return made;
}

}  // namespace

PlayTest::PlayTest() : systemServices_(std::make_unique<KestinServices>(KestinServices::Default())) {
    EngineConsole::SetSink([this](const ConsoleEntry& entry) {
        console_.emplace_back(entry.text);
        if (entry.type != ConsoleEntryType::Log) problems_.emplace_back(entry.text);
    });
    settings.disableKeepAlive = true;
    KestinServices& timers = KestinServices::Default();
    timers.SendTimerProvider = [time = clock] { return std::make_unique<SettableStopwatch>(time); };
    timers.ConnectionTimerProvider = timers.SendTimerProvider;
    eachFrame = [this] { RunEngines(); };
}

PlayTest::~PlayTest() {
    if (HasFailure()) std::cout << Join(console_, "\n") << LogText();
    services.Mend();
    game = nullptr;
    gameServer = nullptr;
    EXPECT_THAT(problems_, testing::IsEmpty());
    KestinServices::Default() = *systemServices_;
    EngineConsole::SetSink({});
}

void PlayTest::RunEngines() {
    clock->now += std::chrono::duration_cast<TimeSpan>(std::chrono::duration<double>(FrameSeconds));
    for (engine::Engine* each : {gameServer.get(), game.get()})
        if (each) each->RunFrame(FrameSeconds);
    AwsClient* const calls = gameServer ? gameServer->Find<AwsClient>() : nullptr;
    for (int turn = 0; calls && calls->RunningCalls() > services.HeldCount() && turn < 6000; ++turn)
        calls->Wait(std::chrono::milliseconds(5));
}

void PlayTest::StartGameServer() {
    SimulatorUtility::SetIsSimulator(true);
    gameServer = EngineOfTheGame();
    gameServer->Get<Deployment>().settings = deployment;
    gameServer->scenes.LoadNow("World");
    gameServer->scenes.FindFirst<TessaryBridge>()->JoinWorld(WorldData::GetLocalWorld(settings.localHost));
    SimulatorUtility::SetIsSimulator(false);
}

void PlayTest::StartPlayer() {
    game = nullptr;
    game = EngineOfTheGame();
    game->scenes.LoadNow("Client");
    Trainer().accountCreationEndpoint = accountEndpoint;
    player = std::make_unique<Visitor>(*game, [this] { Frame(); });
}

void PlayTest::StartPlaying() {
    StartGameServer();
    StartPlayer();
    player->SignIn("mira@example.com");
}

MPlayerController& PlayTest::Trainer() const { return *game->scenes.FindFirst<MPlayerController>(); }

engine::Ref<MPlayerController> PlayTest::TrainerAtServer() const {
    return gameServer->scenes.FindFirst<MPlayerController>();
}

size_t PlayTest::Told(std::string_view text) const {
    return std::ranges::count_if(console_, [&](const std::string& line) { return line.find(text) != line.npos; });
}

}  // namespace tessary::game
