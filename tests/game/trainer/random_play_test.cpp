/*
 * Plays the game with seeded random deeds and failures, then checks that it still works. Play runs
 * drawn deeds and troubles through Do until time is up or a check fails. CheckThatPlayGoesOn then
 * lifts the troubles, tries the guide and a fight, and compares bag and texts across a restart.
 * The player and the hands run their frames through RunFrame, which throws Boredom once boredAt_
 * has passed; Do catches it.
 */
#include "core/client_core.h"
#include "engine_extras/input.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/text_label.h"
#include "foundation/random.h"
#include "foundation/settings/prefs.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"
#include "game/level.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/damageable.h"
#include "tests/game/trainer/play_fixture.h"
#include "tests/support/seed_count.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "wire/transports/transport_conditioner.h"

namespace tessary::game {
namespace {

using engine::Key;
using engine::Ref;
using engine::SceneObject;

constexpr double secondsOfPlay = 120, secondsOfQuiet = 15;
constexpr const char* screens[] = {"Dialogue", "InventoryManager/Panel", "ChestController/NewItemOverlay"};
// Play holds or releases one of the first four by index, so W, A, S and D must stay in front.
// CheckThatPlayGoesOn releases just the keys listed here, so a key that a deed presses has to be
// among them.
constexpr Key keys[] = {Key::W, Key::A, Key::S, Key::D, Key::Digit1, Key::Digit2, Key::Digit3, Key::Q,
                        Key::F, Key::B, Key::T, Key::E, Key::Space,  Key::Return, Key::Escape, Key::Tab};

/// A player who mixes purposeful play with random keys and clicks, while anything may fail at any moment. Each seed
/// plays half of the deeds and half of the troubles.
class RandomPlay : public PlayTest, public testing::WithParamInterface<int> {
protected:
    void Play() {
        if (Draw(2) == 0) RememberAnAccount();
        StartGameServer();
        Enter();
        // Drawn once for the whole run: 9 of the 18 deeds here, and 4 of the 8 troubles below.
        const auto deeds = DrawHalf({
            [&] { StrikeKeys(); },
            [&] { Input().keys.Report(keys[Draw(4)], Draw(2) == 0); },
            [&] { hands_->Click(Vector2(Draw(960), Draw(540))); },
            [&] { ClickAControl(); },
            [&] { player->LookTowards(Somewhere()); },
            [&] { player->WalkTo(Somewhere()); },
            [&] { player->TalkTo(Draw(2) == 0 ? "Guide" : "Shopkeeper"); },
            [&] { player->TalkThrough(Draw(2) == 0 ? "Guide" : "Shopkeeper", Draw(3) + 1); },
            [&] { player->Press("mobileCanvas/Bag"); },
            [&] { player->OpenTheChest(); },
            [&] { player->Attack(); },
            [&] { player->FollowTheRoadTo(SomeFoe().place); },
            [&] { player->Fight(SomeFoe()); },
            [&] { player->PickUpTheDrop(); },
            [&] { SlideIntoTheTree(); },
            [&] { player->Feed(); },
            [&] { StrikeDown(/*isWild*/ false); },
            [&] { StrikeDown(/*isWild*/ true); },
        });
        const auto troubles = DrawHalf({
            [&] { Bridge().Disconnect(); },
            [&] { Lose(Draw(4) * 0.1f); },
            [&] { gameServer = nullptr; },
            [&] { gameServer ? KillGameServer() : StartGameServer(); },
            [&] { Enter(); },
            [&] { services.Answer("PutItem", ScriptedServices::Cut); },
            [&] { services.Answer("InitiateAuth", 500); },
            [&] { services.Hold("InitiateAuth"); },
        });
        // No deed has set boredAt_ yet, so this first sign-in is not cut short.
        player->WaitFor("play", [&] { return TidyUp(); });
        for (const double end = Now() + secondsOfPlay; Now() < end && !HasFailure();) {
            Do(Draw(6) == 0 ? troubles[Draw(troubles.size())] : deeds[Draw(deeds.size())]);
            for (const char* screen : screens)
                EXPECT_FALSE(player->Sees(screen) && player->Sees("mobileCanvas")) << screen;
            if (Draw(4) == 0) services.Mend();
            if (!gameServer && Draw(3) == 0) StartGameServer();
            if (player->Sees("Sign In") && Draw(2) == 0) Do([&] { SignIn(); });
        }
    }

