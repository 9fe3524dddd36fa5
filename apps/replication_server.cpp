// The replication server for a developer's machine. The game's launcher starts it; its options are the launcher's.

#include <thread>

#include "apps/bind_help.h"
#include "foundation/log/log_settings.h"
#include "foundation/log/log_targets.h"
#include "foundation/output.h"
#include "foundation/program.h"
#include "foundation/settings/development_settings.h"
#include "game_schema/definition.h"
#include "local/replication/server.h"
#include "toolkit/project_settings.h"

using namespace tessary;

namespace {

// Higher than the level of any record.
constexpr auto noLevel = static_cast<LogLevel>(static_cast<int>(LogLevel::Error) + 1);

/// Adds a log target, such as "console:plain:info" or "file:json:debug:path".
void AddLogTarget(const std::string& text) {
    // Never destroyed, because loggers are created at exit too.
    static auto& files = *new std::vector<std::shared_ptr<ILogTarget>>;
    // The parts are views into the text, which the path below relies on.
    const std::vector<std::string_view> parts = Split(text, ':');
    // A missing or unknown level becomes noLevel, which the check below refuses. What passes
    // therefore has at least three parts, and parts[1] can be read.
    const LogLevel level = parts.size() < 3 ? noLevel : ParseEnum<LogLevel>(parts[2], true).value_or(noLevel);
    const bool isConsole = parts[0] == "console", isFile = parts[0] == "file" && parts.size() > 3 && !parts[3].empty();
    if (level == noLevel || (!isConsole && !isFile))
        throw UsageException(Format("--log-target does not take the value \"{0}\".", text));
    // For JSON on the console the normal console output is silenced with noLevel, and a file
    // target writes to /dev/stdout in its place. Otherwise each record could appear twice, once in
    // each format. Plain console output needs only the level.
    if (isConsole) Log::GetSettings().LogLevel = parts[1] == "json" ? noLevel : level;
    if (isConsole && parts[1] != "json") return;
    // A path may contain colons, so it is cut from the whole text and not taken from the fourth
    // part alone. In "file:json:info:/tmp/a:b.log" that part is "/tmp/a", but the text from its
    // offset, 15, is "/tmp/a:b.log".
    const std::string path =
        isConsole ? "/dev/stdout" : text.substr(static_cast<size_t>(parts[3].data() - text.data()));
    files.push_back(std::make_shared<FileTarget>(path));
    files.back()->SetLevel(level);
    // The function reads the list when it is called, so it also covers targets added later, and
    // setting it again for each target does no harm.
    Log::SetLoggerSource([](std::string source, std::vector<std::shared_ptr<ILogTarget>> targets) {
        targets.insert(targets.end(), files.begin(), files.end());
        return Logger(std::move(source), {}, std::move(targets));
    });
}

// Makes a reader that keeps a reference to the setting, which therefore has to outlive the
// program's options. "2500" gives 2.5 s; text that is no unsigned 32-bit number returns false and
// leaves the setting as it was.
template <class Setting>
Program::Reader MillisecondsInto(Setting& setting) {
    return [&setting](const std::string& text) {
        const auto count = ParseInteger<uint32_t>(text);
        if (count) setting = std::chrono::milliseconds(*count);
        return count.has_value();
    };
}

// The readers and options refer to the settings and the list, so both have to outlive the program
// object. In main() they are declared before it.
void AddOptions(Program& program, local::ServerSettings& settings, std::vector<std::string>& logTargets) {
    const auto readMode = [&settings](const std::string& mode) {
        settings.servesRooms = mode == "rooms";
        return mode == "world" || mode == "rooms";
    };
    // Accepts any text for now. AddLogTarget() checks it later, inside Run().
    const auto readLogTarget = [&logTargets](const std::string& target) {
        logTargets.push_back(target);
        return true;
    };
    program.Option("world|rooms", "serve one world, or rooms created over HTTP", readMode)
        .Option("--bind ADDRESS", bindHelp, settings.bind)
        .Option("--udp-port N", "the port for players, also used for TCP", settings.udpPort)
        .Option("--api-port N", "the port of the HTTP API", settings.apiPort)
        .Option("--send-frequency N", "packets sent per second", settings.sendFrequency)
        .Option("--extra-frequency N", extraFrequencyHelp, settings.maxExtraFrequency)
        .Option("--recv-frequency N", "packets received per second from each player", settings.receiveFrequency)
        .Option("--disconnect-timeout MS", "drop a client that is silent this long",
                MillisecondsInto(settings.disconnectTimeout))
        .Option("--auto-shutdown-timeout-ms MS", "exit after this time without a client",
                MillisecondsInto(settings.autoShutdownTimeout))
        .Option("--debug-streams", "add debug tags to payloads", settings.debugStreams)
        .Option("--log-target TARGET", "console:plain:info or file:json:info:PATH", readLogTarget);
    for (const char* form : {"--signalling-port N", "--schema FILES", "--default-schema FILES", "--disable-throttling",
                             "--persistence-enabled", "--persistence-target-format F", "--persistence-save-folder F",
                             "--persistence-save-file-name F", "--persistence-save-frequency N"})
        program.Option(form, "passed by the launcher; ignored", [](const std::string&) { return true; });
}

/// Replaces the ports that the launcher has left at 0 by those of the game's settings, where the game looks for them.
void TakePortsFromProject(local::ServerSettings& settings) {
    const ProjectSettings project(game_schema::definition);
    const RuntimeSettings& game = project.Get();
    const bool rooms = settings.servesRooms;
    // A port given on the command line stays; only 0 is replaced.
    const auto complete = [](uint16_t& port, int32_t ofGame) {
        if (port == 0) port = static_cast<uint16_t>(ofGame);
    };
    // Depends on servesRooms, so the mode has to be read before this runs.
    complete(settings.udpPort, rooms ? game.localRoomsUDPPort : game.localWorldUDPPort);
    complete(settings.apiPort, rooms ? game.apiPort : game.worldsAPIPort);
}

/// Replaces the other settings that the launcher has left at 0 by defaults.
void Complete(local::ServerSettings& settings) {
    // A default-constructed object supplies the defaults, so they are not repeated here. Only a
    // frequency of 0 is replaced, while the definition and the secret are set in any case.
    const local::ServerSettings defaults;
    if (!settings.sendFrequency) settings.sendFrequency = defaults.sendFrequency;
    if (!settings.receiveFrequency) settings.receiveFrequency = defaults.receiveFrequency;
    settings.definition = game_schema::definition;
    settings.secret = DevelopmentSettings::Load().LocalDevelopmentSecret;
}

// Runs until a stop signal or until the server itself has ended. The pause of 2 ms keeps the loop
// from using a whole core and limits it to about 500 updates a second.
void Serve(const local::ServerSettings& settings) {
    const Logger logger = Log::GetLogger("ReplicationServer");
    local::Server server(settings, logger);
    if (const char* engine = std::getenv("RS_ORVEL_VERSION")) logger.Info("started by a game", {{"engine", engine}});
    while (!Program::IsStopping() && !server.HasEnded()) {
        server.Update();
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    logger.Info("stopping");
}

}  // namespace

int main() {
    SendMarkedConsoleToOutput();  // the launcher and the playground read standard output
    local::ServerSettings settings;
    std::vector<std::string> logTargets;
    bool takesAnyPorts = false;
    Program program("The replication server for a developer's machine.");
    AddOptions(program, settings, logTargets);
    program.Option("--any-ports", "let the system choose the ports that are not given", takesAnyPorts);
    return program.CatchStopSignals().Run([&] {
        // The log targets come first, so that the logger created in Serve() gets them.
        for (const std::string& target : logTargets) AddLogTarget(target);
        // With --any-ports, a port that was not given stays 0, which leaves the choice to the
        // system.
        if (!takesAnyPorts) TakePortsFromProject(settings);
        Complete(settings);
        Serve(settings);
        return 0;
    });
}
