#pragma once

#include "wire/transports/transport.h"

namespace tessary {

/// Makes the transport that the project has chosen, anew for each connection.
class DefaultTransportFactory final : public ITransportFactory {
public:
    DefaultTransportFactory(TransportType type, TransportConfiguration configuration)
        : type_(type), configuration_(configuration) {}

    std::shared_ptr<ITransport> Create(uint16_t mtu, std::shared_ptr<ITrafficCounter> stats,
                                       const Logger& logger) override;

    /// Once UDP got no answer, all later connections of the process start with TCP. Tests let it try UDP again.
    static void ForgetFallback();

private:
    TransportType type_;
    TransportConfiguration configuration_;
};

}  // namespace tessary
