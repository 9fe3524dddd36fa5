/*
 * Builds the transport that the configured type asks for: UDP, TCP, or a compound of both. Two
 * lambdas create the parts, so only those that the type needs come into being.
 */
#include "wire/transports/transport_factory.h"

#include "wire/transports/compound_transport.h"
#include "wire/transports/tcp_transport.h"
#include "wire/transports/udp_transport.h"
#include "wire/transports/udp_transport_v2.h"

namespace tessary {

// Index 1 belongs to the experimental UDP transport and index 0 to the other, so a fallback of one
// does not affect the other.
static bool useFallBack[2];  // for each UDP transport; main thread only

std::shared_ptr<ITransport> DefaultTransportFactory::Create(uint16_t mtu, std::shared_ptr<ITrafficCounter> stats,
                                                            const Logger& logger) {
    const bool isExperimental = configuration_ == TransportConfiguration::ManagedWithExperimentalUDP;
    const auto makeUdp = [&]() -> std::shared_ptr<ITransport> {
        // Only this transport takes the mtu.
        if (isExperimental) return std::make_shared<UdpTransportV2>(mtu, stats, logger, clock_);
        return std::make_shared<UdpTransport>(stats, logger, clock_);
    };
    const auto makeTcp = [&] { return std::make_shared<TcpTransport>(stats, logger, clock_); };
    switch (type_) {
        case TransportType::UDPWithTCPFallback:
            return std::make_shared<CompoundTransport>(makeUdp(), makeTcp(), useFallBack[isExperimental], clock_);
        case TransportType::UDPOnly:
            return makeUdp();
        case TransportType::TCPOnly:
            return makeTcp();
    }
    // Reached only if the type holds a value outside the three cases.
    throw ArgumentOutOfRangeException("type", "Invalid TransportType");
}

void DefaultTransportFactory::ForgetFallback() { useFallBack[0] = useFallBack[1] = false; }

}  // namespace tessary
