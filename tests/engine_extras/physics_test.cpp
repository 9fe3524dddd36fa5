/*
 * Checks bodies, colliders, triggers, rays and separate physics worlds by running fixed steps and
 * comparing positions and events with values worked out by hand. PhysicsTest supplies builders for
 * the objects and RunSteps() as the clock; trigger events collect in calls and complaints in
 * console. The closing part, PhysicsChaos, makes random changes instead, keeps its own record of
 * who is inside which trigger, and compares that record with the distances between the balls.
 */
#include "engine_extras/physics/physics.h"
#include "engine_extras/looks/terrain.h"

#include <random>
#include <set>

#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/rigidbody.h"
#include "engine_extras/physics/rigidbody_2d.h"
#include "tests/support/engine_fixture.h"
#include "tests/support/seed_count.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr float notANumber = std::numeric_limits<float>::quiet_NaN(), endless = std::numeric_limits<float>::infinity();

MATCHER_P2(IsNear, expected, tolerance, "") {
    *result_listener << ToText(arg) << " is not near " << ToText(expected);
    // A comparison with NaN is false, so a position that has turned into NaN fails the match. A
    // tolerance of 0 demands the exact value.
    return glm::distance(arg, expected) <= tolerance;
}
auto IsAt(float x, float y, float z, float tolerance = 0.02f) { return IsNear(Vector3(x, y, z), tolerance); }

class PhysicsTest : public EngineTest {
protected:
    Collider& AddCollider(const std::string& name, const Vector3& position, ColliderShape shape = ColliderShape::Box) {
        SceneObject& object = engine->Create(name);
        object.GetTransform().SetPosition(position);
        Collider& collider = object.Add<Collider>();
        collider.shape = shape;
        return collider;
    }
    /// Its top is at 0.
    Collider& AddFloor() {
        Collider& floor = AddCollider("Floor", {0, -0.5f, 0});
        floor.size = {100, 1, 100};
        return floor;
    }
    template <class T = Rigidbody>
    T& AddBody(const std::string& name, const Vector3& position, ColliderShape shape = ColliderShape::Sphere) {
        return AddCollider(name, position, shape).GetObject().Add<T>();
    }
    Rigidbody& AddKinematic(const std::string& name, const Vector3& position) {
        Rigidbody& body = AddBody(name, position);
        body.isKinematic = true;
        return body;
    }
    /// Writes "+Ball" and "-Ball" into the calls.
    Collider& AddTrigger(const Vector3& position) {
        Collider& trigger = AddCollider("Trigger", position);
        trigger.isTrigger = true;
        trigger.Listen(trigger.onEntered, [this](Ref<Collider> who) { calls.push_back("+" + who->Name()); });
        // Whoever left may already be destroyed. The reference is null then and a bare "-" is
        // written, which AHandlerMayDestroyAnything expects after destroying A.
        trigger.Listen(trigger.onLeft, [this](Ref<Collider> who) { calls.push_back(who ? "-" + who->Name() : "-"); });
        return trigger;
    }
    Scene LoadLocalScene(int32_t mode) {
        const Scene scene = engine->scenes.Load("Local", {LoadMode::Additive, mode}).GetScene();
        while (!scene.IsLoaded()) engine->RunFrame(0);
        return scene;
    }
    void SetUp() override {
        WriteContent("scenes/Local", R"({"objects": []})");
        Restart();
    }
    // Slightly more than the fixed step of 0.02 s, so each frame holds one step; even 250 frames
    // gather a surplus of just 2.5e-5 s.
    void RunSteps(int count = 1) { RunFrames(count, 0.0200001); }
    Physics& GetPhysics() { return engine->Get<Physics>(); }
};

