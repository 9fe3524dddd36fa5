#pragma once

#include <functional>
#include <memory>

#include "foundation/text.h"

namespace tessary {

/// The one background thread for network work. It starts on first use and ends at exit, once what was posted has run.
/// It decides nothing: what it finishes goes to the main thread's queue. Code that needs its io_context includes
/// foundation/network_context.h, in .cpp files only.
class NetworkThread {
public:
    /// Any thread. Work that throws is logged; the thread goes on.
    static void Post(std::function<void()> work);
};

/// Calls a function on the network thread, at once and then once every period, until it is stopped or destroyed.
/// Stopping does not wait for a call that is under way, so it may be done under a lock that the call wants.
class RepeatingTimer {
public:
    RepeatingTimer() = default;
    RepeatingTimer(TimeSpan period, std::function<void()> tick);

    /// The timer does not keep its owner alive and falls silent with it. During a call it does hold the owner, whose
    /// destructor may therefore run on the network thread.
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