    void CheckThatPlayGoesOn() {
        services.Mend();
        if (!gameServer) StartGameServer();
        Lose(0);
        // A deed cut short by Boredom leaves its keys down, which would disturb the steps below.
        for (const Key key : keys) Input().keys.Report(key, false);
        for (const int32_t button : {0, 1}) Input().mouse.Report(button, false);
        // The last Do left a deadline behind. Without this, RunFrame would throw Boredom out of
        // the waits below, where nothing catches it.
        boredAt_ = std::numeric_limits<double>::max();

        ComeToRest();
        EXPECT_THAT(ShownOverPlay(), testing::IsEmpty());

        // The trainer may be anywhere, so bring it back to the guide.
        Trainer().GetObject().Get<engine::AnimalController>()->Teleport({424, 2, 465});
        player->WalkTo({427, 465});
        player->TalkTo("Guide");
        player->WaitFor("the guide to finish", [&] {
            if (player->Sees("Dialogue")) player->Press("Dialogue/Response 1");
            return !player->Sees("Dialogue");
        });
        // Either outcome counts as an answer: a fight begins or a notification appears. Until then
        // the button is pressed again after each half second of rest.
        player->WaitFor("the answer to an order", [&] {
            player->Press("mobileCanvas/Tackle");
            player->Rest(0.5);
            return Trainer().isInBattle() ||
                   !player->At("Notifications").GetAll<engine::TextLabel>(engine::Where::Children).empty();
        });
        ComeToRest();

        const std::string items = player->LookIntoTheBag().ToString();
        EXPECT_THAT(items, testing::Not(testing::HasSubstr("-")));
        // Both times the texts are read after a look into the bag, so that the two lists are taken
        // at the same point.
        const std::vector<std::string> texts = Texts();
        Enter();
        ComeToRest();
        EXPECT_EQ(player->LookIntoTheBag().ToString(), items);
        EXPECT_EQ(Texts(), texts) << "the record differs from what the player saw";
        // A report may name a creature that was destroyed while the report was in flight.
        EXPECT_THAT(TakeProblems(), testing::Each(testing::AnyOf(testing::HasSubstr("could not upload"),
                                                                 "[AddStat] Failed to find gvl object")));
    }

private:
    struct Boredom {};

    // Returns a number from 0 to bound - 1, so it can index a list of that size. Callers that
    // filter a list first check that something is left.
    int32_t Draw(size_t bound) { return random_.NextInteger(0, static_cast<int32_t>(bound)); }
    double Now() const { return std::chrono::duration<double>(clock->now.time_since_epoch()).count(); }
    engine::Input& Input() const { return game->Get<engine::Input>(); }
    TessaryBridge& Bridge() const { return *game->scenes.FindFirst<TessaryBridge>(); }
    const Foe& SomeFoe() { return foes[Draw(std::size(foes))]; }
    // x runs from 420 to 509 and y from 455 to 479. The braces fix the order of the two draws,
    // which keeps a seed repeatable.
    Vector2 Somewhere() { return {420 + Draw(90), 455 + Draw(25)}; }

    // Shuffles by swapping each place with itself or a later one, then keeps the first half,
    // rounded up: 18 entries leave 9, and 5 would leave 3.
    std::vector<std::function<void()>> DrawHalf(std::vector<std::function<void()>> all) {
        for (size_t i = 0; i < all.size(); ++i) std::swap(all[i], all[i + Draw(all.size() - i)]);
        all.resize((all.size() + 1) / 2);
        return all;
    }

