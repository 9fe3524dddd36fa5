/*
 * Builds the command line of a local replication server and starts it as a child process. A server
 * configuration becomes one string of options, in which paths are quoted, and this string is
 * either returned as part of a command or split into separate arguments for the process. The
 * executable and the schemas come from one shared launcher configuration, which is read again for
 * each launch, so changes to it affect later servers only.
 */
#include "toolkit_extras/launcher/launcher.h"

#include "foundation/errors.h"
#include "foundation/platform.h"
#include "foundation/tasks/process.h"

namespace tessary {
namespace {

namespace fs = std::filesystem;

constexpr const char* serverProgram = "replication-server";

template <class Value>
void AddOption(std::string& arguments, std::string_view option, const Value& value) {
    arguments += Format(" {0} {1}", option, value);
}
// Quoting keeps a path with spaces in one piece when Create splits the string into arguments
// again.
void AddPath(std::string& arguments, std::string_view option, const std::string& path) {
    AddOption(arguments, option, ProcessUtil::QuoteArgument(path));
}

}  // namespace

// Only the executable falls back to the application folder; the schema path stays in the content
// folder.
StandaloneLauncherConfig::StandaloneLauncherConfig() : StandaloneLauncherConfig(Platform::Current().contentPath) {
    if (!fs::exists(ExecutablePath)) ExecutablePath = Platform::Current().applicationPath / serverProgram;
}

StandaloneLauncherConfig::StandaloneLauncherConfig(const fs::path& folder)
    : ExecutablePath(fs::absolute(folder / serverProgram)), schemaPaths{fs::absolute(folder / "combined.schema")} {}

// Built on the first call, which is when the platform's folders are read; callers edit this one
// instance through the reference.
StandaloneLauncherConfig& Launcher::ConfigProvider() {
    static StandaloneLauncherConfig config;
    return config;
}

std::shared_ptr<ReplicationServer> Launcher::Create(const ReplicationServerConfig& serverConfig,
                                                    std::string_view additionalArguments) {
    return std::make_shared<ReplicationServer>(ProcessStart{
        .executable = ConfigProvider().ExecutablePath,
        .arguments = ProcessUtil::SplitArguments(GenerateArguments(serverConfig, additionalArguments)),
        .environment = {{"RS_ORVEL_VERSION", Platform::Current().engineVersion}},
    });
}

std::shared_ptr<ReplicationServer> Launcher::Start(const ReplicationServerConfig& serverConfig, bool startInTerminal,
                                                   std::string_view additionalArguments) {
    if (startInTerminal) ProcessUtil::RunInTerminal(ToCommand(serverConfig, additionalArguments));
    auto server = Create(serverConfig, additionalArguments);
    if (!server->Start()) throw IOException("Failed to start the Replication Server.");
    return server;
}

std::string Launcher::ToCommand(const ReplicationServerConfig& serverConfig, std::string_view additionalArguments) {
    return ProcessUtil::CommandFromExecutableAndArguments(ConfigProvider().ExecutablePath,
                                                          GenerateArguments(serverConfig, additionalArguments));
}

std::string Launcher::GenerateArguments(const ReplicationServerConfig& config, std::string_view additionalArguments) {
    const bool isWorld = config.Mode == ReplicationServerMode::World;
    // A number cast to the enum can be neither mode, so it is refused here before any option is
    // built.
    if (!isWorld && config.Mode != ReplicationServerMode::Rooms) throw ArgumentException("Unsupported mode", "Mode");

    std::string arguments = isWorld ? "world" : "rooms";
    AddOption(arguments, "--api-port", config.APIPort);
    AddOption(arguments, "--udp-port", config.UDPPort);
    AddOption(arguments, "--signalling-port", config.SignallingPort);
    AddOption(arguments, "--send-frequency", config.SendFrequency);
    AddOption(arguments, "--recv-frequency", config.ReceiveFrequency);
    // The list is joined before it is quoted, so two schemas a and b reach the server as the
    // single argument a,b.
    AddPath(arguments, isWorld ? "--schema" : "--default-schema", Join(ConfigProvider().schemaPaths, ","));
    if (isWorld && config.UseDebugStreams) arguments += " --debug-streams";
    if (config.DisableThrottling) arguments += " --disable-throttling";
    // An optional that holds 0 is still passed on, whereas AutoShutdownTimeout below is left out
    // when it is 0.
    if (config.DisconnectTimeout) AddOption(arguments, "--disconnect-timeout", *config.DisconnectTimeout);
    if (config.PersistenceIntervalSeconds) {
        // Splits the path into folder and name without extension: saves/world.json gives the
        // folder saves and the name world.
        const fs::path file = config.PersistenceStoragePath;
        arguments += " --persistence-enabled --persistence-target-format \"json\"";
        AddPath(arguments, "--persistence-save-folder", file.parent_path());
        AddPath(arguments, "--persistence-save-file-name", file.stem());
        AddOption(arguments, "--persistence-save-frequency", *config.PersistenceIntervalSeconds);
    }
    arguments += GenerateLogTargetArguments(config.LogTargets);
    arguments += ' ';
    arguments += additionalArguments;
    if (config.AutoShutdownTimeout != 0) AddOption(arguments, "--auto-shutdown-timeout-ms", config.AutoShutdownTimeout);
    return arguments;
}

std::string Launcher::GenerateLogTargetArguments(const std::vector<LogTargetConfig>& logTargets) {
    std::string arguments;
    for (const LogTargetConfig& target : logTargets) {
        // Lower-cased before the file path is appended, because paths can be case-sensitive.
        arguments += ToLower(Format(" --log-target {0}:{1}:{2}", target.Target, target.Format, target.LogLevel));
        if (target.Target != LogTarget::File) continue;
        if (target.FilePath.empty()) throw Exception("Missing FilePath for file log target");
        arguments += ':' + ProcessUtil::QuoteArgument(target.FilePath);
    }
    return arguments;
}

}  // namespace tessary
