/*
 * Holds what the transports share: the text form of a session id, the pool for received packets
 * and the checked conversion of an endpoint.
 */
#include "wire/transports/transport.h"

#include <cstdio>

namespace tessary {

std::string SessionID::ToString() const {
    char text[5];
    std::snprintf(text, sizeof text, "%02X%02X", Value & 0xFF, Value >> 8);
    return text;
}

std::shared_ptr<Pool<InOctetStream>> MakeReceivePool() {
    return Pool<InOctetStream>::Builder([] { return std::make_unique<InOctetStream>(0); })
        .Prefill(0)
        .Concurrent()
        .Build();
}

IPEndpoint AddressOf(const EndpointData& endpoint) {
    // The check comes before the cast, which would turn 65536 into port 0.
    if (endpoint.port < 0 || endpoint.port > 65535)
        throw ArgumentOutOfRangeException("port", Format("Invalid port: {0}", endpoint.port));
    const auto address = IPEndpoint::Parse(endpoint.host, static_cast<uint16_t>(endpoint.port));
    if (!address) throw Exception("Failed to parse host: " + endpoint.host);
    return *address;
}

}  // namespace tessary
