/*
 * Lets a scripted player go through long stretches of the game against a game server and checks
 * what its screen shows. PlayTest supplies the player, the server and the settings they use;
 * WholeGame swaps in the local player services, so that progress outlives a server. Some tests
 * reach past the screen and teleport animals: the companion in the server's scenes, the trainer in
 * the player's. Waits come before the reads that depend on them, as server and player need time to
 * agree.
 */
#include "engine_extras/screen/controls.h"
#include "foundation/settings/prefs.h"
#include "game/find.h"
#include "game/world/land.h"
#include "local/harness/story.h"
#include "local/player_services/player_services.h"
#include "packages/animals/animal_controller.h"
#include "packages/dialogue/dialogue_database.h"
#include "tests/game/trainer/play_fixture.h"

namespace tessary::game {
namespace {

/// With the local player services, and with nothing but keys and pointer.
class WholeGame : public PlayTest {
protected:
    // localServices is a member, so it is ready when this body runs, and the deployment and the
    // endpoint are in place before a test calls StartGameServer.
    WholeGame() {
        deployment = DeploymentSettings::Load(localServices.DeploymentFile());
        accountEndpoint = localServices.AccountEndpoint();
    }
    // Members of this class go before those of the base. The server is therefore ended here, while
    // the player services still exist.
    ~WholeGame() override { gameServer = nullptr; }

    float DistanceToCompanion() const {
        return glm::distance(Trainer().companion->GetTransform().Position(), Trainer().GetTransform().Position());
    }

