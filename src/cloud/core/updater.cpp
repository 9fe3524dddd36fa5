#include "cloud/core/updater.h"

#include <algorithm>
#include <deque>

#include "foundation/log/unhandled.h"
#include "foundation/tasks/main_thread.h"

namespace tessary {
namespace {

class Pump {
public:
    static Pump& Instance() {
        static Pump& instance = *new Pump;  // never destroyed, because shared credentials stay registered until the end
        return instance;
    }

    Subscription Add(std::function<void()> step) {
        // A new round replaces the old one, whose entry may have been cleared from the queue.
        if (std::ranges::none_of(steps_, &Event<>::HasHandlers)) Post(++round_);
        return steps_.emplace_back().Subscribe(std::move(step));
    }

private:
    void Post(uint64_t round) {
        MainThreadQueue::Instance().Post([this, round] { Run(round); });
    }

    void Run(uint64_t round) {
        if (round != round_) return;
        if (isRunning_) return Post(round);  // a step is draining the queue
        std::erase_if(steps_, [](const Event<>& step) { return !step.HasHandlers(); });
        if (steps_.empty()) return;
        Post(round);
        isRunning_ = true;
        for (size_t i = steps_.size(); i-- > 0;) GuardedCall("Updater", [&] { steps_[i].Raise(); });
        isRunning_ = false;
    }

    std::deque<Event<>> steps_;  ///< one event for each step, to run them in reverse and guard each one
    uint64_t round_ = 0;
    bool isRunning_ = false;
};

}  // namespace

Subscription Updater::RegisterForUpdate(std::function<void()> step) { return Pump::Instance().Add(std::move(step)); }

DateTime Updater::UtcNow() { return MainThreadQueue::Instance().UtcNow(); }

}  // namespace tessary
