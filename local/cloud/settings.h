#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "foundation/net/endpoint.h"
#include "foundation/text.h"
#include "local/replication/settings.h"

namespace tessary::local {

/// The start-up settings of a cloud server. A port of 0 lets the system choose.
struct CloudServerSettings {
    static constexpr uint16_t DefaultPort = 64003;

    std::string bind = "127.0.0.1";
    std::string worldAddress = "127.0.0.1";  ///< the name or address at which players find the world and the rooms
    uint16_t port = 0;
    /// The ports of its replication servers.
    uint16_t worldPort = 0, worldApiPort = 0, roomsPort = 0, roomsApiPort = 0;
    uint8_t maxExtraFrequency = ServerSettings().maxExtraFrequency;   ///< of these servers
    TimeSpan disconnectTimeout = ServerSettings().disconnectTimeout;  ///< of these servers
    std::filesystem::path dataPath;                                   ///< the folder for the accounts

    Definition definition;             ///< the game that the replication servers serve
    std::string runtimeKey, schemaId;  ///< the values that clients must send
    std::string secret;                ///< the secret of local development, for scripts and for the replication servers

    TimeSpan sessionLife = std::chrono::hours(48);
    double requestsPerSecond = 20, requestBurst = 40;  ///< the limits for each socket
    int32_t passwordHashRounds = 100'000;

    /// The region of the world and the rooms. In the local region each client signs its own token, for which it needs
    /// the secret. Elsewhere it presents its session.
    std::string Region() const { return std::string(worldAddress == "127.0.0.1" ? EndpointData::LocalRegion : ""); }
};

}  // namespace tessary::local