TEST_F(PhysicsTest, BodiesComeToRestOnTheirScaledColliders) {
    using enum ColliderShape;
    // The heights follow from size, centre and scale. The sphere goes by its extent of 3, 3 / 2 =
    // 1.5; the box ignores the sign of the scale, 1 * 2 / 2 = 1; the capsule reaches 2 below a
    // centre raised by 2, so 0; the last box has its centre 1 below the body and reaches 0.5
    // further, so 1.5.
    const struct {
        ColliderShape shape;
        Vector3 size, center;
        float scale, height;
    } cases[] = {{Sphere, {1, 3, 1}, {0, 0, 0}, 1, 1.5f},
                 {Box, {2, 1, 2}, {0, 0, 0}, -2, 1},
                 {Capsule, {1, 2, 1}, {0, 1, 0}, 2, 0},
                 {Box, {1, 1, 1}, {3, -1, 0}, 1, 1.5f}};
    for (const auto& each : cases) {
        Restart();
        AddFloor();
        Rigidbody& body = AddBody("Body", {0, 3, 0}, each.shape);
        body.isRotationFrozen = each.shape == Capsule;
        body.GetTransform().SetLocalScale(Vector3(each.scale));
        body.GetObject().Get<Collider>()->size = each.size;
        body.GetObject().Get<Collider>()->center = each.center;
        RunSteps(150);
        EXPECT_THAT(body.Position(), IsAt(0, each.height, 0, 0.05f));
    }
}

TEST_F(PhysicsTest, CollidersOfChildrenBelongToTheBody) {
    AddFloor();
    Rigidbody& table = AddBody("Table", {0, 3, 0}, ColliderShape::Box);
    Collider& foot = AddCollider("Foot", {0, 2, 0});
    foot.GetTransform().SetParent(table.GetTransform());
    RunSteps(250);
    // The foot rests with its centre at 0.5 and the table is 1 above it. The ray at height 0.5
    // passes below the table's own box, which spans 1 to 2, and names the child that it meets.
    EXPECT_THAT(table.Position(), IsAt(0, 1.5f, 0, 0.05f));
    EXPECT_EQ(GetPhysics().Raycast({-5, 0.5f, 0}, {5, 0.5f, 0}), Ref(foot));

    foot.GetTransform().SetParent(nullptr);
    foot.GetTransform().SetPosition({9, 0, 0});
    RunSteps(100);
    EXPECT_THAT(table.Position(), IsAt(0, 0.5f, 0, 0.05f));
}

TEST_F(PhysicsTest, AForceActsForOneStepAlsoWithoutACollider) {
    Rigidbody& body = engine->Create("Spark").Add<Rigidbody>();
    body.usesGravity = false;
    body.mass = 2;
    body.AddForce({20, 0, 0});
    body.AddForce({0, 0, 10});
    RunSteps(250);
    // Both forces act together in one step: 20 / 2 * 0.02 = 0.2 along x and 10 / 2 * 0.02 = 0.1
    // along z. At constant speed the 5 s of 250 steps then cover 1 and 0.5.
    EXPECT_THAT(body.Velocity(), IsAt(0.2f, 0, 0.1f, 1e-5f));
    EXPECT_THAT(body.Position(), IsAt(1, 0, 0.5f));
}

TEST_F(PhysicsTest, ABodyUnderAnotherFallsAtTheSameSpeed) {
    Rigidbody &child = AddBody("Child", {5, 0, 0}), &parent = AddBody("Parent", {0, 0, 0});
    child.GetTransform().SetParent(parent.GetTransform());
    RunSteps(50);
    // The speed grows before the position in each step, so 50 steps fall 0.02 * 0.02 * (1 + ... +
    // 50) = 0.51 times gravity, about 5 at 9.81. A child that was also carried by its parent would
    // be at -10.
    EXPECT_THAT(parent.Position(), IsAt(0, -5, 0));
    EXPECT_THAT(child.Position(), IsAt(5, -5, 0));
}

