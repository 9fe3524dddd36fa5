/*
 * Builds animals from scene content in JSON and checks how their controller, damage, brain,
 * thrower and triggers work together as frames pass. The fixture starts each test on a fresh
 * engine with seeded dice and a terrain with one hill; the tests place animals and boxes on it and
 * let time run with Pass or RunFrames. Event handlers write short notes into a shared list, so
 * that the order of events can be compared, and exceptions thrown by handlers turn up in the
 * console. Two small AI states give the brain work whose progress can be measured. The last test
 * needs no engine and checks drawn integers and number texts.
 */
#include "engine_extras/input.h"
#include "engine_extras/looks/animator.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/terrain.h"
#include "foundation/fixed_text.h"
#include "packages/animals/ai_brain.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/animal_input.h"
#include "packages/animals/attack_trigger.h"
#include "packages/animals/runtime_set.h"
#include "packages/animals/thrower.h"
#include "packages/classes.h"
#include "packages/dice.h"
#include "tests/support/engine_fixture.h"
#include "tests/support/seed_count.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// Walks up to the target and strikes until it is dead.
struct Brawl : AIState {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Brawl, AIState>("Test.Brawl");
        return info;
    }
    // The control must have a target before this state is played, since the loop follows it
    // unchecked. Death is looked for once per round, so the state ends up to 1.2 seconds after it.
    Routine Run(Ref<AIBrain> brain) override {
        const Ref<AIControl> control = brain->Control();
        control->SetTarget(control->target, true);
        while (!control->target->GetObject().Get<AnimalController>()->IsDead()) {
            // Strikes only when it has arrived, and at most once in 1.2 seconds.
            if (control->HasArrived()) brain->Animal()->ActivateMode(AnimalMode::Attack);
            co_await Seconds(1.2);
        }
    }
};

/// Counts its frames, after it has played another state if it is to.
struct Counting : AIState {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Counting, AIState>("Test.Counting");
        return info;
    }
    Routine Run(Ref<AIBrain> brain) override {
        // Playing the other state ends this one. The routine still runs on to its first wait but
        // is not resumed, so its count stays 0.
        if (handsOver) brain->Play(handsOver);
        for (;; ++frames) co_await NextFrame();
    }
    Ref<AIState> handsOver;
    int frames = 0;
};

class Animals : public EngineTest {
protected:
    Animals() {
        RegisterPackageClasses();
        // The bite does 4 to 6 points, and Health is expected to start at 100. The two abilities
        // of mode 4 have names, by which the tests recognise the one that is active.
        WriteContent("Animal", R"({"name": "Animal", "components": [
            {"class": "OrvelEngine.AnimalController", "modes": [{"id": 1}, {"id": 3, "seconds": 0.3},
              {"id": 4, "allowsWalking": true, "abilities": [{"id": 7, "name": "Slide"}, {"id": 62, "name": "Point"}]}]},
            {"class": "OrvelEngine.Rigidbody", "isKinematic": true},
            {"class": "OrvelEngine.Collider", "shape": "Capsule", "size": "0.8,1.2,0.8", "center": "0,0.6,0"},
            {"class": "OrvelEngine.Stats", "all": [{"id": 1, "name": "Health"}, {"id": 3, "name": "Mana"}]},
            {"class": "OrvelEngine.Damageable"}, {"class": "OrvelEngine.AIControl"}, {"class": "OrvelEngine.AIBrain"}],
          "children": [{"name": "Mouth", "position": "0,0.6,0.2", "components": [
            {"class": "OrvelEngine.AttackTrigger", "damage": {"modifier": {"minimum": 4, "maximum": 6}}},
            {"class": "OrvelEngine.Thrower", "projectile": {"asset": "Seed"}, "power": 15}]}]})");
        // A fixed 10 points and a critical chance of 1 leave nothing to luck, so the damage of a
        // throw can be compared exactly.
        WriteContent("Seed", R"({"name": "Seed", "components": [
            {"class": "OrvelEngine.Rigidbody"},
            {"class": "OrvelEngine.Collider", "shape": "Sphere", "size": "0.3,0.3,0.3", "isTrigger": true},
            {"class": "OrvelEngine.AttackTrigger", "isSpentByHit": true, "criticalChance": 1,
             "damage": {"modifier": {"minimum": 10}}}]})");
        Begin(1);
    }

    // Restart comes first, because the dice and the land belong to the new engine. The written
    // content outlives it, but references to earlier scene objects must not be used afterwards.
    void Begin(uint64_t seed) {
        Restart();
        engine->Get<Dice>().Seed(seed);
        terrain = engine->Create("Land").Add<Terrain>();
        terrain->size = {80, 1, 80};
        // The hill rises to 3 at x 0, z 20.
        terrain->hills = {{0, 20, 10, 3}};
    }
    SceneObject& Put(const Vector3& position) {
        return Instantiate(engine->assets.Load<SceneObject>("Animal"), {position});
    }
    SceneObject& PutBox(const Vector3& position, const Vector3& size) {
        SceneObject& box = engine->Create("Box");
        box.GetTransform().SetPosition(position);
        box.Add<Collider>().size = size;
        return box;
    }
    // Rounds the number of frames, because a quotient such as 0.25 / 0.05 may come out just under
    // 5 and a plain cast would lose a frame. Pass(1) is 50 frames.
    void Pass(double seconds, double frame = 0.02) { RunFrames(static_cast<int>(std::lround(seconds / frame)), frame); }
    // Returns a reference, so a test can also set the health directly, without a hit and its
    // events.
    static float& Health(SceneObject& animal) { return animal.Get<Stats>()->Find("Health")->value; }
    // With only a minimum, the amount is fixed.
    static Damage Blow(float amount) { return {{.minimum = amount}}; }

    Ref<Terrain> terrain;
};

