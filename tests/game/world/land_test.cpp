/*
 * Builds the land from the game's own content and probes it from outside. Rays and a walking
 * animal test the solid scenery of a server, the blades of the grass renderer are compared with
 * the terrain, and broken entries must leave warnings. Two tests change the loaded template in
 * source before they instantiate it, since the copy is made from it.
 */
#include "game/world/land.h"

#include "engine_extras/looks/light.h"
#include "engine_extras/physics/physics.h"
#include "foundation/platform.h"
#include "game/classes.h"
#include "game/world/grass.h"
#include "game/world/grass_tile.h"
#include "packages/animals/animal_controller.h"
#include "tests/support/engine_fixture.h"

namespace tessary::game {
namespace {

using namespace engine;

class LandTest : public EngineTest {
protected:
    LandTest() {
        // The classes are registered before content is loaded, as the templates are built of them.
        // The fixture's own engine is replaced by one that reads the game's content.
        RegisterGameClasses();
        engine = std::make_unique<Engine>(EngineSettings{.content = Platform::Current().contentPath});
        source = engine->assets.Load<SceneObject>("templates/Land");
    }
    std::string NameOfHit(const Vector3& from, const Vector3& to) {
        const Ref<Collider> hit = engine->Get<Physics>().Raycast(from, to);
        return hit ? hit->Name() : "nothing";
    }

    Ref<SceneObject> source;
};

TEST_F(LandTest, AServerHasOnlySolidScenery) {
    source->Get<Land>()->hasOnlySolids = true;
    const Land& land = *Instantiate(source).Get<Land>();

    for (const Vector3 ground : {Vector3(420, 1.95f, 465),
                                 {338, 0, 270},
                                 {500, 0.89f, 463},
                                 {581, -1.8f, 466},
                                 {203, -300, 17.5f},
                                 {788, -300, 3.5f}}) {
        // Each ray runs from 1 above the expected ground to 1 below it, so a surface that is off
        // by more than 1 is missed altogether.
        const RayHit hit = engine->Get<Physics>().CastRay(ground + Vector3(0, 1, 0), ground - Vector3(0, 1, 0));
        EXPECT_TRUE(hit.collider) << ToText(ground);
        EXPECT_NEAR(hit.point.y, ground.y, 0.03f) << ToText(ground);
    }
    const auto atHip = [&](float x, float z) { return land.At(x, z) + Vector3(0, 0.7f, 0); };
    EXPECT_EQ(NameOfHit(atHip(470, 465), atHip(477, 465)), "nothing") << "the gate is open";
    EXPECT_EQ(NameOfHit(atHip(472, 469.5f), atHip(475, 469.5f)), "rails");
    EXPECT_EQ(NameOfHit(atHip(432, 453.5f), atHip(436, 453.5f)), "tree");
    EXPECT_EQ(NameOfHit(atHip(449.5f, 479), atHip(449.5f, 483)), "stall");
    for (const Vector3 outside : {Vector3(299, 60, 400), {617, 60, 400}, {400, 60, 249}, {400, 60, 531}})
        EXPECT_EQ(NameOfHit({400, 60, 400}, outside), "Wall");
    EXPECT_EQ(NameOfHit({-1000, -999, -1000}, {-1000, -2000, -1000}), "nothing");
    SceneObject& walker = engine->Create("Walker");
    // The walker starts beside the fence, 15 short of the gate at z 465, and pushes diagonally for
    // 300 frames of 0.02, which is 6 seconds. An x over 474 shows that it got past the rails.
    walker.GetTransform().SetPosition(land.At(472.3f, 450));
    walker.Add<AnimalController>().inputAxis = {0.7f, 0.7f};
    RunFrames(300, 0.02);
    EXPECT_GT(walker.GetTransform().Position().x, 474) << "it slides along the fence and through the gate";
    EXPECT_FALSE(engine->scenes.FindByName("flower"));
    EXPECT_FALSE(engine->scenes.FindFirst<InstancedIndirectGrassPosDefine>());
    EXPECT_THAT(console, testing::IsEmpty());
}

TEST_F(LandTest, GrassGrowsBesideThePathsAndLampsShineAtNight) {
    const GrassRenderer& grass =
        *Instantiate(engine->assets.Load<SceneObject>("templates/Grass")).Get<InstancedIndirectGrassRenderer>();
    const Land& land = *Instantiate(source).Get<Land>();
    while (!grass.IsIdle()) RunFrames(1, 0);

    const Terrain& terrain = *land.GetObject().Get<Terrain>();
    EXPECT_GT(grass.Cells().blades.size(), 50'000u);
    // Heights are compared exactly, so a blade has to take its y from the same terrain; -300 is
    // the one other height allowed.
    for (const Vector3& blade : grass.Cells().blades) {
        ASSERT_TRUE(blade.y == -300 || blade.y == terrain.Height(blade.x, blade.z)) << ToText(blade);
        ASSERT_GT(glm::distance(Vector2(blade.x, blade.z), {494, 470}), 1) << "a point of the path";
    }
    EXPECT_FALSE(engine->scenes.FindFirst<Light>());
    land.nightlights->SetActive(true);
    EXPECT_GT(engine->scenes.FindAll<Light>().size(), 12u);
    EXPECT_THAT(console, testing::IsEmpty());
}

TEST_F(LandTest, DamagedEntriesAreSkippedWithAWarning) {
    // The first tree place has 2 numbers instead of 4 and is skipped, while the second still
    // grows. The castle's entry has its 4 numbers, but no body can be loaded for it.
    source->Get<Land>()->things = {{"tree", {{1, 2}, {400, 400, 0, 1}}}, {"castle", {{1, 2, 3, 4}}}};
    Instantiate(source);
    EXPECT_TRUE(engine->scenes.FindByName("tree"));
    EXPECT_THAT(console,
                testing::ElementsAre(testing::HasSubstr("looks/bodies/castle"), testing::HasSubstr("4 numbers")));
}

}  // namespace
}  // namespace tessary::game