TEST_F(PhysicsTest, MovesApplyInTheNextStepAndSettingAtOnce) {
    for (const bool isKinematic : {true, false}) {
        Rigidbody& body = AddBody("Body", {0, 0, 0});
        body.isKinematic = isKinematic;
        body.usesGravity = false;
        body.MovePosition({1, 2, 3});
        body.MoveRotation(FromEulerAngles({0, 90, 0}));
        EXPECT_THAT(body.Position(), IsAt(0, 0, 0));
        RunSteps(2);
        EXPECT_THAT(body.Position(), IsAt(1, 2, 3));
        EXPECT_THAT(body.GetTransform().Forward(), IsAt(1, 0, 0));

        body.MovePosition({7, 7, 7});
        // Setting the position also drops the move still waiting; otherwise the next step would go
        // to (7, 7, 7).
        body.SetPosition({-9, 0, 0});
        EXPECT_THAT(body.GetTransform().Position(), IsAt(-9, 0, 0));
        RunSteps();
        EXPECT_THAT(body.Position(), IsAt(-9, 0, 0));
        DestroyNow(body.GetObject());
    }
}

TEST_F(PhysicsTest, SleepingBodiesFollowTheirPlatform) {
    // The action runs on the platform before each of 50 steps, and x and y tell where the crate
    // ends. Moving by 0.02 a step carries the platform 1 along x, with room for the crate to slip.
    // Once the platform is switched off or falls itself, the crate drops 5 from 0.5, to -4.5.
    const struct {
        std::function<void(Rigidbody&)> eachStep;
        float x, y, tolerance;
    } cases[] = {{[](Rigidbody&) {}, 0, 0.5f, 0.02f},
                 {[](Rigidbody& it) { it.MovePosition(it.Position() + Vector3(0.02f, 0, 0)); }, 0.85f, 0.5f, 0.15f},
                 {[](Rigidbody& it) {
                      it.SetPosition({0, -1.5f, 0});
                  },
                  0, -0.5f, 0.1f},
                 {[](Rigidbody& it) { it.GetObject().SetActive(false); }, 0, -4.5f, 0.1f},
                 {[](Rigidbody& it) { it.isKinematic = false; }, 0, -4.5f, 0.2f}};
    for (const auto& each : cases) {
        Restart();
        Rigidbody& platform = AddFloor().GetObject().Add<Rigidbody>();
        platform.isKinematic = true;
        Rigidbody& crate = AddBody("Crate", {0, 0.5f, 0}, ColliderShape::Box);
        // Long enough for the crate to come to rest and fall asleep, so that the change has to
        // wake it.
        RunSteps(200);
        for (int i = 0; i < 50; ++i) {
            each.eachStep(platform);
            RunSteps();
        }
        EXPECT_THAT(crate.Position(), IsAt(each.x, each.y, 0, each.tolerance));
    }
}

TEST_F(PhysicsTest, AFlatBodyStaysInItsPlane) {
    AddFloor().GetTransform().SetEulerAngles({15, 0, 15});
    Rigidbody2D& wheel = AddBody<Rigidbody2D>("Wheel", {0, 2, 2});
    RunSteps(100);
    EXPECT_LT(wheel.Position().x, -1);
    EXPECT_EQ(wheel.GetTransform().Position().z, 2);
    EXPECT_THAT(wheel.GetTransform().Forward(), IsAt(0, 0, 1, 1e-4f));
    EXPECT_GT(wheel.Angle(), 1);

    wheel.bodyType = BodyType::Kinematic;
    wheel.MovePosition({3, 40});
    // A flat body takes just the turn about z: the 20 about x is dropped and -30 reads back as
    // 330.
    wheel.MoveRotation(FromEulerAngles({20, 0, -30}));
    RunSteps(10);
    EXPECT_THAT(wheel.GetTransform().Position(), IsAt(3, 40, 2));
    EXPECT_THAT(wheel.GetTransform().EulerAngles(), IsAt(0, 0, 330));
}

TEST_F(PhysicsTest, ATriggerReportsBodiesWithoutStoppingThem) {
    AddFloor();
    // The box reaches from -0.1 to 0.9 and so into the floor, which is not reported because
    // neither of the two has a body.
    AddTrigger({3, 0.4f, 0});
    Rigidbody& ball = AddBody("Ball", {0, 0.5f, 0});
    ball.SetVelocity({5, 0, 0});
    RunSteps(100);
    EXPECT_THAT(calls, ElementsAre("+Ball", "-Ball"));
    EXPECT_GT(ball.Position().x, 6);
}