    /// Starts or restarts the player's game.
    void Enter() {
        StartPlayer();
        // Both helpers are built for one game, so a restart replaces them. They run frames through
        // RunFrame, which lets Boredom break into their waits.
        player = std::make_unique<ScriptedPlayer>(*game, [this] { RunFrame(); });
        hands_.emplace(*game, [this] { RunFrame(); });
    }
    void RunFrame() {
        Frame();
        if (Now() > boredAt_) throw Boredom();
    }
    /// Stops the deed after a few seconds, even if it is not finished.
    void Do(const std::function<void()>& deed) {
        boredAt_ = Now() + random_.NextDouble() * 15;
        try {
            deed();
            // Some deeds, such as reporting a key, run no frame themselves. This rest lets the
            // game react and moves the clock on.
            player->Rest(random_.NextDouble());
        } catch (const Boredom&) {
            // The keys and buttons that the deed has pressed stay down.
        }
    }

    /// The player returns with some items and quests, near the guide, the tree, the shop, the chest or wild creatures.
    void RememberAnAccount() {
        constexpr Vector2 places[] = {{424, 465}, {426, 471}, {448, 474}, {458, 468}};
        const Vector2 place = Draw(2) == 0 ? places[Draw(std::size(places))] : SomeFoe().place;
        // With a draw of 2 and just the second title chosen, as Active, the list becomes
        // "var#main.progress:2","var#places:[1]","quest#Green Leaves:Active".
        std::string quests = Format("\"var#main.progress:{0}\",\"var#places:[1]\"", Draw(4));
        for (const std::string_view title : {"New Places", "Green Leaves", "The Lost Armor"})
            if (Draw(2) == 0)
                quests += Format(",\"quest#{0}:{1}\"", title,
                                 std::array{"Grantable", "Active", "ReturnToNPC", "Success"}[Draw(4)]);
        services.AddAccount(email_, "sesame");
        Prefs::SetString("email", email_);
        Prefs::SetString("password", "sesame");
        // The amounts may be zero: 0 to 2 apples, 0 to 19 coins and 0 to 5 leaves. ExperienceOf
        // gets a number from 1 to 12.
        services.AddSnapshot(Format(
            R"({"{0}":{"pos":[{1},2,{2}],"items":["apple1:{3}","coin1:{4}","greenleaf:{5}"],"companion.exp":{6},)"
            R"("quests":[{7}]}})",
            email_, place.x, place.y, Draw(3), Draw(20), Draw(6), ExperienceOf(Draw(12) + 1), quests));
    }
    void SignIn() {
        engine::TextField& address = *player->At("Sign In/Email/emailInput").Get<engine::TextField>();
        if (player->Sees("Sign In/Email")) address.text = email_;
        hands_->Click(player->At("Sign In/connectButton"));
    }
    /// Often taps the same key twice.
    void StrikeKeys() {
        Key key = Key::None;
        for (int32_t count = Draw(6); count >= 0; --count) {
            if (key == Key::None || Draw(2) == 0) key = keys[Draw(std::size(keys))];
            hands_->Press(key);
        }
    }
    void ClickAControl() {
        std::vector<Ref<SceneObject>> controls;
        for (const engine::ScreenElement& element : game->Get<engine::Screen>().LayOut())
            if (element.control) controls.emplace_back(*element.object);
        if (!controls.empty()) hands_->Click(*controls[Draw(controls.size())]);
    }
    void SlideIntoTheTree() {
        player->WalkTo(player->PlaceOf("FruitTree"), 2.5f);
        hands_->Press(Key::Space);
    }
    // Strikes the server's copy, so it does nothing while the server is away. A creature with a
    // spawner counts as wild, one without as not wild.
    void StrikeDown(bool isWild) {
        if (!gameServer) return;
        auto creatures = gameServer->scenes.FindAll<GrovlinController>();
        std::erase_if(creatures, [&](const auto& creature) { return bool(creature->spawner) != isWild; });
        if (creatures.empty()) return;
        creatures[Draw(creatures.size())]->GetObject().Get<engine::Damageable>()->Receive(
            {.modifier = {engine::Stat::Health, engine::StatChange::Subtract, 9999, 9999}});
    }
    // Sets the same drop rate in both directions: 0.3 loses about three in ten, and 0 ends the
    // loss.
    void Lose(float rate) const {
        Bridge().Client()->DebugSetNetworkCondition({.sendDropRate = rate, .receiveDropRate = rate});
    }

