/*
 * Checks the parts that make up the world: camera, sun, terrain, particles and animated figures.
 * Each test builds a small scene, moves the clock in fixed steps where time matters, and compares
 * the outcome with numbers that can be worked out by hand. Terrain and particles are tested
 * together with the physics, since both depend on colliders.
 */
#include "engine_extras/looks/animator.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/figure.h"
#include "engine_extras/looks/light.h"
#include "engine_extras/looks/particle_system.h"
#include "engine_extras/looks/terrain.h"
#include "engine_extras/physics/physics.h"
#include "engine_extras/physics/rigidbody.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using WorldTest = EngineTest;

TEST_F(WorldTest, TheMainCameraConvertsBetweenWorldAndScreen) {
    Camera &first = engine->Create("First").Add<Camera>(), &camera = engine->Create("Second").Add<Camera>();
    EXPECT_EQ(Camera::Main(*engine), Ref(first));
    first.SetEnabled(false);
    EXPECT_EQ(Camera::Main(*engine), Ref(camera));

    // At 90 degrees half the height of the view equals the distance. At distance 10 the 270 pixels
    // above the middle stand for 10 units, 27 each, so 10 to the right and 5 up give 270 and 135
    // pixels.
    camera.fieldOfView = 90;
    camera.GetTransform().SetPosition({1, 2, 3});
    camera.LookAt({9, 2, 3});
    const Vector3 upperRight(11, 7, 13), onScreen(480 + 270, 270 + 135, 10);
    EXPECT_LT(glm::distance(camera.WorldToScreen(upperRight), onScreen), 0.01f);
    EXPECT_LT(glm::distance(camera.ScreenToWorld(onScreen), upperRight), 0.01f);
    // The camera stands at x = 1, so the volume ends at 21. The first box begins at 20 and touches
    // it, the second begins at 22, and the third ends at 0, behind the camera.
    EXPECT_TRUE(camera.VolumeUpTo(20).TouchesBox({22, 2, 3}, {4, 1, 1}));
    EXPECT_FALSE(camera.VolumeUpTo(20).TouchesBox({24, 2, 3}, {4, 1, 1}));
    EXPECT_FALSE(camera.VolumeUpTo(20).TouchesBox({-2, 2, 3}, {4, 1, 1}));
}

TEST_F(WorldTest, TheSunsElevationGivesTheHour) {
    Light& sun = engine->Create("Sun").Add<Light>();
    for (const float yaw : {0.0f, 60.0f, 200.0f}) {
        // Hours on both sides of noon and midnight, since the sun has equal elevations in the
        // morning and the evening. The yaw must not affect the result.
        for (const float hour : {0.5f, 6.0f, 12.0f, 18.2f, 23.5f}) {
            sun.SetHour(hour, yaw);
            EXPECT_NEAR(sun.Hour(), hour, 0.01f);
        }
    }
    sun.SetHour(12, 60);
    EXPECT_NEAR(sun.GetTransform().Forward().y, -1, 1e-4f);
}

TEST_F(WorldTest, ATerrainIsSolidAtItsHeights) {
    Terrain& terrain = engine->Create("Ground").Add<Terrain>();
    terrain.GetTransform().SetPosition({100, 5, 0});
    terrain.center = {10, 0, 0};
    terrain.size = {61, 1, 40};
    // Each hill has x, z, radius and height, relative to the terrain. At (100, 0) the height is 5
    // + 4 = 9, so the hill of radius 0 at the same place adds nothing. Halfway out, 9/16 of the 4
    // remain: 5 + 2.25 = 7.25.
    terrain.hills = {{0, 0, 10, 4}, {25, 5, 10, -2}, {90, 0, 10, 8}, {1, 2}, {0, 0, 0, 1}};

    for (const Vector3 point : {Vector3(100, 9, 0), {105, 7.25f, 0}, {125, 3, 5}, {112.3f, 5, -15.7f}}) {
        EXPECT_NEAR(terrain.Height(point.x, point.z), point.y, 0.03f);
        const RayHit hit = engine->Get<Physics>().CastRay({point.x, 20, point.z}, {point.x, 0, point.z});
        EXPECT_EQ(hit.collider, Ref<Collider>(terrain));
        EXPECT_NEAR(hit.point.y, point.y, 0.03f);
    }
    // The grid ends at 100 + 10 + 30.5 = 140.5, but the hills are still added up outside it: 5 + 8
    // = 13.
    EXPECT_EQ(terrain.Height(190, 0), 13) << "beyond the grid";
    EXPECT_EQ(terrain.Height(NAN, 0), 5);

    SceneObject& crate = engine->Create("Crate");
    crate.GetTransform().SetPosition({112, 7, -15});
    crate.Add<Collider>();
    crate.Add<Rigidbody>();
    RunFrames(150, 0.02);
    // The ground is flat here at 5, and the crate's centre rests half its size of 1 above it.
    EXPECT_NEAR(crate.GetTransform().Position().y, 5.5f, 0.06f);
}

