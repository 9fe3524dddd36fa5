/*
 * Plays one player's game, in many tests beside a game server in the same process, and checks what
 * the screen shows after commands, clicks and walks. A command goes out from the trainer's object
 * at the server, and the test then reads labels, bars and pictures by their path in the player's
 * scene. Many checks stand just before and just after a moment at which something must change, so
 * the Rest calls between them belong together and cannot be altered one by one. Problems that a
 * test provokes are fetched with TakeProblems.
 */
#include <set>

#include "engine_extras/classes.h"
#include "engine_extras/looks/animator.h"
#include "engine_extras/looks/figure.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/sprite.h"
#include "engine_extras/screen/text_label.h"
#include "engine_extras/sound/audio_clip.h"
#include "engine_extras/sound/audio_source.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"
#include "game/items/grovlin_item.h"
#include "game/screen/battle_screen.h"
#include "game/screen/chest_controller.h"
#include "game/screen/effects.h"
#include "game/screen/inventory_manager.h"
#include "game/screen/move_banners.h"
#include "game/screen/pictures.h"
#include "game/service/player_handler.h"
#include "game/service_commands.h"
#include "game/trainer/dialogue_sync.h"
#include "packages/animals/animal_controller.h"
#include "packages/camera_rig.h"
#include "packages/dialogue/dialogue.h"
#include "tests/game/trainer/play_fixture.h"
#include "tests/support/engine_fixture.h"

namespace tessary::game {
namespace {

using engine::Ref;
using engine::SceneObject;
using testing::ElementsAre;
using testing::HasSubstr;

/// A player who is in, and a game server whose commands the test sends.
class Playing : public PlayTest {
protected:
    // GoogleTest makes a new fixture for each test, so nothing that one test has stored or spawned
    // reaches another.
    Playing() { StartPlaying(); }

