/*
 * Checks coroutine tasks together with their sources, delays, owners and the AsyncQueue. A
 * coroutine runs inside the call up to its first wait; completing what it waits for only queues
 * the rest, which runs in a later Drain. Most tests therefore compare a trace before and after
 * draining by hand. The main-thread queue belongs to the process, so its entries are cleared after
 * a fixture test and a replaced clock has to be taken back. The last tests complete work from
 * other threads while the test thread drains.
 */
#include "foundation/tasks/task.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <string>
#include <thread>

#include "foundation/log/console.h"
#include "foundation/tasks/async_queue.h"
#include "foundation/tasks/main_thread.h"
#include "local/harness/settable_clock.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

/// Drains the queue of the process by hand and collects what the console gets.
class TaskTest : public testing::Test {
protected:
    TaskTest() {
        EngineConsole::SetSink([this](const ConsoleEntry& entry) { console += entry.text; });
    }
    ~TaskTest() override {
        // Entries left over may refer to members of this object or to locals of the test, so they
        // must not run later.
        MainThreadQueue::Instance().Clear();
        EngineConsole::SetSink({});
    }
    static size_t Drain() { return MainThreadQueue::Instance().Drain(); }

    std::string trace;
    std::string console;
};

TEST_F(TaskTest, RunsAtOnceToItsFirstWait) {
    const TaskSource<int> source;
    // The coroutine reaches its captures through the lambda object, so the lambda must be kept in
    // a variable that lives until the coroutine ends.
    const auto twice = [&]() -> Task<int> {
        trace += "a";
        const int value = co_await source.GetTask();
        trace += "b";
        co_return 2 * value;
    };
    const auto text = [&]() -> Task<std::string> { co_return ToText(co_await twice()) + "!"; };
    const Task<std::string> task = text();
    EXPECT_EQ(trace, "a");
    // Asking too early throws; it does not block.
    EXPECT_THROW(task.Result(), InvalidOperationException);

    EXPECT_TRUE(source.SetResult(21));
    // The first result stays: the answer below is 2 * 21 = 42.
    EXPECT_FALSE(source.SetResult(1));
    // SetResult does not run the waiter itself, so its caller is not interrupted by foreign code.
    EXPECT_EQ(trace, "a");
    EXPECT_EQ(task.Status(), TaskStatus::WaitingForActivation);
    Drain();  // one is enough for the whole chain
    EXPECT_EQ(trace, "ab");
    EXPECT_EQ(task.Result(), "42!");
    EXPECT_EQ(ToText(task.Status()), "RanToCompletion");
}

TEST_F(TaskTest, TheWaiterReceivesTheError) {
    // Pairs the error given to the source with the text the outer task catches and the status of
    // the inner one. A foreign exception arrives as an Exception that names its type, and only a
    // cancellation ends as Canceled.
    struct Case {
        std::exception_ptr error;
        std::string_view caught, status;
    };
    const Case cases[] = {
        {std::make_exception_ptr(TimeoutException("late")), "TimeoutException: late", "Faulted"},
        {std::make_exception_ptr(std::runtime_error("foreign")), "Exception: runtime_error: foreign", "Faulted"},
        {std::make_exception_ptr(OperationCanceledException("stop")), "OperationCanceledException: stop", "Canceled"},
    };
    for (const Case& c : cases) {
        // The result type cannot be copied, so the waiter has to manage without a copy.
        const TaskSource<std::unique_ptr<int>> source;
        const auto wait = [&]() -> Task<int> { co_return *co_await source.GetTask(); };
        const auto report = [](Task<int> inner) -> Task<std::string> {
            try {
                co_await inner;
            } catch (...) {
                co_return CurrentException()->ToString();
            }
            co_return "no error";
        };
        const Task<int> inner = wait();
        // Both variables refer to the same task, so its error and status can still be read here
        // after the other coroutine has awaited it.
        const Task<std::string> outer = report(inner);
        source.SetException(c.error);
        Drain();
        EXPECT_EQ(outer.Result(), c.caught);
        EXPECT_EQ(inner.Error()->ToString(), c.caught);
        EXPECT_EQ(ToText(inner.Status()), c.status);
    }
    // An error that somebody awaited is not logged.
    EXPECT_EQ(console, "");
}

