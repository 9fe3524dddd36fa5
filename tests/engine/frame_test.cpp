/*
 * Drives an engine frame by frame with planned probe callbacks and compares recorded calls, clock
 * readings and console reports with exact expectations. It covers time, the editable frame loop, a
 * list that may change while it is walked, routines and event listeners. Probes append to one
 * shared list of calls, so tests empty it where earlier calls would get in the way.
 */
#include "foundation/tasks/main_thread.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Frames = EngineTest;

// The lengths sum to 2.251 because the negative and NaN frames add nothing. Game time takes only
// 1/3 of the 2.0 and runs at half speed, so it ends near 0.292, which holds 14 whole fixed steps
// of 0.02.
TEST_F(Frames, TimeNeverRunsBackwards) {
    const Clock& clock = engine->clock;
    std::vector<double> scaled{0}, unscaled{0};
    const auto look = [&](Probe&) {
        scaled.push_back(clock.Time());
        unscaled.push_back(clock.UnscaledTime());
    };
    const auto lookInFixedStep = [&](Probe& probe) {
        look(probe);
        // look has just appended the current time, so the previous sample is at size() - 2. The
        // leading 0 gives even the first look a predecessor.
        EXPECT_GT(clock.UnscaledTime(), unscaled[unscaled.size() - 2]);
        // Inside a fixed step the general readings are those of the step: the delta is 0.02,
        // whatever the frame's length.
        EXPECT_EQ(clock.UnscaledTime(), clock.FixedUnscaledTime());
        EXPECT_EQ(clock.DeltaTime(), 0.02f);
    };
    AddProbe("A", {{"fixed", lookInFixedStep}, {"update", look}, {"late", look}});
    engine->clock.SetTimeScale(0.5);
    int fixedSteps = 0;
    for (const double seconds : {0.1, 0.001, 0.05, 2.0, -1.0, std::nan(""), 0.1}) {
        TakeCalls();
        engine->RunFrame(seconds);
        fixedSteps += std::ranges::count(calls, "A fixed");
    }
    EXPECT_TRUE(std::ranges::is_sorted(scaled));
    EXPECT_TRUE(std::ranges::is_sorted(unscaled));
    EXPECT_NEAR(clock.FrameUnscaledTime(), 2.251, 1e-9);
    EXPECT_NEAR(clock.Time(), (0.251 + 1.0 / 3) / 2, 1e-9);  // the slow frame counts as a third of a second
    EXPECT_EQ(fixedSteps, 14);
    EXPECT_EQ(clock.FrameCount(), 7);
}

// Fixed steps are missing for two reasons: a step length of zero, and a loop without the step.
// 0.25 and 0.125 are exact in binary, so their sum needs no tolerance.
TEST_F(Frames, TimeAdvancesWithoutFixedSteps) {
    Engine withoutLength({.fixedTimeStep = 0});
    FrameLoop loop = engine->GetFrameLoop();
    loop.erase(FindStep(loop, FrameSteps::FixedUpdate));
    engine->SetFrameLoop(loop);
    double time = 0;
    const auto look = [&](Probe& probe) { time = probe.GetEngine().clock.Time(); };
    for (Engine* game : {&withoutLength, engine.get()}) {
        game->Create("A").Add<Probe>().plan = {{"update", look}};
        game->RunFrame(0.25);
        game->RunFrame(0.125);
        EXPECT_EQ(time, 0.375);
    }
    engine->SetFrameLoop(engine->DefaultFrameLoop());
    RunFrames(1, 0.01);
    // Going from 0.375 to 0.385 passes one multiple of 0.02, namely 0.38. calls is not cleared in
    // this test, so the count also covers the earlier frames.
    EXPECT_EQ(std::ranges::count(calls, "A fixed"), 1);  // those that were left out are not made up for
}

TEST_F(Frames, InputIsReadBeforeAllOtherWork) {
    AddProbe("A");
    FrameLoop loop = engine->GetFrameLoop();
    FindStep(FindStep(loop, FrameSteps::FrameStart)->steps, FrameSteps::Input)->run = [&] { calls.push_back("input"); };
    engine->SetFrameLoop(loop);
    MainThreadQueue::Instance().Post([&] { calls.push_back("posted"); });
    calls.clear();
    RunFrames(1, 0.05);
    EXPECT_THAT(calls, ElementsAre("input", "posted", "A start", "A fixed", "A fixed", "A update", "A late"));
}

