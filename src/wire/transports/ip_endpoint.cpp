/*
 * Converts addresses between octets and text, and resolves host names through the system's
 * resolver. Both directions of the conversion choose the address family by isIPv6, which Parse
 * derives from the text.
 */
#include "wire/transports/ip_endpoint.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <cstring>
#include <memory>

#include "foundation/text.h"

namespace tessary {

std::string IPEndpoint::AddressText() const {
    char text[INET6_ADDRSTRLEN] = "";
    inet_ntop(isIPv6 ? AF_INET6 : AF_INET, address.data(), text, sizeof text);
    return text;
}

std::string IPEndpoint::ToString() const { return Format(isIPv6 ? "[{0}]:{1}" : "{0}:{1}", AddressText(), port); }

std::optional<IPEndpoint> IPEndpoint::Parse(std::string_view address, uint16_t port) {
    IPEndpoint endpoint{.port = port, .isIPv6 = address.find(':') != std::string_view::npos};
    const std::string text(address);  // ends with a zero
    if (text.size() != address.size() ||
        inet_pton(endpoint.isIPv6 ? AF_INET6 : AF_INET, text.c_str(), endpoint.address.data()) != 1)
        return std::nullopt;
    return endpoint;
}

HostLookup LookUpHost(const std::string& hostname) {
    addrinfo wanted{};
    // Without a socket type, the list would repeat an address for several types.
    wanted.ai_socktype = SOCK_DGRAM;
    addrinfo* found = nullptr;
    if (const int error = getaddrinfo(hostname.c_str(), nullptr, &wanted, &found)) return {gai_strerror(error), {}};
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, &freeaddrinfo);
    for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
        if (entry->ai_family != AF_INET) continue;
        IPEndpoint address;
        std::memcpy(address.address.data(), &reinterpret_cast<const sockaddr_in*>(entry->ai_addr)->sin_addr, 4);
        return {{}, address};
    }
    // The look-up succeeded without an IPv4 address, so both members are empty, and a caller must
    // check the address too.
    return {};
}

}  // namespace tessary
