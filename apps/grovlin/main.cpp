// The game, in all its roles: the scene World makes it the game server, the scene Client a player.

#include <thread>

#include "apps/grovlin/alone.h"
#include "cloud/services/endpoint_records.h"
#include "display/loudspeaker.h"
#include "display/window.h"
#include "engine_extras/sound/audio_clip.h"
#include "foundation/file_lock.h"
#include "foundation/output.h"
#include "foundation/platform.h"
#include "foundation/program.h"
#include "foundation/random.h"
#include "foundation/settings/runtime_settings.h"
#include "foundation/settings/simulator.h"
#include "game/service/deployment_settings.h"
#include "game/start.h"
#include "game/trainer/sign_in.h"
#include "game/trainer/trainer.h"
#include "game/world/background_music.h"
#include "local/harness/scripted_player.h"
#include "local/harness/story.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/shared_instances.h"

using namespace tessary;
using namespace tessary::engine;

namespace {

Routine QuitWhenAsked(Engine& engine) {
    co_await Until(&Program::IsStopping);
    engine.Quit();
}

Routine QuitAfter(int32_t frames, Engine& engine, std::string title) {
    while (engine.clock.FrameCount() < frames) co_await NextFrame();
    if (engine.Get<Window>().IsOpen()) Say("> The window \"{0}\" has shown {1} frames.", title, frames);
    engine.Quit();
}

/// Addresses from the command line. Each replaces the one in the content.
struct Addresses {
    uint16_t worldPort = 0;
    std::string accounts;
};

void Begin(Engine& engine, std::string_view scene, const Addresses& addresses) {
    game::Start(engine);
    if (addresses.worldPort != 0) RuntimeSettings::Instance().localWorldUDPPort = addresses.worldPort;
    engine.scenes.LoadNow(scene);
    const auto trainer = engine.scenes.FindFirst<game::MPlayerController>();
    if (trainer && !addresses.accounts.empty()) trainer->accountCreationEndpoint = addresses.accounts;
    RoutineRunner::StartRoutine(engine, QuitWhenAsked(engine));
}

/// Locks the data folder against a second game server, which would replace the records that the first one stores.
/// Returns null if that folder cannot be written, because the records may be elsewhere.
std::unique_ptr<FileLock> ExcludeOtherGameServers() {
    const std::filesystem::path& data = Platform::Current().persistentDataPath;
    try {
        if (auto lock = FileLock::TryTake(data / "game_server.lock")) return lock;
    } catch (const IOException& error) {
        EngineConsole::Warning(Format("A second game server would not be refused. {0}", error.Message()));
        return nullptr;
    }
    throw Exception(Format("Another game server uses {0}. Stop it first.", data.string()));
}

/// Runs the game server until it is stopped or its world has closed.
void Serve(const std::string& deploymentFile, bool logsStats, const Addresses& addresses) {
    const auto lock = ExcludeOtherGameServers();  // outlives the engine, which stores the last changes
    SimulatorUtility::SetIsSimulator(true);
    std::string failure;
    Engine engine({.content = Platform::Current().contentPath});
    engine.Get<game::Deployment>().settings = game::DeploymentSettings::Load(
        deploymentFile.empty() ? game::DeploymentSettings::DefaultPath() : std::filesystem::path(deploymentFile));
    engine.Get<game::Deployment>().logsStats = logsStats;
    Begin(engine, "World", addresses);

    TessaryBridge& bridge = *engine.scenes.FindFirst<TessaryBridge>();
    const auto fail = [&](std::string why) {
        if (failure.empty()) failure = std::move(why);
        engine.Quit();
    };
    Subscriptions subscriptions;
    subscriptions.Listen(bridge.onConnectionError, [&](auto, const ConnectionException& error) {
        const auto* const denial = dynamic_cast<const ConnectionDeniedException*>(&error);
        fail(denial ? Format("The world has ended the connection: {0}.", denial->CloseReason())
                    : Format("The world at port {0} cannot be reached: {1}.",
                             RuntimeSettings::Instance().localWorldUDPPort, error.Message()));
    });
    subscriptions.Listen(bridge.onDisconnected, [&](auto, ConnectionCloseReason reason) {
        fail(Format("The connection has ended: {0}.", reason));
    });
    bridge.JoinWorld(WorldData::GetLocalWorld(RuntimeSettings::Instance().localHost));
    Say("serving the game");
    engine.Run();
    if (engine.Get<game::Deployment>().hasLastSnapshotFailed)
        throw IOException("The last snapshot could not be saved. The progress since the previous one is lost.");
    if (!failure.empty() && !Program::IsStopping()) throw Exception(failure);
}

/// Returns the settings of one of several windows, which shows its number and is offset from the others.
WindowSettings SettingsOfWindow(int32_t number) {
    WindowSettings settings;
    if (number == 0) return settings;
    settings.title += Format(" - Player {0}", number);
    settings.offset = 60 * number;
    return settings;
}

/// Runs the game until the window is closed or has drawn this many frames.
void Play(std::string_view scene, int32_t windowNumber, int32_t frames, const Addresses& addresses) {
    Engine engine({.content = Platform::Current().contentPath});
    if (windowNumber > 0) engine.Get<game::LocalPlayer>().index = static_cast<size_t>(windowNumber) - 1;
    const WindowSettings window = SettingsOfWindow(windowNumber);
    if (!engine.Get<Window>().Open(window))
        throw Exception("There is no window to play in. Only --walkthrough and --alone need none.");
    engine.Get<Loudspeaker>().Open();
    Begin(engine, scene, addresses);
    // Further windows would play the music out of step with the first one.
    const auto music = game::GvlBackgroundMusic::instance(engine);
    if (music && windowNumber > 1) music->defaultVolume = 0;
    if (frames > 0) RoutineRunner::StartRoutine(engine, QuitAfter(frames, engine, window.title));
    // Synthesising a track takes most of a second, so the music of the first battle would be late.
    for (const auto& [path, track] : engine.assets.LoadAll<AudioClip>("Music"))
        engine.Get<Loudspeaker>().Prepare(*track);
    const auto start = std::chrono::steady_clock::now();
    engine.Run();
    const std::chrono::duration<double> played = std::chrono::steady_clock::now() - start;
    Say("{0} frames a second", std::llround(static_cast<double>(engine.clock.FrameCount()) / played.count()));
}

/// Plays a new player's first day automatically, without a screen, at the pace of the world that it joins. The player
/// then plays on until the game has lasted `minutes`.
void WalkThrough(const std::string& name, double aside, double minutes, const std::filesystem::path& pictures,
                 const Addresses& addresses) {
    constexpr double secondsBetweenPictures = 10;
    Engine engine({.content = Platform::Current().contentPath});
    Window& window = engine.Get<Window>();
    if (!pictures.empty()) window.Open({.isOffscreen = true});
    Begin(engine, "Client", addresses);
    // The first picture after a frame compiles the shaders, for so long that the world would disconnect the player.
    engine.RunFrame(0);
    window.Draw();
    auto last = std::chrono::steady_clock::now();
    int taken = 0;
    game::ScriptedPlayer player(engine, [&] {
        std::this_thread::sleep_until(last + std::chrono::microseconds(16'667));
        const auto now = std::chrono::steady_clock::now();
        if (!engine.RunFrame(std::chrono::duration<double>(now - std::exchange(last, now)).count()))
            throw Exception("The walkthrough was stopped.");
        if (!window.IsOpen() || engine.clock.UnscaledTime() < (taken + 1) * secondsBetweenPictures) return;
        window.TakePicture().Save(pictures / Format("{0}-{1}.png", name, ++taken));
    });
    player.aside = static_cast<float>(aside);
    player.email = Format("{0}@{1}.example.com", name, NewGuid().substr(0, 8));
    for (const game::Chapter& chapter : game::ChaptersOfTheFirstDay()) Say("> {0}", chapter.play(player));
    while (engine.clock.UnscaledTime() < 60 * minutes) Say("> {0}", game::PlayOn(player));
}

}  // namespace

int main() {
    SendMarkedConsoleToOutput();
    Addresses addresses;
    std::string scene = "Client", name = "mira";
    std::string deployment = game::DeploymentSettings::DefaultPath();
    std::string pictures = Platform::Current().contentPath.parent_path() / "build/pictures";
    double minutes = 0, aside = 0;
    uint64_t seed = 1;
    int32_t window = 0, frames = 0;
    bool logsStats = false, isWalkthrough = false, isAlone = false, isUnseen = false;
    Program program("Runs the game: a client that finds its world in the cloud, or the local world's game server.");
    program.Option("--scene NAME", "Client for a player, World for the game server, Avatars for the avatar room", scene)
        .Option("--window N", "the number of this window, if several players play side by side", window, 1, 100)
        .Option("--frames N", "close the window after N frames", frames)
        .Option("--world-port N", "the port of the local world (default: as in runtime.json)", addresses.worldPort)
        .Option("--accounts URL", "where a player creates an account (default: as in the scene)", addresses.accounts)
        .Option("--deployment FILE", "the game server's services and secrets", deployment)
        .Option("--log-stats", "the game server also logs each report of a companion's Health", logsStats)
        .Option("--walkthrough", "play a new player's first day automatically, without a window", isWalkthrough)
        .Option("--name NAME", "the player's name in the walkthrough", name)
        .Option("--aside METRES", "the walkthrough's distance from story locations, to make room for others", aside)
        .Option("--alone", "play the whole game automatically in this process, as fast as possible", isAlone)
        .Option("--minutes N", "with --walkthrough or --alone, play on until the game has lasted N minutes", minutes)
        .Option("--seed N", "with --alone, the random seed for fights and drops", seed)
        .Option("--pictures FOLDER", "where --walkthrough and --alone save screenshots", pictures)
        .Option("--no-pictures", "draw nothing in --walkthrough and --alone", isUnseen);
    return program.CatchStopSignals().Run([&] {
        if (scene != "Client" && scene != "World" && scene != "Avatars")
            throw UsageException("The scene must be Client, World or Avatars.");
        if (isUnseen) pictures.clear();
        if (isAlone) {
            game::PlayAlone(pictures, minutes, seed);
        } else if (scene == "World") {
            Serve(deployment, logsStats, addresses);
        } else if (isWalkthrough) {
            WalkThrough(name, aside, minutes, pictures, addresses);
        } else {
            Play(scene, window, frames, addresses);
        }
        return 0;
    });
}
