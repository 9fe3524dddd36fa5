/*
 * Replaces real time with a value that tests set directly. A stopwatch stores the clock's time
 * when it starts and subtracts it when it is read, so changing `now` moves the running stopwatches
 * that share the clock.
 */
#pragma once

#include <memory>
#include <utility>

#include "foundation/clock.h"

/// A clock that advances only when a test advances it.
namespace tessary {

struct SettableClock final : IDateTimeProvider {
    explicit SettableClock(DateTime start = DateTime(std::chrono::hours(24))) : now(start) {}
    DateTime UtcNow() const override { return now; }
    DateTime now;
};

/// A stopwatch that reads a SettableClock.
class SettableStopwatch final : public IStopwatch {
public:
    explicit SettableStopwatch(std::shared_ptr<const SettableClock> clock) : clock_(std::move(clock)) {}

    int64_t ElapsedMilliseconds() const override { return Elapsed() / std::chrono::milliseconds(1); }
    TimeSpan Elapsed() const override { return accumulated_ + (isRunning_ ? clock_->now - startedAt_ : TimeSpan{}); }
    void Start() override {
        // Starting a running stopwatch keeps its first start time, so no measured time is lost.
        if (!std::exchange(isRunning_, true)) startedAt_ = clock_->now;
    }
    void Stop() override {
        // The time must be read while isRunning_ is still true, or the span since Start would be
        // missing. A second Stop adds nothing.
        accumulated_ = Elapsed();
        isRunning_ = false;
    }
    void Reset() override {
        accumulated_ = {};
        isRunning_ = false;
    }
    void Restart() override {
        Reset();
        Start();
    }

private:
    std::shared_ptr<const SettableClock> clock_;
    DateTime startedAt_;
    TimeSpan accumulated_{};
    bool isRunning_ = false;
};

}  // namespace tessary
