// uses: game

// All that one needs to play on this machine: the player services, a cloud, a game server, and the game in its window.

#include <list>
#include <thread>

#include "apps/output.h"
#include "foundation/platform.h"
#include "foundation/program.h"
#include "game/player/local_player_services.h"
#include "toolkit_extras/native_process.h"

using namespace tessary;
using Clock = std::chrono::steady_clock;

namespace {

/// The programs that the playground has started. They end with it, the youngest first.
class Cast {
public:
    explicit Cast(bool isVerbose) : isVerbose_(isVerbose) {}
    ~Cast() {
        for (Member& member : members_) member.process->Terminate(7000);  // a game server takes up to 5 s to save
    }

    void Start(std::string role, const std::string& program, ProcessStart start = {}) {
        start.executable = Platform::Current().applicationPath / program;
        auto process = std::make_unique<NlProcess>(std::move(start));
        if (!process->Start()) throw Exception(Format("{0} cannot be started.", role));
        members_.push_front({std::move(role), std::move(process)});
    }

    /// Listens until the youngest says that, or ends well, or the time is over, or the playground is stopped. Throws,
    /// with its last words, when any other has ended.
    void Follow(std::string_view awaited, Clock::time_point end = Clock::time_point::max()) {
        for (bool isOver = false; !isOver && !Program::IsStopping() && Clock::now() < end;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            for (Member& member : members_) {
                const bool hasEnded = member.process->HasExited();
                isOver |= Hear(member, awaited);
                if (!hasEnded || Program::IsStopping()) continue;
                if (&member != &members_.front() || !awaited.empty() || member.process->ExitCode() != 0)
                    throw Exception(Format("{0} has ended too early. {1}", member.role, member.lastWords));
                isOver = true;
            }
        }
    }

private:
    struct Member {
        std::string role;
        std::unique_ptr<NlProcess> process;
        std::string lastWords;
    };

    /// Passes on the story of a walkthrough and the trouble in the log. True when the awaited words were said.
    bool Hear(Member& member, std::string_view awaited) const {
        bool hasSaid = false;
        member.process->ReadOutput();
        while (const auto line = member.process->TakeLine()) {
            member.lastWords = *line;
            hasSaid |= !awaited.empty() && line->find(awaited) != line->npos;
            if (line->starts_with("> ")) {
                Say("{0}", line->substr(2));
            } else if (isVerbose_ || line->find("logId=") != line->npos) {
                Say("{0}: {1}", member.role, *line);
            }
        }
        return hasSaid;
    }

    bool isVerbose_;
    std::list<Member> members_;
};

/// With a data folder of his own, he is new each time and leaves the user's account alone.
ProcessStart WalkthroughStart(const std::string& pictures) {
    const std::filesystem::path folder = Platform::Current().persistentDataPath / "walkthrough";
    std::filesystem::remove_all(folder);
    ProcessStart start{.arguments = {"--walkthrough"}, .environment = {{"XDG_DATA_HOME", folder}}};
    if (!pictures.empty()) start.arguments.insert(start.arguments.end(), {"--pictures", pictures});
    return start;
}

bool HasScreen() { return std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY") || std::getenv("SDL_VIDEODRIVER"); }

}  // namespace

int main() {
    double seconds = 0;
    bool isWalkthrough = false, isVerbose = false;
    std::string pictures;
    Program program("Starts the local services, a game server and the game. All end when its window is closed.");
    program.Option("--seconds N", "ends after so long; 0 for never", seconds)
        .Option("--walkthrough", "a new player plays by himself, as he does where there is no screen", isWalkthrough)
        .Option("--pictures FOLDER", "a walkthrough that saves what he sees", pictures)
        .Option("--verbose", "shows all that the programs say", isVerbose);
    return program.CatchStopSignals().Run([&] {
        const game::LocalPlayerServices services(Platform::Current().persistentDataPath / "player_services",
                                                 game::LocalPlayerServices::DefaultPort);
        Cast cast(isVerbose);
        cast.Start("The cloud", "cloud-server");
        cast.Follow("serving the cloud");
        cast.Start("The game server", "grovlin",
                   {.arguments = {"--scene", "World", "--deployment", services.DeploymentFile()}});
        if (isWalkthrough || !pictures.empty() || !HasScreen()) {
            Say("A new player plays by himself, without a window.");
            cast.Start("The game", "grovlin", WalkthroughStart(pictures));
        } else {
            Say("Type any e-mail address and press Play. W A S D walk, the right mouse button turns the camera.");
            cast.Start("The game", "grovlin");
        }
        const std::chrono::duration<double> limit(seconds > 0 ? std::min(seconds, 1e9) : 1e9);
        cast.Follow({}, Clock::now() + std::chrono::duration_cast<Clock::duration>(limit));
        return 0;
    });
}
