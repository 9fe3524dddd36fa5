#pragma once

#include <functional>
#include <memory>

#include "foundation/text.h"

namespace tessary {

/// The single background thread for network I/O. It starts on first use. At exit, posted work has 100 ms to end. The
/// thread makes no decisions, but passes its results to the main-thread queue. To use its io_context, include
/// foundation/tasks/network_context.h, in .cpp files only.
class NetworkThread {
public:
    /// Runs work on the network thread. Thread-safe. Exceptions are logged.
    static void Post(std::function<void()> work);
    /// Runs work on the network thread, waits for its end, and rethrows its exception. Never call it on that thread.
    static void Run(const std::function<void()>& work);
};

/// Calls a function on the network thread, immediately and then once per period, until the timer is stopped or
/// destroyed. Stop does not wait for a call in progress, so it is safe to stop the timer while holding a lock that the
/// function takes.
class RepeatingTimer {
public:
    RepeatingTimer() = default;
    RepeatingTimer(TimeSpan period, std::function<void()> tick);

    /// The timer does not keep its owner alive. Without the owner it does nothing, but continues to wake the thread, so
    /// the owner should also own the timer. During a call it shares ownership, so the owner's destructor may run on the
    /// network thread.
    template <class Owner, class Tick>
    RepeatingTimer(TimeSpan period, std::weak_ptr<Owner> owner, Tick tick)
        : RepeatingTimer(period, [owner = std::move(owner), tick = std::move(tick)] {
              if (const std::shared_ptr<Owner> alive = owner.lock()) std::invoke(tick, *alive);
          }) {}

    RepeatingTimer(RepeatingTimer&&) noexcept = default;
    RepeatingTimer& operator=(RepeatingTimer&& other) noexcept {
        Stop();
        state_ = std::move(other.state_);
        return *this;
    }
    ~RepeatingTimer() { Stop(); }

    void Stop();

private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace tessary
