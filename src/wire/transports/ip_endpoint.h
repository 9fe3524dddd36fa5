#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tessary {

/// The IP address and port of a peer. The default value means no address.
struct IPEndpoint {
    std::array<uint8_t, 16> address{};  ///< in network order; IPv4 uses the first four octets
    uint16_t port = 0;
    bool isIPv6 = false;

    friend constexpr auto operator<=>(const IPEndpoint&, const IPEndpoint&) = default;
    std::string ToString() const;     ///< "127.0.0.1:32001", "[::1]:32001"
    std::string AddressText() const;  ///< without the port, as Parse reads it
    /// Parses an address literal. Returns none for a host name, which must be resolved first.
    static std::optional<IPEndpoint> Parse(std::string_view address, uint16_t port);
};

/// The result of resolving a host name. Only the IPv4 addresses of a name are used.
struct HostLookup {
    std::string failure;                ///< empty if the look-up itself succeeded
    std::optional<IPEndpoint> address;  ///< the first one, with port 0
};
/// Blocks until the answer arrives, which may take long.
HostLookup LookUpHost(const std::string& hostname);

}  // namespace tessary
