// Starts everything needed to play on this machine: the player services, a cloud, a game server and the game.

#include <algorithm>
#include <csignal>
#include <cstring>
#include <list>
#include <map>
#include <ranges>
#include <thread>

#include "foundation/output.h"
#include "foundation/platform.h"
#include "foundation/program.h"
#include "toolkit_extras/launcher/native_process.h"

using namespace tessary;
using Clock = std::chrono::steady_clock;
using Arguments = std::vector<std::string>;

namespace {

constexpr const char* playerNames[] = {"mira", "tom", "ines", "karl", "yuki", "omar", "lena", "paul"};

std::string WithAdvice(const std::string& failure) {
    const char* const stop = failure.ends_with('.') ? "" : ".";
    if (failure.find("ddress already in use") != failure.npos)
        return failure + stop +
               " Is the game running? Join it with build/release/grovlin --window 2, or stop what uses that port.";
    if (failure.find(Platform::Current().contentPath / "") != failure.npos)
        return failure + stop + " Fix that file, or run git status to see what has changed.";
    return failure;
}

/// Returns the text of a marked line, without the time of day, or nothing for any other line.
std::string TroubleIn(const std::string& line) {
    if (!line.starts_with(troubleMark)) return "";
    return line.substr(std::min(line.find_first_not_of("0123456789:. ", troubleMark.size()), line.size()));
}

/// How the playground reacts when a program ends.
enum class Part { Restarted, Player };

/// A program that the playground runs.
struct Member {
    Part part;
    std::string role;
    std::string greeting;  ///< a server prints these words when it is ready
    ProcessStart start;

    std::unique_ptr<NlProcess> process;  ///< none once a player has left, or if it never started
    std::optional<Clock::time_point> restartedAt;
    std::string greetingLine;
    std::string fatalError;

    /// False for a program that has ended soon after a restart, because it would only fail again.
    bool IsWorthARestart() const {
        return part == Part::Restarted && (!restartedAt || Clock::now() > *restartedAt + std::chrono::seconds(5));
    }
    /// Whether it has ended on a signal that does not ask a program to stop.
    bool HasCrashed() const {
        const int signal = process->ExitCode() - 128;
        return signal > 0 && signal != SIGTERM && signal != SIGINT && signal != SIGHUP;
    }
    /// Returns how the last error of a failing program begins: "NAME: ".
    std::string FatalErrorPrefix() const { return std::filesystem::path(start.executable).filename().string() + ": "; }
    std::string HowItEnded() const {
        const int code = process->ExitCode();
        if (!fatalError.empty()) return Format("{0} failed: {1}", role, WithAdvice(fatalError));
        if (code > 128) return Format("{0} ended on signal {1} ({2}).", role, code - 128, strsignal(code - 128));
        return Format("{0} ended with exit code {1}.", role, code);
    }
};

/// The programs that the playground has started. It stops them in reverse order.
class Cast {
public:
    explicit Cast(bool isVerbose) : isVerbose_(isVerbose) {}
    ~Cast() { Stop(); }

    /// Starts a program. Returns when it has printed its greeting or the playground is stopped. Throws if it ends
    /// before that.
    const Member& Start(Member member) {
        Launch(members_.emplace_back(std::move(member)));
        return members_.back();
    }
    /// Replaces the command with which the youngest program is restarted.
    void RestartWith(ProcessStart start) { members_.back().start = std::move(start); }

    /// Watches the programs until all players have left, or the time is over.
    void Follow(Clock::time_point end) {
        const auto isPlaying = [](const Member& member) { return member.part == Part::Player && member.process; };
        while (std::ranges::any_of(members_, isPlaying) && Clock::now() < end && Listen()) {
            // In the order of their start, because later programs need earlier ones.
            for (Member& member : members_)
                if (member.process && member.process->HasExited() && !Program::IsStopping()) OnEnded(member);
        }
    }

    /// Stops all programs and returns the exit code. Throws if a server fails meanwhile, for example because it cannot
    /// save.
    int Finish() {
        Stop();
        for (Member& member : members_ | std::views::reverse) {
            if (member.part == Part::Player || !member.process) continue;
            Hear(member, /*showsLines*/ false);
            if (!member.fatalError.empty() || member.HasCrashed()) throw Exception(member.HowItEnded());
        }
        return hasAPlayerFailed_ ? 1 : 0;
    }

private:
    void Launch(Member& member) {
        if (Program::IsStopping()) return;
        member.greetingLine.clear();
        member.fatalError.clear();
        member.process = std::make_unique<NlProcess>(member.start);
        if (!member.process->Start()) throw Exception(Format("{0} cannot be started.", member.role));
        while (!member.greeting.empty() && member.greetingLine.empty()) {
            const bool hasEnded = member.process->HasExited();
            if (!Listen()) return;
            if (hasEnded) throw Exception(member.HowItEnded());
        }
    }

