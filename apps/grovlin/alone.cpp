/*
 * Plays the game unattended, with its own player services, game server and scripted player, and
 * throws when a step fails or the log reports trouble. Each chapter passes through Tell, which
 * runs it, checks the log and writes a line of the story. The frames that run meanwhile pass
 * through RunFrameOf, which measures time and traffic. The story's chapters are followed by
 * restarts that must keep the player's progress, by free play until the wanted time is reached,
 * and by the figures.
 */
#include "apps/grovlin/alone.h"

#include <malloc.h>

#include <deque>
#include <fstream>
#include <mutex>

#include "core/stats.h"
#include "display/window.h"
#include "foundation/fixed_text.h"
#include "foundation/log/log_settings.h"
#include "foundation/output.h"
#include "foundation/program.h"
#include "local/harness/local_game.h"
#include "local/harness/story.h"
#include "local/player_services/player_services.h"
#include "toolkit/bridge/tessary_bridge.h"

namespace tessary::game {
namespace {

namespace fs = std::filesystem;
using WallClock = std::chrono::steady_clock;

double SecondsSince(WallClock::time_point start) {
    return std::chrono::duration<double>(WallClock::now() - start).count();
}

/// Returns how much memory the process has allocated and not freed.
std::string MemoryInUse() {
    const struct mallinfo2 heap = mallinfo2();
    // uordblks leaves out the large blocks that malloc maps separately, so hblkhd is added.
    // Dividing by 2 to the power of 20 gives megabytes.
    return ToFixed(static_cast<double>(heap.uordblks + heap.hblkhd) / (1 << 20), 1) + " MB";
}

/// Calculates the mean of the added values.
struct Mean {
    void Add(double value) {
        sum += value;
        ++count;
    }
    // The factor converts the unit, for example 1000 from seconds to milliseconds. Without any
    // values the result is 0 instead of a division by zero.
    std::string Times(double factor, int decimals) const { return ToFixed(count ? sum / count * factor : 0, decimals); }

    double sum = 0, count = 0;
};

/// The player's progress, which must survive a restart, as shown on the screen.
struct Belongings {
    explicit Belongings(ScriptedPlayer& player)
        : place(player.PlaceOf("Trainer")),
          rest(Format("{0} coins, level {1}, {2}, in the bag \"{3}\"", player.Read("Trainer/coinsText"),
                      player.Read("Companion/companionLevelText"),
                      player.SeesAMarkOver("Guide") ? "the guide has news" : "the quest done",
                      player.LookIntoTheBag())) {}

    void ExpectAt(ScriptedPlayer& player) const {
        // The text must be the same to the letter, while the place may differ by up to 0.5, since
        // a player need not come back to exactly the same point.
        if (const Belongings now(player); now.rest != rest || glm::distance(now.place, place) > 0.5f)
            throw Exception(
                Format("The player had {0} at {1}, and now has {2} at {3}.", rest, place, now.rest, now.place));
    }

    Vector2 place;
    std::string rest;
};

class GameAlone final : LocalGame {
public:
    GameAlone(fs::path pictures, uint64_t diceSeed) : LocalGame(1.0 / 60), pictures_(std::move(pictures)) {
        seed = diceSeed;
        deployment = DeploymentSettings::Load(services_.DeploymentFile());
        accountEndpoint = services_.AccountEndpoint();
        // The base class silences the toolkit's log. Warnings are normal there when a server ends, but errors are not.
        Log::GetSettings().LogLevel = std::min(Log::GetSettings().LogLevel, LogLevel::Error);
        if (pictures_.empty()) return;
        fs::create_directories(pictures_);
        lines_.open(pictures_ / "story.txt");
    }
    ~GameAlone() override {
        // The peers end while the console still leads to Hear and this object is whole. Then the
        // console gets another target, because the sink holds `this` and must not be used after
        // the destructor.
        EndPeers();
        SendConsoleToOutput();
    }