TEST_F(PhysicsTest, ATriggerIgnoresItsOwnBody) {
    Rigidbody& trainer = AddKinematic("Trainer", {0, 0, 0});
    AddTrigger({0.5f, 0, 0}).GetTransform().SetParent(trainer.GetTransform());
    AddCollider("Apple", {6, 0, 0}).isTrigger = true;
    AddCollider("Rock", {6, 0.2f, 0});
    // After the move the trigger spans x from 5 to 6 and overlaps the bounds of this sphere, but
    // its nearest corner (6, 0.5, 0.5) is about 0.69 from the centre and the radius is 0.5.
    AddCollider("Near miss", {6.4f, 0.9f, 0.9f}, ColliderShape::Sphere);
    RunSteps();
    trainer.MovePosition({5, 0, 0});
    RunSteps();
    EXPECT_THAT(TakeCalls(), ElementsAre("+Apple", "+Rock"));
    RunSteps(200);
    EXPECT_THAT(calls, IsEmpty());
}

TEST_F(PhysicsTest, ATriggerIsCheckedOnceItHasAListener) {
    Collider& trigger = AddCollider("Trigger", {0, 0, 0});
    trigger.isTrigger = true;
    Rigidbody& ball = AddKinematic("Ball", {0, 0, 0});
    RunSteps(3);
    Subscription listener = trigger.onEntered.Subscribe([&](Ref<Collider>) { calls.push_back("+"); });
    RunSteps();
    // onLeft has its listener before the one of onEntered is replaced, as the right side is
    // evaluated first. The trigger still knows that the ball is inside, so nothing is reported
    // until it goes.
    listener = trigger.onLeft.Subscribe([&](Ref<Collider>) { calls.push_back("-"); });
    RunSteps();
    EXPECT_THAT(TakeCalls(), ElementsAre("+"));
    ball.MovePosition({5, 0, 0});
    RunSteps();
    EXPECT_THAT(calls, ElementsAre("-"));
}

TEST_F(PhysicsTest, AHugeTriggerUsesOnlyTheBoundsOfTheGround) {
    Terrain& ground = engine->Create("Ground").Add<Terrain>();
    ground.size = {200, 1, 200};
    ground.hills = {{90, 90, 10, 8}};
    AddCollider("Near miss", {20, 0, 20});
    Collider& trigger = AddTrigger({0, 30, 0});
    trigger.GetObject().Add<Rigidbody>().isKinematic = true;
    trigger.shape = ColliderShape::Sphere;
    // The sphere hangs at 30: with a radius of 24.5 its lowest point is at 5.5, and with 29.75 it
    // is at 0.25.
    trigger.size = Vector3(49);
    RunSteps();
    EXPECT_THAT(calls, IsEmpty());
    trigger.size = Vector3(59.5f);
    RunSteps();
    EXPECT_THAT(calls, ElementsAre("+Ground"));
}

