// uses: display game

// The game, in all its roles: the scene World makes it the game server, the scene Client a player.

#include <thread>

#include "apps/grovlin/visitor.h"
#include "apps/output.h"
#include "cloud/services/endpoint_records.h"
#include "display/loudspeaker.h"
#include "display/window.h"
#include "engine_extras/sound/audio_clip.h"
#include "foundation/platform.h"
#include "foundation/program.h"
#include "foundation/random.h"
#include "foundation/settings/runtime_settings.h"
#include "foundation/settings/simulator.h"
#include "game/player/deployment_settings.h"
#include "game/start.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/shared_instances.h"

using namespace tessary;
using namespace tessary::engine;

namespace {

// Turns a stop signal into an orderly end: Quit lets the engine's loop return, so the caller
// cleans up as usual.
Routine QuitWhenAsked(Engine& engine) {
    co_await Until(&Program::IsStopping);
    engine.Quit();
}

void Begin(Engine& engine, std::string_view scene) {
    game::Start(engine);
    engine.scenes.LoadNow(scene);
    RoutineRunner::StartRoutine(engine, QuitWhenAsked(engine));
}

/// Until it is stopped or has no world any more.
void Serve(const std::string& deploymentFile, bool logsStats) {
    // The role is set before the engine exists, so that everything created with it or after it
    // already sees a simulator.
    SimulatorUtility::SetIsSimulator(true);
    // Declared before the engine, because the handlers below write to it and it must outlive them.
    std::string failure;
    Engine engine({.content = Platform::Current().contentPath});
    // The settings are in place before Begin loads the scene, so the scene's components find them
    // from the start.
    engine.Get<game::Deployment>().settings = game::DeploymentSettings::Load(
        deploymentFile.empty() ? game::DeploymentSettings::DefaultPath() : std::filesystem::path(deploymentFile));
    engine.Get<game::Deployment>().logsStats = logsStats;
    Begin(engine, "World");

    // LoadNow has finished loading the scene, so the bridge can be looked up at once. The scene
    // World must contain one.
    TessaryBridge& bridge = *engine.scenes.FindFirst<TessaryBridge>();
    // Keeps the first reason only, since a failure can bring further events with it. It does not
    // throw from inside the engine's event, but asks the engine to quit and leaves the throwing to
    // the end of Serve.
    const auto fail = [&](std::string why) {
        if (failure.empty()) failure = std::move(why);
        engine.Quit();
    };
    // Declared after the engine, so the subscriptions end before the engine and its bridge do. The
    // handlers are attached before the world is joined, so that an early failure is not missed.
    Subscriptions subscriptions;
    subscriptions.Listen(bridge.onConnectionError,
                         [&](auto, const ConnectionException& error) { fail(error.Message()); });
    subscriptions.Listen(bridge.onDisconnected, [&](auto, ConnectionCloseReason reason) {
        fail(Format("The connection has ended: {0}.", reason));
    });
    bridge.JoinWorld(WorldData::GetLocalWorld(RuntimeSettings::Instance().localHost));
    engine.Run();
    // When the program is being stopped, a lost connection is part of the end and no error.
    if (!failure.empty() && !Program::IsStopping()) throw Exception(failure);
}

/// Until the window is closed.
void Play(std::string_view scene) {
    Engine engine({.content = Platform::Current().contentPath});
    if (!engine.Get<Window>().Open()) throw Exception("There is no window to play in; try --walkthrough.");
    // Unlike the window, a loudspeaker that does not open is no reason to give up: the game then
    // runs without sound.
    engine.Get<Loudspeaker>().Open();
    Begin(engine, scene);
    // Making a track's samples takes most of a second, by which the first battle's music would be late.
    for (const auto& [path, track] : engine.assets.LoadAll<AudioClip>("Music"))
        engine.Get<Loudspeaker>().Prepare(*track);
    engine.Run();
}

/// A new player plays by himself, without a screen.
void WalkThrough(const std::filesystem::path& pictures) {
    Engine engine({.content = Platform::Current().contentPath});
    // A window is opened only if pictures are wanted; otherwise the walkthrough needs no means of
    // drawing.
    if (!pictures.empty() && !engine.Get<Window>().Open({.isOffscreen = true}))
        throw Exception("Nothing can be drawn.");
    Begin(engine, "Client");
    auto last = std::chrono::steady_clock::now();
    // The visitor receives a function that runs one frame, and calls it while he waits for
    // something. That replaces the engine's own loop and lets the story below read as plain steps.
    // When the engine quits, the exception leaves the story from whatever step it is in.
    game::Visitor visitor(engine, [&] {
        // 16667 microseconds are a sixtieth of a second. A slower frame is not followed by a wait,
        // and the engine is told the time that has really passed.
        std::this_thread::sleep_until(last + std::chrono::microseconds(16'667));
        const auto now = std::chrono::steady_clock::now();
        if (!engine.RunFrame(std::chrono::duration<double>(now - std::exchange(last, now)).count()))
            throw Exception("The walkthrough was stopped.");
    });
    visitor.onScene = [&](std::string_view name) {
        if (!pictures.empty()) engine.Get<Window>().TakePicture().Save(pictures / Format("{0}.png", name));
    };
    // The coins are read from the screen after the step has been taken, so each line shows its
    // effect on them.
    const auto tell = [&](std::string_view what) {
        Say("> {0} He has {1} coins.", what, visitor.Read("Trainer/coinsText"));
    };

    // A new address for each run makes the sign-in create a new account, which the quest and the
    // first purchase start from.
    visitor.SignIn(Format("visitor-{0}@example.com", NewGuid().substr(0, 6)));
    tell(visitor.Read("Trainer/playerName") + " has an account and a companion.");
    visitor.AskForTheQuest();
    tell("The guide has given him the quest " + visitor.Read("mobileCanvas/Quest Tracker/Text_Title") + ".");
    visitor.BuyAnApple();
    tell("He has bought an apple: " + visitor.Read("NotificationManager/QuestNotif/Text_Title"));
    visitor.WinAFight();
    tell("His companion has beaten a Mossback, and has level " + visitor.Read("Companion/companionLevelText") + ".");
    visitor.FetchTheApple();
    tell("He has found another apple.");
    visitor.Feed();
    tell("He has fed his companion. In his bag: " + visitor.LookIntoTheBag() + ".");
}

}  // namespace

int main() {
    SendConsoleToOutput();
    std::string scene = "Client", deployment, pictures;
    bool logsStats = false, isWalkthrough = false;
    Program program("The game: a player, who finds his world in the cloud, or the game server of the local world.");
    program.Option("--scene NAME", "Client for a player, World for the game server, Avatars for their room", scene)
        .Option("--deployment FILE", "the game server's services and secrets (default: in the data folder)", deployment)
        .Option("--log-stats", "the game server also logs each report of a companion's Health", logsStats)
        .Option("--walkthrough", "a new player plays by himself, without a window", isWalkthrough)
        .Option("--pictures FOLDER", "where the walkthrough saves what he sees", pictures);
    return program.CatchStopSignals().Run([&] {
        // Checked before any engine is created, so a mistyped scene costs no start of the game.
        if (scene != "Client" && scene != "World" && scene != "Avatars")
            throw UsageException("The scene is Client, World or Avatars.");
        // The order of the tests decides: World ignores --walkthrough, and a walkthrough loads the
        // scene Client even if Avatars was asked for.
        scene == "World" ? Serve(deployment, logsStats) : isWalkthrough ? WalkThrough(pictures) : Play(scene);
        return 0;
    });
}