TEST_F(Animals, TheStrongerAnimalWinsAndTheLoserCanBeReset) {
    for (int seed = 0; seed < SeedCount(3); ++seed) {
        SCOPED_TRACE(seed);
        Begin(seed);
        Dice& dice = engine->Get<Dice>();
        // The upper bounds are excluded: x lies in -15 to 14 and z in 0 to 29, which includes the
        // hill.
        const auto anywhere = [&] { return Vector3(dice.NextInteger(-15, 15), 1, dice.NextInteger(0, 30)); };
        // The bystander starts on the very spot of the weaker one, so a blow that struck more than
        // its target would show in its health.
        SceneObject &strong = Put(anywhere()), &weak = Put(anywhere()),
                    &bystander = Put(weak.GetTransform().Position());
        // 10 to 14 points a blow need 8 to 10 blows for 100 points of health, if none is critical.
        // Ten answers of at most 6 cost the stronger one 60 and leave 40, which is within the
        // bounds checked below.
        strong.Get<AttackTrigger>(Where::Children)->damage.modifier = {.minimum = 10, .maximum = 14};
        Brawl& brawl = engine->assets.Create<Brawl>("Brawl");
        AnimalController& loser = *weak.Get<AnimalController>();
        int deaths = 0;
        loser.Listen(loser.onDied, [&] { ++deaths; });
        // The weaker one fights back from the first hit on. Later hits return early, as playing
        // the state again would start its routine anew.
        loser.Listen(weak.Get<Damageable>()->onHit, [&](const Ref<SceneObject>& foe) {
            if (weak.Get<AIBrain>()->Playing()) return;
            weak.Get<AIControl>()->target = foe->GetTransform();
            weak.Get<AIBrain>()->Play(brawl);
        });
        strong.Get<AIControl>()->target = weak.GetTransform();
        strong.Get<AIBrain>()->Play(brawl);
        while (engine->clock.Time() < 30) engine->RunFrame(0.01 + 0.1 * dice.NextDouble());

        EXPECT_EQ(loser.ActiveState(), "Death");
        EXPECT_EQ(Health(weak), 0);
        EXPECT_THAT(Health(strong), testing::AllOf(testing::Gt(35), testing::Lt(80))) << "each blow was answered";
        EXPECT_EQ(Health(bystander), 100);
        // Neither a blow, a mode nor a state may rouse the dead one, and the blow, which has no
        // sender, must not replace its target.
        weak.Get<Damageable>()->Receive(Blow(5));
        loser.ActivateMode(AnimalMode::Attack);
        weak.Get<AIBrain>()->Play(brawl);
        EXPECT_FALSE(loser.PlayingMode() || weak.Get<AIBrain>()->Playing());
        EXPECT_EQ(weak.Get<AIControl>()->target, Ref(strong.GetTransform())) << "the killer is still known";

        // After the reset it must walk again. The count of deaths stays 1, so neither the late
        // blow nor the reset has reported another.
        loser.Reset();
        weak.Get<AIControl>()->GoTo({30, 0, -30});
        Pass(0.5);
        EXPECT_EQ(loser.ActiveState(), "Locomotion");
        EXPECT_EQ(deaths, 1);
        ASSERT_THAT(console, IsEmpty());
    }
}

