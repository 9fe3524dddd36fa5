#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/net/transport_type.h"
#include "foundation/settings/preloaded_singleton.h"
#include "foundation/settings/schema_description.h"

namespace tessary {

/// The default values of the runtime settings.
struct Constants {
    static constexpr std::string_view localHost = "127.0.0.1";
    static constexpr int32_t localWorldUDPPort = 32001;
    static constexpr int32_t localWorldWebPort = 32002;
    static constexpr int32_t localRoomsUDPPort = 42001;
    static constexpr int32_t localRoomsWebPort = 42002;
    static constexpr int32_t apiPort = 64001;
    static constexpr int32_t worldsApiPort = 64002;
    static constexpr int32_t remoteWebPort = 443;
    static constexpr int32_t localHttpServerPort = 42006;
    static constexpr std::string_view localHttpServerHost = "localhost";
    static constexpr std::string_view apiEndpoint = "https://play.tessary.example/v1/play";
    /// The shortest and the longest delay between attempts to connect to the cloud.
    static constexpr std::chrono::milliseconds minBackoff{1'050}, maxBackoff{10'000};
};

/// The versions that the project was built with.
struct VersionInfo {
    std::string sdk;
    std::string sdkRevisionHash;
    std::string engine;
    std::string docsSlug;
    bool useUnpublishedDocsUrl = false;

    const std::string& SdkRevisionOrVersion() const { return sdkRevisionHash.empty() ? sdk : sdkRevisionHash; }
};

/// Configures how suspended threads of a local replication server are found and resumed.
struct ThreadResumerSettings {
    static inline bool SteamDetected = false;

    bool Enabled = SteamDetected;
    uint32_t SearchIntervalMs = 50;
    uint32_t LongSearchWarnThresholdMs = 50;  ///< 0 means never
    bool WarnOnSuspension = true;
};

struct AdvancedSettings {
    static bool Enabled();  ///< the value of ThreadResumerSettings::SteamDetected at the first call
    ThreadResumerSettings ThreadResumer;
};

/// The transports of projects that were saved before TransportType existed.
TESSARY_ENUM(DefaultTransportMode, int32_t, UDPWithTCPFallback = 0, UDPOnly = 1, TCPOnly = 2, UDPExperimental = 3)

/// The project-wide settings. They are stored as one asset, which is loaded before any scene, and the command line can
/// override them. Code that only reads them should take a const reference, so that tests can pass in their own.
class RuntimeSettings : public PreloadedSingleton<RuntimeSettings> {
public:
    // Stored members. Some comments give the name of a member in older assets.
    std::string schemaID;
    std::optional<VersionInfo> versionInfo;
    std::string runtimeKey;
    std::string simulatorSlug;
    std::string localHost{Constants::localHost};
    int32_t localWorldUDPPort = Constants::localWorldUDPPort;  ///< formerly localPort
    int32_t localWorldWebPort = Constants::localWorldWebPort;
    int32_t remoteWebPort = Constants::remoteWebPort;
    int32_t localRoomsUDPPort = Constants::localRoomsUDPPort;
    int32_t localRoomsWebPort = Constants::localRoomsWebPort;
    int32_t apiPort = Constants::apiPort;  ///< formerly roomsPort
    int32_t worldsAPIPort = Constants::worldsApiPort;
    std::string localHttpServerHost{Constants::localHttpServerHost};
    int32_t localHttpServerPort = Constants::localHttpServerPort;
    bool localDevelopmentMode = true;  ///< formerly allowLocal
    bool useDebugStreams = false;
    std::string organizationID;
    std::string projectID;
    std::string projectName;
    TransportType transportType = TransportType::UDPWithTCPFallback;
    TransportConfiguration transportConfiguration = TransportConfiguration::Default;
    AdvancedSettings advancedSettings;
    std::string playApiEndpoint{Constants::apiEndpoint};
    std::vector<SchemaAsset> schemas;
    std::vector<SchemaAsset> extraSchemas;  ///< for tools
    DefaultTransportMode defaultTransportMode =
        DefaultTransportMode::UDPWithTCPFallback;  ///< obsolete; see transportType
    bool defaultTransportModeMigrated = false;

    // Not stored.
    std::string CombinedSchemaText;  ///< the text of all schemas, set by Init
    std::string webSocketEndpoint;   ///< derived from playApiEndpoint by Init
    bool disableKeepAlive = false;

    static bool IsWebGL();

    /// Also applies the command-line options and calls Init.
    bool OnEnable() override;
    void LoadCliOverrides();
    void Init();

    // These change a setting and call Init. An empty endpoint or a port of 0 only restores its default. An empty key
    // or id is ignored.
    void SetApiEndpoint(std::string_view endpoint);
    void SetApiPort(int32_t port);
    void SetRuntimeKey(std::string_view key) { SetAndInit(runtimeKey, key); }
    void SetProjectID(std::string_view id) { SetAndInit(projectID, id); }
    void SetSchemaID(std::string_view id) { SetAndInit(schemaID, id); }

    /// Restores the hosts, ports and endpoint of Constants, but not worldsAPIPort and the local HTTP server.
    void Reset();

private:
    void SetAndInit(std::string& field, std::string_view value);
};

}  // namespace tessary
