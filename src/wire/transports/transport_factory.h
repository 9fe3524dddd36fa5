#pragma once

#include "foundation/clock.h"
#include "wire/transports/transport.h"

namespace tessary {

/// Creates a new transport for each connection, of the type that the project has configured.
class DefaultTransportFactory final : public ITransportFactory {
public:
    /// The transports measure their time-outs with the clock.
    DefaultTransportFactory(TransportType type, TransportConfiguration configuration,
                            std::shared_ptr<const IDateTimeProvider> clock = SystemDateTimeProvider::Instance())
        : type_(type), configuration_(configuration), clock_(std::move(clock)) {}

    std::shared_ptr<ITransport> Create(uint16_t mtu, std::shared_ptr<ITrafficCounter> stats,
                                       const Logger& logger) override;

    /// Once only TCP got an answer, all later connections of the process start with it. This lets tests try UDP again.
    static void ForgetFallback();

private:
    TransportType type_;
    TransportConfiguration configuration_;
    std::shared_ptr<const IDateTimeProvider> clock_;
};

}  // namespace tessary