TEST_F(Animals, AHitRaisesItsEventsBeforeItChangesHealth) {
    SceneObject& animal = Put({0, 0, 0});
    Damageable& damageable = *animal.Get<Damageable>();
    AnimalController& controller = *animal.Get<AnimalController>();
    // The note takes the health at the moment of the event, which shows on which side of the
    // change the event lies. The handler accepts any arguments, so it fits events of different
    // kinds.
    const auto note = [&](const char* what) {
        return [&, what](auto...) { calls.push_back(Format("{0} {1}", what, Health(animal))); };
    };
    controller.Listen(damageable.onHit, note("hit"));
    controller.Listen(damageable.onReceived, note("received"));
    controller.Listen(controller.FindMode(AnimalMode::Hurt)->onEntered, note("hurt"));
    controller.Listen(controller.onDied, note("died"));
    const auto receive = [&](const Damage& damage) {
        damageable.Receive(damage);
        return TakeCalls();
    };

    // Half of 20 is 10: the first two events still see 100, and the hurt mode begins at 90.
    damageable.multiplier = 0.5f;
    EXPECT_THAT(receive(Blow(20)), ElementsAre("hit 100", "received 100", "hurt 90"));
    // Without a reaction there is no hurt event. A pure blow ignores the multiplier: it takes the
    // full 20 from 90, which is why the next lines read 70 and not 80.
    EXPECT_THAT(receive({.modifier = {.minimum = 20}, .isReacting = false, .isPure = true}), testing::SizeIs(2));
    // A negative multiplier, a negative amount or NaN neither hurts nor heals, though the reaction
    // still plays. Even -20 times -1 does not count as 20.
    damageable.multiplier = -1;
    for (const float amount : {20.0f, -20.0f, std::nanf("")}) EXPECT_EQ(receive(Blow(amount)).back(), "hurt 70");
    damageable.multiplier = 1;
    // During an attack the blow costs health, 70 to 60, but the hurt mode does not interrupt. The
    // second that follows lets the attack end, so that the next blow can be reacted to.
    controller.ActivateMode(AnimalMode::Attack);
    EXPECT_THAT(receive(Blow(10)), ElementsAre("hit 70", "received 70")) << "a blow is not broken off";
    Pass(1);

    // While disabled, the component still raises its events, plays the reaction and keeps the
    // amount, but leaves health alone, and even 0 health does not bring death.
    damageable.SetEnabled(false);
    Health(animal) = 0;
    EXPECT_THAT(receive(Blow(500)), ElementsAre("hit 0", "received 0", "hurt 0")) << "a copy only shows it";
    EXPECT_EQ(damageable.lastAmount, 500);
    damageable.SetEnabled(true);
    // 10 points against 5 stop at 0, and death takes the place of the hurt mode. The handler that
    // throws is reported to the console and does not keep the blow from being finished.
    Health(animal) = 5;
    controller.Listen(damageable.onReceived, [](float) { throw Exception("no trainer"); });
    EXPECT_THAT(receive(Blow(10)), ElementsAre("hit 5", "received 5", "died 0"));
    EXPECT_THAT(console, ElementsAre(testing::HasSubstr("no trainer")));
}

