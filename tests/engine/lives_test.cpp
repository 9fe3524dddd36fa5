/*
 * Plays random worlds against a model, then pins single outcomes where callbacks cross the
 * engine's own work, such as destroying an object that is being copied, loaded or merged. Loaded
 * acts when its values arrive, LastWords when it is destroyed, and probes in their planned
 * callbacks. The fixture registers these classes and writes their content before it restarts the
 * engine.
 */
#include "tests/soak/lives/world.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class RandomLives : public testing::TestWithParam<uint32_t> {};

// One seed gives one world, and Play returns an empty text when it agrees with the model. The
// message names the seed to play again.
TEST_P(RandomLives, AgreeWithTheModel) {
    const lives::Content content;
    for (uint32_t seed = GetParam(); seed < GetParam() + 100; ++seed)
        EXPECT_EQ(lives::World(seed, content.Folder(), nullptr).Play(), "") << "lives --story --seeds " << seed;
}
// The values stand 100 apart because each parameter covers 100 seeds: together 1 to 300.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomLives, testing::Values(1, 101, 201));

// The model tells whether a world stays whole. What follows pins the outcomes between which it does not choose.

/// Runs what the test has planned when it has got its values from a file or a copy.
struct Loaded : Component {
    static const ClassInfo& Class() {
        static const ClassInfo info =
            Describe<Loaded, Component>("Test.Loaded").Field<&Loaded::number>("number").Field<&Loaded::other>("other");
        return info;
    }
    void OnAfterDeserialize() {
        if (plan) plan(*this);
    }
    // Static because a load or a copy makes the components itself, so the test has no instance to
    // plan on beforehand.
    static inline std::function<void(Loaded&)> plan;
    int32_t number = 0;
    Ref<SceneObject> other;
};

struct LastWords : Asset {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<LastWords, Asset>("Test.LastWords");
        return info;
    }
    void OnDestroyed() override { GetEngine().scenes.Create("Late"); }
};

class CrossingCallbacks : public EngineTest {
protected:
    CrossingCallbacks() {
        RegisterClasses({&Probe::Class(), &Loaded::Class(), &LastWords::Class()});
        WriteContent("Words", R"({"class": "Test.LastWords"})");
        WriteContent("scenes/Field", R"({"objects": [
            {"name": "Hare", "components": [{"class": "Test.Loaded", "number": 1}, {"class": "Test.Probe"}]},
            {"name": "Fox", "components": [{"class": "Test.Loaded", "other": "Hare"}, {"class": "Test.Probe"}]}]})");
        Restart();
    }
    // The plan is static and would otherwise act in the next test.
    ~CrossingCallbacks() override { Loaded::plan = nullptr; }
    Scenes& scenes() { return engine->scenes; }
};

// Top asks for its own destruction in the middle of the disabling. That has to wait until Below is
// disabled, and neither is disabled twice.
TEST_F(CrossingCallbacks, AWholeTreeIsDisabledBeforeItIsDestroyed) {
    const Ref<Probe> top = AddProbe("Top", {{"disable", [](Probe& probe) { DestroyNow(probe.GetObject()); }}});
    AddProbe("Below", {}, top->GetTransform());
    calls.clear();
    top->GetObject().SetActive(false);
    EXPECT_THAT(calls, ElementsAre("Top disable", "Below disable", "Top destroy", "Below destroy"));
}

TEST_F(CrossingCallbacks, HandlersAreDestroyedWhileTheWholeTreeStillExists) {
    const Ref<Probe> top = AddProbe("Top"), below = AddProbe("Below", {}, top->GetTransform());
    const Ref<Probe> late = AddProbe("Late");
    Event<> event;
    const auto cleanUp = [&](void*) { late->GetTransform().SetParent(below->GetTransform()); };
    // A shared_ptr to null still calls its deleter when the last copy goes. So cleanUp runs as the
    // handler is destroyed and moves Late under Below, which must still exist at that moment; Late
    // then goes down with the tree.
    top->Listen(event, [held = std::shared_ptr<void>(nullptr, cleanUp)] {});
    DestroyNow(top->GetObject());
    EXPECT_FALSE(late);
    EXPECT_THAT(scenes().Active().Roots(), IsEmpty());
}

// Top is doomed, so Late, made below it, has not woken. Moving Middle under an inactive parent
// disables it, its callback takes Late out, and only then does Late wake.
TEST_F(CrossingCallbacks, AnObjectThatLeavesADoomedTreeWakes) {
    SceneObject& inactive = engine->Create("Inactive");
    inactive.SetActive(false);
    const Ref<Probe> top = AddProbe("Top"), middle = AddProbe("Middle", {}, top->GetTransform());
    Destroy(top->GetObject());
    const Ref<Probe> late = AddProbe("Late", {}, middle->GetTransform());
    middle->plan["disable"] = [&](Probe&) { late->GetTransform().SetParent(nullptr); };
    calls.clear();
    middle->GetTransform().SetParent(inactive.GetTransform());
    EXPECT_THAT(calls, ElementsAre("Middle disable", "Late wake", "Late enable"));
}

