#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <utility>

#include "foundation/text.h"

/// Stopwatches and time providers. They are interfaces, so that tests can substitute their own clocks.
namespace tessary {

/// A stopwatch accumulates the time for which it has been running.
class IStopwatch {
public:
    virtual ~IStopwatch() = default;
    virtual int64_t ElapsedMilliseconds() const = 0;
    virtual TimeSpan Elapsed() const = 0;
    virtual void Start() = 0;
    virtual void Reset() = 0;    ///< stops the watch and sets it to 0
    virtual void Restart() = 0;  ///< sets the watch to 0 and starts it
    virtual void Stop() = 0;
};

/// A stopwatch that uses the machine's steady clock. It is created stopped.
class SystemStopwatch final : public IStopwatch {
public:
    int64_t ElapsedMilliseconds() const override;
    TimeSpan Elapsed() const override;
    void Start() override;
    void Reset() override;
    void Restart() override;
    void Stop() override;

private:
    std::chrono::steady_clock::duration accumulated_{};
    std::chrono::steady_clock::time_point startedAt_{};
    bool isRunning_ = false;
};

/// Wraps a stopwatch in a lock, so that several threads can share it.
class ConcurrentStopwatch final : public IStopwatch {
public:
    explicit ConcurrentStopwatch(std::unique_ptr<IStopwatch> stopwatch) : stopwatch_(std::move(stopwatch)) {}
    int64_t ElapsedMilliseconds() const override {
        const std::shared_lock guard(lock_);
        return stopwatch_->ElapsedMilliseconds();
    }
    TimeSpan Elapsed() const override {
        const std::shared_lock guard(lock_);
        return stopwatch_->Elapsed();
    }
    void Start() override { Locked(&IStopwatch::Start); }
    void Reset() override { Locked(&IStopwatch::Reset); }
    void Restart() override { Locked(&IStopwatch::Restart); }
    void Stop() override { Locked(&IStopwatch::Stop); }

private:
    void Locked(void (IStopwatch::*operation)()) {
        const std::unique_lock guard(lock_);
        ((*stopwatch_).*operation)();
    }
    std::unique_ptr<IStopwatch> stopwatch_;
    mutable std::shared_mutex lock_;
};

class IDateTimeProvider {
public:
    virtual ~IDateTimeProvider() = default;
    virtual DateTime UtcNow() const = 0;
};

/// Returns the UTC time of the first call plus the time elapsed since then, so that a correction of the system clock
/// does not affect the intervals measured with it.
class SystemDateTimeProvider final : public IDateTimeProvider {
public:
    static const std::shared_ptr<SystemDateTimeProvider>& Instance();
    DateTime UtcNow() const override;
};

}  // namespace tessary
