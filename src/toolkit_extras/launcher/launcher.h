#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/enums.h"
#include "foundation/log/log.h"
#include "toolkit_extras/launcher/replication_server.h"

namespace tessary {

TESSARY_ENUM(ReplicationServerMode, int32_t, World = 0, Rooms = 1)
TESSARY_ENUM(LogTarget, int32_t, Console = 0, File = 1)
TESSARY_ENUM(LogFormat, int32_t, Plain = 0, Colored = 1, JSON = 2)

/// One destination of the server's log.
struct LogTargetConfig {
    LogTarget Target = LogTarget::Console;
    LogFormat Format = LogFormat::Plain;
    tessary::LogLevel LogLevel = tessary::LogLevel::Trace;
    std::string FilePath;  ///< only for LogTarget::File
};

/// The settings of a local server. Everything except the mode is passed to it unchanged.
struct ReplicationServerConfig {
    ReplicationServerMode Mode = ReplicationServerMode::World;
    uint16_t APIPort = 0;
    uint16_t UDPPort = 0;
    uint16_t SignallingPort = 0;
    int32_t SendFrequency = 0;
    int32_t ReceiveFrequency = 0;
    bool DisableThrottling = false;
    std::optional<uint32_t> DisconnectTimeout;
    std::optional<int32_t> PersistenceIntervalSeconds;  ///< without it, nothing is saved
    std::string PersistenceStoragePath;                 ///< the file to save to
    std::vector<LogTargetConfig> LogTargets;
    bool UseDebugStreams = false;     ///< only for a world
    int32_t AutoShutdownTimeout = 0;  ///< in milliseconds; 0 for never
};

/// The location of the server's executable and its schemas: one folder, unless a tool overrides that.
struct StandaloneLauncherConfig {
    /// The content folder. If that has no server, the one beside the running program is used.
    StandaloneLauncherConfig();
    explicit StandaloneLauncherConfig(const std::filesystem::path& folder);

    std::string ExecutablePath;
    std::vector<std::string> schemaPaths;
};

/// Runs replication servers on this machine, for tools and for the application. Main thread only.
struct Launcher {
    /// Returns the configuration for all further launches. By default, it uses the files that come with the game.
    static StandaloneLauncherConfig& ConfigProvider();

    /// Returns a server that has not been started yet, so that listeners can subscribe without missing anything.
    static std::shared_ptr<ReplicationServer> Create(const ReplicationServerConfig& serverConfig,
                                                     std::string_view additionalArguments = {});
    /// Creates and starts a server. Its output is reported from the next frame on. Fails if it cannot be run.
    static std::shared_ptr<ReplicationServer> Start(const ReplicationServerConfig& serverConfig, bool startInTerminal,
                                                    std::string_view additionalArguments = {});

    /// Returns the whole command line as one string, which ProcessUtil::SplitArguments can split.
    static std::string ToCommand(const ReplicationServerConfig& serverConfig,
                                 std::string_view additionalArguments = {});
    static std::string GenerateArguments(const ReplicationServerConfig& serverConfig,
                                         std::string_view additionalArguments = {});
    static std::string GenerateLogTargetArguments(const std::vector<LogTargetConfig>& logTargets);
};

}  // namespace tessary