TEST_F(CrossingCallbacks, AConditionMayStopItsOwnRoutine) {
    const std::function<void(Probe&, RoutineHandle&)> ways[] = {
        [](Probe&, RoutineHandle& handle) { handle.Stop(); },
        [](Probe& probe, RoutineHandle&) { DestroyNow(probe); },
        [](Probe& probe, RoutineHandle&) { probe.GetObject().SetActive(false); },
    };
    const auto wait = [](std::function<bool()> condition) -> Routine {
        // std::ref makes Until call the condition stored in the routine's own frame, so that frame
        // has to outlive the call that ends the routine. The condition then returns true, and
        // still the routine must not go on.
        co_await Until(std::ref(condition));
        ADD_FAILURE() << "it goes on";
    };
    for (const auto& stop : ways) {
        const Ref<Probe> probe = AddProbe("A");
        RoutineHandle handle = probe->StartRoutine(wait([&] {
            stop(*probe, handle);
            return true;
        }));
        RunFrames();
        EXPECT_TRUE(handle.IsDone());
    }
}

TEST_F(CrossingCallbacks, EachComponentOfACopyGetsItsOwnValues) {
    SceneObject& source = engine->Create("A");
    for (const int32_t number : {1, 2, 3}) source.Add<Loaded>().number = number;
    // The first copy destroys itself as soon as it has its value. If values were matched by place
    // among the remaining components, the later ones would now get the wrong numbers.
    Loaded::plan = [](Loaded& loaded) {
        if (loaded.number == 1) DestroyNow(loaded);
    };
    std::vector<int32_t> numbers;
    for (const Ref<Loaded>& loaded : Instantiate(source).GetAll<Loaded>()) numbers.push_back(loaded->number);
    EXPECT_THAT(numbers, ElementsAre(2, 3));
}

TEST_F(CrossingCallbacks, ObjectsDestroyedDuringTheLoadDoNotWake) {
    Loaded::plan = [](Loaded& loaded) {
        if (loaded.number == 1) DestroyNow(loaded.GetObject());
    };
    scenes().LoadNow("Field");
    // Hare is destroyed once its values are in, before anything wakes, so only Fox wakes and its
    // reference to Hare is empty.
    EXPECT_THAT(calls, ElementsAre("Fox wake", "Fox enable"));
    EXPECT_FALSE(scenes().FindFirst<Loaded>()->other);
}

// Destroying Old unloads the scene that is just replacing its own. The load still counts as done,
// and the object Kept creates survives.
TEST_F(CrossingCallbacks, TheOldSceneMayUnloadTheNewOne) {
    const SceneOperation load = scenes().Load("Field");
    AddProbe("Old", {{"destroy", [&](Probe&) { scenes().Unload(load.GetScene()); }}});
    Ref<SceneObject> made;
    scenes().KeepAcrossLoads(
        AddProbe("Kept", {{"update", [&](Probe&) { made = engine->Create("Made"); }}})->GetObject());
    RunFrames();
    EXPECT_TRUE(load.IsDone());
    EXPECT_FALSE(load.GetScene().IsValid());
    EXPECT_TRUE(made);
}

TEST_F(CrossingCallbacks, MergeNeedsAListedSceneThatHasLoaded) {
    SceneObject& kept = engine->Create("Kept");
    scenes().KeepAcrossLoads(kept);
    const Scene loading = scenes().Load("Field").GetScene();
    // The empty scene, the one that holds kept objects and the one still loading are each refused
    // as a source. The count of 2 below leaves out the one for kept objects.
    for (const Scene& from : {Scene(), kept.GetScene(), loading})
        EXPECT_THROW(scenes().Merge(from, scenes().Active()), ArgumentException) << from.Name();
    EXPECT_THROW(scenes().Merge(scenes().Active(), loading), ArgumentException);
    EXPECT_EQ(scenes().Count(), 2u);
}

TEST_F(CrossingCallbacks, MergeMovesAllObjectsBeforeAnyWakes) {
    const Scene from = scenes().Active(), to = scenes().Create("To");
    const Ref<Probe> first = AddProbe("First"), second = AddProbe("Second");
    // Objects of a scene that is to be unloaded are not enabled again, so both wait for the merge.
    // First's callback then finds Second already moved and destroys it before its turn.
    scenes().Unload(from);
    for (const Ref<Probe>& probe : {first, second}) {
        probe->GetObject().SetActive(false);
        probe->GetObject().SetActive(true);
    }
    first->plan["enable"] = [&](Probe&) {
        EXPECT_EQ(second->GetObject().GetScene(), to);
        DestroyNow(second->GetObject());
    };
    scenes().Merge(from, to);
    RunFrames();
    EXPECT_TRUE(first->IsActive());
    EXPECT_FALSE(second);
    EXPECT_THAT(console, IsEmpty());
}

TEST_F(CrossingCallbacks, NothingStartsAfterTheGameHasEnded) {
    engine->assets.Create<LastWords>("Made");
    engine->Quit();
    RunFrames();
    EXPECT_THROW(engine->assets.Create<LastWords>("Late"), InvalidOperationException);
    EXPECT_THROW(scenes().Load("Field"), InvalidOperationException);
    EXPECT_FALSE(engine->assets.Load<LastWords>("Words"));
    EXPECT_EQ(scenes().Count(), 0u);
    // The first report comes from the scene that Made asks for as it is destroyed, the second from
    // loading Words, which returns nothing instead of throwing.
    EXPECT_THAT(console, ElementsAre(HasSubstr("The game has ended."), "The game has ended."));
}

}  // namespace
}  // namespace tessary::engine