TEST_F(Animals, ADisabledControllerReportsReceivedStatesWithoutMoving) {
    SceneObject& animal = Put({0, 5, 0});
    AnimalController& controller = *animal.Get<AnimalController>();
    Animator& animator = *animal.Get<Animator>();
    controller.ActivateMode(AnimalMode::Action, 62);
    EXPECT_EQ(controller.ActiveAbility(), "Point");
    EXPECT_TRUE(animator.Get<bool>(HashName("ModeOn")));

    // From here on the state comes from the animator's parameters, as if written from outside:
    // status 7 reads as the ability "Slide", and the call for the hurt mode changes nothing.
    controller.SetEnabled(false);
    animator.Set(HashName("ModeStatus"), 7);
    controller.ActivateMode(AnimalMode::Hurt);
    Pass(1);
    EXPECT_EQ(controller.ActiveAbility(), "Slide");
    // No frame passes before the check, so ActiveState must read the parameter directly.
    animator.Set(HashName("State"), 10);
    EXPECT_EQ(controller.ActiveState(), "Death");
    // A second in the air would have made an enabled controller fall.
    EXPECT_EQ(animal.GetTransform().Position().y, 5);
}

TEST_F(Animals, ItStaysOnTheGroundAtAnyFrameRate) {
    // A wall from x 4.95 to 5.05, 2 high, reaching from z -5 to 5.
    PutBox({5, 1, 0}, {0.1f, 2, 10});
    Put({0, 0, 10});  // in the way, and no obstacle
    for (const double frame : {0.01, 0.25}) {
        SceneObject& animal = Put({0, 2, 0});
        AnimalController& controller = *animal.Get<AnimalController>();
        const auto place = [&] { return animal.GetTransform().Position(); };
        // Finer frames, 0.002 or 0.05, for a look in mid-air: in a quarter of a second it drops
        // only a small part of the 2 units.
        Pass(0.25, frame / 5);
        EXPECT_EQ(controller.ActiveState(), "Fall");
        Pass(1, frame);
        // An axis of 9 must count as full speed and no more: 8 seconds lead to z 32, which is 4
        // per second. The way crosses the hill, so the height is checked up and down the slope.
        controller.inputAxis = {0, 9};
        for (double time = 0; time < 8; time += frame) {
            RunFrames(1, frame);
            ASSERT_TRUE(controller.Grounded());
            ASSERT_NEAR(place().y, terrain->Height(place().x, place().z), 0.06);
        }
        EXPECT_NEAR(place().z, 32, 0.4);

        // Walks diagonally into the wall and must slide along it: z goes on from -4 to 1.6 while x
        // stops. The body is 0.8 wide, so its centre halts near 4.95 - 0.4 = 4.55, and it still
        // faces 45 degrees.
        controller.Teleport({3, 0, -4});
        controller.inputAxis = {1, 1};
        controller.topSpeedIndex = 1;
        Pass(5, frame);
        EXPECT_THAT(place().x, testing::AllOf(testing::Gt(4.2), testing::Lt(4.9)));
        EXPECT_NEAR(place().z, 1.6, 0.2);
        EXPECT_NEAR(animal.GetTransform().EulerAngles().y, 45, 0.1);
        // Clears the starting place for the next frame rate.
        DestroyNow(animal);
    }
}

TEST_F(Animals, AnAnimalLeavesHillsAndFallsWithoutGround) {
    // The top of the isle is at -100, so one animal stands far below the land and must stay there,
    // while the one inside the hill is lifted 3 units to its surface.
    SceneObject &isle = PutBox({0, -100.5f, 0}, {4, 1, 4}), &buried = Put({0, 0, 20}), &deep = Put({0, -100, 0});
    Pass(1);
    EXPECT_NEAR(buried.GetTransform().Position().y, 3, 0.05);
    EXPECT_EQ(deep.Get<AnimalController>()->ActiveState(), "Idle");
    isle.SetActive(false);
    // Input that is not a number must not spoil the position; the fall from -100 to about -110
    // shows that it stays finite and that the land overhead does not catch the animal.
    deep.Get<AnimalController>()->inputAxis = {std::nanf(""), 0};
    Pass(1);
    EXPECT_FALSE(deep.Get<AnimalController>()->Grounded());
    EXPECT_NEAR(deep.GetTransform().Position().y, -110, 0.5);
}

