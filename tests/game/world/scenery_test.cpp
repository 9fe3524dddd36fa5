/*
 * Checks the scenery of the game's own content: sun, music, trees, vision cones, the avatar room
 * and the camera axes. Most tests build their objects through SceneryTest, let time run with Pass
 * and compare what was logged, heard or moved. One long test lets a day go by and compares a diary
 * of its events with the expected text, so that the parts are seen working on each other. The
 * tests at the end use two players and check what the second one sees.
 */
#include "engine_extras/looks/animator.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/figure.h"
#include "engine_extras/looks/light.h"
#include "engine_extras/looks/particle_system.h"
#include "engine_extras/looks/renderer.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/rigidbody.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/sound/audio_clip.h"
#include "engine_extras/sound/audio_source.h"
#include "foundation/platform.h"
#include "game/classes.h"
#include "game/find.h"
#include "game/world/animator_triggers.h"
#include "game/world/avatar_colors.h"
#include "game/world/avatar_room.h"
#include "game/world/background_music.h"
#include "game/world/camera_input.h"
#include "game/world/cones.h"
#include "game/world/sun_controller.h"
#include "game/world/tree_controller.h"
#include "local/harness/hands.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/animal_input.h"
#include "packages/camera_rig.h"
#include "packages/dice.h"
#include "tests/support/engine_fixture.h"
#include "tests/support/game_fixture.h"

namespace tessary::game {
namespace {

using namespace engine;
using testing::ElementsAre;
using testing::IsEmpty;

/// The game's content, without a network. A second has 64 frames, so that times add up exactly.
class SceneryTest : public EngineTest {
protected:
    SceneryTest() {
        RegisterGameClasses();
        engine = std::make_unique<Engine>(EngineSettings{.content = Platform::Current().contentPath});
        engine->scenes.Create("Test");
        engine->Get<Dice>().Seed(1);
    }
    // A started frame is run in full: Pass(0.1) asks for 6.4 frames and runs 7, which is about
    // 0.109 seconds.
    void Pass(double seconds) {
        for (int frame = 0; frame < seconds * 64; ++frame) {
            engine->RunFrame(1.0 / 64);
            if (afterFrame) afterFrame();
        }
    }
    SceneObject& Make(std::string_view path, const Vector3& place = {}) {
        return Instantiate(engine->assets.Load<SceneObject>(path), {place});
    }
    SceneObject& Put(std::string name, const Vector3& place = {}) {
        SceneObject& object = engine->Create(std::move(name));
        object.GetTransform().SetPosition(place);
        return object;
    }
    /// It has a body that triggers notice, and stays where it is put.
    SceneObject& PutAnimal(std::string name, const Vector3& place) {
        SceneObject& animal = Put(std::move(name), place);
        animal.Add<Rigidbody>().isKinematic = true;
        animal.Add<Collider>();
        // The first mode gets the abilities 1, "Slide", and 2, "Run", which Perform names by
        // number. One frame passes before the controller is switched off; from then on the test
        // itself moves the animal and sets its animator.
        animal.Add<AnimalController>().modes.emplace_back().id = AnimalMode::Action;
        animal.Get<AnimalController>()->modes[0].abilities = {{1, "Slide"}, {2, "Run"}};
        Pass(1.0 / 64);
        animal.Get<AnimalController>()->SetEnabled(false);
        return animal;
    }
    static void Perform(SceneObject& animal, int32_t ability) {
        animal.Get<Animator>()->Set(HashName("Mode"), AnimalMode::Action);
        animal.Get<Animator>()->Set(HashName("ModeStatus"), ability);
    }
    GvlBackgroundMusic& StartMusic() {
        GvlBackgroundMusic& music = *Make("templates/Music").Get<GvlBackgroundMusic>();
        Pass(1);
        console.clear();
        return music;
    }
    // Gives an empty text for states in between, such as a track that is still fading, so callers
    // see a name only at full volume. A playing sound on the second source takes precedence.
    static std::string Heard(const GvlBackgroundMusic& music) {
        const AudioSource& source = *music.audioSource;
        if (music.secondaryAudioSource->IsPlaying()) return source.volume == 0 ? "a sound alone" : "a sound over music";
        return source.IsPlaying() && source.volume == music.defaultVolume ? source.clip->Name() : "";
    }
    Ref<SceneObject> Named(std::string_view name) { return engine->scenes.FindByName(name, Inactive::Include); }
    /// The parts of a character that no longer have the colours of their template.
    std::string Dyed(std::string_view character) {
        std::vector<std::string> parts;
        for (const auto& part : Named(character)->GetAll<Renderer>(Where::Children, Inactive::Include))
            if (part->ShownMaterial(0)->colors.contains("_BaseColor")) parts.push_back(part->Name());
        return Join(parts, " ");
    }