    void Play(double minutes) {
        // The sink is set before anything starts, so that a warning during the start counts too.
        EngineConsole::SetSink([this](const ConsoleEntry& entry) { Hear(entry); });
        Tell("start", [&] {
            StartGameServer();
            StartWatchedPlayer();
            return "The servers and the game are running.";
        });
        for (const Chapter& chapter : ChaptersOfTheFirstDay())
            Tell(chapter.name, [&] { return chapter.play(*player); });
        // The restart is played however short the wanted time is; the minutes only limit the
        // rounds after it. With 10 minutes, new rounds begin until 600 seconds of the game have
        // passed, and the last one may run past that.
        Tell("restart", [&] { return Restart(); });
        while (GameSeconds() < 60 * minutes) Tell("more", [&] { return PlayOn(*player); });
        TellFigures();
    }

private:
    static constexpr size_t LinesKept = 12;

    void Tell(std::string_view chapter, const std::function<std::string()>& play) {
        try {
            // The chapter runs without the lock. Whatever it logs arrives in Hear, which takes the
            // same mutex, and that mutex cannot be locked twice by one thread.
            const std::string line = play();
            const std::lock_guard guard(logLock_);
            // A warning fails the chapter even if it reached its end. Throwing releases the guard,
            // so the handler below can lock again.
            if (!trouble_.empty()) throw Exception("The log says: " + trouble_);
            // The number goes up only after success, so a failure and the pictures taken during a
            // chapter carry that chapter's number.
            Write(Format("{0}. {1} [{2} s, {3}]", chapter_++, line, ToFixed(GameSeconds(), 0), MemoryInUse()));
        } catch (const Exception& failure) {
            // The game is missing if the start itself failed. The picture is taken before the
            // lock, since drawing may log as well.
            if (game) TakePicture("failure");
            const std::lock_guard guard(logLock_);
            Say("The last lines of the log:");
            for (const std::string& line : lastLines_) Say("    {0}", line);
            throw Exception(Format("Chapter {0}, \"{1}\", did not complete. {2}{3}", chapter_, chapter,
                                   failure.Message(),
                                   lastPicture_.empty() ? "" : " The last picture is " + lastPicture_.string()));
        }
    }

    std::string Restart() {
        player->FollowTheRoadTo({508, 471});
        player->FetchTheApple();
        player->FollowTheRoadTo(ScriptedPlayer::Meadow);
        player->Rest(2);
        const Belongings before(*player);

        // This first round ends the game server in an orderly way, in contrast to the kill below.
        gameServer = nullptr;
        StartGameServer();
        player->WaitForANewGameServer();
        before.ExpectAt(*player);

        player->Attack();
        // Waiting for a hit makes sure that a fight is under way when the game server is killed.
        // Afterwards no foe may be left on the screen.
        player->WaitFor("a hit", [&] { return player->SeesAHit(); });
        KillGameServer();
        player->Rest(1);  // a short time, so that the world still has the entities of the killed game server
        StartGameServer();
        player->WaitForANewGameServer();
        before.ExpectAt(*player);
        if (player->Sees("Foe")) throw Exception("The fight is still on the screen.");

        // The new player starts without the old one's memory and signs in again, so what he shows
        // must have been kept elsewhere.
        StartWatchedPlayer();
        player->SignIn();
        player->Rest(1.5);
        before.ExpectAt(*player);
        if (player->OpenTheChest()) throw Exception("The chest can be claimed a second time.");
        return Format("The game server is stopped, then killed in a fight; the player restarts. Each time: {0}.",
                      before.rest);
    }

    // Each start creates a new engine and player, so the bridge and the picture handler have to be
    // set anew.
    void StartWatchedPlayer() {
        StartPlayer();
        bridge_ = game->scenes.FindFirst<TessaryBridge>();
        player->onScene = [this](std::string_view name) { TakePicture(name); };
    }

    void PreparePlayer(engine::Engine& engine) override {
        // The result is not checked here, because TakePicture does nothing without an open window.
        if (!pictures_.empty()) engine.Get<engine::Window>().Open({.isOffscreen = true});
    }