    /// Returns when it has arrived.
    template <auto command, class... Arguments>
    void Command(Arguments... arguments) {
        SendToAuthority<command>(TrainerAtServer(), arguments...);
        // This quarter of a second counts in the timed checks: Rest(3.5) after a command looks at
        // the screen 3.75 seconds after it was sent.
        player->Rest(0.25);
    }
    SceneObject& SpawnAtServer(std::string_view path, const Vector3& place) {
        // Returns the object at the server. The player's copy follows later, which is why tests
        // rest before they look at it.
        return Instantiate(gameServer->assets.Load<SceneObject>(path), {.position = place});
    }
    float Bar(std::string_view path) const { return player->At(path).Get<engine::Slider>()->Value(); }
    std::string Picture(std::string_view path) const { return player->At(path).Get<engine::Image>()->sprite->Name(); }
    /// The newest of the floating lines.
    std::string Line() const {
        // New lines are added behind the others, so the last label is the newest. The empty text
        // means that no line is left.
        const auto lines = player->At("Notifications").GetAll<engine::TextLabel>(engine::Where::Children);
        return lines.empty() ? "" : lines.back()->text;
    }
    engine::Dialogue& Story() const { return game->Get<engine::Dialogue>(); }
};

TEST_F(Playing, ABattleShowsItsDisplaysUntilItEnds) {
    const Ref<TessarySync> foe = SpawnAtServer("templates/Burdock", {424, 2, 467}).Get<TessarySync>();
    const Ref<SceneObject> none;
    const std::string banners = "BattleNotificationsManager/";
    int ends = 0;
    const Subscription listening = Trainer().OnBattleEnd.Subscribe([&] { ++ends; });
    player->Rest(0.5);
    Command<&MPlayerController::SendBattleMoveNotification>("Fire", "Sprig", "Spark");
    EXPECT_FALSE(player->Sees(banners + "Notif")) << "only in a battle";

    const std::string card = "mobileCanvas/Key Hint/Fight";
    EXPECT_FALSE(player->Sees(card));
    Command<&MPlayerController::SetBattleUI>();
    EXPECT_TRUE(player->Sees(card));
    EXPECT_TRUE(game->scenes.FindFirst<engine::CameraRig>()->isRecentring);
    EXPECT_TRUE(ChildAt(Trainer().companion, "Internal Components/CM Target")->IsActive());
    Command<&MPlayerController::AddStat>(foe, "Health", 42.0f, none);
    EXPECT_EQ(player->Read("Foe/Level"), "lvl. 1");
    EXPECT_EQ(FindOne<BattleScreen>(*game)->GetObject().Get<engine::AudioSource>()->Playbacks().back().clip->Name(),
              "burdock");
    Command<&MPlayerController::NewDamageEvent>(foe, 24.2f, true);
    // The fraction is dropped and the flag adds the mark, so 24.2 with true reads "24!".
    EXPECT_EQ(game->scenes.FindByName("Damage")->Get<engine::TextLabel>()->text, "24!");
    EXPECT_FLOAT_EQ(Bar("Foe/Health"), 0.42f) << "a hit alone changes no Health";

    Command<&MPlayerController::SendBattleMoveNotification>("FIRE", "sprig", "Spark");
    Command<&MPlayerController::SendBattleMoveNotification>("Ice", "../Gvl/Sprig", "Tackle");
    // The names were sent as "FIRE" and "sprig", so pictures are found whatever the case of the
    // letters.
    EXPECT_EQ(Picture(banners + "Notif/TypeIcon") + Picture(banners + "Notif/GrovlinIcon"), "FireSprig");
    // An unknown type falls back to Neutral. A name that leads out of the folder and back is not
    // followed, though the picture exists, and gives the default.
    EXPECT_EQ(Picture(banners + "Notif2/TypeIcon") + Picture(banners + "Notif2/GrovlinIcon"), "Neutraldefault");
    EXPECT_FLOAT_EQ(player->At(banners + "Notif/BackGlow").Get<engine::Image>()->color.r, 0xEC / 255.0f);
    // The two banners take turns, so the third message replaces the first in Notif, while Notif2
    // keeps Tackle.
    Command<&MPlayerController::SendBattleMoveNotification>("", "", "Seed Shot");
    EXPECT_EQ(player->Read(banners + "Notif/Title") + player->Read(banners + "Notif2/Title"), "Seed ShotTackle");

    Command<&MPlayerController::AddStat>(foe, "Health", 0.0f, none);
    EXPECT_FALSE(player->Sees("Foe"));
    Command<&MPlayerController::ClearBattleUI>(false);
    EXPECT_FALSE(player->Sees(card));
    Command<&MPlayerController::ClearBattleUI>(false);
    Command<&MPlayerController::SetBattleUI>();
    // By now five seconds have passed since the second end, more than the four after which the
    // camera would go back. If the new battle had not cancelled that, the next checks would see
    // it.
    player->Rest(4.5);
    EXPECT_FALSE(player->Sees(banners + "Notif") || game->scenes.FindByName("Damage"));
    EXPECT_FALSE(Trainer().cmMainTarget->IsActive()) << "the end of the last battle leaves the next one its camera";
    Command<&MPlayerController::ClearBattleUI>(true);
    // With the quarter second of the command this makes 3.75 seconds after the end, and the next
    // Rest makes 4.25, so the two checks enclose the four seconds.
    player->Rest(3.5);
    EXPECT_FALSE(Trainer().cmMainTarget->IsActive()) << "the camera stays for four seconds";
    player->Rest(0.5);
    EXPECT_TRUE(Trainer().cmMainTarget->IsActive());
    // Three ends were sent, two of them for the same battle, but the event was raised once.
    EXPECT_EQ(ends, 1);

    // Called at the player directly and not through the server, so that the bar can be read after
    // a tenth of a second, while it is still moving from 1 to 0.25.
    Trainer().AddStat(Trainer().companion->Get<TessarySync>(), "Mana", 25, none);
    player->Rest(0.1);
    EXPECT_THAT(Bar("Companion/Mana"), testing::AllOf(testing::Lt(1), testing::Gt(0.25f))) << "on its way";
    Command<&MPlayerController::AddStat>(Ref<TessarySync>(), "Health", 5.0f, none);
    EXPECT_THAT(TakeProblems(), ElementsAre("[AddStat] Failed to find gvl object"));
}

TEST_F(Playing, ACompanionWhoseHealthArrivesFirstIsNoFoe) {
    SceneObject& companion = SpawnAtServer("templates/Sprig", {424, 2, 467});
    companion.Get<GrovlinController>()->SetEnabled(false);  // it reports no other Health
    player->Rest(0.5);
    Command<&MPlayerController::AddStat>(companion.Get<TessarySync>(), "Health", 42.0f, Ref<SceneObject>());
    // The Health came before the trainer knew this companion, when it could still be taken for a
    // foe. The assignment has to move it from the foe's display to the companion's.
    Command<&MPlayerController::AssignCompanion>(Ref(companion));
    Command<&MPlayerController::SetBattleUI>();
    // The bar moves to its value over time, so an exact comparison needs this pause.
    player->Rest(1);
    EXPECT_FALSE(player->Sees("Foe"));
    EXPECT_FLOAT_EQ(Bar("Companion/Health"), 0.42f);
}

TEST_F(Playing, TheBattleCameraDoesNotChangeTheDirectionsOfTheKeys) {
    Command<&MPlayerController::SetBattleUI>();
    // So far that the camera has to cut back.
    const Ref<GrovlinController> companion = gameServer->scenes.FindByName("Sprig")->Get<GrovlinController>();
    // Otherwise the companion could walk back towards its trainer before the camera has followed
    // it.
    companion->StopMoving();
    companion->Animal->Teleport({450, 1, 465});
    player->Rest(2);
    Command<&MPlayerController::ClearBattleUI>(false);
    // The key stays down while the camera returns from the companion to the trainer, which is when
    // a change of view would turn the walk.
    game->Get<engine::Input>().keys.Report(engine::Key::S, true);
    for (int second = 0; second < 6; ++second) {
        const Vector2 from = player->PlaceOf("Trainer");
        player->Rest(1);
        // An x below -0.99 in a vector of length one allows about eight degrees to either side. A
        // trainer who stands still fails too, because normalizing a zero vector gives no number
        // that is less than anything.
        EXPECT_LT(glm::normalize(player->PlaceOf("Trainer") - from).x, -0.99f) << second;
    }
}

TEST_F(Playing, TheBattleCameraShowsAFoeUntilItIsSixteenMetresAway) {
    Command<&MPlayerController::SetBattleUI>();
    // Created in the player's game, since the camera and the target it follows belong to the
    // player alone.
    SceneObject& foe = game->Create("Foe far away");
    const auto& companion = *Trainer().companion->Get<GrovlinController>();
    Trainer().companion->Get<GrovlinController>()->currentTarget = foe.GetTransform();
    const auto& view = *FindAround<engine::CameraTarget>(Trainer().companion);
    // The order of the distances matters. A foe in view at 15.5 is dropped at 16.5, is still left
    // out at 14.5 and comes back at 13.5, so one that moves about the limit does not make the view
    // jump in and out.
    for (const auto& [distance, span] : {std::pair{15.5f, 15.5f}, {16.5f, 0.0f}, {14.5f, 0.0f}, {13.5f, 13.5f}}) {
        foe.GetTransform().SetPosition(companion.GetTransform().Position() + Vector3(distance, 0, 0));
        Command<&MPlayerController::SetBattleUI>();  // each round sends it
        // The span changes gradually and needs this time to come within half a metre of its goal.
        player->Rest(4);
        EXPECT_NEAR(view.span, span, 0.5f) << distance;
    }
    // A reference, like view above, so the later check reads the heading of that moment and not
    // the one from here.
    const float& heading = game->scenes.FindFirst<engine::CameraRig>()->headingBias;
    Command<&MPlayerController::ClearBattleUI>(false);
    // Puts the foe a quarter turn further round the companion. The span follows it to 9 metres,
    // while the heading keeps the 90 degrees it had.
    foe.GetTransform().SetPosition(companion.GetTransform().Position() + Vector3(0, 0, 9));
    player->Rest(3);
    EXPECT_NEAR(heading, 90, 1) << "after the battle, the view does not turn";
    EXPECT_NEAR(view.span, 9, 0.5f);
    // Together with the 3.25 seconds before, this passes the four seconds after the end, so the
    // camera has left the battle when the next one begins.
    player->Rest(1);
    Command<&MPlayerController::SetBattleUI>();
    EXPECT_LT(view.span, 7) << "the next battle begins with the normal view";
}

TEST_F(Playing, OnlyABattleLetsTrainersDissolveNearTheCamera) {
    const engine::Figure& body = *Trainer().GetObject().Get<engine::Figure>(engine::Where::Children);
    const SceneObject& name = *ChildAt(Trainer().GetObject(), "Internal Components/Name");
    EXPECT_FALSE(body.yieldsToCamera);
    EXPECT_TRUE(name.IsActive());
    Command<&MPlayerController::SetBattleUI>();
    EXPECT_TRUE(body.yieldsToCamera);
    EXPECT_FALSE(name.IsActive()) << "it would hang in the air";
    // A conversation during a battle makes the body solid again but keeps the name hidden. Its end
    // has to restore the state of the battle, not that of peace.
    Trainer().OnStartConversationAnimation(nullptr);
    EXPECT_FALSE(body.yieldsToCamera || name.IsActive());
    Trainer().OnEndConversationAnimation(nullptr);
    EXPECT_TRUE(body.yieldsToCamera);
    EXPECT_FALSE(name.IsActive());
    Command<&MPlayerController::ClearBattleUI>(false);
    EXPECT_TRUE(body.yieldsToCamera) << "the camera still looks at the companion";
    // The camera sets off four seconds after the end and takes a moment to move away, so the body
    // still yields at 4.25 seconds and no longer at 4.75.
    player->Rest(4);
    EXPECT_TRUE(body.yieldsToCamera) << "the camera sets off";
    player->Rest(0.5);
    EXPECT_FALSE(body.yieldsToCamera);
    EXPECT_TRUE(name.IsActive());

    Command<&MPlayerController::SetBattleUI>();
    // This trainer appears after the battle has begun, so the first SetBattleUI cannot have
    // reached its figure. The one sent for the next round has to include it.
    SpawnAtServer("templates/Trainer", {424, 2, 467});
    player->Rest(0.25);
    const auto trainers = game->scenes.FindAll<MPlayerController>();
    ASSERT_EQ(trainers.size(), 2u);
    Command<&MPlayerController::SetBattleUI>();  // each round sends it
    for (const Ref<MPlayerController>& each : trainers)
        EXPECT_TRUE(each->GetObject().Get<engine::Figure>(engine::Where::Children)->yieldsToCamera) << each->Name();
}

TEST_F(Playing, ExperienceFillsTheBarAndANewLevelIsShown) {
    // A level begins at its cube: 27 for level 3 and 64 for level 4, so 63 is 36 of 37 points on
    // the way. Zero and negative values stay at level 1 with an empty bar. The largest int32 gives
    // level 1290, and since the cube of 1291 no longer fits the type, the bar is full.
    for (const auto& [exp, level, share] :
         {std::tuple(63, "3", 36 / 37.0f), {0, "1", 0}, {INT32_MIN, "1", 0}, {INT32_MAX, "1290", 1}}) {
        Command<&MPlayerController::UpdateCompanionExp>(exp, false);
        EXPECT_EQ(player->Read("Companion/companionLevelText"), level);
        EXPECT_FLOAT_EQ(Bar("Companion/expSlider"), share);
    }
    const std::string gains = "levelUpPanel/RewardItem/";
    // Two cubed is 8, so this is the rise to level 2, which brings a new move.
    Command<&MPlayerController::UpdateCompanionExp>(8, true);
    player->WaitFor("the new move", [&] { return player->Sees(gains + "New Move"); });
    Command<&MPlayerController::UpdateCompanionExp>(64, true);
    player->Rest(1.5);
    std::vector<std::string> texts;
    for (const auto& label : player->At("levelUpPanel").GetAll<engine::TextLabel>(engine::Where::Children))
        texts.push_back(label->text);
    // The list is complete, so it also shows that the label of the new move from the rise before
    // is gone. The 4 is the cube root of 64.
    EXPECT_THAT(texts, ElementsAre("4", "Level up!", "+4.0 ATK", "+1.0 DEF", "+40.0 HP", "+40.0 MP"));
    EXPECT_EQ(player->At("levelUpPanel").Get<engine::Rectangle>()->anchoredPosition.x, -148);
    gameServer->scenes.FindByName("Sprig")->Get<GrovlinController>()->AddExp(8);
    player->Rest(3);
    // The points stay as they were while the maximum grows by a tenth, so a full bar falls to 1 /
    // 1.1, about 0.91.
    EXPECT_NEAR(Bar("Companion/Health"), 1 / 1.1f, 0.01f) << "the new level has raised the maximum";

    const Ref<SceneObject> pool = ChildAt(Trainer().GetObject(), "SpherePool");
    // Switched off, also on inactive spheres, to show that a sphere taken from the pool gets its
    // image switched on again.
    for (const auto& image : pool->GetAll<engine::Image>(engine::Where::Children, engine::Inactive::Include))
        image->SetEnabled(false);
    int arrived = 0;
    const Subscription listening = Trainer().OnFloatingSpheresReceived.Subscribe([&] { ++arrived; });
    Trainer().SendFloatingSpheresToCompanionExpUI(game->scenes.FindByName("Guide"));
    player->Rest(1.5);
    EXPECT_TRUE(player->Sees("Sphere"));
    EXPECT_TRUE(player->At("Sphere").Get<engine::Image>()->IsEnabled());
    player->Rest(3);
    // Ten spheres report their arrival, and the next check finds twenty in the pool, so those that
    // flew have been put back.
    EXPECT_EQ(arrived, 10);
    EXPECT_EQ(pool->GetTransform().ChildCount(), 20u);
    EXPECT_FALSE(player->Sees("levelUpPanel"));
}

TEST_F(Playing, NewsWaitsUntilThePlayerHasTimeForIt) {
    // Waits for the text and checks in the same moment that no panel, dark screen or battle
    // competes with it.
    const auto waitFor = [&](const char* news) {
        player->WaitFor(news, [&] { return player->Read("Alert") == news; });
        EXPECT_FALSE(player->Sees("levelUpPanel") || player->Sees("Fade") || Trainer().isInBattle()) << news;
    };
    // Nine seconds pass without a word. The hint for a player who does nothing comes after that.
    player->Rest(9);
    EXPECT_EQ(player->Read("Alert"), "");
    waitFor("Lost? Ask the guide.");

    GrovlinController& sprig = *gameServer->scenes.FindByName("Sprig")->Get<GrovlinController>();
    Story().Set("main.progress", int64_t{3});
    // The two gains lead past 27 and then past 64, the starts of levels 3 and 4, so the level
    // panel appears twice. The news has to wait until it has closed.
    sprig.AddExp(27);
    player->Rest(3);
    sprig.AddExp(64);
    waitFor("The guide has news for you");

    Command<&MPlayerController::SetBattleUI>();
    Trainer().Announce("Victory");
    // Much longer than a text needs to appear in peace, so the empty Alert shows that the battle
    // holds it back.
    player->Rest(6);
    EXPECT_EQ(player->Read("Alert"), "");
    Command<&MPlayerController::ClearBattleUI>(false);
    waitFor("Victory");

    Trainer().Announce("Comfort");
    // The death darkens the screen, and waitFor checks that the text does not come before the
    // screen is bright again.
    Command<&MPlayerController::CompanionDied>(Vector3(424, 2, 465));
    waitFor("Comfort");

    // The repeated First is taken once. It is still there after 3.8 seconds, Second has replaced
    // it at 4.2, and at 8.2 that is gone too, so a text stays for about four seconds.
    for (const char* news : {"First", "First", "Second"}) Trainer().Announce(news);
    waitFor("First");
    player->Rest(3.8);
    EXPECT_EQ(player->Read("Alert"), "First");
    player->Rest(0.4);
    EXPECT_EQ(player->Read("Alert"), "Second");
    player->Rest(4);
    EXPECT_EQ(player->Read("Alert"), "");

    // A conversation makes earlier news out of date: six seconds after its end, the text is not
    // there and does not come back.
    Trainer().Announce("Old news");
    player->TalkTo("Guide");
    player->Press("Dialogue/Response 2");
    player->Rest(6);
    EXPECT_FALSE(player->Sees("Dialogue"));
    EXPECT_EQ(player->Read("Alert"), "");
}

TEST_F(Playing, AChestGivesAllItsItemsAndTheBagDescribesThem) {
    player->Press("mobileCanvas/Bag");
    EXPECT_EQ(player->Read("InventoryManager/Panel/Items/Empty"), "Your bag is empty.");
    player->Press("InventoryManager/Panel/Close/Key");
    ChestItems& chest = game->Create("Chest").Add<ChestItems>();
    // Equal limits make the random amount certain, here two of each item.
    for (const char* id : {"apple1", "hpbooster", "brokenchestarmor", "riddle", "gem1"})
        chest.items.push_back({.id = id, .name = id, .minAmount = 2, .maxAmount = 2});
    // Fills the list from five entries up to twelve with seven of 200 coins. That is two more than
    // the ten rows of the display, but the claim must still give them all: 10 coins from the start
    // and 7 * 200 make 1,410.
    chest.items.resize(12, {.id = "coin1", .name = "Coins", .minAmount = 200, .maxAmount = 200, .amount = 200});
    FindOne<ChestController>(*game)->OpenChest(chest);
    const auto rows =
        player->At("ChestController/NewItemOverlay/Result").GetAll<engine::TextLabel>(engine::Where::Children);
    ASSERT_EQ(rows.size(), 10u);
    EXPECT_EQ(rows[1]->text, "hpbooster (2)");
    EXPECT_THAT(TakeProblems(), ElementsAre("Trying to show more items than the maximum allowed!"));
    player->Press("ChestController/NewItemOverlay/Claim");
    // Claims a second time without the button. The coins below show that the chest gives its items
    // once.
    FindOne<ChestController>(*game)->ClaimItems();
    player->Rest(6);
    EXPECT_EQ(player->Read("Trainer/coinsText"), "1,410");

    const std::string slots = "InventoryManager/Panel/Items/Grid/Slot ", details = "InventoryManager/Panel/Details/";
    player->Press("mobileCanvas/Bag");
    // The five items take slots 0 to 4.
    EXPECT_FALSE(player->Sees(slots + "5")) << "coins have no slot";
    EXPECT_FALSE(player->Sees("InventoryManager/Panel/Items/Empty"));
    const std::array<std::string, 4> kinds[] = {
        {"1", "HP Booster", "UseButton", "This item cannot be used yet..."},
        {"2", "Broken Chest Armor", "EquipButton", "You can't equip this item yet..."},
        {"3", "Unknown Item", "CraftButton", "You can't craft with this item yet..."}};
    for (const auto& [slot, name, button, notice] : kinds) {
        player->Press(slots + slot);
        EXPECT_EQ(player->Read(details + "Text"), name);
        EXPECT_TRUE(player->Sees(slots + slot + "/Focus") && !player->Sees(slots + "0/Focus"));
        player->Press(details + "Item Info/" + button);
        EXPECT_EQ(Line(), notice);
    }
    // The game has no description for the item in this slot, so it appears as Unknown Item with
    // the default picture.
    EXPECT_EQ(Picture(slots + "3/GradeFrame/ItemIcon"), "default");
    player->Press(slots + "0");
    // Using an apple closes the bag, so it has to be opened again for the next one. The details
    // keep showing the apple after the last is eaten, which makes the press below possible.
    for (int apples = 2; apples > 0; --apples) {
        player->Press(details + "Item Info/UseButton");
        player->Rest(0.5);
        player->Press("mobileCanvas/Bag");
    }
    player->Press(details + "Item Info/UseButton");
    EXPECT_EQ(Line(), "This item is out of stock...");
    // The line is still there after 1.2 seconds and gone after 1.9.
    player->Rest(1.2);
    EXPECT_NE(Line(), "");
    player->Rest(0.7);
    EXPECT_EQ(Line(), "");
    // An id that is not in the bag closes the details and leaves nothing to use, so UseItem
    // answers with a notice.
    FindOne<InventoryManager>(*game)->SetFocusedItem("lost");
    EXPECT_FALSE(player->Sees("InventoryManager/Panel/Details"));
    FindOne<InventoryManager>(*game)->UseItem();
    EXPECT_EQ(Line(), "This item is not in your inventory...");

    // From 1,410 coins this takes 1,415 and leaves -5. The display follows the count below zero.
    Command<&MPlayerController::TakeItemSuccess>("coin1", "", -1415, false);
    EXPECT_EQ(player->Read("Trainer/coinsText"), "-5");
    // Taking this from -5 would leave the range of int32. The count stops at the smallest value
    // and does not wrap round to a positive one.
    Command<&MPlayerController::TakeItemSuccess>("coin1", "", INT32_MIN, false);
    EXPECT_EQ(player->Read("Trainer/coinsText"), "-2,147,483,648");
}

TEST_F(Playing, TheShopkeeperGreetsTrainersAndIsSolid) {
    const engine::AnimalController& keeper = *game->scenes.FindByName("Shopkeeper")->Get<engine::AnimalController>();
    const Vector2 place = player->PlaceOf("Shopkeeper");
    // Still too far away for a greeting. The next walk brings the trainer near enough.
    player->FollowTheRoadTo({440, 467});
    EXPECT_FALSE(keeper.PlayingMode());
    player->WalkTo({448, 473});
    EXPECT_TRUE(keeper.PlayingMode());
    // The shopkeeper's body keeps the trainer from coming within 0.4 metres, so the walk runs out
    // of time.
    EXPECT_THROW(player->WalkTo(place, 0.4f), TimeoutException);
    // The search for a way round may have led to another greeting, and the keys are still held.
    player->WalkTo(player->PlaceOf("Trainer"));
    // Long enough for the last greeting to end while the trainer stands still.
    player->Rest(4);
    EXPECT_FALSE(keeper.PlayingMode());
}

TEST_F(Playing, CoinsAreTakenAutomaticallyAndOtherItemsWithTheButton) {
    SpawnAtServer("templates/Coins", {424, 2.2f, 465}).Get<GrovlinItem>()->amount = 4;
    // The gems lie 0.4 metres apart, so both are in reach from one place.
    for (const float z : {464.8f, 465.2f}) SpawnAtServer("templates/Gem", {428, 2.2f, z});
    std::set<std::string> sounds;
    const Subscription listening = Trainer().OnLocalCoinPickup.Subscribe([&] {
        // Gathered at the moment of the pickup, since a short sound may have ended by the time the
        // walk is over.
        for (const auto& each : Trainer().GetObject().Get<engine::AudioSource>()->Playbacks())
            sounds.insert(each.clip->Name());
    });
    player->WalkTo({424.5f, 465});
    player->WaitToRead("Trainer/coinsText", "14");
    EXPECT_THAT(sounds, testing::Contains("coin"));
    EXPECT_FALSE(player->Sees("mobileCanvas/takeItemButton") || player->Sees("NotificationManager/ItemNotif"));
    player->WalkTo({428, 465});
    for (const char* gems : {"1", "2"}) {
        // A battle hides the button although a gem is in reach, and its end brings the button
        // back. The second round shows that taking one gem leaves the button for the other.
        Command<&MPlayerController::SetBattleUI>();
        EXPECT_FALSE(player->Sees("mobileCanvas/takeItemButton"));
        Command<&MPlayerController::ClearBattleUI>(false);
        player->Press("mobileCanvas/takeItemButton");
        player->WaitToRead("Trainer/gemsText", gems);
    }
    EXPECT_FALSE(player->Sees("mobileCanvas/takeItemButton"));
    player->Press("mobileCanvas/Feed");
    EXPECT_EQ(Line(), "You have no apple...");

    // Adds the quest notice, and the command below adds the level panel, while the notice of the
    // last gem is still showing.
    Story().SetQuestState("First Steps", "Active");
    Command<&MPlayerController::UpdateCompanionExp>(64, true);
    player->Rest(1);
    const auto notices = [&] {
        // The bools add up as numbers, so 3 means that the three notices are visible together and
        // 0 that none is left.
        return player->Sees("levelUpPanel") + player->Sees("NotificationManager/ItemNotif") +
               player->Sees("NotificationManager/QuestNotif");
    };
    EXPECT_EQ(notices(), 3);
    player->Press("mobileCanvas/Bag");
    EXPECT_EQ(notices(), 0) << "they would cover the items";
}

TEST_F(Playing, TheGuideAcceptsAnAppleThatThePlayerHasAlready) {
    // The apple is in the bag before the quest begins. No later pickup can complete the quest, so
    // the guide has to look into the bag.
    Command<&MPlayerController::TakeItemSuccess>("apple1", "Apple", 1, false);
    player->TalkTo("Guide");
    player->Press("Dialogue/Response 1");
    EXPECT_THAT(player->Read("Dialogue/Speech/Text"), testing::StartsWith("Well done"));
    EXPECT_EQ(player->Read("NotificationManager/QuestNotif/Text_Title"), "Quest Completed!");
}

TEST_F(Playing, RefusedItemsCanBeTakenOnceThereIsRoom) {
    GrovlinItem& gem = *SpawnAtServer("templates/Gem", {424, 2.2f, 465}).Get<GrovlinItem>();
    GrovlinItem& coins = *SpawnAtServer("templates/Coins", {424, 2.2f, 465}).Get<GrovlinItem>();
    coins.amount = 4;
    // An id of 8000 letters does not fit into the stored record, so the server refuses both items
    // and reports the two problems that the end of the test expects.
    gem.itemId = coins.itemId = std::string(8000, 'x');
    player->WalkTo({424, 465});
    player->Press("mobileCanvas/takeItemButton");
    player->WaitFor("the refusal", [&] { return Line() == "There is no room for this."; });
    EXPECT_FALSE(player->Sees("mobileCanvas/takeItemButton"));
    // With ids that fit, the same objects can be taken. The refusal must not have marked them as
    // gone.
    gem.itemId = "gem1";
    coins.itemId = "coin1";
    player->Press("mobileCanvas/takeItemButton");
    player->WaitToRead("Trainer/gemsText", "1");
    // Coins are taken when the trainer comes near them, so the trainer has to leave and return for
    // a second attempt.
    player->WalkTo({430, 465});
    player->Rest(1.5);
    player->WalkTo({424, 465});
    player->WaitToRead("Trainer/coinsText", "14");
    EXPECT_THAT(TakeProblems(),
                ElementsAre(testing::HasSubstr("is full, not storing"), testing::HasSubstr("is full, not storing")));
}

TEST_F(Playing, TheTrainerIsMovedOnlyWhileTheScreenIsDark) {
    Command<&MPlayerController::CompanionDied>(Vector3(338, 0, 270));
    // Makes 2.55 seconds with the command's own quarter, when the screen is about half dark.
    player->Rest(2.3);
    EXPECT_NEAR(player->At("Fade").Get<engine::Image>()->color.a, 0.5f, 0.06f);
    player->Rest(2.6);
    engine::Buttons<engine::Key>& keys = game->Get<engine::Input>().keys;
    keys.Report(engine::Key::S, true);  // just before the trainer is placed, so that it is still turning
    player->Rest(4.9);
    // About ten seconds after the command and with the key held for 4.9 of them, the trainer is
    // still exactly where the server said, because keys have no effect in the dark.
    EXPECT_EQ(player->PlaceOf("Trainer"), Vector2(338, 270));
    EXPECT_NEAR(Trainer().GetTransform().EulerAngles().y, 90, 0.1f);
    EXPECT_TRUE(player->Sees("Fade"));
    player->Rest(1);
    EXPECT_FALSE(player->Sees("Fade"));
    EXPECT_LT(player->PlaceOf("Trainer").x, 337) << "the trainer can walk again";
    keys.Report(engine::Key::S, false);
    EXPECT_EQ(Told("Companion spawn completed"), 2u);

    SceneObject& hill = game->Create("The Hill");
    hill.GetTransform().SetPosition({420, 2, 465});
    // Refers into the list of conditions, so no further condition may be added while entry is in
    // use.
    GvlGeneralConditions::Entry& entry = hill.Add<GvlGeneralConditions>().conditions.emplace_back();
    // The player starts with 10 coins, so this holds as soon as the arrival has the place's
    // conditions checked.
    entry.condition = "HasCoin(10)";
    bool hasHeld = false;
    const Subscription listening = entry.onTrue.Subscribe([&] { hasHeld = true; });
    Trainer().TransportTo(hill);
    player->Rest(5.6);
    EXPECT_TRUE(hasHeld);
    // The trainer arrives about three metres beside the hill and not inside it: the hill is at
    // (420, 465), the trainer near (420, 468).
    EXPECT_LT(glm::distance(player->PlaceOf("Trainer"), Vector2(420, 468)), 0.7f);
    EXPECT_EQ(Told("[server] relocating companion"), 1u);
    EXPECT_EQ(Told("var#Alert"), 0u);
}

TEST_F(Playing, ALongNoticeStaysLongEnoughToRead) {
    Trainer().Notify("You have no apple...");
    EXPECT_EQ(Line(), "You have no apple...");
    const std::string warning = "This account is open twice: close the other window.";
    Trainer().Notify(warning);
    // The short notice floats as a line, while the long one goes to Alert and is still there after
    // five seconds, longer than the four that a short piece of news stays.
    player->Rest(5);
    EXPECT_EQ(player->Read("Alert"), warning);
}

TEST_F(Playing, ANoticeCanBeReadWhileItsKeyIsPressedAgainAndAgain) {
    const std::string refusal = "No Grovlin to attack nearby...";
    Trainer().Notify("You have no apple...");
    // A repeated notice takes the place of the line before it, so one line is left, and its full
    // opacity shows that its time starts anew.
    for (int i = 0; i < 5; ++i) {
        Trainer().Notify(refusal);
        player->Rest(0.1);
        const auto lines = player->At("Notifications").GetAll<engine::TextLabel>(engine::Where::Children);
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_EQ(lines[0]->text, refusal);
        EXPECT_EQ(lines[0]->color.a, 1);
    }
    // Counts from the last repetition: the line is still there after 2.6 seconds and gone after
    // 3.6.
    player->Rest(2.5);
    EXPECT_EQ(Line(), refusal);
    player->Rest(1);
    EXPECT_EQ(Line(), "");

    Trainer().Notify(refusal);
    Command<&MPlayerController::SetBattleUI>();
    // The start of a battle clears the floating lines. A further SetBattleUI in the same battle is
    // a new round and must leave them.
    EXPECT_EQ(player->At("Notifications").Get<engine::TextLabel>(engine::Where::Children), nullptr);
    Trainer().Notify(refusal);
    Command<&MPlayerController::SetBattleUI>();
    EXPECT_EQ(Line(), refusal) << "the next round of the same battle";
}

TEST_F(Playing, ACompanionsReturnClosesBagChestAndConversation) {
    ChestItems& chest = game->Create("Chest").Add<ChestItems>();
    const std::pair<const char*, std::function<void()>> screens[] = {
        {"Dialogue", [&] { player->TalkTo("Guide"); }},
        {"InventoryManager/Panel", [&] { player->Press("mobileCanvas/Bag"); }},
        {"ChestController/NewItemOverlay", [&] { FindOne<ChestController>(*game)->OpenChest(chest); }}};
    // An open screen hides the mobile canvas, so the player could not act. The assignment has to
    // close whichever is open and bring the canvas back, even when the companion is the one the
    // trainer has already.
    for (const auto& [screen, open] : screens) {
        open();
        EXPECT_TRUE(player->Sees(screen) && !player->Sees("mobileCanvas")) << screen;
        Command<&MPlayerController::AssignCompanion>(gameServer->scenes.FindByName("Sprig"));
        EXPECT_TRUE(!player->Sees(screen) && player->Sees("mobileCanvas")) << screen;
    }
}

TEST_F(Playing, TheTrainerCanTakeOverACompanionAndReturnIt) {
    const Ref<TessarySync> atClient = Trainer().companion->Get<TessarySync>();
    Ref<TessarySync> atServer;
    // The two sides hold different objects for the same companion, so the one at the server is
    // found by its template id. This relies on there being one object of that template.
    for (const Ref<TessarySync>& sync : gameServer->scenes.FindAll<TessarySync>())
        if (sync->AssetId() == atClient->AssetId()) atServer = sync;
    ASSERT_TRUE(atServer);
    // Set on both sides, because the authority goes from the server to the client and back again.
    for (const auto& sync : {atClient, atServer}) sync->authorityTransferType = AuthorityTransferType::Stealing;

    // The client does not hold the authority yet, so the attempt is repeated: twice within a
    // second and a half.
    Trainer().AbandonCompanionAuthority();
    player->Rest(1.5);
    EXPECT_EQ(Told("trying Abandoning companion authority..."), 2u) << "it has nothing to give yet";

    Trainer().RequestCompanionAuthority();
    player->Rest(2);
    EXPECT_TRUE(atClient->HasStateAuthority()) << "the request has ended the attempts to abandon";
    EXPECT_FALSE(atServer->HasStateAuthority());
    // The change of authority must not loosen the tie between the companion and its trainer.
    EXPECT_EQ(Trainer().companion->Get<GrovlinController>()->player.OrNull(), &Trainer().GetObject());

    Trainer().AbandonCompanionAuthority();
    player->Rest(1);
    EXPECT_TRUE(atServer->HasStateAuthority());
    EXPECT_FALSE(atClient->HasStateAuthority());
}

TEST_F(Playing, LuaCanChangeStoredQuestVariables) {
    // The chunks run in this order and build on each other: 3.9 is added to [1,2] as 3, which
    // gives the three entries that the next chunk counts. The three pcalls joined by "or" give
    // False just when all of the calls fail.
    const std::pair<const char*, const char*> chunks[] = {
        {"Variable.list = '[1,2]'; Add('list', 3.9); return Variable.list", "[1,2,3]"},
        {"return Contains('list', 3) and not Contains('list', 4) and Len(Variable.list)", "3"},
        {"return HasCoin(10) and not HasCoin(10.5) and not HasItem('apple1', 0) and ItemCount('coin1')", "10"},
        {"return GetCompanionLevel()", "1"},
        {"return (pcall(Add, 'PlayerName', 1)) or (pcall(Len, 'null')) or (pcall(Rotate, 'Nobody', 'Guide'))", "False"},
        {"Variable.seen = true; for i = 1, 30 do Add('list', 100) end; return Contains('seen', 1)", "False"}};
    for (const auto& [chunk, result] : chunks) EXPECT_EQ(engine::LuaText(Story().Run(chunk)), result) << chunk;
    Story().Run("Rotate('Guide', 'Shopkeeper')");
    EXPECT_NEAR(game->scenes.FindByName("Guide")->GetTransform().EulerAngles().y, 200, 0.01f);
    EXPECT_THAT(TakeProblems(),
                testing::IsSupersetOf({HasSubstr("var#list is too long"), HasSubstr("Variable seen is not a list")}));
    // The first condition is false and adds nothing. The second is true and adds one, so
    // main.progress is 1 after the next sign-in.
    Trainer().IncrementMainProgress("1 > 2");
    Trainer().IncrementMainProgress("Variable.seen");
    // Values whose type could get lost in storage: a fraction, a number beyond int32, texts that
    // look like a number or a time, an empty text and no value at all.
    const std::pair<const char*, engine::LuaValue> kept[] = {{"half", 12.5},  {"much", int64_t{3'000'000'000}},
                                                             {"code", "007"}, {"time", "12:30"},
                                                             {"none", ""},    {"chest", {}}};
    for (const auto& [name, value] : kept) Story().Set(name, value);
    // The changes have to reach the server before this player is replaced.
    player->Rest(0.5);

    // Starts the player anew, so what is read from here on comes from the server's record and not
    // from memory.
    StartPlayer();
    player->SignIn();
    // The entries 1, 2 and 3 and fourteen of the thirty hundreds fitted. The text of these 17 has
    // 63 characters, and one more hundred would make it 67.
    EXPECT_EQ(Story().Run("return Len(Variable.list)"), engine::LuaValue(int64_t{17}));
    EXPECT_EQ(Story().Get("seen"), engine::LuaValue(true));
    for (const auto& [name, value] : kept) EXPECT_EQ(Story().Get(name), value) << name;
    EXPECT_EQ(Story().Get("main.progress"), engine::LuaValue(int64_t{1}));
    Trainer().SetQuestVariable("quest#First Steps", "Grantable");
    // Without the name of a quest there is nothing to set, and First Steps keeps its state.
    Trainer().SetQuestVariable("quest", "Active");
    EXPECT_EQ(Story().QuestState("First Steps"), "Grantable");
    // "Done" is not a known state, so the quest falls back to Unassigned.
    Trainer().SetQuestVariable("quest#First Steps", "Done");
    EXPECT_EQ(Story().QuestState("First Steps"), "Unassigned");
}

TEST_F(Playing, TheLatestQuestIsOnThePlateAlsoAfterTheNextSignIn) {
    const auto onPlate = [&] { return player->Read("mobileCanvas/Quest Tracker/Text_Title"); };
    // The plate follows the latest change of an accepted quest, so a quest that is merely
    // Grantable does not displace Green Leaves. When The Lost Armor is finished, the plate goes
    // back to New Places and not to Green Leaves, which began after it.
    for (const auto& [quest, state, shown] : {std::tuple("New Places", "Active", "New Places"),
                                              {"The Lost Armor", "Active", "The Lost Armor"},
                                              {"Green Leaves", "Active", "Green Leaves"},
                                              {"First Steps", "Grantable", "Green Leaves"},
                                              {"The Lost Armor", "ReturnToNPC", "The Lost Armor"},
                                              {"The Lost Armor", "Success", "New Places"}}) {
        Story().SetQuestState(quest, state);
        player->Rest(0.5);
        EXPECT_EQ(onPlate(), shown) << quest << " " << state;
    }
    StartPlayer();
    player->SignIn();
    EXPECT_EQ(onPlate(), "New Places");
}

TEST_F(Playing, APlaceWhereThePlayerSignsInIsStoredAsVisited) {
    Story().SetQuestState("New Places", "Active");
    player->Rest(0.5);
    PlayerRecord& record = *FindOne<PlayerHandler>(*gameServer)->playerInfo.Find("mira@example.com");
    StartPlayer();
    // Changed between the restart and the sign-in, so the player appears inside a place without
    // having walked into it.
    record.SetPosition({499, 0.92f, 513});
    player->SignIn();
    player->Rest(1.5);
    EXPECT_EQ(record.Value(PlayerRecord::Quests, "var#places"), "[1]");
}

/// The player's scene alone.
using Offline = PlayTest;

TEST_F(Offline, BrokenConditionsDoNotAffectOthers) {
    StartPlayer();
    std::string heard;
    Subscriptions listening;
    auto& conditions = game->Create("Observer").Add<GvlConditionObserver>().conditions;
    // The first text does not parse, and the second changes a list where a test is expected. The
    // third must work in spite of both.
    for (const char* text : {"not (", "Add('list', 1)", "Variable.score == 5"})
        conditions.emplace_back().condition = text;
    conditions.back().delay = 1;
    listening.Listen(conditions.back().events, [&] { heard += "+"; });
    listening.Listen(conditions.back().onFalse, [&] { heard += "-"; });
    engine::Dialogue& story = game->Get<engine::Dialogue>();
    story.Set("list", std::string("[]"));
    player->Rest(0.1);
    GvlDialogueSync& sync = *FindOne<GvlDialogueSync>(*game);
    // Until TrackQuestVariables has been called, running the conditions must raise nothing, since
    // the variables do not have their stored values yet.
    sync.ExecuteConditions();
    player->Rest(0.1);
    EXPECT_EQ(heard, "") << "the story is not restored yet";
    sync.TrackQuestVariables();
    story.Set("score", int64_t{5});
    story.Set("other", true);
    story.Set("Alert", true);
    EXPECT_EQ(heard, "");
    // The delay applies to events and not to onFalse: the minus is there after half a second, the
    // pluses come once the full second has passed.
    player->Rest(0.5);
    EXPECT_EQ(heard, "-");
    player->Rest(0.6);
    EXPECT_EQ(heard, "-++");
    sync.ExecuteConditions();
    // Pausing drops the delayed event that the line above has started, so the text stays the same
    // although more than a second passes.
    sync.PauseTracking();
    player->Rest(1.1);
    EXPECT_EQ(heard, "-++");

    heard.clear();
    sync.TrackQuestVariables();
    // Twenty more entries can make the list move its elements. The delayed events of the older
    // condition must still reach their listener.
    for (int i = 0; i < 20; ++i) conditions.emplace_back().condition = "true";  // while the others are delayed
    listening.Listen(conditions.back().events, [&] { heard += "new"; });
    sync.ExecuteConditions();
    player->Rest(0.5);
    EXPECT_EQ(heard, "new");
    player->Rest(0.6);
    EXPECT_EQ(heard, "new++");
    // One problem in all, though the conditions have been run several times, so the report is not
    // repeated with each run.
    EXPECT_EQ(TakeProblems().size(), 1u);
}

TEST_F(Offline, AFarCompanionIsBroughtBackToItsTrainer) {
    StartPlayer();
    SceneObject& companion = game->Create("Companion");
    // The companion is put together by hand, with its sync and its animal switched off, so that
    // what moves it here is the check under test.
    companion.Add<TessarySync>().SetEnabled(false);
    companion.Add<engine::Animator>().Add("State", int32_t{0});
    companion.Add<engine::AnimalController>().SetEnabled(false);
    companion.Add<GrovlinController>();
    Trainer().companion = companion;
    const Vector3 home(420, 1.95f, 465);
    // In height 6 metres bring the companion back and 4 do not. Along x 51 metres do, while 60
    // along z do not.
    for (const auto& [apart, isFetched] :
         {std::pair(Vector3(0, 6, 0), true), {{0, 4, 0}, false}, {{51, 0, 0}, true}, {{0, 0, 60}, false}}) {
        companion.GetTransform().SetPosition(home + apart);
        companion.Get<engine::AnimalController>()->SetGrounded(true);
        player->Rest(2.6);
        // A companion that is fetched appears five metres from home along z, whatever its distance
        // was. The others stay where the test has put them.
        const Vector3 expected = home + (isFetched ? Vector3(0, 0, -5) : apart);
        EXPECT_LT(glm::distance(companion.GetTransform().Position(), expected), 0.2f) << ToText(apart);
    }
    TakeProblems();  // it has no template, and so takes no commands
}

TEST_F(Offline, AMovesSoundsAreShuffledAndItsButtonCoolsDown) {
    StartPlayer();
    BattleNotificationsManager& banners = *FindOne<BattleNotificationsManager>(*game);
    // Three plays must bring the three different sounds, in whatever order, five times over. A
    // free random choice would soon repeat one within a cycle.
    for (int cycle = 0; cycle < 5; ++cycle) {
        std::set<std::string> played;
        for (int i = 0; i < 3; ++i) {
            banners.ShowNotification("", "", "Tackle");
            const auto playing = banners.GetObject().Get<engine::AudioSource>()->Playbacks();
            // A new banner ends the sound of the one before, so a single playback is left.
            ASSERT_EQ(playing.size(), 1u);
            played.insert(playing[0].clip->Name());
        }
        EXPECT_EQ(played.size(), 3u);
    }
    EXPECT_TRUE(banners.LoadResourceWithCaseVariations<engine::Sprite>("moves/ICONS/Seed Shot"));
    // A missing file gives null and not an exception.
    EXPECT_TRUE(banners.LoadResourceWithCaseVariations<engine::AudioClip>("sfx/New Item") == nullptr);

    // Nobody has signed in here, so the test shows the canvas itself to have a button to click.
    Show(player->At("mobileCanvas"), true);
    SceneObject& shot = player->At("mobileCanvas/Seed Shot");
    const engine::Hands hands(*game, [&] { Frame(); });
    hands.Click(shot);
    player->Rest(1.5);
    EXPECT_TRUE(shot.Get<engine::Button>()->IsUsable()) << "an order that starts no battle costs no time";
    // From here on the order counts as part of a battle, and the button has to cool down after it.
    Trainer().SetBattleUI();
    hands.PointAt(shot);
    hands.Hold(true);
    // While it is held, the button shrinks to 0.95 of its size, and it regains its size after the
    // release.
    player->Rest(0.15);
    EXPECT_FLOAT_EQ(shot.GetTransform().LocalScale().x, 0.95f);
    hands.Hold(false);
    player->Rest(2.5);
    EXPECT_FLOAT_EQ(shot.GetTransform().LocalScale().x, 1);
    // Half of the time is over after 2.5 seconds, so the cooldown takes five. The check 2.6
    // seconds later lies just beyond its end.
    EXPECT_NEAR(ChildAt(shot, "Time Slider")->Get<engine::Slider>()->Value(), 0.5f, 0.03f);
    EXPECT_FALSE(shot.Get<engine::Button>()->IsUsable());
    player->Rest(2.6);
    EXPECT_TRUE(shot.Get<engine::Button>()->IsUsable() && !player->Sees("mobileCanvas/Seed Shot/Time Slider"));
}

using PicturesTest = engine::EngineTest;

TEST_F(PicturesTest, PicturesInSubfoldersAreFoundToo) {
    engine::RegisterExtraClasses();
    for (const char* path : {"Gvl/default", "Gvl/Sprig", "Gvl/forest/Fern", "Gvl/forest/Sprig"})
        WriteContent(path, R"({"class": "OrvelEngine.Sprite"})");
    // Starts the engine again now that the files are written, so that it can find them.
    Restart();
    // The case of letters does not matter, and a path inside the folder works too. The Sprig at
    // the top goes before the one in the subfolder. Part of a name, an empty name and a path that
    // leaves the folder give the default.
    const std::pair<const char*, const char*> cases[] = {
        {"Fern", "forest/Fern"}, {"fern", "forest/Fern"}, {"forest/Fern", "forest/Fern"}, {"Sprig", "Sprig"},
        {"ern", "default"},      {"", "default"},         {"../Gvl/Sprig", "default"}};
    for (const auto& [name, found] : cases)
        EXPECT_EQ(FindPicture(*engine, "Gvl", name), engine->assets.Load<engine::Sprite>(Format("Gvl/{0}", found)))
            << name;
}

}  // namespace
}  // namespace tessary::game