TEST_F(TaskTest, LogsAnUnobservedFailure) {
    const auto fail = [&](std::exception_ptr error) -> Task<> {
        const auto held = std::make_shared<int>();
        co_await Yield();
        trace += "a";
        std::rethrow_exception(error);
    };
    (void)fail(std::make_exception_ptr(Exception("nobody cares")));
    // The returned task was dropped before it failed, so nobody can ask for the error and it goes
    // to the console.
    Drain();
    EXPECT_EQ(trace, "a");
    EXPECT_THAT(console, HasSubstr("nobody cares"));
    console.clear();
    (void)fail(std::make_exception_ptr(OperationCanceledException("on purpose")));
    Drain();
    // A cancellation counts as intended and stays silent even when nobody watches the task.
    EXPECT_EQ(console, "");
}

TEST_F(TaskTest, YieldWaitsForAFrame) {
    bool isBusy = true;
    const auto wait = [&]() -> Task<> {
        while (isBusy) {
            trace += "w";
            co_await Yield();
        }
    };
    const Task<> task = wait();
    Drain();
    Drain();
    // One "w" comes from the call itself and one from each Drain: an entry queued by Yield during
    // a drain waits for the next.
    EXPECT_EQ(trace, "www");
    isBusy = false;
    Drain();
    EXPECT_TRUE(task.IsCompleted());
    EXPECT_EQ(Drain(), 0u);
}

TEST_F(TaskTest, DelayWaitsForTheClockOrTheToken) {
    SettableClock clock;
    MainThreadQueue::Instance().SetClock(&clock);
    std::stop_source stop;
    // A delay of zero is complete at once, without a pass through the queue.
    const Task<> none = Delay(0s), day = Delay(24h), stopped = Delay(24h, stop.get_token());
    EXPECT_TRUE(none.IsCompleted());
    // One millisecond short of the day, to show that the delay does not end early.
    clock.now += 24h - 1ms;
    Drain();
    EXPECT_FALSE(day.IsCompleted());
    stop.request_stop();
    // The stopped delay ends here, although the clock has not reached its time.
    Drain();
    EXPECT_EQ(stopped.Status(), TaskStatus::Canceled);
    clock.now += 1ms;
    Drain();
    EXPECT_TRUE(day.IsCompleted());
    // With a token that is already stopped, the delay is canceled from the start.
    EXPECT_EQ(Delay(1s, stop.get_token()).Status(), TaskStatus::Canceled);
    // The queue holds a pointer to the local clock, so it must let go before the clock is
    // destroyed.
    MainThreadQueue::Instance().SetClock(nullptr);
}

TEST_F(TaskTest, ThenRunsAfterAnyEnd) {
    const TaskSource<int> source;
    std::stop_source stop;
    const Task<int> task = source.GetTask();
    task.Then([&] { trace += "a"; });
    // An exception in one handler is logged, and the handlers after it still run.
    task.Then([&] { throw Exception("in a handler"); });
    task.Then([&](const Task<int>& ended) { trace += ToText(ended.Result()); });
    task.Then([&] { trace += "x"; }, stop.get_token());
    source.SetResult(7);
    // The result is already set, but the handler has not run yet, so its token can still hold it
    // back.
    stop.request_stop();
    // A handler added after the end also waits for the Drain, so "b" comes last and not at once.
    task.Then([&] { trace += "b"; });
    EXPECT_EQ(trace, "");
    Drain();
    EXPECT_EQ(trace, "a7b");
    EXPECT_THAT(console, HasSubstr("in a handler"));
}

TEST_F(TaskTest, AnOwnedTaskEndsWithItsOwner) {
    struct Component {
        explicit Component(std::string& trace) : trace(trace) {}
        Task<> Run(Task<> other) {
            // Ties the coroutine to the owner: when the owner is destroyed, the coroutine ends at
            // the wait where it stands and its locals are destroyed.
            co_await OwnedBy(tasks);
            // A shared_ptr calls its deleter even for a null pointer, so this acts as a guard that
            // reports the end of the scope.
            const std::shared_ptr<void> local(nullptr, [this](void*) { trace += "local gone "; });
            co_await other;
            trace += "went on ";
        }
        Task<> DestroySelf(std::unique_ptr<Component>& self) {
            co_await OwnedBy(tasks);
            // Taken before the reset, because the members of this object must not be touched after
            // it.
            std::string& safeTrace = trace;
            // Destroys the object whose method is running. The coroutine goes on up to its next
            // wait and ends there.
            self.reset();
            safeTrace += "still here ";
            co_await Yield();
            safeTrace += "went on ";
        }
        std::string& trace;
        // Declared last and so destroyed first, while the other member can still be used by
        // coroutines that are ending.
        TaskOwner tasks;
    };
    const TaskSource<> source;
    auto component = std::make_unique<Component>(trace);
    const Task<> task = component->Run(source.GetTask());
    const auto wait = [&]() -> Task<> { co_await task; };
    const Task<> waiting = wait();
    component.reset();
    // The local is destroyed together with the component, without a Drain.
    EXPECT_EQ(trace, "local gone ");
    // Completing the source afterwards must not resume the coroutine that is gone; the task
    // waiting for it ends as canceled.
    source.SetResult();
    Drain();
    EXPECT_EQ(trace, "local gone ");
    EXPECT_EQ(waiting.Status(), TaskStatus::Canceled);

    trace.clear();
    component = std::make_unique<Component>(trace);
    const Task<> last = component->DestroySelf(component);
    Drain();
    EXPECT_EQ(trace, "still here ");
    EXPECT_EQ(last.Status(), TaskStatus::Canceled);
}

