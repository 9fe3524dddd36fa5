// uses: local_replication

// The replication server for a developer's machine. The game's launcher starts it; its options are the launcher's.

#include <csignal>
#include <thread>

#include "foundation/command_line.h"
#include "foundation/development_settings.h"
#include "foundation/log_settings.h"
#include "foundation/runtime_settings.h"
#include "local/replication/replication_server.h"
#include "output.h"
#include "schema/definition.h"

using namespace tessary;

namespace {

volatile std::sig_atomic_t isStopping = 0;

/// A number of the command line that must lie within the type.
template <class T>
T Number(std::string_view option, const std::string& text) {
    if (const auto value = ParseInteger<T>(text)) return *value;
    throw ArgumentException(Format("{0} does not take the value {1}", option, text));
}

/// "console:plain:info" or "file:json:debug:path".
void AddLogTarget(const std::string& text) {
    LogSettings& settings = Log::GetSettings();
    const std::vector<std::string_view> parts = Split(text, ':');
    const auto level = parts.size() >= 3 ? ParseEnum<LogLevel>(parts[2], true) : std::nullopt;
    if (!level) throw ArgumentException(Format("--log-target does not take the value {0}", text));
    if (parts[0] == "console" && parts[1] != "json") {
        settings.LogLevel = *level;
        return;
    }
    settings.LogToFile = true;
    settings.FileLogLevel = *level;
    settings.LogFilePath =
        parts[0] == "console" ? "/dev/stdout" : text.substr(text.find(parts[2]) + parts[2].size() + 1);
    if (parts[0] == "console") settings.LogLevel = static_cast<LogLevel>(static_cast<int>(LogLevel::Error) + 1);
}

/// An option with what it does to the settings; most of those without an effect concern what this server does not have.
struct Option {
    std::string_view name;
    bool hasValue;
    void (*apply)(local::ServerSettings& settings, std::string_view name, const std::string& value);
};
constexpr auto ignore = [](local::ServerSettings&, std::string_view, const std::string&) {};
constexpr Option options[] = {
    {"--bind", true, [](auto& settings, auto, auto& value) { settings.Bind = value; }},
    {"--udp-port", true,
     [](auto& settings, auto name, auto& value) {
         if (const auto port = Number<uint16_t>(name, value)) settings.UdpPort = port;
     }},
    {"--api-port", true,
     [](auto& settings, auto name, auto& value) {
         if (const auto port = Number<uint16_t>(name, value)) settings.ApiPort = port;
     }},
    {"--send-frequency", true,
     [](auto& settings, auto name, auto& value) {
         if (const auto rate = Number<uint8_t>(name, value)) settings.SendFrequency = rate;
     }},
    {"--recv-frequency", true,
     [](auto& settings, auto name, auto& value) {
         if (const auto rate = Number<uint8_t>(name, value)) settings.ReceiveFrequency = rate;
     }},
    {"--disconnect-timeout", true,
     [](auto& settings, auto name, auto& value) {
         settings.DisconnectTimeout = std::chrono::milliseconds(Number<uint32_t>(name, value));
     }},
    {"--auto-shutdown-timeout-ms", true,
     [](auto& settings, auto name, auto& value) {
         settings.AutoShutdownTimeout = std::chrono::milliseconds(Number<uint32_t>(name, value));
     }},
    {"--debug-streams", false, [](auto& settings, auto, auto&) { settings.DebugStreams = true; }},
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
    settings.ServesRooms = arguments[1] == "rooms";
    settings.UdpPort = settings.ServesRooms ? Constants::localRoomsUDPPort : Constants::localWorldUDPPort;
    settings.ApiPort = settings.ServesRooms ? Constants::apiPort : Constants::worldsApiPort;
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
    settings.SchemaId = Definition::schemaId;
    settings.Secret = DevelopmentSettings::Load().LocalDevelopmentSecret;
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
        local::ReplicationServer server(settings, logger);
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