TEST(WalkedList, AnIterationSkipsRemovedAndAddedItems) {
    struct Item {
        ListPlace place;
    } items[8];
    WalkedList<Item> list;
    const auto walk = [&](const std::function<void(Item&)>& visit = [](Item&) {}) {
        std::vector<ptrdiff_t> seen;
        list.Walk([&](Item& item) {
            seen.push_back(&item - items);
            visit(item);
        });
        return seen;
    };
    // Item 6 is added twice but walked once: a second Add of a listed item has no effect.
    for (const int i : {0, 1, 2, 3, 4, 5, 6, 6}) list.Add(items[i], items[i].place);
    const auto change = [&](Item& item) {
        if (&item != &items[1]) return;
        // The outer walk stands at item 1 here and must not lose its place, whether items go
        // behind, at or ahead of it. Item 2 comes back at the end as a new entry, so the inner
        // walk sees it and the outer one does not.
        for (const int i : {0, 1, 2, 3, 4, 4}) list.Remove(items[i].place);
        for (const int i : {7, 2}) list.Add(items[i], items[i].place);
        EXPECT_THAT(walk(), ElementsAre(5, 6, 7, 2));
    };
    EXPECT_THAT(walk(change), ElementsAre(0, 1, 5, 6));
    // The checks below show that a walk ended by an exception leaves the list fit to be changed
    // and walked again.
    EXPECT_THROW(walk([](Item&) { throw IOException("broken"); }), IOException);
    list.Remove(items[6].place);  // the gaps have been closed by now
    EXPECT_THAT(walk(), ElementsAre(5, 7, 2));
    EXPECT_EQ(list.Count(), 3u);
}

TEST_F(Frames, AFailingStepDoesNotStopTheFrame) {
    AddProbe("A");
    FrameLoop loop = engine->GetFrameLoop();
    FrameLoop& update = FindStep(loop, FrameSteps::Update)->steps;
    update.insert(FindStep(update, FrameSteps::ComponentUpdate), {"Receive", [&] {
                                                                      calls.push_back("receive");
                                                                      throw IOException("no data");
                                                                  }});
    engine->SetFrameLoop(loop);
    calls.clear();
    RunFrames();
    EXPECT_THAT(calls, ElementsAre("receive", "A start", "A update", "A late"));
    EXPECT_EQ(FindStep(loop, "Nothing"), loop.end());
}

// The routine starts in the update of frame 1, and a frame adds 0.01 real but only 0.005 game
// seconds. So 0.02 game seconds take four more frames (5), 0.02 real seconds two more (3), and the
// first fixed step, at game time 0.02, falls in frame 4.
TEST_F(Frames, ARoutineContinuesAfterItsWait) {
    struct Case {
        std::string name;
        std::function<Routine(int& finished)> routine;
        int frames;
    };
    const std::vector<Case> cases = {
        {"next frame",
         [](int& finished) -> Routine {
             co_await NextFrame();
             ++finished;
         },
         2},
        {"two frames",
         [](int& finished) -> Routine {
             co_await NextFrame();
             co_await NextFrame();
             ++finished;
         },
         3},
        {"no time",
         [](int& finished) -> Routine {
             co_await Seconds(0);
             ++finished;
         },
         2},
        {"scaled time",
         [](int& finished) -> Routine {
             co_await Seconds(0.02);
             ++finished;
         },
         5},
        {"real time",
         [](int& finished) -> Routine {
             co_await RealSeconds(0.02);
             ++finished;
         },
         3},
        {"fixed step",
         [](int& finished) -> Routine {
             co_await NextFixedStep();
             ++finished;
         },
         4},
        {"end of frame",
         [](int& finished) -> Routine {
             co_await EndOfFrame();
             ++finished;
         },
         1},
        {"no wait",
         [](int& finished) -> Routine {
             ++finished;
             co_return;
         },
         1},
    };
    for (const Case& c : cases) {
        Restart();
        engine->clock.SetTimeScale(0.5);
        int finished = 0;
        RoutineHandle handle;
        AddProbe("A", {{"update", [&](Probe& probe) {
                            if (engine->clock.FrameCount() == 1) handle = probe.StartRoutine(c.routine(finished));
                        }}});
        int frames = 0;
        for (; frames < 10 && !finished; ++frames) engine->RunFrame(0.01);
        EXPECT_EQ(frames, c.frames) << c.name;
        EXPECT_TRUE(handle.IsDone()) << c.name;
    }
}

