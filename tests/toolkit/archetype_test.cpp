/*
 * Tests the levels of detail of an archetype, from the plain list of distances up to a level that
 * reaches another client. The first test needs no engine. The others build objects from templates,
 * change bindings or levels, and call UpdateBoundVariables before they check how many bits each
 * level takes. The last one connects two games and follows the level that the receiving copy
 * reports.
 */
#include "core/client_core.h"
#include "engine/describe.h"
#include "tests/support/toolkit_support.h"
#include "toolkit/sync/baked_script.h"

namespace tessary {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

// Offers one field and one method, so that tests can bind both a value and a command.
class Windmill : public engine::Component {
public:
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<Windmill, Component>("Test.Windmill")
                                                  .Field<&Windmill::speed>("speed")
                                                  .Method<&Windmill::Halt>("Halt");
        return info;
    }
    void Halt() {}
    float speed = 0;
};

std::vector<float> DistancesOf(const ToolkitArchetype& archetype) {
    std::vector<float> distances;
    for (const ArchetypeLODStep& level : archetype.LODLevels()) distances.push_back(level.distance);
    return distances;
}

TEST(Archetype, LevelsStartAtZeroAndIncrease) {
    ToolkitArchetype archetype;
    EXPECT_TRUE(archetype.Validate());
    // Together with level 0 this makes four levels, and the added ones double: 10, 20, 40.
    for (int i = 0; i < 3; ++i) archetype.AddLODLevel(true);
    EXPECT_THAT(DistancesOf(archetype), ElementsAre(0, 10, 20, 40));
    // The distance comes first, then the level. Raising level 1 to 50 lifts the later levels,
    // which were at 20 and 40.
    archetype.SetLodLevelDistance(50, 1);
    EXPECT_THAT(DistancesOf(archetype), ElementsAre(0, 50, 50, 50));
    // Lowering the last level to 5 pulls the levels before it down to 5, except level 0. Once
    // level 0 is removed, the list starts at 5.
    archetype.SetLodLevelDistance(5, 3);
    archetype.RemoveLodLevel(0);
    EXPECT_THAT(DistancesOf(archetype), ElementsAre(5, 5, 5));
    // The result is false, yet the call has moved the first level back to 0.
    EXPECT_FALSE(archetype.Validate());
    EXPECT_THAT(DistancesOf(archetype), ElementsAre(0, 5, 5));

    // Doubling this distance would exceed the range of a float, and the new level is expected at
    // 10 instead.
    archetype.SetLodLevelDistance(std::numeric_limits<float>::max(), 2);
    archetype.AddLODLevel(true);
    EXPECT_EQ(DistancesOf(archetype).back(), 10);
    // There are four levels now, so 3 is the last valid index.
    EXPECT_THROW(archetype.SetLodLevelDistance(1, 4), ArgumentOutOfRangeException);
    EXPECT_THROW(archetype.RemoveLodLevel(-1), ArgumentOutOfRangeException);
}

class ArchetypeTest : public NetworkTest {
protected:
    // Templates name the class in their text, so it must be registered before an object is
    // spawned.
    ArchetypeTest() { engine::RegisterClasses({&Windmill::Class()}); }
};

