/*
 * Checks what an event promises while its list of handlers changes: during a raise, from inside a
 * handler, after a move and from several threads. The fixture's handlers append their names to a
 * shared list, so each test reads the order of calls from it. The last test covers Epoch, whose
 * watches learn that the epoch they were made in is over.
 */
#include "foundation/event.h"

#include <gmock/gmock.h>

#include <optional>
#include <thread>

#include "foundation/epoch.h"

namespace tessary {
namespace {

using testing::ElementsAre;

class EventTest : public testing::Test {
protected:
    /// Subscribes a handler that notes its name and then acts.
    Subscription Listen(
        std::string name, std::function<void()> act = [] {}) {
        return event->Subscribe([this, name, act](int) {
            calls.push_back(name);
            act();
        });
    }
    // Optional, so that a handler can destroy the event in the middle of a raise.
    std::optional<Event<int>> event{std::in_place};
    std::vector<std::string> calls;
};

TEST_F(EventTest, HandlersMayBeAddedAndRemovedDuringARaise) {
    Subscription added, second;
    const Subscription first = Listen("first", [&] {
        // Subscribes just once, although this handler runs in both raises.
        if (!added) added = Listen("added");
        second.Reset();
    });
    second = Listen("second");
    const Subscription third = Listen("third");
    event->Raise(1);
    // The removed handler is skipped at once, while the added one has to wait for the next raise.
    EXPECT_THAT(calls, ElementsAre("first", "third"));
    event->Raise(1);
    EXPECT_THAT(calls, ElementsAre("first", "third", "first", "third", "added"));
}

TEST_F(EventTest, HandlerMayDestroyTheEvent) {
    const Subscription first = Listen("first", [&] { event.reset(); });
    const Subscription second = Listen("second");
    event->Raise(1);
    // The raise goes on to the second handler although the event is already gone.
    EXPECT_THAT(calls, ElementsAre("first", "second"));
}

TEST_F(EventTest, FirstExceptionSkipsTheLaterHandlers) {
    const Subscription first = Listen("first", [] { throw InvalidOperationException("broken"); });
    const Subscription second = Listen("second");
    EXPECT_THROW(event->Raise(1), InvalidOperationException);
    event->RaiseGuarded([&](const Exception& error) { calls.push_back(error.Message()); }, 1);
    // Both raises note "first" before it throws and stop there; the guarded one hands the
    // exception to the callback instead of letting it out.
    EXPECT_THAT(calls, ElementsAre("first", "first", "broken"));
}

TEST_F(EventTest, ARemovedHandlerKeepsItsDataUntilTheRaiseEnds) {
    auto data = std::make_shared<int>();
    const std::weak_ptr<int> watched = data;
    Subscription leaving;
    // The handler takes over the only lasting reference to the data, so the weak pointer shows
    // when the handler itself is destroyed.
    leaving = Listen("leaving", [&, data = std::move(data)] {
        leaving.Reset();
        // The nested raise finds "leaving" already removed and calls "staying" alone; then the
        // outer raise calls "staying" too, which makes two in all.
        event->Raise(2);
        EXPECT_FALSE(watched.expired());
    });
    const Subscription staying = Listen("staying");
    event->Raise(1);
    EXPECT_THAT(calls, ElementsAre("leaving", "staying", "staying"));
    EXPECT_TRUE(watched.expired());
}

TEST_F(EventTest, HandlersFollowAMovedEvent) {
    Subscription a = Listen("a"), b = Listen("b"), c = Listen("c"), d = Listen("d");
    // The subscriptions are made on an event that moves away and back, and must still remove the
    // right handlers afterwards.
    Event<int> moved = std::move(*event);
    EXPECT_FALSE(event->HasHandlers());
    *event = std::move(moved);
    b.Reset();
    d.Reset();
    // "e" is subscribed before the assignment releases "a".
    a = Listen("e");
    event->Raise(1);
    EXPECT_THAT(calls, ElementsAre("c", "e"));
    a.Reset();
    c.Reset();
    EXPECT_FALSE(event->HasHandlers());
}

TEST(ConcurrentEventTest, ThreadsSubscribeWhileOthersRaise) {
    Event<int> event;
    std::atomic<int> sum = 0;
    const Subscription lasting = event.Subscribe([&](int value) { sum += value; });
    {
        // The end of this scope joins the threads, so the sum is complete when it is read: 2
        // raising threads times 1000 raises of 1.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 2; ++i) {
            threads.emplace_back([&] {
                for (int n = 0; n < 1000; ++n) event.Raise(1);
            });
            threads.emplace_back([&] {
                // The subscription ends with each pass of the loop, so handlers come and go during
                // the raises.
                for (int n = 0; n < 1000; ++n) const Subscription passing = event.Subscribe([](int) {});
            });
        }
    }
    EXPECT_EQ(sum, 2000);
    EXPECT_TRUE(event.HasHandlers());
}

TEST(Epoch, EndsForTheCurrentWatches) {
    auto epoch = std::make_unique<Epoch>();
    const Epoch::Watch outer(*epoch);
    { const Epoch::Watch passed(*epoch); }
    EXPECT_FALSE(outer.HasEnded());
    {
        const Epoch::Watch inner(*epoch);
        epoch->End();
        EXPECT_TRUE(outer.HasEnded() && inner.HasEnded());
    }
    const Epoch::Watch next(*epoch);
    EXPECT_FALSE(next.HasEnded());
    // Destroying the epoch ends it as well, and a watch can still be asked after that.
    epoch.reset();
    EXPECT_TRUE(next.HasEnded());
}

}  // namespace
}  // namespace tessary