    std::function<void()> afterFrame;
};

TEST_F(SceneryTest, OneDayRaisesTheseEvents) {
    std::vector<std::string> day;
    SunController& sun = *Make("templates/Sun").Get<SunController>();
    const auto tell = [&](std::string_view what) { day.push_back(Format("{0}h {1}", int(sun.time), what)); };
    // A frame moves the sun by 0.5 / 64, about 0.008 hours. The window around the wanted hour is
    // 0.02 wide, so no frame can jump over it. A much higher speed would need a wider window.
    const auto until = [&](float hour) {
        while (std::abs(sun.time - hour) > 0.01f) Pass(1.0 / 64);
    };
    SceneObject &lanterns = Put("Lanterns"), &meadow = Put("Meadow"), &mira = PutAnimal("Mira", {0, 0, -20});
    sun.time = 6;
    sun.speed = 0.5f;
    sun.nightlights = {lanterns};
    mira.tag = "Player";
    GvlBackgroundMusic& music = *Make("templates/Music").Get<GvlBackgroundMusic>();
    music.player = mira.Add<MPlayerController>();
    music.player->SetEnabled(false);

    SceneObject &lamb = Put("Lamb", {0, 0, 5}), &goat = Put("Goat", {0, 0, -5}), &hen = Put("Hen", {1, 0, 5});
    for (SceneObject* animal : {&lamb, &goat, &hen}) animal->GetTransform().SetParent(meadow.GetTransform());
    auto& cone = Put("Eye").Add<TransformFrustrumInvoker>();
    // The flag true makes the cone watch the children of Meadow: the diary names Lamb, Goat and
    // Hen, but not Meadow. The null entry has to be passed over.
    cone.objectsToCheck = {{meadow, true}, {nullptr, true}};
    cone.Listen(cone.OnObjectEnter, [&](auto object) {
        cone.ActivateObject(object);
        tell(object->Name() + " wakes");
    });
    cone.Listen(cone.OnObjectExit, [&](auto object) {
        cone.DeactivateObject(object);
        tell(object->Name() + " rests");
    });
    auto& guard = Put("Guard", {20, 0, -8}).Add<FrustrumDetector>();
    guard.Listen(guard.onTargetEnter, [&] { tell("the guard sees somebody"); });
    guard.Listen(guard.onTargetExit, [&] { tell("the guard sees nobody"); });
    TreeController& tree = *Make("templates/FruitTree", {20, 0, 0}).Get<TreeController>();
    tree.Listen(tree.onExplode, [&] { tell("the tree bursts"); });

    std::map<std::string, std::string> told;
    const auto note = [&](const std::string& subject, const std::string& state) {
        // A state is told when it differs from the last one of its subject. Empty states are
        // ignored and not stored, so a fade between two tracks leaves no line, and the same track
        // after it is not told again.
        if (!state.empty() && std::exchange(told[subject], state) != state) tell(subject + ": " + state);
    };
    afterFrame = [&] {
        note("one hears", Heard(music));
        note("lanterns", Format("{0}, {1} glow", lanterns.IsActive() ? "on" : "off", sun.toChange->keywords.size()));
        note("sun", sun.sun->intensity == 1 ? "bright" : sun.sun->intensity == 0.5f ? "dim" : "");
        if (tree.currentScales > 0) note("tree", tree.fruits->IsActive() ? "grown, with fruit" : "grown");
        // The remainder maps the difference into -12 to 12, so 23.999 against 0.001 counts as
        // 0.002 apart and not as almost 24.
        EXPECT_NEAR(std::remainder(sun.sun->Hour() - sun.time, 24), 0, 0.01);
    };

    until(9.5f);
    lamb.GetTransform().SetPosition({0, 0, 11});
    goat.GetTransform().SetPosition({3, 0, 4});
    Destroy(hen);
    until(11.1f);
    // The guard looks along z from (20, 0, -8). Mira comes 7 ahead of it, then goes 10 aside, and
    // at 13h returns beside the trunk while sliding, which also bursts the tree.
    mira.GetTransform().SetPosition({20, 0, -1});
    until(12.1f);
    mira.GetTransform().SetPosition({30, 0, 0});
    until(13.1f);
    Perform(mira, 1);
    mira.GetTransform().SetPosition({21, 0, 0});
    until(16.6f);
    music.player->SetBattleUI();
    // The track is requested again after each 20 frames for almost 4 seconds, yet the diary may
    // have one line for Battle: a repeated request must not start the fade anew.
    for (int round = 0; round < 12; ++round) {
        music.PlayMusic("#Battle");
        Pass(0.3);
    }
    until(19.1f);
    music.player->ClearBattleUI(false);
    music.PlayPreviousMusic();
    music.PlayAndThenContinueBackgroundMusic("SFX/victory");
    until(7.5f);
    EXPECT_FALSE(lamb.IsActive());
    EXPECT_TRUE(goat.IsActive());

    // The hook refers to the sun and the tree of the first scene, so it is emptied before another
    // one is loaded.
    afterFrame = {};
    engine->scenes.LoadNow("Avatars");
    const Hands hands(*engine);
    Pass(1.5);
    // Each line lists the characters still shown with their dyed parts. A click on a colour must
    // leave the hidden one alone, and after closing both are back in the colours they were given.
    for (const char* control : {"Toggle 1", "Hair 3", "Toggle 0", "Skin 4", "Eyes 0", "closeBtn"}) {
        hands.Click(*Named(control));
        std::string line = control;
        for (const char* name : {"Rambler", "Keeper"})
            if (Named(name)->IsActive()) line += Format(", {0} [{1}]", name, Dyed(name));
        day.push_back(line);
    }
    day.push_back("one still hears " + Heard(music));

    EXPECT_EQ(Join(day, "\n"), R"(6h lanterns: off, 0 glow
6h sun: bright
6h one hears: DefaultBGM
7h Lamb wakes
7h Hen wakes
8h Goat rests
10h Goat wakes
10h Lamb rests
11h the guard sees somebody
11h tree: grown, with fruit
12h the guard sees nobody
13h the guard sees somebody
13h the tree bursts
13h tree: grown
17h one hears: Battle
18h lanterns: on, 1 glow
18h sun: dim
19h one hears: a sound alone
21h one hears: Night
5h lanterns: off, 0 glow
5h sun: bright
6h one hears: DefaultBGM
Toggle 1, Keeper []
Hair 3, Keeper [mouth brim hat]
Toggle 0, Rambler []
Skin 4, Rambler [head earL earR]
Eyes 0, Rambler [head eyes earL earR]
closeBtn, Rambler [head eyes earL earR], Keeper [mouth brim hat]
one still hears DefaultBGM)");
}

TEST(Cone, ContainsNearbyPointsAheadAndItsOwnTip) {
    const auto at = [](float degrees, float distance) {
        return FromEulerAngles({0, degrees, 0}) * Vector3(0, 0, distance);
    };
    // An angle of 90 opens 45 to either side, hence 44 is in and 46 is out; with 30 the limit is
    // 15. A length of 10 includes 10 itself but not 10.1. The point (0, 4, 5) lies about 39
    // degrees off the axis, so height counts like sideways distance. Numbers that are not finite
    // are outside, and a negative length holds nothing, not even the tip.
    const Cone wide{{0, 0, 1}, 90, 10}, narrow{{0, 0, 1}, 30, 10}, round{{0, 0, 1}, 360, 10}, deep{{0, 0, 1}, 90, -10};
    const struct {
        Vector3 offset;
        bool isInWide, isInNarrow, isInRound;
    } rows[] = {
        {at(0, 9), true, true, true},           {at(0, 10), true, true, true},    {at(0, 11), false, false, false},
        {at(14, 5), true, true, true},          {at(-16, 5), true, false, true},  {at(44, 5), true, false, true},
        {at(46, 5), false, false, true},        {at(180, 5), false, false, true}, {at(40, 10.1f), false, false, false},
        {{0, 4, 5}, true, false, true},         {{0, 0, 0}, true, true, true},    {{NAN, 0, 1}, false, false, false},
        {{0, 0, INFINITY}, false, false, false}};
    for (const auto& row : rows) {
        SCOPED_TRACE(ToText(row.offset));
        EXPECT_EQ(wide.Holds(row.offset), row.isInWide);
        EXPECT_EQ(narrow.Holds(row.offset), row.isInNarrow);
        EXPECT_EQ(round.Holds(row.offset), row.isInRound);
        EXPECT_FALSE(deep.Holds(row.offset));
    }
}

TEST_F(SceneryTest, TheRelevanceConeChecksPeriodically) {
    SceneObject &lamb = PutAnimal("Lamb", {0, 0, 5}), &goat = Put("Goat", {0, 0, 6}), &hen = Put("Hen", {0, 0, 7});
    auto& cone = Put("Eye").Add<TransformFrustrumInvoker>();
    // The lamb is listed twice but may enter once. The listener starts another check from within a
    // check and destroys two listed objects there, so the cone must stand both while it goes
    // through its list; the hen is gone before its turn and is never logged.
    cone.objectsToCheck = {{lamb}, {lamb}, {goat}, {hen}};
    cone.Listen(cone.OnObjectEnter, [&](Ref<SceneObject> object) {
        cone.ActivateAnimal(object);
        cone.CheckObjectsInFrustum();
        if (object->Name() == "Goat") {
            DestroyNow(hen);
            DestroyNow(goat);
        }
    });
    Pass(2.5);
    EXPECT_TRUE(lamb.Get<AnimalController>()->IsEnabled());
    lamb.Get<AnimalController>()->SetEnabled(false);
    // The lamb is away from second 2.5 to 3.5, between two checks. That goes unnoticed, so no
    // second "enter" appears in the console.
    lamb.GetTransform().SetPosition({0, 0, -5});
    Pass(1);
    lamb.GetTransform().SetPosition({0, 0, 5});
    Pass(4);
    EXPECT_THAT(console, ElementsAre("[frustrum] Frustrum enter: Lamb", "[frustrum] Frustrum enter: Goat"));
}

TEST_F(SceneryTest, TheDetectorReportsTheFirstArrivalAndTheLastDeparture) {
    auto& guard = Put("Guard").Add<FrustrumDetector>();
    guard.Listen(guard.onTargetEnter, [&] { calls.push_back("enter"); });
    guard.Listen(guard.onTargetExit, [&] { calls.push_back("exit"); });
    Put("Lamb", {0, 0, 3});
    Pass(0.1);
    SceneObject &anna = Put("Anna", {0, 0, 5}), &bert = Put("Bert", {9, 0, 0});
    anna.tag = bert.tag = "Player";
    // The passes so far run 7 and 32 frames, together 39, so the 60th frame comes in the next
    // pass. Anna is found there, while Bert at 90 degrees is outside. Since Bert steps in before
    // Anna leaves, their change makes no event, and it takes his destruction to empty the cone.
    Pass(0.5);
    EXPECT_THAT(calls, IsEmpty()) << "newcomers are found in every 60th frame";
    Pass(0.5);
    bert.GetTransform().SetPosition({0, 0, 9});
    Pass(0.1);
    anna.GetTransform().SetPosition({0, 0, 11});
    Pass(0.1);
    EXPECT_THAT(TakeCalls(), ElementsAre("enter"));
    Destroy(bert);
    Pass(0.1);
    EXPECT_THAT(TakeCalls(), ElementsAre("exit"));
}

TEST_F(SceneryTest, ATreeNeverGrowsBeyondItsSteps) {
    // Eight calls are made in each case. A step multiplies the size by 1.96875, so two steps give
    // 1.96875 * 1.96875, about 3.876. A tree switched off a quarter of a second into its step
    // stays at 1.5, and the step counts as used.
    for (const auto& [steps, isBrokenOff, size] :
         {std::tuple{0, false, 1.0f}, {1, false, 1.96875f}, {2, false, 3.876f}, {1, true, 1.5f}}) {
        auto& tree = Put("Tree").Add<TreeController>();
        tree.maxScales = steps;
        for (int call = 0; call < 8; ++call) {
            tree.Grow();
            Pass(0.25);
            if (isBrokenOff) {
                tree.GetObject().SetActive(false);
                tree.GetObject().SetActive(true);
            }
        }
        EXPECT_NEAR(tree.GetTransform().LocalScale().y, size, 0.04f) << steps;
        EXPECT_EQ(tree.currentScales, steps);
    }
}

TEST_F(SceneryTest, ATreeBurstsOncePerResetAndOnlyFromASlide) {
    TreeController& tree = *Make("templates/FruitTree", {50, 0, 0}).Get<TreeController>();
    SceneObject& animal = PutAnimal("Mira", {});
    int bursts = 0;
    tree.Listen(tree.onExplode, [&] { ++bursts; });
    const auto burstsAfter = [&](int32_t ability) {
        Perform(animal, ability);
        tree.SlideExplode(animal.Get<Collider>());
        return bursts;
    };
    tree.SlideExplode(nullptr);
    tree.SlideExplode(tree.GetObject().Get<Collider>());
    EXPECT_THAT(console, IsEmpty());
    EXPECT_EQ(burstsAfter(2), 0);
    EXPECT_EQ(burstsAfter(1), 1);
    EXPECT_EQ(burstsAfter(1), 1);
    RunFrames(250, 0.25);
    EXPECT_EQ(burstsAfter(1), 2);

    RunFrames(250, 0.25);
    // An animal that runs to the trunk causes no burst. When it begins to slide there later,
    // without arriving anew, that must count, so its ability has to be looked at while it stays
    // and not just on contact.
    Perform(animal, 2);
    animal.GetTransform().SetPosition({51, 0, 0});
    Pass(1);
    EXPECT_EQ(bursts, 2);
    Perform(animal, 1);
    Pass(0.1);
    EXPECT_EQ(bursts, 3) << "by a slide that begins beside the trunk";

    Perform(animal, 2);
    animal.GetTransform().SetPosition({});
    RunFrames(250, 0.25);
    Perform(animal, 1);
    Pass(0.1);
    EXPECT_EQ(bursts, 3) << "the animal has left";
}

TEST_F(SceneryTest, ATreeDropsOneItemThatStays) {
    auto& tree = Put("Tree", {3, 0, 4}).Add<TreeController>();
    tree.DropItems();
    SceneObject& coins = Put("Coins");
    // Coins serves as the template and stays inactive, so FindAll later finds just the dropped
    // copy. With 7 as both limits of the amount, the result does not depend on the dice.
    coins.SetActive(false);
    coins.Add<GrovlinItem>();
    tree.items = {{coins, 1, 7, 7}};
    tree.DropItems();
    EXPECT_THAT(console, ElementsAre("setting amount: 7 | 7", "amount: 7 | 7 -> 7"));
    RunFrames(250, 0.25);
    const auto drops = engine->scenes.FindAll<GrovlinItem>();
    ASSERT_EQ(drops.size(), 1u);
    EXPECT_EQ(drops[0]->GetTransform().Position(), Vector3(3, 1, 4));

    tree.items = {{nullptr, 1}};
    EXPECT_NO_THROW(tree.DropItems());
}

TEST_F(SceneryTest, LeavesDriftInTheTreesOwnMaterial) {
    const Ref<Material> leaf = engine->assets.Load<Material>("looks/palette/leaf");
    // A sole material drifts itself, and of three without a list it is the second. In the list, -1
    // and 9 point outside the three materials and are passed over, which leaves 2.
    for (const auto& [count, listed, drifting] :
         {std::tuple{1, std::vector<int32_t>{}, 0}, {3, {}, 1}, {3, {-1, 2, 9}, 2}}) {
        SceneObject& object = Put("Tree");
        object.SetActive(false);
        Renderer& renderer = object.Add<Renderer>();
        renderer.materials.assign(count, leaf);
        auto& tree = object.Add<TreeController>();
        tree.animated = true;
        tree.matIndexes = listed;
        object.SetActive(true);
        RunFrames(400);
        // The drifting slot shows a copy of its own, while the other slots keep the shared leaf;
        // otherwise whatever else uses that material would drift too.
        for (int i = 0; i < count; ++i) EXPECT_EQ(renderer.ShownMaterial(i) != leaf, i == drifting);
        EXPECT_NEAR(renderer.OwnMaterial(drifting).mainTextureOffset.x, 0.45f, 0.05f);
    }
    EXPECT_THAT(console, IsEmpty());
}

TEST_F(SceneryTest, TracksCrossfadeAndStartAtTheirMarkers) {
    GvlBackgroundMusic& music = StartMusic();
    const AudioSource& source = *music.audioSource;
    EXPECT_NEAR(source.Position(), 1, 0.05);
    // None of these three requests may disturb the track: one asks for what is playing, one has
    // nothing to return to and one names no clip.
    music.PlayMusic("#DefaultBGM");
    music.PlayPreviousMusic();
    music.PlayAndThenContinueBackgroundMusic("../nothing");
    EXPECT_THAT(console, ElementsAre("Music #DefaultBGM is already playing - skipping transition",
                                     "Playing previous music: ", "No previous music to return to!",
                                     "Could not load sound clip: ../nothing"));
    music.PlayMusic("#Night");
    // The old track fades out within half a second, so its volume is half at 0.25. Night then
    // begins at 0 and has played for 0.5 when the second is over.
    Pass(0.25);
    EXPECT_EQ(source.volume, 0.5f);
    Pass(0.75);
    EXPECT_EQ(Heard(music), "Night");
    EXPECT_NEAR(source.Position(), 0.5, 0.05);
    music.PlayPreviousMusic();
    Pass(1);
    EXPECT_EQ(Heard(music), "DefaultBGM");
    EXPECT_GT(source.Position(), 1);

    music.ClearCache();
    music.PlayMusic("#Battle");
    EXPECT_EQ(console.back(), "Could not find audio clip: Battle in music cache!");
    music.PreloadSong("Battle");
    EXPECT_EQ(console.back(), "Manually preloaded music: Battle");
    music.PlayMusic("Battle");
    // A second music object must remove itself, so the reference is null after a second and the
    // first goes on with Battle.
    const Ref<SceneObject> second = Make("templates/Music");
    Pass(1);
    EXPECT_FALSE(second);
    EXPECT_EQ(Heard(*GvlBackgroundMusic::instance(*engine)), "Battle");
}

TEST_F(SceneryTest, ABattleLeavesThePlacesTheirTracks) {
    GvlBackgroundMusic& music = StartMusic();
    music.player = Put("Mira").Add<MPlayerController>();
    music.player->SetEnabled(false);
    const auto enter = [&] { music.PlayMusic("Night"); };
    const auto typo = [&] { music.PlayMusic("Nihgt"); };
    const auto leave = [&] { music.PlayPreviousMusic(); };
    const auto fight = [&] {
        music.player->SetBattleUI();
        music.PlayMusic("#Battle");
    };
    const auto rest = [&] {
        music.player->ClearBattleUI(false);
        music.PlayPreviousMusic();
        Pass(1);
        EXPECT_EQ(music.audioSource->clip->Name(), "Battle") << "the fanfare comes now";
    };
    // Each step runs its action, waits and names the track that should be heard. Places entered or
    // left during a fight do not interrupt Battle, yet they decide what follows it: Night after an
    // enter, DefaultBGM after a leave. The misspelt track changes nothing, not even what is
    // restored after the next fight.
    const std::pair<std::function<void()>, const char*> steps[] = {
        {enter, "Night"},     {fight, "Battle"}, {rest, "Night"},     {leave, "DefaultBGM"}, {fight, "Battle"},
        {enter, "Battle"},    {rest, "Night"},   {fight, "Battle"},   {leave, "Battle"},     {rest, "DefaultBGM"},
        {typo, "DefaultBGM"}, {fight, "Battle"}, {rest, "DefaultBGM"}};
    for (const auto& step : steps) {
        step.first();
        Pass(2);
        EXPECT_EQ(Heard(music), step.second) << "step " << &step - steps;
    }
}

TEST_F(SceneryTest, TheLastRequestedTrackReachesItsFullVolume) {
    GvlBackgroundMusic& music = StartMusic();
    afterFrame = [&] { ASSERT_NE(Heard(music), "a sound over music"); };
    const std::string tracks[] = {"DefaultBGM", "Night", "Battle"};
    for (uint64_t seed = 1; seed <= 300 && !HasFailure(); ++seed) {
        SystemRandom random(seed);
        std::string last = Heard(music);
        for (int step = 0; step < 8; ++step) {
            // Choices below 3 request a track, the others play a sound, which must not change the
            // expected track. The "#" in front comes at odd steps and must make no difference.
            if (const int choice = random.NextInteger(0, 4); choice < 3) {
                music.PlayMusic((step % 2 ? "#" : "") + (last = tracks[choice]));
            } else {
                music.PlayAndThenContinueBackgroundMusic("SFX/coin");
            }
            Pass(random.NextDouble() * 0.6);
        }
        Pass(3);
        EXPECT_EQ(Heard(music), last) << seed;
    }
}

TEST_F(SceneryTest, MusicWithoutASourceLogsOneLine) {
    auto& music = Put("Music").Add<GvlBackgroundMusic>();
    music.PlayMusic("Night");
    music.PlayAndThenContinueBackgroundMusic("SFX/coin");
    Pass(1);
    EXPECT_THAT(console, ElementsAre(testing::HasSubstr("requires an AudioSource")));
}

TEST_F(SceneryTest, TheHourWrapsAndDeterminesTheNight) {
    // The sun's day strength comes from the template, so the 2 must be set before Make copies it.
    // Night halves it, which gives the 1 expected after the last row.
    engine->assets.Load<SceneObject>("templates/Sun")->Get<Light>()->intensity = 2;
    SunController& sun = *Make("templates/Sun").Get<SunController>();
    SceneObject& lantern = Put("Lantern");
    sun.nightlights = {nullptr, lantern};
    // Rows hold the hour, the speed in hours per second, the hour one second later and whether it
    // is night. Night runs from 18 to 5.5, both included. An hour below 0 or beyond 24 wraps, as
    // 0.1 - 0.4 gives 23.7, and one that is not a number becomes 0.
    for (const auto& [time, speed, then, isNight] : {std::tuple{5.5f, 0.0f, 5.5f, true},
                                                     {5.51f, 0, 5.51f, false},
                                                     {17.99f, 0, 17.99f, false},
                                                     {18, 0, 18, true},
                                                     {0.1f, -0.4f, 23.7f, true},
                                                     {NAN, 0, 0, true},
                                                     {23.9f, 0.4f, 0.3f, true}}) {
        sun.time = time;
        sun.speed = speed;
        Pass(1);
        EXPECT_NEAR(sun.time, then, 0.001f);
        EXPECT_EQ(lantern.IsActive(), isNight) << time;
    }
    EXPECT_EQ(sun.sun->intensity, 1);
}

TEST_F(SceneryTest, TheAvatarRoomsCameraFollowsTheSelection) {
    engine->scenes.LoadNow("Avatars");
    const CameraMover& room = *engine->scenes.FindFirst<CameraMover>();
    const CameraMover::Data& keeper = room.data[1];
    const auto cameraIsAt = [&](const Ref<Transform>& view) {
        return glm::distance(room.mainRoomCamera->GetTransform().Position(), view->Position()) < 0.02f;
    };
    // Checks together what goes with a choice: camera, animator, pose, toggle, layer of the hat
    // and the shown panels. It expects the camera to have arrived, so time must pass between a
    // click and this call.
    const auto expectChosen = [&](bool isChosen) {
        EXPECT_TRUE(cameraIsAt(isChosen ? keeper.location : room.startLocaton));
        EXPECT_EQ(keeper.animator->Get<bool>(HashName("select")), isChosen);
        Figure& figure = *keeper.animator->GetObject().Get<Figure>();
        figure.Advance();
        EXPECT_EQ(figure.OffsetOf("armR").turn.z > 90, isChosen) << "the chosen one cheers";
        EXPECT_EQ(keeper.toggle->IsOn(), isChosen);
        EXPECT_EQ(Named("hat")->layer == "TransparentFX", isChosen);
        for (const auto& shown : {room.gridCanvas, keeper.objectGroup, ChildAt(keeper.toggle->GetObject(), "Star")})
            EXPECT_EQ(shown->IsActive(), isChosen) << shown->Name();
    };
    const Hands hands(*engine);
    expectChosen(false);
    Pass(1);
    hands.Click(keeper.toggle->GetObject());
    // One second after loading, the block still covers the room with an alpha of about 0.25, so
    // the click before has no effect. The button's event is raised past the block, but with nobody
    // chosen it must dye nobody.
    Named("Hair 1")->Get<Button>()->onClicked.Raise();
    EXPECT_NEAR(room.canvasBlock->alpha, 0.25f, 0.05f);
    Pass(0.5);
    expectChosen(false);
    EXPECT_EQ(Dyed("Keeper") + Dyed("Rambler"), "");

    // The first click chooses the keeper, and the particles play at the other character. The
    // second comes while the camera is on its way and must not undo the choice.
    hands.Click(keeper.toggle->GetObject());
    EXPECT_TRUE(room.data[0].particle->isPlaying && !keeper.particle->isPlaying);
    hands.Click(keeper.toggle->GetObject());
    Pass(1.5);
    expectChosen(true);

    const SceneObject& coral = *Named("Hair 2");
    hands.PointAt(coral);
    hands.Hold(true);
    Pass(0.5);
    EXPECT_NEAR(coral.GetTransform().LocalScale().x, 1.2f, 0.001f);
    hands.Hold(false);
    const ColorShade& shade = engine->scenes.FindFirst<ColorManager>()->hairBtns[2];
    const std::map<std::string, Color>& colors = Named("hat")->Get<Renderer>()->ShownMaterial(0)->colors;
    EXPECT_EQ(colors.at("_BaseColor"), shade.baseColor);
    EXPECT_EQ(colors.at("_Outline_Color"), shade.shade2Color);

    hands.Click(room.closeBtn->GetObject());
    Pass(1.5);
    expectChosen(false);
    EXPECT_THAT(console, IsEmpty());
}

TEST_F(SceneryTest, TheNewestMapperProvidesTheCameraAxes) {
    const auto& provider = engine->Get<CameraAxes>().provider;
    auto &older = Put("Older").Add<CameraInputMapper>(), &mapper = Put("Newer").Add<CameraInputMapper>();
    mapper.CameraInput({3, 4});
    RunFrames();
    // The older mapper must leave the provider alone when it goes, as it belongs to the newer one
    // by then. An axis the mapper has no input for, here "Horizontal", reads 0.
    DestroyNow(older);
    ASSERT_TRUE(provider);
    EXPECT_EQ(Vector3(provider("Mouse X"), provider("Mouse Y"), provider("Horizontal")), Vector3(3, 4, 0));
    DestroyNow(mapper);
    EXPECT_FALSE(provider);
}

using SharedSceneryTest = GameTest;

TEST_F(SharedSceneryTest, ASlideIntoTheTreeDropsOneSharedApple) {
    StartGameServer();
    TestGame &anna = AddPlayer(), &bert = AddPlayer();
    const size_t apples = anna.engine->scenes.FindByTag("Item").size();
    const TreeController& tree = *anna.engine->scenes.FindFirst<TreeController>();
    SceneObject& trainer = TrainerOf(anna)->GetObject();
    Show(anna.engine->scenes.FindByName("Sign In"), false);  // its field would take the keys
    AnimalInput& input = *trainer.Get<AnimalInput>();
    trainer.GetTransform().SetPosition(tree.GetTransform().Position() - Vector3(2.5f, 0, 0));
    Run(1);
    input.SetEnabled(true);
    input.stick = {0, 1};
    Hands(*anna.engine, [&] { RunFrame(); }).Press(Key::Space);
    ASSERT_TRUE(RunUntil([&] { return tree.isExploded; }));
    EXPECT_TRUE(ChildAt(tree.GetObject(), "Leaves")->Get<ParticleSystem>()->isPlaying);
    Run(0.3);
    input.SetEnabled(false);
    Run(2);
    // Bert's trainer was not steered to the tree, yet he has to see the same additional item,
    // within 2 of the trunk and not left hanging in the air.
    for (const TestGame* player : {&anna, &bert}) {
        const auto items = player->engine->scenes.FindByTag("Item");
        ASSERT_EQ(items.size(), apples + 1);
        const Vector3 way = items.back()->GetTransform().Position() - tree.GetTransform().Position();
        EXPECT_LT(glm::length(way), 2);
        EXPECT_LT(std::abs(way.y), 0.3f) << "it lies on the ground";
    }
}

TEST_F(SharedSceneryTest, RemoteCopiesSetEachTriggerOnce) {
    AddTemplate("lamb", {.sync = R"("bindings": [
                             {"component": "lamb:OrvelEngine.Animator", "name": "State"},
                             {"component": "lamb:OrvelEngine.Animator", "name": "Mode"},
                             {"component": "lamb:Tessary_AnimatorTriggers", "name": "SetInputAxisTrigger", "routing": "Other"}])",
                         .components = R"(
                             {"class": "OrvelEngine.Animator", "parameters": {
                              "integers": {"State": 0, "Mode": 0}, "bools": {"StateOn": false, "ModeOn": false}}},
                             {"class": "OrvelEngine.AnimalController", "enabled": false},
                             {"class": "Tessary_AnimatorTriggers"})"});
    TestGame &anna = Join(), &bert = Join();
    SceneObject& own = anna.Spawn("lamb")->GetObject();
    ASSERT_TRUE(RunUntil([&] { return bool(bert.First("lamb")); }));
    SceneObject& copy = bert.First("lamb")->GetObject();
    std::vector<std::string> callbacks, triggers;
    Probe::calls = &callbacks;
    // The probe notes the triggers that are set late in a frame. Those of the owner are noted as
    // "own", which the expected list lacks: the remote copy alone sets them.
    for (SceneObject* lamb : {&own, &copy})
        lamb->Add<Probe>().plan["late"] = [&, lamb](Probe&) {
            for (const std::string name : {"StateOn", "ModeOn"})
                if (lamb->Get<Animator>()->Get<bool>(HashName(name))) triggers.push_back(lamb == &own ? "own" : name);
        };
    // The second 5 is no change, so State triggers twice and Mode once.
    for (const auto& [name, value] : {std::pair{"State", 3}, {"State", 5}, {"State", 5}, {"Mode", 1}}) {
        own.Get<Animator>()->Set(HashName(name), value);
        Run();
    }
    for (const char* const method : {"StateOn", "StateOnTrigger", "ModeOn", "ModeOnTrigger"})
        Tessary_AnimatorTriggers::Class().FindMethod(method)->Call(*copy.Get<Tessary_AnimatorTriggers>());
    Run();
    EXPECT_THAT(triggers, ElementsAre("StateOn", "StateOn", "ModeOn"));

    // The routing "Other" takes the owner's axis to the copy and leaves the owner at 0. The call
    // made on the copy must change neither of them.
    own.Get<Tessary_AnimatorTriggers>()->SetInputAxis({1, 0});
    copy.Get<Tessary_AnimatorTriggers>()->SetInputAxis({0, 1});
    Run();
    EXPECT_EQ(copy.Get<AnimalController>()->inputAxis, Vector2(1, 0));
    EXPECT_EQ(own.Get<AnimalController>()->inputAxis, Vector2(0, 0));
    // The probes write into the local lists, so they go before those do.
    for (SceneObject* lamb : {&own, &copy}) DestroyNow(lamb->Get<Probe>());
}

}  // namespace
}  // namespace tessary::game