    /// Waits for some quiet. A wild creature follows a companion that was called back, and then they fight on.
    void ComeToRest() {
        constexpr double secondsForAFight = 120;
        player->WaitFor(
            "rest",
            [&] {
                if (!TidyUp()) return false;
                // The quiet has to last 15 seconds without a break. A fight or a fade in between
                // returns false, and the wait starts again with TidyUp.
                for (const double end = Now() + secondsOfQuiet; Now() < end; RunFrame())
                    if (Trainer().isInBattle() || player->Sees("Fade")) return false;
                return true;
            },
            secondsForAFight);
    }
    /// Signs in, leaves the fight and closes what the player has opened. Returns whether nothing is left to do.
    bool TidyUp() {
        if (player->Sees("Sign In") && !player->Sees("Sign In/backButton")) SignIn();
        // Each pair names what may be visible and the control that gets rid of it. One call
        // handles just the first match.
        const std::pair<const char*, const char*> ways[] = {
            {"Sign In/backButton", "Sign In/backButton"},
            {"Dialogue", "Dialogue/Response 1"},
            {"InventoryManager/Panel", "InventoryManager/Panel/Close"},
            {"ChestController/NewItemOverlay", "ChestController/NewItemOverlay/Claim"},
            {"Foe", "mobileCanvas/Come"}};
        for (const auto& [screen, way] : ways) {
            if (!player->Sees(screen)) continue;
            // An unusable control is given a second and tried again at the next call. The result
            // is false even after a press, because something else may still be open.
            if (player->At(way).Get<engine::Control>()->IsUsable()) player->Press(way);
            player->Rest(1);
            return false;
        }
        return Trainer().IsPlaying() && Trainer().companion && !Trainer().isInBattle() && !player->Sees("Fade");
    }

    /// Returns the paths of all visible elements but the two plates and the play buttons.
    std::vector<std::string> ShownOverPlay() const {
        std::vector<std::string> found;
        for (const engine::ScreenElement& element : game->Get<engine::Screen>().LayOut()) {
            if (!element.image && !element.label) continue;
            std::string path = element.object->Name();
            // Builds the path upwards until the canvas: a label Text in Panel in Canvas gives
            // Panel/Text.
            for (Ref<engine::Transform> above = element.object->GetTransform().Parent();
                 above && above->Name() != "Canvas"; above = above->Parent())
                path = above->Name() + "/" + path;
            if (!path.starts_with("Trainer") && !path.starts_with("Companion") && !path.starts_with("mobileCanvas"))
                found.push_back(path);
        }
        return found;
    }

    // Keeps the order of the layout, so two lists are equal only if the same labels come in the
    // same order.
    std::vector<std::string> Texts() const {
        std::vector<std::string> texts;
        for (const engine::ScreenElement& element : game->Get<engine::Screen>().LayOut())
            if (element.label) texts.push_back(element.object->Name() + ": " + element.label->text);
        return texts;
    }

    const std::string email_ = "mira@example.com";
    SystemRandom random_{static_cast<uint64_t>(GetParam())};
    // Empty until Enter has started a game, so Enter must come before the deeds.
    std::optional<engine::Hands> hands_;
    // The time, as Now counts it, after which RunFrame throws; the maximum means no deadline.
    double boredAt_ = std::numeric_limits<double>::max();
};

TEST_P(RandomPlay, GoesOnWhateverThePlayerDoesAndWhateverFails) {
    Play();
    CheckThatPlayGoesOn();
}
// Range leaves out its end, hence the + 1: a count of 2 plays the seeds 1 and 2.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomPlay, testing::Range(1, SeedCount(2) + 1));

}  // namespace
}  // namespace tessary::game
