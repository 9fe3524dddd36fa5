/*
 * Checks the queue that accepts work from several threads and runs it on the thread that calls
 * Drain. Post only stores an entry; Drain runs the entries that are due and returns how many it
 * ran. A settable clock stands in for real time, so the delays need no waiting.
 */
#include "foundation/tasks/main_thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <string>
#include <thread>

#include "foundation/log/console.h"
#include "local/harness/settable_clock.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;

TEST(MainThreadQueueTest, RunsEntriesInOrder) {
    MainThreadQueue queue;
    std::string trace;
    std::stop_source stopped;
    // The first entry posts "d" while the drain is running, so "d" is left for the next one. It
    // also stops the token of "x", which is then skipped and not counted: the first Drain returns
    // 2, for "a" and "b".
    queue.Post([&] {
        trace += 'a';
        queue.Post([&] { trace += 'd'; });
        stopped.request_stop();
    });
    queue.Post([&] { trace += 'x'; }, stopped.get_token());
    queue.Post([&] { trace += 'b'; });
    EXPECT_EQ(trace, "");
    EXPECT_EQ(queue.Drain(), 2u);
    EXPECT_EQ(trace, "ab");
    EXPECT_EQ(queue.Drain(), 1u);
    EXPECT_EQ(trace, "abd");
    EXPECT_EQ(queue.Drain(), 0u);
}

TEST(MainThreadQueueTest, LogsAnExceptionAndContinues) {
    std::string console;
    EngineConsole::SetSink([&](const ConsoleEntry& entry) { console += entry.text; });
    MainThreadQueue queue;
    bool hasRun = false;
    queue.Post([] { throw std::runtime_error("out of luck"); });
    queue.Post([&] { hasRun = true; });
    queue.Drain();
    // The sink refers to a local string, so it is removed before the test returns.
    EngineConsole::SetSink({});
    EXPECT_TRUE(hasRun);
    EXPECT_NE(console.find("out of luck"), std::string::npos) << console;
}

TEST(MainThreadQueueTest, DelayedEntriesWaitForTheClock) {
    SettableClock clock;
    MainThreadQueue queue;
    queue.SetClock(&clock);
    std::string trace;
    // Posted out of order: entries run by due time, and those with equal times in the order of
    // posting.
    queue.PostAfter(20ms, [&] { trace += 'c'; });
    queue.PostAfter(10ms, [&] { trace += 'a'; });
    queue.PostAfter(10ms, [&] { trace += 'b'; });
    // Adding the largest delay to the current time must not overflow into the past, or "x" would
    // run.
    queue.PostAfter(TimeSpan::max(), [&] { trace += 'x'; });
    clock.now += 9ms;
    EXPECT_EQ(queue.Drain(), 0u);
    clock.now += 11ms;
    // The clock is now at 20 ms, so all three short delays are due, and they still come before the
    // entry posted just now.
    queue.Post([&] { trace += 'd'; });
    queue.Drain();
    EXPECT_EQ(trace, "abcd");
}

TEST(MainThreadQueueTest, AnEntryMayDrainAndClear) {
    MainThreadQueue queue;
    std::string trace;
    // The outer Drain has already taken both entries. The inner one therefore runs only "a", and
    // Clear drops "x" but not "b".
    queue.Post([&] {
        queue.Post([&] { trace += 'a'; });
        queue.Drain();
        queue.Post([&] { trace += 'x'; });
        queue.Clear();
    });
    queue.Post([&] { trace += 'b'; });
    queue.Drain();
    queue.Drain();
    EXPECT_EQ(trace, "ab");
}

TEST(ConcurrentMainThreadQueueTest, PostingDuringADrainLosesNothing) {
    MainThreadQueue queue;
    int count = 0;  // touched by the entries alone
    std::atomic<int> running = 4;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int n = 0; n < 1000; ++n) queue.Post([&] { ++count; });
            --running;
        });
    while (running > 0) queue.Drain();
    // A thread may post its last entries after the loop's final Drain has begun and then count
    // itself out, so one more pass is needed.
    queue.Drain();
    EXPECT_EQ(count, 4000);
}

}  // namespace
}  // namespace tessary
