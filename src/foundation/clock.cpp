/*
 * Implements a stopwatch and a UTC clock on top of the steady clock, so neither jumps when the
 * system time is corrected. The stopwatch banks finished stretches in accumulated_ and adds the
 * current one when read.
 */
#include "foundation/clock.h"

namespace tessary {

using std::chrono::duration_cast;
using std::chrono::steady_clock;

int64_t SystemStopwatch::ElapsedMilliseconds() const {
    return duration_cast<std::chrono::milliseconds>(Elapsed()).count();
}

TimeSpan SystemStopwatch::Elapsed() const {
    return duration_cast<TimeSpan>(accumulated_ +
                                   (isRunning_ ? steady_clock::now() - startedAt_ : steady_clock::duration{}));
}

void SystemStopwatch::Start() {
    // A second Start must not move startedAt_, or the stretch so far would be lost.
    if (isRunning_) return;
    startedAt_ = steady_clock::now();
    isRunning_ = true;
}

void SystemStopwatch::Reset() {
    accumulated_ = {};
    isRunning_ = false;
}

void SystemStopwatch::Restart() {
    Reset();
    Start();
}

void SystemStopwatch::Stop() {
    if (!isRunning_) return;
    accumulated_ += steady_clock::now() - startedAt_;
    isRunning_ = false;
}

const std::shared_ptr<SystemDateTimeProvider>& SystemDateTimeProvider::Instance() {
    static const auto& instance =
        *new auto(std::make_shared<SystemDateTimeProvider>());  // never destroyed, because it is used at exit too
    return instance;
}

DateTime SystemDateTimeProvider::UtcNow() const {
    // Both starting points are set once, at the first call, and shared by all instances.
    static const auto utcStart = std::chrono::system_clock::now();
    static const auto steadyStart = steady_clock::now();
    return std::chrono::time_point_cast<TimeSpan>(utcStart) +
           duration_cast<TimeSpan>(steady_clock::now() - steadyStart);
}

}  // namespace tessary