Routine Count(int& count) {
    // The first wait comes before the first increment, so count is the number of times the routine
    // has resumed.
    for (;; ++count) co_await NextFrame();
}

TEST_F(Frames, ARoutineEndsWithItsObjectButNotWithADisabledComponent) {
    int count = 0;
    const Ref<Probe> probe = AddProbe("A");
    RoutineHandle handle = probe->StartRoutine(Count(count));
    probe->SetEnabled(false);
    RunFrames(2);
    EXPECT_EQ(count, 2);
    probe->GetObject().SetActive(false);
    // Deactivating the object ends the routine at once, while disabling the component left it
    // running for both frames above.
    EXPECT_TRUE(handle.IsDone());
    EXPECT_TRUE(probe->StartRoutine(Count(count)).IsDone());
    EXPECT_THAT(console, ElementsAre(HasSubstr("is not active and cannot start a routine")));
    probe->GetObject().SetActive(true);
    handle = probe->StartRoutine(Count(count));
    Probe& destroyed = *probe;
    DestroyNow(probe);
    EXPECT_TRUE(destroyed.StartRoutine(Count(count)).IsDone());
    RunFrames(2);
    EXPECT_EQ(count, 2);
    EXPECT_TRUE(handle.IsDone());
    // Stopping is allowed on a routine that is done and on a handle without a routine.
    handle.Stop();
    RoutineHandle().Stop();
}

// self is a reference because the caller's handle is filled only when StartRoutine returns, so it
// is read after the first wait. Stop does not cut the routine off at the call: it runs on to its
// next wait and never resumes.
Routine StopItself(const RoutineHandle& self, std::vector<std::string>& steps) {
    co_await NextFrame();
    RoutineHandle(self).Stop();
    steps.push_back("still running");
    co_await NextFrame();
    steps.push_back("never");
}
Routine Fail() {
    co_await NextFrame();
    throw TimeoutException("too late");
}
// A failed routine releases its waiter just as a finished one does, and the exception does not
// reach the waiter.
Routine WaitFor(RoutineHandle other, std::vector<std::string>& steps) {
    co_await other;
    steps.push_back("waited");
}

TEST_F(Frames, StoppedAndFailedRoutinesCountAsDone) {
    std::vector<std::string> steps;
    const Ref<Probe> probe = AddProbe("A");
    RoutineHandle stopping = probe->StartRoutine(StopItself(stopping, steps));
    const RoutineHandle failing = probe->StartRoutine(Fail());
    probe->StartRoutine(WaitFor(failing, steps));
    RunFrames(3);
    EXPECT_THAT(steps, ElementsAre("still running", "waited"));
    EXPECT_TRUE(stopping.IsDone());
    EXPECT_THAT(console, ElementsAre("A routine of A (Test.Probe) failed: TimeoutException: too late"));
}

TEST_F(Frames, AComponentReceivesEventsUntilItIsDestroyed) {
    Event<int> event;
    int sum = 0;
    const Ref<Probe> listener = AddProbe("A");
    listener->Listen(event, [&](int value) { sum += value; });
    event.Raise(1);
    // With the memory held, the second Raise shows that destruction itself removes the handler,
    // even while the component's memory remains.
    const std::shared_ptr<Probe> held = KeepMemory(*listener);
    DestroyNow(listener);
    event.Raise(10);
    EXPECT_EQ(sum, 1);
    EXPECT_FALSE(event.HasHandlers());
}

}  // namespace
}  // namespace tessary::engine
