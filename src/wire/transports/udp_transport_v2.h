#pragma once

#include "wire/transports/udp_transport.h"

namespace tessary {

/// The experimental UDP transport. It uses the same protocol as UdpTransport, but connects its socket to the server, so
/// that an unreachable server is reported at once. It does not accept host names.
class UdpTransportV2 final : public UdpTransport {
public:
    UdpTransportV2(uint16_t maxBufferSize, std::shared_ptr<ITrafficCounter> stats, const Logger& logger,
                   std::shared_ptr<const IDateTimeProvider> clock = SystemDateTimeProvider::Instance())
        : UdpTransport(Experimental, maxBufferSize, std::move(stats), logger.With<UdpTransportV2>(), std::move(clock)) {
    }

private:
    static const Variant Experimental;
};

}  // namespace tessary