TEST_F(PhysicsTest, AHandlerMayDestroyAnything) {
    const struct {
        // Called when A enters, while B has yet to be reported. A destroyed A leaves without a
        // name, a disabled trigger still reports that A left, and a destroyed trigger reports
        // nothing more.
        std::function<void(Collider& trigger, SceneObject& first, SceneObject& second)> act;
        std::vector<std::string> calls;
        // Log lines expected; simulating from within a handler is refused with one.
        size_t reports = 0;
    } cases[] = {
        {[](auto&, auto& first, auto&) { DestroyNow(first); }, {"+A", "+B", "-"}},
        {[](auto&, auto&, auto& second) { DestroyNow(second); }, {"+A"}},
        {[](auto&, auto&, auto& second) { second.SetActive(false); }, {"+A"}},
        {[](auto& trigger, auto&, auto&) { DestroyNow(trigger.GetObject()); }, {"+A"}},
        {[](auto& trigger, auto&, auto&) { trigger.SetEnabled(false); }, {"+A", "-A"}},
        {[&](auto&, auto& first, auto&) { engine->scenes.Move(first, engine->scenes.Find("Local")); },
         {"+A", "+B", "-A"}},
        {[&](auto&, auto& first, auto&) {
             DestroyNow(first);
             GetPhysics().Raycast({0, 9, 0}, {0, -9, 0});
         },
         {"+A", "+B", "-"}},
        {[&](auto&, auto&, auto&) { GetPhysics().Simulate(engine->scenes.Find("Local"), PhysicsSpace::Solid, 1); },
         {"+A", "+B"},
         1},
    };
    for (const auto& each : cases) {
        Restart();
        console.clear();
        LoadLocalScene(2);
        Collider& trigger = AddTrigger({0, 0, 0});
        SceneObject &first = AddKinematic("A", {0, 0, 0}).GetObject(),
                    &second = AddKinematic("B", {0, 0, 0}).GetObject();
        trigger.Listen(trigger.onEntered, [&](Ref<Collider> who) {
            if (who->Name() == "A") each.act(trigger, first, second);
        });
        Rigidbody& bystander = AddBody("Bystander", {9, 0, 0});
        RunSteps(50);
        EXPECT_EQ(calls, each.calls);
        EXPECT_EQ(console.size(), each.reports);
        // The bystander falls as far as 50 undisturbed steps take it, so the handler has cost the
        // world no step.
        EXPECT_THAT(bystander.Position(), IsAt(9, -5, 0));
    }
}

TEST_F(PhysicsTest, ASceneWithItsOwnWorldIsSimulatedExplicitly) {
    const Scene local = LoadLocalScene(-1);
    AddFloor();
    Rigidbody &shared = AddBody("Shared", {0, 2, 0}), &solid = AddBody("Solid", {0, 2, 0});
    Rigidbody2D& flat = AddBody<Rigidbody2D>("Flat", {5, 2, 0});
    engine->scenes.Move(solid.GetObject(), local);
    engine->scenes.Move(flat.GetObject(), local);
    RunSteps(100);
    EXPECT_THAT(shared.Position(), IsAt(0, 0.5f, 0));
    EXPECT_THAT(solid.Position(), IsAt(0, 2, 0, 0));
    EXPECT_EQ(GetPhysics().Raycast({0, 9, 0}, {0, -9, 0})->Name(), "Shared");
    EXPECT_EQ(GetPhysics().Raycast({0, 9, 0}, {0, -9, 0}, local)->Name(), "Solid");

    for (int i = 0; i < 25; ++i) GetPhysics().Simulate(local, PhysicsSpace::Solid, 0.02);
    EXPECT_EQ(flat.Position().y, 2);
    for (int i = 0; i < 25; ++i) {
        GetPhysics().Simulate(local, PhysicsSpace::Flat, 0.02);
        GetPhysics().Simulate(local, PhysicsSpace::Solid, 0.02);
        GetPhysics().Simulate(local, PhysicsSpace::Solid, notANumber);
    }
    EXPECT_THAT(solid.Position(), IsAt(0, -3, 0));  // the floor is in the other world
    // The flat space got 25 steps, 0.13 times gravity or about 1.28 below 2, while the solid one
    // got 50 in two loops.
    EXPECT_NEAR(flat.Position().y, 0.72f, 0.02f);

    // Merging brings both bodies into the shared world, where the flat one finds the floor and
    // stops at 0.5.
    engine->scenes.Merge(local, engine->scenes.Active());
    RunSteps(50);
    EXPECT_NEAR(flat.Position().y, 0.5f, 0.02f);
    EXPECT_THAT(console, IsEmpty());
}