    void RunFrameOf(engine::Engine& peer) override {
        // The story waits by running frames, so throwing here ends it at whatever point it has
        // reached.
        if (Program::IsStopping()) throw Exception("The game was stopped.");
        const auto start = WallClock::now();
        LocalGame::RunFrameOf(peer);
        (&peer == game.get() ? playerFrame_ : serverFrame_).Add(SecondsSince(start));
        // Only the player's traffic counts. While a player is starting, the bridge is not known
        // yet, and the frame is measured without traffic.
        if (const Stats* const traffic = &peer == game.get() && bridge_ ? bridge_->NetStats() : nullptr) {
            octetsIn_.Add(static_cast<double>(traffic->FetchSimpleInStats().OctetTotalSize));
            octetsOut_.Add(static_cast<double>(traffic->FetchSimpleOutStats().OctetTotalSize));
        }
    }

    void TakePicture(std::string_view name) {
        engine::Window* const window = game->Find<engine::Window>();
        if (!window || !window->IsOpen()) return;
        const auto start = WallClock::now();
        const engine::Picture picture = window->TakePicture();
        // The first picture of a window also creates its shaders and meshes.
        if (name != "signin") drawing_.Add(SecondsSince(start));
        // For example, a failure in chapter 3 is saved as 3-failure.png. The time for saving is
        // not part of the drawing time measured above.
        picture.Save(lastPicture_ = pictures_ / Format("{0}-{1}.png", chapter_, name));
    }

    void Hear(const ConsoleEntry& entry) {
        const std::lock_guard guard(logLock_);
        // Only the first trouble is kept, since later ones are often its consequences. The last
        // lines are kept whatever their type, as context for a failure.
        if (entry.type != ConsoleEntryType::Log && trouble_.empty()) trouble_ = entry.text;
        lastLines_.emplace_back(entry.text);
        if (lastLines_.size() > LinesKept) lastLines_.pop_front();
    }

    void TellFigures() {
        const double seconds = SecondsSince(start_);
        Write(Format("{0} s of the game in {1} s: {2} frames a second.", ToFixed(GameSeconds(), 0), ToFixed(seconds, 1),
                     ToFixed(playerFrame_.count / seconds, 0)));
        Write(Format("A frame takes the game server {0} ms, and the player {1} ms.", serverFrame_.Times(1000, 3),
                     playerFrame_.Times(1000, 3)));
        // The means are per frame, and dividing by the frame's time makes them per second: 100
        // bytes a frame at 1/60 s are 6000 a second.
        Write(Format("The player receives {0} bytes a second, and sends {1}.", octetsIn_.Times(1 / frameSeconds, 0),
                     octetsOut_.Times(1 / frameSeconds, 0)));
        if (drawing_.count > 0)
            Write(Format("A picture at the best quality takes {0} ms. The pictures are in {1}", drawing_.Times(1000, 0),
                         pictures_.string()));
    }

    void Write(const std::string& line) {
        Say("{0}", line);
        // endl flushes each line, so the story is in the file up to the point of a failure.
        // Without a folder for pictures the file is not open, and the line goes to the output
        // only.
        lines_ << line << std::endl;
    }
    // Game time is counted in the player's frames of fixed length, 3600 to a minute, and does not
    // depend on how fast the computer runs them.
    double GameSeconds() const { return playerFrame_.count * frameSeconds; }

    const WallClock::time_point start_ = WallClock::now();
    // Ready before the constructor's body runs, which asks it for the deployment file and the
    // account endpoint.
    const local::PlayerServices services_{folder / "player_services"};
    const fs::path pictures_;
    fs::path lastPicture_;
    std::ofstream lines_;
    int chapter_ = 0;
    std::mutex logLock_;  ///< protects the next two, because any thread may log
    std::deque<std::string> lastLines_;
    std::string trouble_;  ///< the first logged warning or error
    engine::Ref<TessaryBridge> bridge_;
    Mean serverFrame_, playerFrame_, drawing_, octetsIn_, octetsOut_;
};

}  // namespace

void PlayAlone(const fs::path& pictures, double minutes, uint64_t seed) { GameAlone(pictures, seed).Play(minutes); }

}  // namespace tessary::game