TEST_F(TaskTest, AQueueGivesEachItemToALiveWaiter) {
    auto queue = std::make_unique<AsyncQueue<std::string>>();
    const auto take = [&](TaskOwner& owner) -> Task<> {
        co_await OwnedBy(owner);
        // Has no end of its own; it is left when the owner is destroyed or the wait is canceled.
        for (;;) trace += co_await queue->DequeueAsync();
    };
    std::stop_source cancel;
    const Task<std::string> cancelled = queue->DequeueAsync(cancel.get_token());
    std::optional<TaskOwner> destroyed(std::in_place);
    const Task<> dropped = take(*destroyed);
    queue->DequeueAsync().Then([&](const Task<std::string>& task) { trace += "then " + task.Result() + " "; });
    TaskOwner owner;
    const Task<> last = take(owner);

    // Three items meet four waiters, and the first two go away before the Drain. Nothing may be
    // lost to them, so "a" goes to the handler and "b" and "c" to the last coroutine.
    for (const char* item : {"a", "b", "c"}) queue->Enqueue(item);
    cancel.request_stop();
    destroyed.reset();
    EXPECT_EQ(trace, "");
    Drain();
    EXPECT_EQ(trace, "then a bc");
    EXPECT_EQ(cancelled.Status(), TaskStatus::Canceled);

    queue->Enqueue("d");
    EXPECT_EQ(queue->DequeueAsync(cancel.get_token()).Status(), TaskStatus::Canceled) << "although there is an item";
    // Destroying the queue cancels those who still wait. The coroutine leaves its loop by that
    // exception and does not use the queue again.
    queue.reset();
    Drain();
    EXPECT_EQ(last.Status(), TaskStatus::Canceled);
}

TEST(ConcurrentTaskTest, OtherThreadsCanCompleteTasks) {
    // The coroutine keeps only a reference, so the vector has to outlive the task.
    const auto sum = [](const std::vector<TaskSource<int>>& sources) -> Task<int> {
        int total = 0;
        for (const auto& source : sources) total += co_await source.GetTask();
        co_return total;
    };
    const std::vector<TaskSource<int>> sources(1000);
    const Task<int> task = sum(sources);
    const auto work = [&] {
        // Both threads try to complete each source and only one succeeds, so the sum is 1000 and
        // not 2000.
        for (const auto& source : sources) source.SetResult(1);
    };
    const std::jthread first(work), second(work);
    while (!task.IsCompleted()) MainThreadQueue::Instance().Drain();
    EXPECT_EQ(task.Result(), 1000);
}

TEST(ConcurrentTaskTest, AQueueLosesNoItemOfTwoThreads) {
    AsyncQueue<int> queue;
    int sum = 0;
    // Declared after the queue and the sum, so it is destroyed first and ends the endless
    // coroutine while both still exist.
    TaskOwner owner;
    const auto takeAll = [&]() -> Task<> {
        co_await OwnedBy(owner);
        for (;;) sum += co_await queue.DequeueAsync();
    };
    (void)takeAll();
    std::atomic<int> running = 2;
    const auto work = [&] {
        for (int i = 0; i < 10'000; ++i) queue.Enqueue(1);
        --running;
    };
    const std::jthread first(work), second(work);
    while (running > 0) MainThreadQueue::Instance().Drain();
    while (MainThreadQueue::Instance().Drain() > 0) continue;
    // Items may still be queued when the threads finish, so the loop above drains until nothing
    // runs: 2 * 10,000 items of 1.
    EXPECT_EQ(sum, 20'000);
}

}  // namespace
}  // namespace tessary
