// uses: game

// All that one needs to play on this machine: the player services, a cloud, a game server, and the game in its window.

#include <list>
#include <set>
#include <thread>

#include "apps/output.h"
#include "foundation/platform.h"
#include "foundation/program.h"
#include "game/player/local_player_services.h"
#include "toolkit_extras/native_process.h"

using namespace tessary;
using Clock = std::chrono::steady_clock;

namespace {

constexpr const char* playerNames[] = {"mira", "tom", "ines", "karl", "yuki", "omar", "lena", "paul"};

std::string WithAdvice(const std::string& failure) {
    const bool isAboutAPort = failure.find("ddress already in use") != failure.npos;
    return isAboutAPort ? failure + ". Is the game running already? End it, or whatever has that port." : failure;
}

game::LocalPlayerServices StartServices() {
    try {
        return game::LocalPlayerServices(Platform::Current().persistentDataPath / "player_services",
                                         game::LocalPlayerServices::DefaultPort);
    } catch (const IOException& failure) {
        throw IOException(WithAdvice(failure.Message()));
    }
}

/// What it means when a program ends.
enum class Part { Needed, Restarted, Player };

/// The programs that the playground has started. They end with it, the youngest first.
class Cast {
public:
    explicit Cast(bool isVerbose) : isVerbose_(isVerbose) {}
    ~Cast() {
        for (Member& member : members_)
            if (member.process) member.process->Terminate(7000);  // a game server takes up to 5 s to save
    }

    void Start(Part part, std::string role, const std::string& program, ProcessStart start = {}) {
        start.executable = Platform::Current().applicationPath / program;
        Launch(members_.emplace_front(Member{part, std::move(role), std::move(start)}));
    }

    /// Listens until the youngest says that.
    void Await(std::string_view words) {
        while (!members_.front().hasSaid && Listen(words)) {
        }
    }

    /// Listens until all players have left, or the time is over. False when one of them has failed.
    bool Follow(Clock::time_point end) {
        const auto isPlaying = [](const Member& member) { return member.part == Part::Player && member.process; };
        while (std::ranges::any_of(members_, isPlaying) && Clock::now() < end && Listen({})) {
        }
        return !hasAPlayerFailed_;
    }

private:
    /// One that ends sooner would only fail again.
    static constexpr std::chrono::seconds LeastLifeForRestart{5};

    struct Member {
        Part part;
        std::string role;
        ProcessStart start;
        std::unique_ptr<NlProcess> process;  ///< none once a player has left
        Clock::time_point startedAt;
        std::string lastWords;
        bool hasSaid = false;  ///< what was awaited
    };

    static void Launch(Member& member) {
        member.process = std::make_unique<NlProcess>(member.start);
        member.startedAt = Clock::now();
        if (!member.process->Start()) throw Exception(Format("{0} cannot be started.", member.role));
    }

    /// For a moment. False when the playground is stopped.
    bool Listen(std::string_view awaited) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        for (Member& member : members_) {
            if (!member.process) continue;
            const bool hasEnded = member.process->HasExited();
            Hear(member, awaited);
            if (hasEnded && !Program::IsStopping()) OnEnded(member);
        }
        return !Program::IsStopping();
    }

    /// Passes on the story of a walkthrough and each warning or error once: the programs mark them with ">" and "!".
    void Hear(Member& member, std::string_view awaited) {
        member.process->ReadOutput();
        while (const auto line = member.process->TakeLine()) {
            member.hasSaid |= !awaited.empty() && line->find(awaited) != line->npos;
            const bool isTrouble = line->starts_with("! "), isDamagedFile = line->find(".json: ") != line->npos;
            member.lastWords = line->substr(isTrouble || line->starts_with("> ") ? 2 : 0);
            if (isTrouble || isDamagedFile) {
                if (troubles_.insert(member.lastWords).second)
                    Say("{0}: {1}{2}", member.role, member.lastWords,
                        isDamagedFile ? ". Mend that file, or take it back with git checkout." : "");
            } else if (isVerbose_ || line->starts_with("> ") || line->find("logId=") != line->npos) {
                Say("{0}: {1}", member.role, member.lastWords);
            }
        }
    }