TEST_F(Animals, AnAnimalPlacedALittleBelowASlopeCanClimbIt) {
    SceneObject& animal = Put({0, 5, 14});
    AnimalController& controller = *animal.Get<AnimalController>();
    const auto place = [&] { return animal.GetTransform().Position(); };
    Pass(1);
    controller.Teleport(place() - Vector3(0, 0.449f, 0));  // its knees are just above the ground
    controller.inputAxis = {0, 1};
    Pass(1);
    // It starts at z 14, so passing 17 within a second means that the slope did not hold it up.
    EXPECT_GT(place().z, 17);
    EXPECT_NEAR(place().y, terrain->Height(place().x, place().z), 0.06);
}

TEST_F(Animals, ThePlayerSteersRelativeToTheCamera) {
    SceneObject& animal = Put({0, 0, 0});
    AnimalInput& input = animal.Add<AnimalInput>();
    // The camera looks along x and downwards. W must lead along x on level ground, with the tilt
    // of the view taken out.
    engine->Create("Camera").Add<Camera>().LookAt({10, -4, 0});
    engine->Get<Input>().keys.Report(Key::W, true);
    Pass(1);
    EXPECT_LT(glm::distance(animal.GetTransform().Position(), Vector3(3.74f, 0, 0)), 0.1f);
    // W is still held while the stick is pushed, and the way must turn from x towards z.
    input.stick = {1, -1};
    Pass(1);
    EXPECT_GT(animal.GetTransform().Position().z, 3);
    // The key is still down, so coming to rest shows that a disabled input lets go of the animal.
    input.SetEnabled(false);
    Pass(0.2);
    EXPECT_EQ(animal.Get<AnimalController>()->ActiveState(), "Idle");
}

TEST_F(Animals, ABrainRunsOneStateAtATime) {
    SceneObject& animal = Put({0, 0, 0});
    AIBrain& brain = *animal.Get<AIBrain>();
    Counting &first = engine->assets.Create<Counting>("First"), &second = engine->assets.Create<Counting>("Second");
    first.handsOver = second;
    brain.startState = first;
    RunFrames(4);
    // The first state hands over within the first frame. The second starts in that frame and is
    // resumed in the other three, hence 0 and 3.
    EXPECT_EQ(std::pair(first.frames, second.frames), std::pair(0, 3));
    // Frames while disabled or dead do not count: 3 before, 2 after enabling again and none after
    // death make 5.
    brain.SetEnabled(false);
    RunFrames(5);
    brain.SetEnabled(true);
    RunFrames(2);
    animal.Get<AnimalController>()->Die();
    RunFrames(5);
    EXPECT_EQ(second.frames, 5);
    // The reset takes up the state that death broke off, not startState.
    animal.Get<AnimalController>()->Reset();
    EXPECT_EQ(brain.Playing(), Ref<AIState>(second));
}

TEST_F(Animals, APatrolRepeatsItsWayPointsUntilItIsStopped) {
    SceneObject &animal = Put({0, 0, 0}), &east = engine->Create("East"), &west = engine->Create("West");
    east.GetTransform().SetPosition({8, 0, 0});
    west.GetTransform().SetPosition({-8, 0, 0});
    // The two points name each other as next, which makes the patrol endless.
    east.Add<WayPoint>().next = west.GetTransform();
    west.Add<WayPoint>().next = east.GetTransform();
    animal.Get<AIControl>()->target = east.GetTransform();
    animal.Get<AIBrain>()->Play(engine->assets.Create<PatrolState>("Patrol"));
    // It turns back about 1.5 short of each point at 8 or -8. The times cover one way out and two
    // full crossings.
    for (const auto& [seconds, x] : {std::pair(3.0, 6.5), {5.5, -6.5}, {5.5, 6.5}}) {
        Pass(seconds);
        EXPECT_NEAR(animal.GetTransform().Position().x, x, 0.3);
    }
    // Stops it in the middle of a crossing. Nine seconds would be enough to reach a point, so
    // staying within 4 shows that it has halted.
    Pass(2.5);
    animal.Get<AIBrain>()->Play(engine->assets.Create<StopState>("Stop"));
    Pass(9);
    EXPECT_LT(std::abs(animal.GetTransform().Position().x), 4);
}