    /// Handles the output of the programs for a short time. Returns false if the playground is stopped.
    bool Listen() {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        if (Program::IsStopping()) return false;
        for (Member& member : members_)
            if (member.process) Hear(member);
        return true;
    }

    /// Prints the lines that a program marks with "> ", and each warning or error at most once a minute. The log's file
    /// gets all other lines, too. Reads all output, because a game server that has to wait for that loses its
    /// connection.
    void Hear(Member& member, bool showsLines = true) {
        member.process->ReadOutput(SIZE_MAX);
        while (const auto line = member.process->TakeLine()) {
            if (member.greetingLine.empty() && line->find(member.greeting) != line->npos) member.greetingLine = *line;
            const std::string trouble = TroubleIn(*line);
            if (const std::string prefix = member.FatalErrorPrefix(); trouble.starts_with(prefix)) {
                member.fatalError = trouble.substr(prefix.size());
            } else if (showsLines) {
                Show(member.role, *line);
            }
        }
    }

    /// Prints a warning or error, and adds it to the log's file, if there is one.
    static void Report(const std::string& trouble) {
        Say("{0}", trouble);
        Log::CopyToFile({ConsoleEntryType::Warning, trouble});
    }

    void Show(const std::string& role, const std::string& line) {
        if (line.starts_with(troubleMark)) {
            const Clock::time_point now = Clock::now();
            const std::string trouble = TroubleIn(line), time = line.substr(2, line.size() - 2 - trouble.size());
            const auto [known, isNew] = troubles_.try_emplace(trouble, now);
            if (!isNew && now < known->second + std::chrono::minutes(1)) return;
            known->second = now;
            Report(Format("{0}: {1}{2}", role, time, WithAdvice(trouble)));
        } else {
            const bool isForPlayer = line.starts_with("> ");
            const std::string text = Format("{0}: {1}", role, isForPlayer ? line.substr(2) : line);
            if (isForPlayer || isVerbose_) Say("{0}", text);
            Log::CopyToFile({ConsoleEntryType::Log, text});
        }
    }

    void OnEnded(Member& member) {
        Hear(member);
        if (member.part == Part::Player) {
            if (member.process->ExitCode() != 0) {
                Report(member.HowItEnded());
                hasAPlayerFailed_ = true;
            }
            member.process = nullptr;
        } else if (member.IsWorthARestart()) {
            std::string time;
            LogFormatter::AppendTimestamp(time);
            Report(Format("{0} {1}", time, member.HowItEnded()));
            Launch(member);
            member.restartedAt = Clock::now();
            if (!Program::IsStopping()) Say("{0} started again.", member.role);
        } else {
            throw Exception(member.HowItEnded());
        }
    }

