#pragma once

#include <memory>

#include "foundation/clock.h"
#include "foundation/net/simulation_frame.h"

namespace tessary::local {

/// Counts the server's simulation frames, 60 per second. It starts above 0, which peers read as "no frame".
class SimulationClock {
public:
    explicit SimulationClock(std::shared_ptr<const IDateTimeProvider> clock)
        : clock_(std::move(clock)), start_(clock_->UtcNow() - std::chrono::minutes(1)) {}

    AbsoluteSimulationFrame Now() const {
        return std::chrono::duration_cast<std::chrono::milliseconds>(clock_->UtcNow() - start_).count() * 60 / 1000;
    }

private:
    std::shared_ptr<const IDateTimeProvider> clock_;
    DateTime start_;
};

}  // namespace tessary::local