TEST_F(ArchetypeTest, ValidationFollowsComponentsAndBindings) {
    AddTemplate("mill", {.object = R"("children": [{"name": "Sails", "components": [{"class": "Test.Windmill"}]}])"});
    const Sync sync = AddGame().Spawn("mill");
    Windmill& mill = *sync->GetObject().Get<Windmill>(engine::Where::Children);
    Binding& speed = sync->bindings.Bind(mill, "speed");
    sync->bindings.Bind(mill, "Halt");
    ToolkitArchetype& archetype = sync->archetype;
    EXPECT_TRUE(archetype.UpdateBoundVariables(*sync));
    // Nothing has changed since the first call, so the second reports no update.
    EXPECT_FALSE(archetype.UpdateBoundVariables(*sync));
    EXPECT_EQ(archetype.GetTotalBindings(true), 0) << "a command has no level of detail";
    EXPECT_EQ(archetype.GetTotalBindings(false), 1);
    EXPECT_FALSE(archetype.GeneratesArchetypeDefinition);

    // A float takes 32 bits by default. A field with fewer is reason enough to generate a
    // definition.
    speed.archetypeData->fields[0].bits = 20;
    EXPECT_TRUE(archetype.RefreshGeneratesArchetypeDefinitionFlag());
    EXPECT_TRUE(archetype.GeneratesArchetypeDefinition);

    // The component takes part in a level that an editor adds, and not in one from code.
    archetype.AddLODLevel(true);
    archetype.AddLODLevel(false);
    archetype.UpdateBoundVariables(*sync);
    const auto bits = [&] {
        return std::vector{archetype.GetTotalActiveBitsOfLOD(0), archetype.GetTotalActiveBitsOfLOD(1),
                           archetype.GetTotalActiveBitsOfLOD(2)};
    };
    EXPECT_THAT(bits(), ElementsAre(20, 20, 0));
    // Setting the bits is not enough: level 2 counts only after the component is made active in
    // it.
    speed.archetypeData->fields[2].bits = 30;
    archetype.GetBoundComponentByComponent(mill)->SetLodActive(true, 2);
    EXPECT_EQ(archetype.GetLargestLOD(), 30);
    // The former level 2 moves to index 1 with its 30 bits, and index 2, which no longer exists,
    // counts as 0.
    archetype.RemoveLodLevel(1);
    EXPECT_THAT(bits(), ElementsAre(20, 30, 0));

    // A binding that comes back is a new one, and counts once.
    const std::shared_ptr<Binding> kept = *sync->bindings.begin();
    archetype.SetBindingActive(*kept, false);
    EXPECT_THAT(bits(), ElementsAre(0, 0, 0));
    archetype.SetBindingActive(*kept, true);
    // The bits set above, 20 and 30, are gone, and both levels have the full 32 again.
    EXPECT_THAT(bits(), ElementsAre(32, 32, 0));

    const size_t withSails = archetype.BoundComponents().size();
    // This destroys the component too, so mill must not be used afterwards.
    engine::DestroyNow(mill.GetObject());
    EXPECT_TRUE(archetype.UpdateBoundVariables(*sync));
    EXPECT_EQ(archetype.BoundComponents().size(), withSails - 2);  // with their transform
    EXPECT_EQ(archetype.GetLargestLOD(), 0);
}

TEST_F(ArchetypeTest, TheFirstStoredEntryOfAComponentCounts) {
    AddTemplate("mill", {.sync = R"("archetype": {"lodLevels": [{}, {}, {}], "boundComponents": [
                             {"component": "mill:Test.Windmill", "lodStepsActive": 2},
                             {"component": "mill:Test.Windmill", "lodStepsActive": 3}]})",
                         .components = R"({"class": "Test.Windmill"})"});
    const Sync sync = AddGame().Spawn("mill");
    sync->archetype.UpdateBoundVariables(*sync);
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitArchetypeComponentAlreadyBound")));
    // The entries differ in their number of steps, 2 and 3, which shows that the first was kept.
    EXPECT_EQ(sync->archetype.GetBoundComponentByComponent(*sync->GetObject().Get<Windmill>())->LodStepsActive(), 2);
    EXPECT_TRUE(sync->archetype.GeneratesArchetypeDefinition);

    sync->SetObservedLodLevel(1);  // it has no script
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSyncSetLODNoLODSupport")));
}

TEST_F(ArchetypeTest, AnObjectReceivesTheLevelThatTheServerObserves) {
    static constexpr BakedPlacement placements[] = {{"mill", "33eeb34c334e45b19d2dabb5ba90ee04"}};
    AddTemplate("mill", {.sync = R"("usingReflection": false, "bakedScriptType": "TessarySync_mill", "archetype": {
        "lodLevels": [{"distance": 0}, {"distance": 10}, {"distance": 20}], "GeneratesArchetypeDefinition": true})"});
    TestGame &anna = Join(), &bert = Join();
    // Each game has its own engine, so the placement is registered in both.
    for (TestGame* game : {&anna, &bert}) game->engine->Get<BakedScripts>().Register({placements});
    anna.Spawn("mill");
    EXPECT_THAT(TakeProblems(), ElementsAre(AllOf(Logged("ToolkitBakedSyncCreateEntityMissingArchetype"),
                                                  HasSubstr("Unable to find archetype _mill in dictionary"))));
    ASSERT_TRUE(RunUntil([&] { return bool(bert.First("mill")); }));

    // The local server always says level 0, so the test speaks for it.
    const Sync copy = bert.First("mill");
    std::vector<int32_t> received;
    subscriptions.Listen(copy->archetype.OnLODChanged, [&](int32_t level) { received.push_back(level); });
    // These updates carry only a level. The copy starts at 0, so the first changes nothing, and
    // neither does the second 2. The listener hears 2 and 1.
    for (const uint32_t level : {0, 2, 2, 1}) {
        IncomingEntityUpdate update;
        update.Meta.LOD = level;
        bert.bridge->Client()->OnEntityUpdated.Raise(copy->EntityID(), update);
    }
    // Moving the original makes the server send a real update, whose level 0 adds the last entry.
    anna.First("mill")->SetTessaryPosition({1, 0, 0});
    Run();
    EXPECT_THAT(received, ElementsAre(2, 1, 0));
}

}  // namespace
}  // namespace tessary