TEST_F(PhysicsTest, ARayFindsTheNearestSurface) {
    Collider& floor = AddFloor();
    floor.size = {1000, 1, 1000};
    AddTrigger({420, 3, 465});
    Collider& trainer = AddCollider("Trainer", {420, 1, 465}, ColliderShape::Capsule);
    trainer.size = {1, 2, 1};
    // The ray passes the trigger, which spans 2.5 to 3.5, without a hit and meets the top of the
    // capsule at 1 + 2 / 2.
    EXPECT_THAT(GetPhysics().CastRay({420, 9, 465}, {420, -9, 465}).point, IsAt(420, 2, 465));

    // This ray begins inside the capsule, which is therefore not hit.
    const RayHit ground = GetPhysics().CastRay({420, 1, 465}, {420, -1, 465});
    EXPECT_EQ(ground.collider, Ref(floor));
    EXPECT_THAT(ground.point, IsAt(420, 0, 465, 0.002f));
    EXPECT_THAT(ground.normal, IsAt(0, 1, 0));

    Collider& wall = AddCollider("Wall", {617, 0, 390});
    wall.size = {2, 200, 284};
    // The face is at 617 - 1 = 616. A start just 0.001 before it must still hit, this far from the
    // origin, where neighbouring floats are about 0.00006 apart.
    for (const float distance : {0.001f, 0.05f, 0.1f, 0.5f})
        for (const float z : {290.0f, 400.0f, 465.0f})
            EXPECT_EQ(GetPhysics().Raycast({616 - distance, 0.45f, z}, {616.3f, 0.45f, z + 0.3f}), Ref(wall)) << z;
    EXPECT_FALSE(GetPhysics().Raycast({616.1f, 0.45f, 400}, {619, 0.45f, 400})) << "it begins in the wall";

    EXPECT_FALSE(GetPhysics().Raycast({0, 9, 0}, {0, 0.1f, 0}));
    EXPECT_FALSE(GetPhysics().Raycast({0, 9, 0}, {0, -endless, 0}));
    EXPECT_FALSE(GetPhysics().Raycast({0, 0, 0}, {0, 0, 0}));
    floor.SetEnabled(false);
    EXPECT_FALSE(GetPhysics().Raycast({0, 9, 0}, {0, -9, 0}));
}

TEST_F(PhysicsTest, InvalidNumbersCauseOneLogLine) {
    const std::function<void(Rigidbody&, float)> faults[] = {
        [](Rigidbody& it, float bad) {
            it.SetPosition({bad, 0, 0});
        },
        [](Rigidbody& it, float bad) {
            it.SetRotation({bad, 0, 0, 0});
        },
        [](Rigidbody& it, float bad) {
            it.MovePosition({0, bad, 0});
        },
        [](Rigidbody& it, float bad) {
            it.MoveRotation({0, bad, 0, 0});
        },
        [](Rigidbody& it, float bad) {
            it.AddForce({0, 0, bad});
        },
        [](Rigidbody& it, float bad) {
            it.SetVelocity({bad, 0, 0});
        },
        [](Rigidbody& it, float bad) { it.mass = bad; },
        [](Rigidbody& it, float bad) {
            it.GetTransform().SetLocalScale({1, bad, 1});
        },
        [](Rigidbody& it, float bad) { it.GetObject().Get<Collider>()->size.x = bad; },
        [](Rigidbody& it, float bad) { it.GetObject().Get<Collider>()->center.x = bad; }};
    for (const auto& fault : faults) {
        for (const float bad : {notANumber, -endless, 3e38f}) {
            Restart();
            console.clear();
            AddFloor();
            Rigidbody& faulty = AddBody("Faulty", {0, 0.5f, 0});
            Rigidbody& neighbour = AddBody("Neighbour", {1, 1, 0});
            for (int i = 0; i < 50; ++i) {
                // A step comes first, so the fault hits a body already being simulated; repeated
                // 50 times, it may still log just one line.
                RunSteps();
                fault(faulty, bad);
            }
            EXPECT_THAT(console, ElementsAre(HasSubstr("Faulty")));
            EXPECT_THAT(neighbour.Position(), IsAt(1, 0.5f, 0));
        }
    }
}

