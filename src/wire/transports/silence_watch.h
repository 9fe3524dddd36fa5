#pragma once

#include <memory>
#include <utility>

#include "foundation/clock.h"

namespace tessary {

/// Detects a timeout for a transport: nothing has been received from the peer for too long. Main thread only.
class SilenceWatch {
public:
    explicit SilenceWatch(std::shared_ptr<const IDateTimeProvider> clock) : clock_(std::move(clock)) {}

    void Start(TimeSpan limit) {
        limit_ = limit;
        lastArrival_ = clock_->UtcNow();
    }
    TimeSpan Limit() const { return limit_; }

    /// Whether the limit has passed since anything last arrived. Must be called after every receive step.
    bool HasExpired(bool hasArrived) {
        const DateTime now = clock_->UtcNow();
        if (hasArrived) lastArrival_ = now;
        return !hasArrived && now - lastArrival_ >= limit_;
    }

private:
    std::shared_ptr<const IDateTimeProvider> clock_;
    TimeSpan limit_{};
    DateTime lastArrival_{};
};

}  // namespace tessary
