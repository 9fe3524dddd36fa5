// uses: local_replication

// The replication server for a developer's machine. The game's launcher starts it; its options are the launcher's.

#include <csignal>
#include <thread>

#include "foundation/command_line.h"
#include "foundation/log/log_settings.h"
#include "foundation/log/log_targets.h"
#include "foundation/settings/development_settings.h"
#include "foundation/settings/runtime_settings.h"
#include "local/replication/server.h"
#include "output.h"
#include "schema/definition.h"

using namespace tessary;

namespace {

volatile std::sig_atomic_t isStopping = 0;
constexpr auto noLevel = static_cast<LogLevel>(static_cast<int>(LogLevel::Error) + 1);  // above all records

/// A number of the command line that must lie within the type.
template <class T>
T Number(std::string_view option, const std::string& text) {
    if (const auto value = ParseInteger<T>(text)) return *value;
    throw ArgumentException(Format("{0} does not take the value {1}", option, text));
}

/// "console:plain:info" or "file:json:debug:path". A console that wants JSON is written like a file.
void AddLogTarget(const std::string& text) {
    static auto& files = *new std::vector<std::shared_ptr<ILogTarget>>;  // loggers are made during shutdown too
    const std::vector<std::string_view> parts = Split(text, ':');
    const LogLevel level = parts.size() < 3 ? noLevel : ParseEnum<LogLevel>(parts[2], true).value_or(noLevel);
    const bool isConsole = parts[0] == "console", isFile = parts[0] == "file" && parts.size() > 3 && !parts[3].empty();
    if (level == noLevel || (!isConsole && !isFile))
        throw ArgumentException(Format("--log-target does not take the value {0}", text));
    if (isConsole) Log::GetSettings().LogLevel = parts[1] == "json" ? noLevel : level;
    if (isConsole && parts[1] != "json") return;
    const std::string path =
        isConsole ? "/dev/stdout" : text.substr(static_cast<size_t>(parts[3].data() - text.data()));
    files.push_back(std::make_shared<FileTarget>(path));
    files.back()->SetLevel(level);
    Log::SetLoggerSource([](std::string source, std::vector<std::shared_ptr<ILogTarget>> targets) {
        targets.insert(targets.end(), files.begin(), files.end());
        return Logger(std::move(source), {}, std::move(targets));
    });
}

/// Takes a number over; 0 leaves the default.
template <auto setting>
void SetNumber(local::ServerSettings& settings, std::string_view name, const std::string& value) {
    const auto number = Number<std::remove_reference_t<decltype(settings.*setting)>>(name, value);
    if (number != 0) settings.*setting = number;
}
template <auto setting>
void SetMilliseconds(local::ServerSettings& settings, std::string_view name, const std::string& value) {
    settings.*setting = std::chrono::milliseconds(Number<uint32_t>(name, value));
}

/// An option with what it does to the settings; most of those without an effect concern what this server does not have.
struct Option {
    std::string_view name;
    bool hasValue;
    void (*apply)(local::ServerSettings& settings, std::string_view name, const std::string& value);
};
constexpr auto ignore = [](local::ServerSettings&, std::string_view, const std::string&) {};
constexpr Option options[] = {
    {"--bind", true, [](auto& settings, auto, auto& value) { settings.bind = value; }},
    {"--udp-port", true, SetNumber<&local::ServerSettings::udpPort>},
    {"--api-port", true, SetNumber<&local::ServerSettings::apiPort>},
    {"--send-frequency", true, SetNumber<&local::ServerSettings::sendFrequency>},
    {"--recv-frequency", true, SetNumber<&local::ServerSettings::receiveFrequency>},
    {"--disconnect-timeout", true, SetMilliseconds<&local::ServerSettings::disconnectTimeout>},
    {"--auto-shutdown-timeout-ms", true, SetMilliseconds<&local::ServerSettings::autoShutdownTimeout>},
    {"--debug-streams", false, [](auto& settings, auto, auto&) { settings.debugStreams = true; }},
    {"--log-target", true, [](auto&, auto, auto& value) { AddLogTarget(value); }},
    {"--signalling-port", true, ignore},
    {"--schema", true, ignore},
    {"--default-schema", true, ignore},
    {"--disable-throttling", false, ignore},
    {"--persistence-enabled", false, ignore},
    {"--persistence-target-format", true, ignore},
    {"--persistence-save-folder", true, ignore},
    {"--persistence-save-file-name", true, ignore},
    {"--persistence-save-frequency", true, ignore},
};

local::ServerSettings ReadSettings(const std::vector<std::string>& arguments) {
    if (arguments.size() < 2 || (arguments[1] != "world" && arguments[1] != "rooms"))
        throw ArgumentException("The first argument is \"world\" or \"rooms\".");
    local::ServerSettings settings;
    settings.servesRooms = arguments[1] == "rooms";
    settings.udpPort = settings.servesRooms ? Constants::localRoomsUDPPort : Constants::localWorldUDPPort;
    settings.apiPort = settings.servesRooms ? Constants::apiPort : Constants::worldsApiPort;
    for (size_t i = 2; i < arguments.size(); ++i) {
        const auto option = std::ranges::find(options, arguments[i], &Option::name);
        if (option == std::end(options)) {
            EngineConsole::Warning(Format("The option {0} is unknown and has no effect.", arguments[i]));
            continue;
        }
        if (option->hasValue && i + 1 == arguments.size())
            throw ArgumentException(Format("{0} needs a value.", option->name));
        option->apply(settings, option->name, option->hasValue ? arguments[++i] : std::string());
    }
    settings.schemaId = Definition::schemaId;
    settings.secret = DevelopmentSettings::Load().LocalDevelopmentSecret;
    return settings;
}

}  // namespace

int main() {
    SendConsoleToOutput();  // where the launcher reads
    for (const int signal : {SIGINT, SIGTERM}) std::signal(signal, [](int) { isStopping = 1; });
    try {
        const local::ServerSettings settings = ReadSettings(CommandLine::Arguments());
        const Logger logger = Log::GetLogger("ReplicationServer");
        if (const char* engine = std::getenv("RS_ORVEL_VERSION"))
            logger.Info("started by a game", {{"engine", engine}});
        local::Server server(settings, logger);
        while (!isStopping && !server.HasEnded()) {
            server.Update();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        logger.Info("stopping");
        return 0;
    } catch (const std::exception& exception) {
        EngineConsole::Error(ToText(exception));
        return 1;
    }
}