TEST_F(PhysicsTest, ABodyContinuesOnceItsPositionIsValid) {
    Rigidbody& body = AddBody("Lost", {notANumber, 0, 0});
    RunSteps(5);
    body.MovePosition({1, 0, 0});
    RunSteps(50);
    // The 50 steps fall from rest at height 0; speed gathered during the five earlier steps would
    // carry the body further.
    EXPECT_THAT(body.Position(), IsAt(1, -5, 0));
}

TEST_F(PhysicsTest, PhysicsContinuesAfterADoomedBodyWasSwitchedOn) {
    Rigidbody &ball = AddBody("Ball", {0, 0, 0}), &doomed = AddBody("Doomed", {9, 0, 0});
    Collider& collider = *doomed.GetObject().Get<Collider>();
    RunSteps();
    Destroy(doomed.GetObject());
    // Destroy() takes effect later, so the body and its collider can still be switched, and the
    // physics must not keep hold of them.
    for (const bool isOn : {false, true}) {
        doomed.SetEnabled(isOn);
        collider.SetEnabled(isOn);
    }
    RunSteps(50);
    // The 51 steps fall about 5.2, hence the wider tolerance.
    EXPECT_THAT(ball.Position(), IsAt(0, -5, 0, 0.3f));
    EXPECT_THAT(console, IsEmpty());
}

TEST_F(PhysicsTest, EnginesHaveSeparatePhysics) {
    Engine other;
    Rigidbody& body = AddBody("Ball", {0, 0, 0});
    other.RunFrame(0.1);
    // Running a frame creates no Physics here; Get() does.
    EXPECT_EQ(other.Find<Physics>(), nullptr);
    EXPECT_FALSE(other.Get<Physics>().Raycast({0, 9, 0}, {0, -9, 0}));
    other.RunFrame(0.1);
    EXPECT_THAT(body.Position(), IsAt(0, 0, 0, 0));
}

