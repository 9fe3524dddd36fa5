#include "engine_extras/screen/text_label.h"
#include "game/creatures/grovlin_controller.h"
#include "packages/animals/animal_controller.h"
#include "tests/game/game_fixture.h"
#include "tests/local/replication/world.h"

namespace tessary::game {
namespace {

using GameObjectsTest = GameTest;

TEST_F(GameObjectsTest, WhoJoinsLaterSeesEverythingAndWhoLeavesTakesHisTrainerAlong) {
    TestGame &server = StartGameServer(), &anna = AddPlayer();
    ServiceOf(server)->isReady = true;
    TrainerOf(anna)->GetObject().Get<engine::TextLabel>(engine::Where::Children)->text = "Anna";
    server.Spawn(templates::creatureA1, arrival)->GetObject().Get<GrovlinController>()->level = 7;
    server.Spawn(templates::labelledItem, arrival);
    server.Spawn(templates::pickupItem, arrival);
    Run();

    TestGame& ben = AddPlayer();
    Run();
    const Sync copy = CopyOf(SyncOf(TrainerOf(anna)), ben);
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->Name(), "[Network] Trainer");
    EXPECT_EQ(copy->GetObject().Get<engine::TextLabel>(engine::Where::Children)->text, "Anna");
    EXPECT_TRUE(ServiceOf(ben)->isReady);
    EXPECT_EQ(ben.First(templates::creatureA1)->GetObject().Get<GrovlinController>()->level, 7);
    EXPECT_TRUE(ben.First(templates::labelledItem) && ben.First(templates::pickupItem));
    for (const Sync& sync : {copy, SyncOf(TrainerOf(ben)), ben.First(templates::creatureA1)})
        EXPECT_EQ(sync->GetObject().Get<engine::AnimalController>()->IsEnabled(), sync->HasStateAuthority());

    anna.bridge->Disconnect();
    EXPECT_TRUE(RunUntil([&] { return !copy && server.All(templates::trainerA).size() == 1; }));
}

}  // namespace
}  // namespace tessary::game
