/*
 * Drives the scene list through loading, moving, merging and unloading, and compares callbacks and
 * scene states with fixed expectations. Load and Unload return a SceneOperation at once and frames
 * then do the work, so tests look at the state between the call and the frame as well as after it.
 * The fixture writes the scene files and registers Probe before it restarts the engine. Callbacks
 * collect in calls, which is cleared before the part that counts.
 */
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class SceneLoading : public EngineTest {
protected:
    SceneLoading() {
        RegisterClasses({&Probe::Class()});
        WriteContent("project", R"({"scenes": ["Yard", "Field"]})");
        WriteContent("scenes/Field", R"({"objects": [{"name": "Hare", "components": [{"class": "Test.Probe"}]}]})");
        // The first object is valid and the fault is in the second, so a loader that created
        // objects while reading would leave a Hare behind.
        WriteContent("scenes/Broken", R"({"objects": [{"name": "Hare"}, {"name": "Fox", "teeth": 42}]})");
        Restart();
    }
};

TEST_F(SceneLoading, ASingleLoadEndsTheOldScenesBeforeTheNewOneWakes) {
    const Scene old = engine->scenes.Active();
    AddProbe("Old");
    const Ref<Probe> kept = AddProbe("Kept"), hidden = AddProbe("Hidden");
    engine->scenes.KeepAcrossLoads(kept->GetObject());
    // This object is not passed to KeepAcrossLoads(); its flags alone have to carry it through the
    // load.
    hidden->GetObject().hideFlags = 61;
    calls.clear();

    SceneOperation load = engine->scenes.Load("Field", {.localPhysicsMode = 2, .activate = false});
    const Scene field = load.GetScene();
    EXPECT_EQ(engine->scenes.At(1), field);
    EXPECT_FALSE(field.IsLoaded());
    EXPECT_FALSE(engine->scenes.SetActive(field));
    EXPECT_EQ(load.Progress(), 0);
    RunFrames(2);
    // Without permission to activate, the load halts at 0.9 and its objects cannot be found yet.
    EXPECT_EQ(load.Progress(), 0.9);
    EXPECT_FALSE(engine->scenes.FindByName("Hare", Inactive::Include));

    load.Activate();
    const Scene leaving = engine->scenes.Create("Leaving");
    engine->scenes.Move(AddProbe("Leaving")->GetObject(), leaving);
    // Requested after Activate(), this unload still has its callbacks ahead of those of the scene
    // that the load replaces.
    engine->scenes.Unload(leaving);
    calls.clear();
    engine->RunFrame(0.001);
    EXPECT_TRUE(load.IsDone());
    EXPECT_THAT(
        std::vector(calls.begin(), calls.begin() + 6),
        ElementsAre("Leaving disable", "Leaving destroy", "Old disable", "Old destroy", "Hare wake", "Hare enable"));
    EXPECT_EQ(engine->scenes.Active(), field);
    EXPECT_EQ(engine->scenes.Count(), 1u);
    EXPECT_EQ(field.BuildIndex(), 1);
    EXPECT_EQ(field.LocalPhysicsMode(), 2);
    EXPECT_EQ(engine->scenes.Find(1), field);
    EXPECT_FALSE(old.IsValid());
    EXPECT_EQ(old.Name(), "Test");
    EXPECT_TRUE(kept->IsActive());
    EXPECT_TRUE(hidden->IsActive());
    EXPECT_NE(kept->GetObject().GetScene(), field);
}

TEST_F(SceneLoading, ObjectsCreatedBeforeTheFirstSceneStay) {
    engine->scenes.Unload(engine->scenes.Active());
    RunFrames();
    ASSERT_EQ(engine->scenes.Count(), 0u);
    const Ref<Probe> early = AddProbe("Early");
    EXPECT_TRUE(early->IsActive());
    engine->scenes.LoadNow("Field");
    EXPECT_TRUE(early->IsActive());
}

TEST_F(SceneLoading, AnUnknownOrFaultySceneChangesNothing) {
    EXPECT_THROW(engine->scenes.Load("Nowhere"), ArgumentException);
    // Joined to the scenes folder, this path would reach the real Field file, so it has to be
    // refused as a name.
    EXPECT_THROW(engine->scenes.Load("../scenes/Field"), ArgumentException);
    EXPECT_THROW(engine->scenes.Load(-1), ArgumentException);
    // The project lists two scenes, so 0 and 1 are the valid indexes.
    EXPECT_THROW(engine->scenes.Load(2), ArgumentException);
    EXPECT_THROW(engine->scenes.Load("Broken"), ContentException);
    EXPECT_EQ(engine->scenes.Count(), 1u);
    EXPECT_EQ(engine->scenes.BuildIndexOf("Nowhere"), -1);
    EXPECT_FALSE(engine->scenes.Find("Field").IsValid());
    EXPECT_EQ(Scene().Handle(), 0);
}

TEST(SceneOperation, ADefaultOneIsDone) {
    SceneOperation none;
    none.Activate();
    EXPECT_TRUE(none.IsDone());
    EXPECT_FALSE(none.GetScene().IsValid());
}

TEST(ContentFolder, AMissingFolderIsNamed) {
    EXPECT_THAT([] { Engine({.content = "no/such/folder"}); },
                testing::ThrowsMessage<IOException>(testing::HasSubstr("no/such/folder")));
}

TEST_F(SceneLoading, AnUnloadIsDoneWhenItsObjectsAreDestroyed) {
    const Scene first = engine->scenes.Active();
    const Scene field = engine->scenes.Load("Field", {.mode = LoadMode::Additive}).GetScene();
    RunFrames();
    const Ref<SceneObject> hare = engine->scenes.FindByName("Hare");
    ASSERT_TRUE(engine->scenes.SetActive(field));
    const SceneOperation unload = engine->scenes.Unload(field);
    // The scene counts as unloaded at once, but its handle and objects live on until a frame runs.
    EXPECT_FALSE(field.IsLoaded());
    EXPECT_TRUE(field.IsValid());
    EXPECT_TRUE(hare);
    RunFrames();
    EXPECT_TRUE(unload.IsDone());
    EXPECT_FALSE(hare);
    EXPECT_EQ(engine->scenes.Active(), first);
    EXPECT_THROW(engine->scenes.Unload(field), ArgumentException);
    // The load would have replaced the scene that is there; as its own scene is withdrawn first,
    // one scene must remain, not none.
    engine->scenes.Unload(engine->scenes.Load("Field").GetScene());  // before it has woken
    RunFrames();
    EXPECT_EQ(engine->scenes.Count(), 1u);
}

TEST_F(SceneLoading, ObjectsMoveBetweenScenesWithoutACallback) {
    const Scene first = engine->scenes.Active(), second = engine->scenes.Create("Second");
    const Ref<Probe> root = AddProbe("Root"), child = AddProbe("Child", {}, root->GetTransform());
    calls.clear();
    engine->scenes.Move(root->GetObject(), second);
    EXPECT_EQ(child->GetObject().GetScene(), second);
    // A child cannot be moved by itself; it follows its root, as the check before shows.
    EXPECT_THROW(engine->scenes.Move(child->GetObject(), first), ArgumentException);
    engine->scenes.Merge(root->GetObject().GetScene(), first);
    EXPECT_EQ(child->GetObject().GetScene(), first);
    EXPECT_FALSE(second.IsValid());
    EXPECT_THAT(calls, IsEmpty());
}

}  // namespace
}  // namespace tessary::engine