    local::PlayerServices localServices{folder / "player_services"};
};

TEST_F(WholeGame, ProgressSurvivesARestartOfTheGameServer) {
    StartGameServer();
    StartPlayer();
    player->SignIn("Mira@Example.com");
    EXPECT_EQ(player->Read("Trainer/playerName"), "mira");
    EXPECT_EQ(player->Read("Trainer/coinsText"), "10");
    player->AskForTheQuest();

    // The player stays while its server goes. Its alert proves that it has noticed the loss;
    // without this wait the next steps could still read the old state.
    gameServer = nullptr;
    player->WaitFor("the end of the game server",
                    [&] { return player->Read("Alert") == "Waiting for the game server..."; });
    StartGameServer();
    player->WaitForPlay();
    EXPECT_EQ(player->Read("mobileCanvas/Quest Tracker/Text_Title"), "First Steps");
    EXPECT_EQ(player->Read("Trainer/coinsText"), "10");

    player->BuyAnApple();
    player->WaitToRead("NotificationManager/QuestNotif/Text_Title", "Quest Completed!");
    player->WaitToRead("Alert", "The guide has news for you");
    EXPECT_EQ(player->LookIntoTheBag().ToString(), "Apple 1");
    player->Feed();
    EXPECT_EQ(player->LookIntoTheBag().ToString(), "Apple 0");

    player->UseTouch();
    EXPECT_TRUE(player->Sees("mobileCanvas/Spark/Lock"));
    player->WinAFight();
    EXPECT_FALSE(player->Sees("mobileCanvas/Spark/Lock")) << "Sprig has learnt it";
    player->TakeAnAppleFromTheTree();
    EXPECT_FALSE(player->Sees("mobileCanvas/Bag/Key"));
    player->Rest(2);
    EXPECT_LT(DistanceToCompanion(), 5);
    // Coins and place are noted after the fight and the rest, just before the server ends. The bag
    // then holds the apple from the tree, as the bought one has been fed.
    const std::string coins = player->Read("Trainer/coinsText");
    const Vector2 place = player->PlaceOf("Trainer");

    gameServer = nullptr;
    StartPlayer();
    StartGameServer();
    EXPECT_FALSE(player->Sees("Sign In/Email"));
    player->SignIn();
    EXPECT_LT(glm::distance(player->PlaceOf("Trainer"), place), 0.5f);
    EXPECT_LT(DistanceToCompanion(), 6);
    EXPECT_EQ(player->Read("Trainer/coinsText"), coins);
    EXPECT_EQ(player->Read("Companion/companionLevelText"), "2");
    EXPECT_EQ(player->LookIntoTheBag().ToString(), "Apple 1");
    EXPECT_FALSE(player->Sees("mobileCanvas/Quest Tracker") || player->Sees("NotificationManager/QuestNotif"));
    EXPECT_TRUE(player->SeesAMarkOver("Guide")) << "the praise has not been heard yet";
    EXPECT_EQ(Told(player->At("Sign In/Password/passwordInput").Get<engine::TextField>()->text), 0u);
}

TEST_F(PlayTest, APlayerCanFinishAllQuests) {
    services.AddAccount("mira@example.com", "sesame");
    // The stored progress has one quest active. Prefs holds the address and the password, so
    // SignIn below gets no argument.
    services.AddSnapshot(
        R"({"mira@example.com":{"pos":[424,2,465],"items":["coin1:40","greenleaf:5"],)"
        R"("companion.exp":1728,"quests":["var#main.progress:3","quest#New Places:Active","var#places:[2,3]"]}})");
    Prefs::SetString("email", "mira@example.com");
    Prefs::SetString("password", "sesame");
    StartGameServer();
    StartPlayer();
    player->SignIn();
    EXPECT_EQ(player->Health(), 0) << "not yet known, so a full bar would soon fall";
    // The first quest is over.
    const size_t quests = gameServer->assets.Load<engine::DialogueDatabase>("dialogue/Story")->quests.size() - 1;
    std::string story;
    // At most 20 deeds are tried, so a quest that cannot be finished fails the test with its story
    // instead of looping for ever.
    for (int deeds = 0; deeds < 20 && Told("-> Success") < quests; ++deeds) story += PlayOn(*player) + "\n";
    EXPECT_EQ(Told("-> Success"), quests) << story;
    EXPECT_THAT(player->LookIntoTheBag().ToString(),
                testing::AllOf(testing::HasSubstr("GrovSense 1"), testing::HasSubstr("Blueprint Part"),
                               testing::HasSubstr("Gem 3")))
        << story;
}

TEST_F(PlayTest, ACompanionBehindTheFenceFindsItsTrainer) {
    StartPlaying();
    const Vector3 beforeFence(470, 0.2f, 440), beyondFence(484, 2, 440);
    gameServer->scenes.FindByName("Sprig")->Get<engine::AnimalController>()->Teleport(beforeFence);
    Trainer().GetObject().Get<engine::AnimalController>()->Teleport(beyondFence);
    player->WaitFor(
        "the companion", [&] { return ScriptedPlayer::PlaceOf(*Trainer().companion).x > 480; }, 5);
}

TEST_F(PlayTest, ACompanionAtTheSouthWallIsPlacedOnTheLand) {
    constexpr float southWall = 250;
    StartPlaying();
    const Vector3 atTheWall = FindOne<Land>(*gameServer)->At(340, southWall + 0.6f);
    Trainer().GetObject().Get<engine::AnimalController>()->Teleport(atTheWall);
    const auto companionZ = [&] { return Trainer().companion->GetTransform().Position().z; };
    // The companion is sent far below the land at z 400. The wait for a z under 255 can therefore
    // end only once it has been brought to the trainer, who stands at 250.6.
    gameServer->scenes.FindByName("Sprig")->Get<engine::AnimalController>()->Teleport({340, -100, 400});
    player->WaitFor("the companion", [&] { return companionZ() < southWall + 5; });
    player->Rest(2);
    EXPECT_GT(companionZ(), southWall) << "after it was lost";

    StartPlayer();
    player->SignIn();
    // PlaceOf gives a Vector2 whose y is the z of the land.
    ASSERT_LT(player->PlaceOf("Trainer").y, southWall + 1);
    EXPECT_GT(companionZ(), southWall) << "after a sign-in";
}

}  // namespace
}  // namespace tessary::game