    void Stop() {
        for (Member& member : members_ | std::views::reverse)
            if (member.process) member.process->Terminate(20'000);  // a game server takes up to 10 s to save
    }

    bool isVerbose_;
    bool hasAPlayerFailed_ = false;
    std::list<Member> members_;
    std::map<std::string, Clock::time_point> troubles_;  ///< when each warning or error was last printed
};

ProcessStart Command(const char* program, Arguments arguments) {
    return {.executable = Platform::Current().applicationPath / program, .arguments = std::move(arguments)};
}

/// Returns the port that follows the label in a server's greeting.
uint16_t PortIn(const Member& server, std::string_view label) {
    const size_t at = server.greetingLine.find(label);
    return at == std::string::npos ? 0
                                   : static_cast<uint16_t>(std::stoi(server.greetingLine.substr(at + label.size())));
}

/// Returns the arguments with which a player finds the servers.
Arguments StartServers(Cast& cast, bool takesAnyPorts) {
    const Member& services =
        cast.Start({Part::Restarted, "The player services", "serving the player services",
                    Command("player-services", takesAnyPorts ? Arguments{"--port", "0"} : Arguments{})});
    const std::string servicesPort = ToText(PortIn(services, "localhost:"));
    cast.RestartWith(Command("player-services", {"--port", servicesPort}));

    // The world has a process of its own, because the cloud waits for the disk whenever somebody logs in.
    const Member& world = cast.Start(
        {Part::Restarted, "The world", "serving a world",
         Command("replication-server", takesAnyPorts ? Arguments{"world", "--any-ports"} : Arguments{"world"})});
    const std::string worldPort = ToText(PortIn(world, " port="));
    if (takesAnyPorts)
        cast.RestartWith(Command("replication-server", {"world", "--any-ports", "--udp-port", worldPort}));
    const Member& cloud = cast.Start(
        {Part::Restarted, "The cloud", "serving the cloud",
         Command("cloud-server", takesAnyPorts ? Arguments{"--port", "0", "--world-port", worldPort} : Arguments{})});
    const std::string cloudPort = ToText(PortIn(cloud, " port="));
    Arguments addresses;
    if (takesAnyPorts) {
        cast.RestartWith(Command("cloud-server", {"--port", cloudPort, "--world-port", worldPort, "--any-game-ports"}));
        addresses = {"--tessary-play-api-endpoint",
                     Format("http://localhost:{0}/play/api/v1", cloudPort),
                     "--world-port",
                     worldPort,
                     "--accounts",
                     Format("http://localhost:{0}/accounts", servicesPort)};
    }

    ProcessStart gameServer = Command("grovlin", addresses);
    gameServer.arguments.insert(gameServer.arguments.end(),
                                {"--scene", "World", "--deployment",
                                 Platform::Current().persistentDataPath / "player_services/deployment.json"});
    cast.Start({Part::Restarted, "The game server", "serving the game", gameServer});
    if (takesAnyPorts)
        Say("This game uses the ports {0}, {1} and {2} instead of 64003, 64004 and 32001.", cloudPort, servicesPort,
            worldPort);
    return addresses;
}

/// Returns a player with a window.
Member WindowPlayer(size_t player, size_t players, Arguments arguments) {
    const std::string number = ToText(player + 1);
    if (players > 1) arguments.insert(arguments.end(), {"--window", number});
    return {Part::Player, "Player " + number, "", Command("grovlin", std::move(arguments))};
}

/// Returns an automated player, who is new each time and does not use the user's accounts.
Member WalkthroughPlayer(size_t player, const std::string& pictures, Arguments arguments) {
    const std::filesystem::path folder = Platform::Current().persistentDataPath / "walkthrough" / playerNames[player];
    std::filesystem::remove_all(folder);
    arguments.insert(arguments.end(), {"--walkthrough", "--name", playerNames[player], "--aside",
                                       ToText(player % 3 * 2), "--pictures", pictures});
    ProcessStart start = Command("grovlin", std::move(arguments));
    start.environment["XDG_DATA_HOME"] = folder;
    return {Part::Player, playerNames[player], "", start};
}

bool HasScreen() { return std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY") || std::getenv("SDL_VIDEODRIVER"); }

}  // namespace

int main() {
    double seconds = 0;
    size_t players = 1;
    int32_t frames = 0;
    bool showsAvatars = false, isWalkthrough = false, takesAnyPorts = false, isVerbose = false;
    std::string pictures = Platform::Current().contentPath.parent_path() / "build/pictures";
    Program program("Starts the local services, a game server and the game. All stop when the windows are closed.");
    program
        .Option("--players N", Format("open 1 to {0} windows, each with its own account", std::size(playerNames)),
                players, 1, std::size(playerNames))
        .Option("--avatars", "open the avatar room instead, which needs no servers", showsAvatars)
        .Option("--seconds N", "stop after N seconds; 0 for never", seconds)
        .Option("--frames N", "close each window after N frames", frames)
        .Option("--walkthrough", "play new players automatically (the default without a screen)", isWalkthrough)
        .Option("--pictures FOLDER", "where the walkthrough saves screenshots", pictures)
        .Option("--any-ports", "let the system choose the ports, for a second game with another XDG_DATA_HOME",
                takesAnyPorts)
        .Option("--verbose", "show all output of the programs", isVerbose);
    return program.CatchStopSignals().Run([&] {
        if (showsAvatars && isWalkthrough) throw UsageException("The avatar room has no walkthrough.");
        Cast cast(isVerbose);
        Arguments arguments = showsAvatars ? Arguments{"--scene", "Avatars"} : StartServers(cast, takesAnyPorts);
        arguments.insert(arguments.end(), {"--frames", ToText(frames)});
        if (!showsAvatars && !Program::IsStopping()) {
            isWalkthrough |= !HasScreen();
            if (isWalkthrough) {
                Say("New players play their first day by themselves: {0}, or until Ctrl+C.",
                    seconds > 0 && seconds < 180 ? Format("{0} seconds", seconds) : "three minutes");
            } else {
                Say("Press Play. New players first type any e-mail address.");
            }
        }
        const std::chrono::duration<double> limit(seconds > 0 ? std::min(seconds, 1e9) : 1e9);
        const Clock::time_point end = Clock::now() + std::chrono::duration_cast<Clock::duration>(limit);
        for (size_t i = 0; i < players; ++i) {
            // One after the other, because the meadow has only one wild creature at a time.
            if (isWalkthrough) cast.Follow(std::min(end, Clock::now() + std::chrono::seconds(16)));
            if (Program::IsStopping() || Clock::now() >= end) break;
            cast.Start(isWalkthrough ? WalkthroughPlayer(i, pictures, arguments) : WindowPlayer(i, players, arguments));
        }
        cast.Follow(end);
        std::error_code ignored;
        if (isWalkthrough && std::filesystem::is_directory(pictures, ignored)) Say("The pictures are in {0}", pictures);
        return cast.Finish();
    });
}