struct Dartboard : Component, ParticleTarget {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Dartboard, Component>("Test.Dartboard");
        return info;
    }
    void OnParticleHit(SceneObject& source) override { hits.push_back(source.Name()); }
    std::vector<std::string> hits;
};

TEST_F(WorldTest, ParticlesEndAfterTheirLifetimeOrOnAHit) {
    SceneObject& board = engine->Create("Board");
    board.GetTransform().SetPosition({0, 0, 5});
    board.Add<Collider>();
    const Dartboard& target = board.Add<Dartboard>();
    ParticleSystem& darts = engine->Create("Darts").Add<ParticleSystem>();
    darts.GetObject().Add<Collider>().center = {0, 0, 2};  // its own is not in the way
    darts.burst = 3;
    darts.speed = 10;
    // Without spread all three fly straight along z towards the board. They do not collide at
    // first, so they pass through it and live out their 2 seconds.
    darts.spread = 0;
    darts.lifetime = 2;

    RunFrames(15, 0.1);
    EXPECT_EQ(darts.Particles().size(), 3u);
    EXPECT_FALSE(darts.isPlaying);
    RunFrames(7, 0.1);
    EXPECT_EQ(darts.Particles().size(), 0u);
    EXPECT_THAT(target.hits, testing::IsEmpty());

    darts.isColliding = true;
    darts.Play();
    RunFrames(7, 0.1);
    EXPECT_EQ(darts.Particles().size(), 0u);
    // Three particles strike the board, but the target is told only once.
    EXPECT_THAT(target.hits, testing::ElementsAre("Darts"));
}

TEST_F(WorldTest, AFigureBlendsIntoThePoseOfItsModeOrState) {
    // A swing rate of 0 holds the shift still, so the arm's offset can be compared with a fixed
    // number.
    const auto held = [](float x) { return std::vector<Swing>{{.part = "arm", .shift = {x, 0, 0}, .perSecond = 0}}; };
    Animator& animator = engine->Create("Lamb").Add<Animator>();
    Figure& figure = engine->Create("Body").Add<Figure>();
    // The figure takes its state and mode from the animator on its parent.
    figure.GetTransform().SetParent(animator.GetTransform());
    figure.poses = engine->assets.Create<Poses>("poses");
    figure.poses->all = {{0, 0, {{.part = "*", .shift = {0, 1, 0}, .perSecond = 1}}}, {1, 0, held(1)}, {0, 3, held(3)}};
    const auto after = [&](double seconds, std::string_view part) {
        RunFrames(1, seconds);
        figure.Advance();
        return figure.OffsetOf(part).shift;
    };

    figure.Advance();
    EXPECT_NEAR(after(0.25, "*").y, 1, 1e-3f);
    // One swing per second: up at 0.25, back at 0.5, and at 0.75 it would be at -1, which is cut
    // to 0.
    after(0.25, "*");
    EXPECT_EQ(after(0.25, "*").y, 0) << "a body never sinks into the ground";
    // The pose of a mode goes before that of a state. Mode 9 has no pose, so state 1 decides;
    // state 7 has none either, and the arm returns to 0.
    for (const auto& [state, mode, x] : {std::tuple(1, 0, 1.0f), {1, 3, 3}, {1, 9, 1}, {7, 0, 0}}) {
        // Add replaces the earlier value. If it summed up, the third row would have state 3 and
        // find no pose.
        animator.Add("State", state);
        animator.Add("Mode", mode);
        // Just after the change the arm is still far from its new place; a third of a second later
        // it has arrived.
        EXPECT_GT(std::abs(after(0.01, "arm").x - x), 0.5f);
        EXPECT_NEAR(after(0.33, "arm").x, x, 0.02f);
    }
}

}  // namespace
}  // namespace tessary::engine
