#pragma once

#include "local/harness/settable_clock.h"
#include "wire/kestin.h"
#include "wire/transports/transport_factory.h"

namespace tessary {

/// Returns the services for a connection that measures all time with this clock. The keep-alive is off, because its
/// thread runs in real time.
inline KestinServices ServicesOn(const std::shared_ptr<SettableClock>& clock) {
    const auto makeStopwatch = [clock] { return std::make_unique<SettableStopwatch>(clock); };
    return {.KeepAliveProvider = [] { return false; },
            .SendTimerProvider = makeStopwatch,
            .ConnectionTimerProvider = makeStopwatch,
            .Clock = clock};
}

/// While it exists, the clients that bridges create measure all time with this clock. A bridge takes its keep-alive
/// from the runtime settings, so set disableKeepAlive too.
class SimulatedConnections {
public:
    explicit SimulatedConnections(const std::shared_ptr<SettableClock>& clock)
        : before_(std::exchange(KestinServices::Default(), ServicesOn(clock))) {}
    SimulatedConnections(const SimulatedConnections&) = delete;
    ~SimulatedConnections() {
        KestinServices::Default() = before_;
        DefaultTransportFactory::ForgetFallback();  // otherwise a timeout in one test would make all later tests use
                                                    // TCP
    }

private:
    const KestinServices before_;
};

}  // namespace tessary
