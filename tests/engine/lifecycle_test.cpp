/*
 * Checks which callbacks a component receives and in which order, from wake to destroy, by
 * comparing whole lists of recorded calls. Planned callbacks interfere at awkward moments: they
 * disable, destroy, move or create objects while the engine is at work on them. Further tests
 * cover quitting, tasks, memory held past destruction, services and two engines side by side.
 */
#include <limits>

#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Lifecycle = EngineTest;

// Disable answers an enable: destroying in wake goes straight to destroy, while switching off in
// enable brings a disable. A doomed object is not enabled any more, although its destruction
// waits. A failing wake keeps the component from being enabled, whereas after a failing enable or
// start the frame goes on as usual.
TEST_F(Lifecycle, AComponentMayDisableItselfWhileItIsEnabled) {
    struct Case {
        std::string callback;
        std::function<void(Probe&)> action;
        std::vector<std::string> expected;
    };
    const auto switchOff = [](Probe& probe) { probe.SetEnabled(false); };
    const auto deactivate = [](Probe& probe) { probe.GetObject().SetActive(false); };
    const auto destroy = [](Probe& probe) { DestroyNow(probe.GetObject()); };
    const auto doom = [](Probe& probe) { Destroy(probe.GetObject()); };
    const auto fail = [](Probe&) { throw std::runtime_error("broken"); };
    for (const Case& c : std::vector<Case>{
             {"wake", switchOff, {"A wake"}},
             {"wake", deactivate, {"A wake"}},
             {"wake", destroy, {"A wake", "A destroy"}},
             {"wake", doom, {"A wake", "A destroy"}},
             {"wake", fail, {"A wake"}},
             {"enable", switchOff, {"A wake", "A enable", "A disable"}},
             {"enable", deactivate, {"A wake", "A enable", "A disable"}},
             {"enable", doom, {"A wake", "A enable", "A disable", "A destroy"}},
             {"enable", fail, {"A wake", "A enable", "A start", "A update", "A late"}},
             {"start", switchOff, {"A wake", "A enable", "A start", "A disable"}},
             {"start", fail, {"A wake", "A enable", "A start", "A update", "A late"}},
             {"update", destroy, {"A wake", "A enable", "A start", "A update", "A disable", "A destroy"}},
         }) {
        AddProbe("A", {{c.callback, c.action}});
        RunFrames();
        EXPECT_EQ(TakeCalls(), c.expected) << c.callback;
        Restart();
    }
}

TEST_F(Lifecycle, AnExceptionIsReportedAndTheNextCallbackRuns) {
    AddProbe("A", {{"update", [](Probe&) { throw FormatException("no number"); }}});
    AddProbe("B");
    RunFrames();
    // The failure costs A only the rest of that update: B's update follows, and A still gets its
    // late update.
    EXPECT_THAT(TakeCalls(), ElementsAre("A wake", "A enable", "B wake", "B enable", "A start", "B start", "A update",
                                         "B update", "A late", "B late"));
    EXPECT_THAT(console, ElementsAre("OnUpdate of A (Test.Probe) failed: FormatException: no number"));
}

// B has woken and started before, so it is only enabled again. Its update waits for the next
// frame, but its late update still runs in this one. The second SetActive(true) finds B active and
// adds no call.
TEST_F(Lifecycle, ObjectsActivatedInAnUpdateStartInTheNextFrame) {
    const Ref<Probe> later = AddProbe("B");
    RunFrames();
    later->GetObject().SetActive(false);
    calls.clear();
    AddProbe("A", {{"update", [&](Probe&) { later->GetObject().SetActive(true); }}});
    RunFrames(2);
    EXPECT_THAT(TakeCalls(), ElementsAre("A wake", "A enable", "A start", "A update", "B enable", "A late", "B late",
                                         "A update", "B update", "A late", "B late"));
}

TEST_F(Lifecycle, DestructionWaitsForTheEndOfTheFrameOrItsDelay) {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    const struct {
        double delay;
        int framesAlive;
    } cases[] = {{0, 1}, {-5, 1}, {std::nan(""), 1}, {0.025, 3}, {infinity, 10}};
    for (const auto& [delay, framesAlive] : cases) {
        const Ref<Probe> probe = AddProbe("A");
        Destroy(probe->GetObject(), delay);
        int frames = 0;
        for (; frames < 10 && probe; ++frames) RunFrames(1, 0.01);
        EXPECT_EQ(frames, framesAlive) << delay;
        Restart();
    }
}

// The disabling pass goes through the whole tree before the destroying pass begins. Saved leaves
// during Root's disable, before its own turn, so it appears in neither pass and stays active.
TEST_F(Lifecycle, ATreeIsDestroyedTopDownWithoutChildrenMovedOutInTime) {
    Ref<Probe> saved;
    const Ref<Probe> root = AddProbe("Root", {{"disable", [&](Probe&) { saved->GetTransform().SetParent(nullptr); }}});
    const Ref<Probe> child = AddProbe("Child", {}, root->GetTransform());
    saved = AddProbe("Saved", {}, root->GetTransform());
    AddProbe("Grandchild", {}, child->GetTransform());
    calls.clear();
    DestroyNow(root->GetObject());
    EXPECT_THAT(TakeCalls(), ElementsAre("Root disable", "Child disable", "Grandchild disable", "Root destroy",
                                         "Child destroy", "Grandchild destroy"));
    EXPECT_TRUE(saved->IsActive());
    EXPECT_FALSE(child);
}