TEST_F(Animals, AProjectileHitsOnlyItsTargetAndOnlyOnce) {
    SceneObject &animal = Put({0, 0, 0}), &foe = Put({-9, 0, -6});
    Thrower& thrower = *animal.Get<Thrower>(Where::Children);
    animal.Get<AIControl>()->target = foe.GetTransform();
    Ref<SceneObject> thrown, damager;
    // Keeps the copy only if it is still inactive when the event is raised, so handlers can
    // prepare it before it starts to act. The check after Fire then wants it active, and the
    // original never switched off.
    thrower.Listen(thrower.onThrown, [&](const Ref<SceneObject>& copy) { thrown = copy->IsActive() ? nullptr : copy; });
    thrower.Listen(foe.Get<Damageable>()->onHit, [&](const Ref<SceneObject>& by) { damager = by; });
    thrower.damageMultiplier = 2;
    thrower.Fire();
    EXPECT_TRUE(thrown && thrown->IsActive() && thrower.projectile->IsActiveSelf());
    Pass(1);
    // The thrower's doubled 10 points, with the critical hit on top, take 30 in all, once. The
    // animal that threw it is not hurt, though the seed starts at its mouth.
    EXPECT_EQ(std::pair(Health(animal), Health(foe)), std::pair(100.0f, 70.0f));
    EXPECT_TRUE(foe.Get<Damageable>()->wasLastCritical);
    // The mouth is named as the one that did the damage, not the seed, which is gone after its
    // hit.
    EXPECT_EQ(damager, Ref(thrower.GetObject()));
    EXPECT_FALSE(thrown);
}

TEST_F(Animals, AnEnabledTriggerKeepsNearbyItemsInItsSet) {
    // The nose reaches to x 1.5 and the apple begins at 0.5, so they overlap from the start.
    SceneObject &nose = PutBox({0, 0, 0}, {3, 3, 3}), &apple = PutBox({1, 0, 0}, {1, 1, 1});
    nose.Get<Collider>()->isTrigger = apple.Get<Collider>()->isTrigger = true;
    nose.GetTransform().SetParent(Put({0, 0, 0}).GetTransform());
    apple.tag = "Item";
    RuntimeSet& set = engine->assets.Create<RuntimeSet>("Nearby");
    RuntimeSetTrigger& trigger = nose.Add<RuntimeSetTrigger>();
    trigger.set = set;
    trigger.Listen(set.onAdded, [&](const Ref<SceneObject>&) { calls.push_back("added"); });
    trigger.Listen(set.onEmptied, [&] { calls.push_back("emptied"); });
    Pass(0.1);
    EXPECT_THAT(set.All(), ElementsAre(Ref(apple)));
    // Disabling takes the apple out and enabling finds it again without a new approach; destroying
    // it empties the set a second time. These are the last three of the four notes.
    trigger.SetEnabled(false);
    trigger.SetEnabled(true);
    Destroy(apple);
    Pass(0.1);
    EXPECT_THAT(calls, ElementsAre("added", "emptied", "added", "emptied"));
}

TEST(GameNumbers, IntegersSaturateAndFixedTextsRoundHalvesUp) {
    SystemRandom random(1);
    std::set<int32_t> drawn;
    // The upper bound is excluded, so 2 is not drawn. Equal bounds give that number, and the full
    // range must work although its width does not fit into 32 signed bits.
    for (int i = 0; i < 200; ++i) drawn.insert(random.NextInteger(-2, 2));
    EXPECT_THAT(drawn, ElementsAre(-2, -1, 0, 1));
    EXPECT_EQ(random.NextInteger(5, 5), 5);
    EXPECT_LT(random.NextInteger(INT32_MIN, INT32_MAX), INT32_MAX);
    // Halves go away from zero, 0.25 to "0.3" and -2.5 to "-3", and a value that rounds to zero
    // loses its minus sign.
    for (const auto& [value, digits, text] :
         {std::tuple(0.25, 1, "0.3"), {1.2f, 2, "1.20"}, {-0.04, 1, "0.0"}, {-2.5, 0, "-3"}, {40, 1, "40.0"}})
        EXPECT_EQ(ToFixed(value, digits), text);
}

}  // namespace
}  // namespace tessary::engine
