/*
 * Lets a camera rig follow targets and checks where the camera stands and what it shows after a
 * number of frames. Targets are scene objects with a component that the rig finds by itself; a
 * newly added one takes over the view, and switching it off gives the view back to the one before.
 * Long runs of frames let a movement settle before its end is measured, while single short frames
 * check the way there for jumps. Axes, mouse and window size are set by hand between the frames.
 */
#include "packages/camera_rig.h"

#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/terrain.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/event_system.h"
#include "local/harness/hands.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

class CameraRigTest : public EngineTest {
protected:
    CameraTarget& AddTarget(const Vector3& position, float turn = 0) {
        SceneObject& object = engine->Create("Target");
        object.GetTransform().SetPosition(position);
        object.GetTransform().SetEulerAngles({0, turn, 0});
        return object.Add<CameraTarget>();
    }
    float DistanceFrom(const Vector3& point) const { return glm::distance(camera.GetTransform().Position(), point); }

    // References to objects that the engine owns; the base class must have set the engine up
    // before these are made.
    Camera& camera = engine->Create("Camera").Add<Camera>();
    CameraRig& rig = engine->Create("Rig").Add<CameraRig>();
};

TEST_F(CameraRigTest, ItCutsToFarTargetsAndGlidesToNearOnes) {
    AddTarget({420, 2, 465}, 90);
    RunFrames();
    // Turned by 90 degrees, the target looks along x, so the camera stands 6.6 behind it and 2.5
    // above. A point 3 ahead of the target and 1.55 up lies in the centre of a 960 by 540 picture.
    EXPECT_LT(DistanceFrom({413.4f, 4.5f, 465}), 0.01f);
    EXPECT_LT(glm::distance(Vector2(camera.WorldToScreen({423, 3.55f, 465})), {480, 270}), 1);

    CameraTarget& companion = AddTarget({420, 2, 475});
    // The new target is only 10 units away, so the camera glides: after 36 frames, 0.6 seconds, it
    // must be within 0.51 of its place and must never have overshot it.
    for (int i = 0; i < 36; ++i) {
        RunFrames(1, 1.0 / 60);
        ASSERT_LT(camera.GetTransform().Position().z, 475);
    }
    EXPECT_LT(DistanceFrom({413.4f, 4.5f, 475}), 0.51f);

    // After a fight that it has shown from the other side, it goes around the trainer.
    rig.heading = -60;
    companion.GetTransform().SetPosition({422, 2, 466});
    RunFrames(10, 0.1);
    companion.GetObject().SetActive(false);
    // The view has to swing by 150 degrees, from -60 to 90. No frame may turn it by 11 degrees or
    // more, and the eye must keep its distance from the trainer instead of passing through.
    rig.heading = 90;
    for (int i = 0; i < 60; ++i) {
        const Vector3 forward = camera.GetTransform().Forward();
        RunFrames(1, 1.0 / 60);
        ASSERT_GT(glm::dot(forward, camera.GetTransform().Forward()), std::cos(glm::radians(11.0f))) << i;
        ASSERT_GT(DistanceFrom({420, 3, 465}), 3) << i;
    }
    RunFrames(10, 0.1);
    EXPECT_LT(DistanceFrom({413.4f, 4.5f, 465}), 0.01f);

    // A talk has moved the camera meanwhile.
    rig.GetObject().SetActive(false);
    // The rig must start from where the camera is now, not from where the rig had left it.
    camera.GetTransform().SetPosition({420, 4, 462});
    rig.GetObject().SetActive(true);
    RunFrames(1, 1.0 / 60);
    EXPECT_LT(DistanceFrom({420, 4, 462}), 0.1f) << "it sets off slowly";
    RunFrames(10, 0.1);
    rig.lift = 35;
    RunFrames(10, 0.1);
    EXPECT_GT(camera.WorldToScreen({420, 2, 465}).y, 100) << "above the buttons";
}

TEST_F(CameraRigTest, ItFollowsTheProvidersAxesAndRecentresOnTheShorterWay) {
    AddTarget({0, 0, 0});
    // Ten frames of 17 make 170, with the sign reversed.
    engine->Get<CameraAxes>().provider = [](std::string_view axis) { return axis == "Mouse X" ? 17.0f : 0; };
    RunFrames(10);
    EXPECT_NEAR(rig.heading, -170, 0.01f);

    engine->Get<CameraAxes>().provider = [](std::string_view) { return 0.0f; };
    rig.isRecentring = true;
    // From -170 to 170 it is 20 degrees across the back but 340 through the front, so the heading
    // may not come nearer to zero on the way.
    rig.headingBias = 170;
    for (int i = 0; i < 40; ++i) {
        RunFrames(1, 0.1);
        ASSERT_GT(std::abs(rig.heading), 169.9f);
    }
    EXPECT_NEAR(rig.heading, 170, 0.01f);
}

TEST_F(CameraRigTest, ADragTurnsItIfItBeganOverTheLand) {
    AddTarget({0, 0, 0});
    SceneObject& canvas = engine->Create("Canvas");
    canvas.Add<EventSystem>();
    canvas.Add<Rectangle>().size = {100, 100};
    canvas.Add<Image>().color = {1, 1, 1, 1};
    const Hands hands(*engine);
    const Vector2 button{480, 270}, land{680, 270};
    // Returns the turn with its sign reversed. From 680 to 480 and on to 500 the pointer moves by
    // -180 in all, which at a quarter of a degree per pixel gives -45.
    const auto drag = [&](const Vector2& from, const Vector2& to) {
        const float before = rig.heading;
        hands.PointAt(from);
        hands.Hold(true);
        hands.PointAt(to);
        hands.PointAt(to + Vector2(20, 0));
        hands.Hold(false);
        return before - rig.heading;
    };
    // The image covers the centre of the screen only. A drag that began outside goes on over it,
    // while one that began on it turns nothing, even when it leaves.
    EXPECT_NEAR(drag(land, button), -45, 0.01f);
    EXPECT_EQ(drag(button, land), 0);
}

