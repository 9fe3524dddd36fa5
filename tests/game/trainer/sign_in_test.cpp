#include "core/client_core.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/text_label.h"
#include "foundation/random.h"
#include "foundation/settings/prefs.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"
#include "game/service/player_handler.h"
#include "game/service_commands.h"
#include "packages/dialogue/dialogue.h"
#include "tests/game/trainer/play_fixture.h"
#include "tests/support/seed_count.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "wire/transports/transport_conditioner.h"

namespace tessary::game {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;

class SigningIn : public PlayTest {
protected:
    /// What the player reads when the attempt has ended.
    std::string Refusal() {
        player->Press("Sign In/connectButton");
        return WaitForRefusal();
    }
    std::string WaitForRefusal() {
        player->WaitForServers("the refusal", [&] { return player->Sees("errorDialog"); });
        EXPECT_TRUE(player->Sees("manualLoginButton") && player->Sees("Sign In") && !player->Sees("mobileCanvas"));
        EXPECT_FALSE(Bridge().IsConnected());
        EXPECT_TRUE(engine::EventSystem::Current(*game)->Reached()) << "Enter does nothing";
        return player->Read("errorDialog/Text");
    }
    void TypeAccount(std::string_view email, std::string_view password) {
        player->Press("manualLoginButton");
        player->Fill("Sign In/Email/emailInput", email);
        player->Fill("Sign In/Password/passwordInput", password);
    }
    TessaryBridge& Bridge() const { return *game->scenes.FindFirst<TessaryBridge>(); }
    std::string Password() const { return player->At("Sign In/Password/passwordInput").Get<engine::TextField>()->text; }
};

TEST_F(SigningIn, WhoHasAnAccountReadsWhyEachAttemptFailsAndGetsInAtLast) {
    services.AddAccount("mira@example.com", "sesame");
    StartGameServer();
    StartPlayer();
    EXPECT_FALSE(player->Sees("Sign In/Password") || player->Sees("manualLoginButton"));
    player->Fill("Sign In/Email/emailInput", "mira@example.com");
    EXPECT_EQ(Refusal(), "This address has an account already.");

    TypeAccount("mira@example.com", "barley");
    EXPECT_THAT(player->Read("Sign In/Password/passwordInput/Text"), testing::Not(HasSubstr("barley")));
    EXPECT_EQ(Refusal(), "Incorrect username or password.");

    TypeAccount("mira@example.com", std::string(64, 'x'));
    EXPECT_THAT(Refusal(), HasSubstr("too long"));
    EXPECT_EQ(services.CountOf("InitiateAuth"), 1u);

    TypeAccount("MIRA@example.com", "sesame");
    player->SignIn();
    EXPECT_FALSE(player->Sees("Sign In") || player->Sees("manualLoginButton"));
    player->Rest(0.1);
    EXPECT_EQ(Prefs::GetString("email"), "mira@example.com");
    EXPECT_EQ(Told("sesame") + Told("barley"), 0u);
    TakeProblems();
}

TEST_F(SigningIn, ServicesThatFailEndTheAttemptAndTheAccountIsMadeOnce) {
    StartGameServer();
    StartPlayer();
    player->Fill("Sign In/Email/emailInput", "mira@example.com");
    for (const char* open :
         {"http://example.com/accounts", "http://localhost.example.com/", "http://localhost:1@a.b/"}) {
        Trainer().accountCreationEndpoint = open;
        EXPECT_THAT(Refusal(), HasSubstr("not encrypted"));
    }
    Trainer().accountCreationEndpoint = accountEndpoint;

    const std::tuple<const char*, int32_t, const char*, const char*> troubles[] = {
        {"accounts", ScriptedServices::Cut, "", "does not answer"},
        {"accounts", 503, "<html>\xFF", "503"},
        {"InitiateAuth", 200, "{}", "new password"}};
    for (const auto& [operation, status, body, told] : troubles) {
        services.Answer(operation, status, body);
        EXPECT_THAT(Refusal(), HasSubstr(told));
        services.Mend();
    }
    EXPECT_THAT(Password(), MatchesRegex("[0-9a-f]{8}-[0-9a-f]"));

    player->Rest(2);  // past the cloud's throttle
    server->Run({.path = "/worlds", .status = 500});
    EXPECT_THAT(Refusal(), HasSubstr("Error fetching Worlds: "));
    player->Rest(2);
    player->Press("Sign In/connectButton");
    player->WaitForServers("the join", [&] { return Bridge().IsConnecting(); });
    Bridge().Disconnect();
    EXPECT_EQ(WaitForRefusal(), "The world could not be joined.");
    player->SignIn();
    EXPECT_EQ(services.CountOf("accounts"), 3u);
    EXPECT_EQ(Told(Password()), 0u);
    EXPECT_FALSE(Prefs::HasKey("password"));
    TakeProblems();
}

TEST_F(SigningIn, AWorldThatCannotBeReachedEndsTheAttemptAndTheNextOneGetsIn) {
    StartGameServer();
    StartPlayer();
    player->Fill("Sign In/Email/emailInput", "mira@example.com");
    Bridge().Client()->DebugSetNetworkCondition({.sendDropRate = 1});
    EXPECT_EQ(Refusal(), "The world cannot be reached. Check the network, then Play.");

    Bridge().Client()->DebugSetNetworkCondition({});
    player->SignIn();
    EXPECT_TRUE(player->Sees("mobileCanvas"));
    EXPECT_FALSE(player->Sees("errorDialog"));
}

TEST_F(SigningIn, AnAccountThatIsMadeAfterItsAttemptHasEndedIsNotLost) {
    StartGameServer();
    StartPlayer();
    services.Hold("accounts");
    player->Fill("Sign In/Email/emailInput", "mira@example.com");
    player->Press("Sign In/connectButton");
    player->WaitForServers("the request", [&] { return services.HeldCount() == 1; });
    Bridge().Disconnect();
    EXPECT_THAT(WaitForRefusal(), HasSubstr("connection"));
    services.Mend();
    player->WaitForServers("the account", [&] { return Told("Account created successfully") == 1; });

    StartPlayer();
    player->SignIn();
    EXPECT_EQ(services.CountOf("accounts"), 1u);
}

TEST_F(SigningIn, AWrongGuessDoesNotCostTheAccountOfTheDevice) {
    StartPlaying();
    Bridge().Disconnect();
    WaitForRefusal();
    TypeAccount(*Prefs::GetString("email"), "barley");
    player->Rest(2);  // past the cloud's throttle
    EXPECT_EQ(Refusal(), "Incorrect username or password.");

    StartPlayer();
    player->SignIn();
    EXPECT_EQ(services.CountOf("accounts"), 1u);
    TakeProblems();
}

TEST_F(SigningIn, BackLeadsFromTheManualLoginToTheScreenOfTheStart) {
    const auto textsOnScreen = [&] {
        player->Rest(0.1);
        std::vector<std::string> texts;
        for (const engine::ScreenElement& element : game->Get<engine::Screen>().LayOut())
            if (element.label) texts.push_back(element.label->text);
        return texts;
    };
    const auto guessAndGoBack = [&] {
        TypeAccount("ben@example.com", "barley");
        player->Rest(2);  // past the cloud's throttle
        player->Press("Sign In/connectButton");
        EXPECT_FALSE(player->At("Sign In/backButton").Get<engine::Button>()->IsUsable());
        WaitForRefusal();
        player->Press("Sign In/backButton");
        player->Rest(2);
    };
    services.AddAccount("ben@example.com", "sesame");
    StartGameServer();
    StartPlayer();
    const std::vector<std::string> ofNewcomer = textsOnScreen();
    player->Fill("Sign In/Email/emailInput", "ben@example.com");
    Refusal();
    guessAndGoBack();
    EXPECT_EQ(textsOnScreen(), ofNewcomer);
    player->SignIn("mira@example.com");

    StartPlayer();
    const std::vector<std::string> ofRemembered = textsOnScreen();
    EXPECT_THAT(ofRemembered, testing::Contains("mira@example.com"));
    player->SignIn();
    Bridge().Disconnect();
    WaitForRefusal();
    guessAndGoBack();
    EXPECT_EQ(textsOnScreen(), ofRemembered);
    player->SignIn();
    EXPECT_EQ(player->Read("Trainer/playerName"), "mira");
    TakeProblems();
}

TEST_F(SigningIn, WaitsForAWorldAndForThePlayerServiceAndAsksOnceAfterAQuickReconnect) {
    services.AddAccount("old@example.com", "sesame");
    Prefs::SetString("email", "old@example.com");
    Prefs::SetString("password", "sesame");  // as earlier versions kept it
    StartPlayer();
    EXPECT_FALSE(Prefs::HasKey("password") || player->Sees("Sign In/Email"));

    server->Run({.path = "/worlds", .status = 200, .body = "[]"});
    settings.localDevelopmentMode = false;
    player->Press("Sign In/connectButton");
    player->WaitForServers("the list", [&] { return Told("No worlds... waiting") == 1; });
    settings.localDevelopmentMode = true;
    player->WaitForServers("a world", [&] { return Told("failed login, trying again... ") == 3; });
    EXPECT_FALSE(player->At("Sign In/connectButton").Get<engine::Button>()->isInteractable);
    Bridge().Disconnect();
    Bridge().Reconnect();
    StartGameServer();
    player->WaitForServers("play", [&] { return player->Sees("mobileCanvas"); });
    player->Rest(2);
    EXPECT_EQ(services.CountOf("InitiateAuth"), 1u);
    EXPECT_FALSE(player->Sees("errorDialog"));
    EXPECT_THAT(TakeProblems(), ElementsAre("No worlds... waiting"));
}

TEST_F(SigningIn, ALostConnectionAndAnotherAccountMixNothingUp) {
    services.AddAccount("ben@example.com", "sesame");
    StartPlaying();
    engine::Dialogue& story = game->Get<engine::Dialogue>();
    story.Run("UpdateQuestState('First Steps', 'Active'); Variable.clock = '12:30'; BuyItem('gem1', 'Gem', 3, 2)");
    player->WaitToRead("Trainer/gemsText", "2");
    TellHolder<&MPlayerController::CompanionDied>(TrainerAtServer(), Vector3(338, 0, 270));
    player->WaitFor("the dark", [&] { return player->Sees("Fade"); });

    Bridge().Disconnect();
    WaitForRefusal();
    EXPECT_FALSE(player->Sees("Fade") || player->Sees("Sign In/Email"));
    player->SignIn();
    player->Rest(11);
    EXPECT_EQ(player->Read("Trainer/coinsText") + " " + player->Read("Trainer/gemsText"), "7 2");
    EXPECT_EQ(story.QuestState("First Steps"), "Active");
    EXPECT_EQ(Told("updating quest var"), 2u) << "what was stored is not sent back";
    EXPECT_EQ(Told("Companion spawn completed"), 2u) << "the death has ended with its connection";

    Bridge().Disconnect();
    WaitForRefusal();
    TypeAccount("ben@example.com", "sesame");
    player->SignIn();
    EXPECT_EQ(player->Read("Trainer/coinsText") + " " + player->Read("Trainer/gemsText"), "10 0");
    EXPECT_EQ(story.QuestState("First Steps"), "Unassigned");
    EXPECT_EQ(story.Get("clock"), engine::LuaValue());
}

TEST_F(SigningIn, ARestartOfTheGameServerClosesTheBag) {
    StartPlaying();
    player->Press("mobileCanvas/Bag");
    EXPECT_TRUE(player->Sees("InventoryManager/Panel"));
    gameServer = nullptr;
    StartGameServer();
    player->WaitToRead("Alert", "Waiting for the game server...");
    EXPECT_FALSE(player->Sees("InventoryManager/Panel"));
    player->WaitForPlay();
}

class SigningInAtRandom : public SigningIn, public testing::WithParamInterface<int> {};

TEST_P(SigningInAtRandom, PlayerAndServiceAgreeWhateverEndsWhenever) {
    SystemRandom random(GetParam());
    StartPlaying();
    engine::Dialogue& story = game->Get<engine::Dialogue>();
    const std::function<void()> deeds[] = {[&] { story.Run("BuyItem('gem1', 'Gem', 1, 1)"); },
                                           [&] { story.Run("Variable.steps = (Variable.steps or 0) + 1"); },
                                           [&] { TellHolder<&MPlayerController::SetBattleUI>(TrainerAtServer()); },
                                           [&] { Bridge().Disconnect(); },
                                           [&] { gameServer = nullptr, StartGameServer(); }};
    const auto comeBack = [&] { player->At("Sign In/connectButton").Get<engine::Button>()->Click(); };
    for (int turn = 0; turn < 10; ++turn) {
        deeds[random.NextInteger(0, std::size(deeds))]();
        player->Rest(random.NextDouble() * random.NextDouble() * 2);
        comeBack();
        player->Rest(random.NextDouble() * random.NextDouble() * 4);
    }
    player->Rest(1);
    player->WaitForServers("play", [&] { return comeBack(), Trainer().IsPlaying() && Trainer().companion; });
    story.Run("BuyItem('gem1', 'Gem', 1, 1); Variable.steps = (Variable.steps or 0) + 1");
    player->Rest(1);
    EXPECT_EQ(Trainer().GetCoins() + Trainer().ItemCount("gem1"), 10);
    EXPECT_EQ(game->scenes.FindAll<PlayerHandler>().size(), 1u);
    EXPECT_EQ(FindOne<PlayerHandler>(*gameServer)->ConnectedPlayerCount(), 1u);
    const auto creatures = gameServer->scenes.FindAll<GrovlinController>();
    EXPECT_EQ(std::ranges::count_if(creatures, [](const auto& each) { return bool(each->player); }), 1);

    gameServer = nullptr;
    EXPECT_THAT(services.NewestSnapshot(), HasSubstr(Format("\"gem1:{0}\"", Trainer().ItemCount("gem1"))));
    EXPECT_THAT(services.NewestSnapshot(), HasSubstr(Format("\"var#steps:{0}\"", engine::LuaText(story.Get("steps")))));
    TakeProblems();
}
INSTANTIATE_TEST_SUITE_P(Seeds, SigningInAtRandom, testing::Range(1, SeedCount(1) + 1));

TEST_F(SigningIn, TheDryRunNeedsNoNetwork) {
    StartPlayer();
    Trainer().dryRun = true;
    bool isFree = false;
    const Subscription listening = Trainer().onLoginSuccessAndFreeToPlay.Subscribe([&] { isFree = true; });
    player->Press("Sign In/connectButton");
    player->WaitToRead("Trainer/playerName", "TEST");
    EXPECT_EQ(player->PlaceOf("Trainer"), Vector2(338, 270));
    EXPECT_TRUE(isFree);
    EXPECT_FALSE(Bridge().IsConnected() || Bridge().IsConnecting());
}

}  // namespace
}  // namespace tessary::game