    void OnEnded(Member& member) {
        if (member.part == Part::Player) {
            if (member.process->ExitCode() != 0) {
                Say("{0} has left with the code {1}.", member.role, member.process->ExitCode());
                hasAPlayerFailed_ = true;
            }
            member.process = nullptr;
        } else if (member.part == Part::Restarted && Clock::now() > member.startedAt + LeastLifeForRestart) {
            Say("{0} has ended and is started again. The players sign in by themselves.", member.role);
            Launch(member);
        } else {
            throw Exception(Format("{0} has ended too early. {1}", member.role, WithAdvice(member.lastWords)));
        }
    }

    bool isVerbose_;
    bool hasAPlayerFailed_ = false;
    std::list<Member> members_;
    std::set<std::string> troubles_;  ///< that have been told
};

/// Preferences belong to a process, so each further player has a data folder of his own, and finds his account in it.
ProcessStart WindowStart(size_t player) {
    if (player == 0) return {};
    return {
        .environment = {{"XDG_DATA_HOME", Platform::Current().persistentDataPath / "players" / ToText(player + 1)}}};
}

/// He is new each time and leaves the user's accounts alone.
ProcessStart WalkthroughStart(size_t player, const std::string& pictures) {
    const std::filesystem::path folder = Platform::Current().persistentDataPath / "walkthrough" / playerNames[player];
    std::filesystem::remove_all(folder);
    return {.arguments = {"--walkthrough", "--name", playerNames[player], "--aside", ToText(player % 3 * 2),
                          "--pictures", pictures},
            .environment = {{"XDG_DATA_HOME", folder}}};
}

bool HasScreen() { return std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY") || std::getenv("SDL_VIDEODRIVER"); }

}  // namespace

int main() {
    double seconds = 0;
    size_t players = 1;
    bool isWalkthrough = false, isVerbose = false;
    std::string pictures = Platform::Current().contentPath.parent_path() / "build/pictures";
    Program program("Starts the local services, a game server and the game. All end when its windows are closed.");
    program
        .Option("--players N", "so many windows, each with an account of its own", players, 1, std::size(playerNames))
        .Option("--seconds N", "ends after so long; 0 for never", seconds)
        .Option("--walkthrough", "new players play by themselves, as they do where there is no screen", isWalkthrough)
        .Option("--pictures FOLDER", "where they save what they see", pictures)
        .Option("--verbose", "shows all that the programs say", isVerbose);
    return program.CatchStopSignals().Run([&] {
        const game::LocalPlayerServices services = StartServices();
        Cast cast(isVerbose);
        cast.Start(Part::Needed, "The cloud", "cloud-server");
        cast.Await("serving the cloud");
        cast.Start(Part::Restarted, "The game server", "grovlin",
                   {.arguments = {"--scene", "World", "--deployment", services.DeploymentFile()}});
        isWalkthrough |= !HasScreen();
        Say("{0}",
            isWalkthrough
                ? "New players play their first day by themselves: four minutes, or until Ctrl+C."
                : "Type any e-mail address and press Play. W A S D walk, the right mouse button turns the camera.");
        const std::chrono::duration<double> limit(seconds > 0 ? std::min(seconds, 1e9) : 1e9);
        const Clock::time_point end = Clock::now() + std::chrono::duration_cast<Clock::duration>(limit);
        for (size_t i = 0; i < players; ++i) {
            // One after the other, for the meadow has one wild creature at a time.
            if (isWalkthrough) cast.Follow(std::min(end, Clock::now() + std::chrono::seconds(16)));
            if (Program::IsStopping() || Clock::now() >= end) break;
            cast.Start(Part::Player, isWalkthrough ? playerNames[i] : Format("Player {0}", i + 1), "grovlin",
                       isWalkthrough ? WalkthroughStart(i, pictures) : WindowStart(i));
        }
        return cast.Follow(end) ? 0 : 1;
    });
}
