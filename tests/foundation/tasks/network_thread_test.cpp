/*
 * Checks the background thread that runs posted work one entry after another, and the timer that
 * calls a function repeatedly. The tests meet the other thread through a promise, latches and a
 * blocking Run instead of guessing with sleeps, so they do not depend on how fast the machine is.
 */
#include "foundation/tasks/network_thread.h"

#include <gtest/gtest.h>

#include <future>
#include <latch>
#include <mutex>
#include <stdexcept>
#include <thread>

#include "foundation/log/console.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;

TEST(ConcurrentNetworkThreadTest, RunsWorkInOrderOnItsOwnThreadAndSurvivesExceptions) {
    std::string reported;
    EngineConsole::SetSink([&](const ConsoleEntry& entry) { reported = entry.text; });
    std::vector<int> order;
    std::promise<std::thread::id> last;
    NetworkThread::Post([&] { order.push_back(1); });
    NetworkThread::Post([] { throw std::runtime_error("broken"); });
    NetworkThread::Post([&] {
        order.push_back(2);
        last.set_value(std::this_thread::get_id());
    });
    // Waits for the last entry. The earlier ones have run by then, so the order and the reported
    // text can be read without a lock.
    EXPECT_NE(last.get_future().get(), std::this_thread::get_id());
    EngineConsole::SetSink({});
    EXPECT_EQ(order, (std::vector{1, 2}));
    EXPECT_NE(reported.find("broken"), std::string::npos) << reported;
}

TEST(ConcurrentRepeatingTimerTest, DoesNotKeepItsOwnerAlive) {
    struct Owner {
        std::atomic<int> ticks{0};
        std::latch third{3};
        void Tick() {
            // Counting a latch below zero is undefined, so ticks after the third leave it alone.
            if (++ticks <= 3) third.count_down();
        }
    };
    auto owner = std::make_shared<Owner>();
    // The timer gets only a weak pointer. If it kept the owner alive, the loop at the end would
    // not finish.
    const RepeatingTimer timer(1ms, std::weak_ptr(owner), &Owner::Tick);
    owner->third.wait();
    const std::weak_ptr<Owner> watch = owner;
    owner.reset();
    while (!watch.expired()) std::this_thread::yield();  // a tick may still hold it
}

TEST(ConcurrentRepeatingTimerTest, StopDoesNotWaitForTheRunningCall) {
    std::mutex lock;
    std::atomic<int> ticks{0};
    std::latch begun{1};
    // With an interval of an hour only the first call, which comes at once, falls within the test.
    RepeatingTimer timer(1h, [&] {
        begun.count_down();
        const std::lock_guard guard(lock);
        ++ticks;
    });
    {
        // The callback is stuck on this lock while Stop is called. If Stop waited for the
        // callback, neither could go on.
        const std::lock_guard guard(lock);
        begun.wait();
        timer.Stop();
    }
    // Returns after the work before it is done, so the released callback has counted its tick by
    // now.
    NetworkThread::Run([] {});
    EXPECT_EQ(ticks, 1);
}

}  // namespace
}  // namespace tessary