TEST_F(CameraRigTest, AWalkingTargetTowsItUnlessThePlayerDragsOrItShowsAFight) {
    CameraTarget& target = AddTarget({0, 0, 0});
    RunFrames();
    const auto walk = [&](const Vector3& way, int frames = 10) {
        const float before = rig.heading;
        for (int i = 0; i < frames; ++i) {
            // The way is split evenly over frames of 0.1 seconds, so 3 units in 10 frames are a
            // walk, but in a single frame they are a speed of 30 and count as a jump.
            target.GetTransform().SetPosition(target.GetTransform().Position() + way / float(frames));
            RunFrames(1, 0.1);
        }
        return rig.heading - before;
    };
    EXPECT_NEAR(walk({0, 0, 3}), 0, 0.01f);
    EXPECT_GT(walk({3, 0, 0}), 10);
    EXPECT_LT(walk({-3, 0, 0}), -10);
    EXPECT_EQ(walk({3, 0, 0}, 1), 0) << "it was placed elsewhere";
    rig.heading = 0;
    const float turnOnTheWayOut = walk({2, 0, 2});
    rig.heading = 0;
    // Both walks go equally far to the side, but coming towards the camera must turn it more than
    // twice as much as going away.
    EXPECT_GT(walk({2, 0, -2}), 2 * turnOnTheWayOut);
    engine->Get<Input>().mouse.Report(0, true);
    EXPECT_EQ(walk({3, 0, 0}), 0);
    engine->Get<Input>().mouse.Report(0, false);
    // The bias equals the present heading, so recentring itself has nothing to turn and any change
    // would come from the walk.
    rig.isRecentring = true;
    rig.headingBias = rig.heading;
    EXPECT_EQ(walk({3, 0, 0}), 0);
}

TEST_F(CameraRigTest, AWideSpanStaysInThePicture) {
    CameraTarget& target = AddTarget({0, 0, 0});
    target.view = {.distance = 5.4f,
                   .height = 1.75f,
                   .aimAhead = 0,
                   .aimHeight = 0.8f,
                   .fieldOfView = 39,
                   .lead = 0.9f,
                   .turn = 70};
    rig.isRecentring = true;
    // The limits are measured from the centre. Half of 960 by 540 is 480 by 270, so 420 by 200
    // leaves a margin of 60 at the sides and 70 above and below.
    for (const auto& [window, limit] : {std::pair{Vector2(960, 540), Vector2(420, 200)}, {{540, 960}, {245, 200}}}) {
        engine->Get<Input>().windowSize = window;
        target.span = 0;
        RunFrames(40, 0.1);
        const Vector3 normal = camera.GetTransform().Position();
        for (const float span : {3.5f, 6.0f, 12.0f, 16.0f}) {
            target.span = span;
            RunFrames(40, 0.1);
            // A span of 3.5 still fits, so the camera must stay at its normal place; the wider
            // ones must move it.
            EXPECT_EQ(DistanceFrom(normal) < 0.01f, span == 3.5f);
            // Foot and head, 1.4 high, at both ends of the span.
            for (const Vector3 end : {Vector3(0, 0, 0), {0, 1.4f, 0}, {0, 0, span}, {0, 1.4f, span}}) {
                const Vector2 fromCentre = glm::abs(Vector2(camera.WorldToScreen(end)) - window / 2.0f);
                EXPECT_LT(fromCentre.x, limit.x) << span;
                EXPECT_LT(fromCentre.y, limit.y) << span;
            }
        }
    }
}

TEST_F(CameraRigTest, ItAvoidsHillsUnlessItsTargetIsBelowThem) {
    Terrain& ground = engine->Create("Ground").Add<Terrain>();
    // The hill is 4 high exactly where the camera will stand, so at 4.5 it is just above the top.
    ground.hills = {{0, -6.6f, 5, 4}};
    CameraTarget& target = AddTarget({0, 0, 0});
    RunFrames();
    EXPECT_LT(DistanceFrom({0, 4.5f, -6.6f}), 0.01f);
    rig.lift = 35;
    // Far below the land the usual 2.5 above the target holds, -297.5, and the eye is not lifted
    // to the surface.
    target.GetTransform().SetPosition({0, -300, 0});
    RunFrames();
    EXPECT_LT(DistanceFrom({0, -297.5f, -6.6f}), 0.01f);

    // The camera places for these two targets lie on either side of the hill, so the straight way
    // from one to the other leads across its top.
    for (const float x : {-10.0f, 10.0f}) {
        AddTarget({x, 0, 0});
        for (int i = 0; i < 60; ++i) {
            RunFrames(1, 1.0 / 60);
            const Vector3 eye = camera.GetTransform().Position();
            ASSERT_GT(eye.y, ground.Height(eye.x, eye.z)) << "on its way to " << x;
        }
    }
}

}  // namespace
}  // namespace tessary::engine