/// Balls and round triggers, to which anything happens at any time, also within the events.
class PhysicsChaos : public PhysicsTest {
protected:
    // Meddles and steps 150 times, then lets everything settle and compares the events with the
    // geometry. With isCalm_ set, handlers change nothing more, so the last two steps can report
    // what is still outstanding.
    void Run(uint32_t seed) {
        Restart();
        random_.seed(seed);
        all_.clear();
        inside_.clear();
        scenes_ = {engine->scenes.Active(), LoadLocalScene(2)};
        for (int i = 0; i < 150; ++i) {
            for (int j = 0; j < 3; ++j) Meddle();
            Step();
        }
        isCalm_ = true;
        Step();
        Step();  // what was destroyed at the end of that frame leaves in this one
        isCalm_ = false;
        for (const Ref<Collider>& trigger : all_)
            for (const Ref<Collider>& other : all_)
                if (trigger && other && trigger != other) ExpectAgreement(*trigger, *other);
        // The leaving of a dead collider must have been reported, unless the trigger died too,
        // since a dead trigger reports nothing.
        for (const auto& [trigger, other] : inside_)
            EXPECT_TRUE(!all_[trigger] || all_[other]) << "a dead one is inside";
    }

private:
    size_t Pick(size_t count) { return random_() % count; }
    // Each coordinate lies between 0 and 1.99, so balls of diameter 1 overlap often. The braces
    // make the three picks run from left to right.
    Vector3 Somewhere() { return Vector3{Pick(200), Pick(200), Pick(200)} / 100.0f; }
    size_t IndexOf(const Ref<Collider>& collider) const {
        // Goes by InstanceId because dead references equal null and so each other; the id still
        // tells them apart, so that a leave after the destruction finds its index.
        return std::ranges::find(all_, collider.InstanceId(), &Ref<Collider>::InstanceId) - all_.begin();
    }
    void Step() {
        RunSteps();
        GetPhysics().Simulate(scenes_[1], PhysicsSpace::Solid, 0.02);
    }
    Collider& Spawn() {
        Rigidbody& body = AddBody("Ball", Somewhere());
        body.usesGravity = false;
        Collider& collider = *body.GetObject().Get<Collider>();
        collider.isTrigger = Pick(2);
        // self is where push_back() will put this collider, so nothing may be added to all_ in
        // between.
        const auto note = [this, self = all_.size()](const Ref<Collider>& who, bool hasCome) {
            const std::pair touch(self, IndexOf(who));
            // insert() yields true for a new pair and erase() 1 for a known one, so a repeated or
            // unmatched event fails.
            EXPECT_TRUE(hasCome ? inside_.insert(touch).second : inside_.erase(touch)) << "came or went twice";
            if (!isCalm_ && Pick(4) == 0) Meddle();
        };
        collider.Listen(collider.onEntered, [=](Ref<Collider> who) { note(who, true); });
        collider.Listen(collider.onLeft, [=](Ref<Collider> who) { note(who, false); });
        all_.push_back(collider);
        return collider;
    }
    void Meddle() {
        Ref<Collider>& slot = living_[Pick(living_.size())];
        if (!slot) return void(slot = Spawn());
        const Ref<Collider> collider = slot;
        SceneObject& object = collider->GetObject();
        Rigidbody& body = *object.Get<Rigidbody>();
        switch (Pick(11)) {
            case 0:
                return body.AddForce(Somewhere());
            case 1:
                if (Pick(2)) return Destroy(object);
                return DestroyNow(object);
            case 2:
                // 1 and 2 both count as true, so the object is switched on two times in three.
                return object.SetActive(Pick(3));
            case 3:
                return collider->SetEnabled(Pick(3));
            case 4:
                return body.SetEnabled(Pick(3));
            case 5:
                return engine->scenes.Move(object, scenes_[Pick(2)]);
            case 6:
                // One time in eight the position becomes NaN, and while it stays so the ball may
                // be inside nothing.
                return body.SetPosition(Pick(8) ? Somewhere() : Vector3(notANumber));
            case 7:
                return body.MovePosition(Somewhere());
            case 8:
                return void(body.isKinematic = Pick(2));
            case 9:
                return void(collider->isTrigger = Pick(2));
            default:
                GetPhysics().Raycast(Somewhere(), Somewhere(), scenes_[Pick(2)]);
        }
    }
    void ExpectAgreement(Collider& trigger, Collider& other) {
        // One active body in the pair is enough for an event.
        const auto hasBody = [](Collider& it) { return it.GetObject().Get<Rigidbody>()->IsActive(); };
        const float distance = glm::distance(trigger.GetTransform().Position(), other.GetTransform().Position());
        // Two radii of 0.5 touch at a distance of 1; pairs within 0.01 of that are skipped because
        // rounding decides them. A NaN distance passes this line and then counts as not inside, as
        // it is not less than 1.
        if (std::abs(distance - 1) < 0.01f) return;
        const bool isInside = trigger.isTrigger && trigger.IsActive() && other.IsActive() && distance < 1 &&
                              trigger.GetObject().GetScene() == other.GetObject().GetScene() &&
                              (hasBody(trigger) || hasBody(other));
        EXPECT_EQ(inside_.contains({IndexOf(trigger), IndexOf(other)}), isInside) << distance;
    }

    std::mt19937 random_;
    std::vector<Scene> scenes_;
    // Grows throughout a run, dead ones included, so that an index keeps its meaning.
    std::vector<Ref<Collider>> all_;
    std::array<Ref<Collider>, 12> living_;  ///< bounded, or the events would feed on each other
    std::set<std::pair<size_t, size_t>> inside_;
    bool isCalm_ = false;
};

TEST_F(PhysicsChaos, TheEventsAgreeWithTheGeometry) {
    // Stops after the first seed that fails; random_ starts from the seed shown in the trace, so
    // that run can be repeated.
    for (int seed = 0; seed < SeedCount(5) && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        Run(seed);
    }
}

}  // namespace
}  // namespace tessary::engine
