#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/enums.h"

namespace tessary {

/// The kind of server behind an endpoint, as EndpointData::simulatorType names it.
TESSARY_ENUM(EndpointSimulatorType, int32_t, world = 0, room = 1)

/// Describes the server that a client connects to, and the credentials that it uses. ToString never includes the token,
/// the runtime key or the room secret.
struct EndpointData {
    static constexpr std::string_view LocalRegion = "local";  ///< the region of a server on this machine
    using SimulatorType = EndpointSimulatorType;

    std::string host;
    int32_t port = 0;
    std::string authToken;
    std::string runtimeKey;
    uint16_t roomId = 0;        ///< unique on the server
    uint64_t uniqueRoomId = 0;  ///< unique in the whole cloud
    uint64_t worldId = 0;       ///< 0 for a room
    std::string region;
    std::string schemaId;
    std::string simulatorType;
    std::string roomSecret;
    std::string rsVersion;
    bool customLocalToken = false;  ///< whether authToken is kept for a local server instead of being replaced

    /// Returns whether a client can connect with this data, and if not, why. Unless ignoreIpAddressValidation is set,
    /// the host must be an address of this machine.
    std::pair<bool, std::string> Validate(bool ignoreIpAddressValidation) const;

    std::string ToString() const;
    std::string GetHostAndPort() const;  ///< "http://host:port/"
    std::string WorldIdString() const;   ///< empty for a room

    /// Parses the result of ToString. Returns none if a member is missing.
    static std::optional<EndpointData> TryParse(std::string_view text);

    struct HostAndPort {
        std::string host;
        uint16_t port = 0;
        uint16_t roomId = 0;
    };
    /// Parses "host:port" or "host:port:roomId".
    static std::optional<HostAndPort> TryGetHostAndPort(std::string_view text);

    static bool IsValidDomain(std::string_view text);
    /// Whether the text is one of GetAllLocalIPAddresses.
    static bool IsValidIpAddress(std::string_view text);
    /// Returns the IPv4 addresses of the active network interfaces.
    static std::vector<std::string> GetAllLocalIPAddresses();
};

}  // namespace tessary