TEST_F(Lifecycle, ObjectsCreatedInADyingTreeAreDestroyedToo) {
    Ref<SceneObject> late;
    const Ref<Probe> root = AddProbe("Root", {{"destroy", [&](Probe& probe) {
                                                   // Late joins the tree while its root is being
                                                   // destroyed, and must not stay behind in the scene.
                                                   // The dying object itself accepts no new component.
                                                   late = engine->Create("Late");
                                                   late->GetTransform().SetParent(probe.GetTransform());
                                                   EXPECT_THROW(probe.GetObject().Add<Probe>(), MissingObjectException);
                                               }}});
    DestroyNow(root->GetObject());
    EXPECT_FALSE(late);
    EXPECT_THAT(engine->scenes.Active().Roots(), IsEmpty());
}

// Off is told about quitting although it is disabled, but gets no disable. B, added during the
// notices, gets no quit, yet is disabled and destroyed. C, made once destruction has begun, never
// wakes, and making it does not throw: the failure would be on the console.
TEST_F(Lifecycle, QuitNotifiesAllComponentsBeforeItDestroysThem) {
    const auto createLate = [&](Probe&) {
        SceneObject& late = engine->Create("C");
        late.Add<Probe>();
        late.outlivesScene = true;
        late.SetActive(false);
        late.SetActive(true);
    };
    AddProbe("A", {{"quit", [&](Probe&) { AddProbe("B"); }}, {"destroy", createLate}});
    AddProbe("Off")->SetEnabled(false);
    engine->Quit();
    EXPECT_FALSE(engine->RunFrame(0));
    EXPECT_THAT(std::vector(calls.end() - 9, calls.end()),
                ElementsAre("A quit", "B wake", "B enable", "Off quit", "A disable", "A destroy", "Off destroy",
                            "B disable", "B destroy"));
    EXPECT_FALSE(engine->RunFrame(0.1));
    EXPECT_THROW(engine->Create("D"), InvalidOperationException);
    EXPECT_THAT(console, IsEmpty());
}

// held keeps the memory, not the component: the Ref is empty, yet scene handle, position and name
// can still be read.
TEST_F(Lifecycle, ATaskCanKeepTheMemoryOfAComponent) {
    const Ref<Probe> probe = AddProbe("A");
    const std::shared_ptr<Probe> held = KeepMemory(*probe);
    const int32_t scene = probe->GetObject().GetScene().Handle();
    Destroy(probe->GetObject());
    RunFrames(2);
    EXPECT_FALSE(probe);
    EXPECT_EQ(held->GetObject().GetScene().Handle(), scene);
    EXPECT_EQ(held->GetTransform().Position(), Vector3(0, 0, 0));
    EXPECT_EQ(held->ToString(), "A (Test.Probe, destroyed)");
}

tessary::Task<> Work(TaskOwner& owner, int& steps) {
    co_await OwnedBy(owner);
    for (;; ++steps) co_await Yield();
}

TEST_F(Lifecycle, AComponentsTasksEndWithIt) {
    const Ref<Probe> probe = AddProbe("A");
    int steps = 0;
    const Task<> work = Work(probe->GetTaskOwner(), steps);
    RunFrames(2);
    Destroy(probe);
    RunFrames(3);
    // Two steps come from the frames before Destroy and one from the frame after it, as the
    // component lives until that frame ends.
    EXPECT_EQ(steps, 3);
    EXPECT_TRUE(work.IsCompleted());
    EXPECT_TRUE(work.Error());
}

/// Each needs the one before it.
template <int number>
struct Service {
    explicit Service(Engine& engine) {
        // Asking for the lower number before recording puts its creation first; number 1 ends the
        // chain.
        if constexpr (number > 1) engine.Get<Service<number - 1>>();
        Probe::calls->push_back(Format("{0} made", number));
    }
    ~Service() { Probe::calls->push_back(Format("{0} gone", number)); }
};

// Find only looks, while Get creates. Destroying the engine quits and destroys the components
// first, so the services are still there during their last callbacks.
TEST_F(Lifecycle, ServicesAreCreatedOnFirstUseAndDestroyedInReverse) {
    AddProbe("A");
    calls.clear();
    EXPECT_EQ(engine->Find<Service<1>>(), nullptr);
    const Service<2>& second = engine->Get<Service<2>>();
    EXPECT_EQ(&engine->Get<Service<2>>(), &second);
    EXPECT_EQ(engine->Find<Service<2>>(), &second);
    EXPECT_EQ(Engine().Find<Service<2>>(), nullptr);
    engine.reset();
    EXPECT_THAT(calls, ElementsAre("1 made", "2 made", "A quit", "A disable", "A destroy", "2 gone", "1 gone"));
}

// Both engines record into the same list, so the absence of A's calls shows that its engine did
// not run.
TEST_F(Lifecycle, TwoEnginesShareNothing) {
    Engine other;
    other.scenes.Create("Test");
    AddProbe("A");
    other.Create("B").Add<Probe>();
    calls.clear();
    other.RunFrame(0.01);
    EXPECT_THAT(TakeCalls(), ElementsAre("B start", "B update", "B late"));
    EXPECT_FALSE(engine->scenes.FindByName("B"));
    EXPECT_NE(engine->scenes.Active().Handle(), other.scenes.Active().Handle());
}

}  // namespace
}  // namespace tessary::engine
