/*
 * Drives the sign-in screen as a player would and checks what is read, stored and sent when an
 * attempt fails or succeeds. An attempt depends on three stores that the tests change separately:
 * the accounts at the services, the address and password on the device, and the running cloud and
 * game servers. Most tests break one of them, read the refusal, repair it and sign in again within
 * the same game or after a restart. The counts of requests show that no second account was created
 * on the way.
 */
#include "game/trainer/sign_in.h"

#include "cloud/cloud_service.h"
#include "cloud/core/auth_client.h"
#include "cloud/core/request_factory.h"
#include "core/client_core.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/text_label.h"
#include "foundation/settings/credential_store.h"
#include "foundation/settings/prefs.h"
#include "game/find.h"
#include "game/service/player_handler.h"
#include "game/service_commands.h"
#include "packages/dialogue/dialogue.h"
#include "tests/game/trainer/play_fixture.h"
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
        player->WaitForServers("the refusal", [&] { return player->IsRefused(); });
        // Every refusal in these tests passes through here, so each one must lead back to a screen
        // from which the player can try again: disconnected, with the manual login on offer and
        // Enter working.
        EXPECT_TRUE(player->Sees("manualLoginButton") && player->Sees("Sign In") && !player->Sees("mobileCanvas"));
        EXPECT_FALSE(Bridge().IsConnected());
        EXPECT_TRUE(engine::EventSystem::Current(*game)->Reached()) << "Enter does nothing";
        return player->Read("errorDialog/Text");
    }
    void TypeAccount(std::string_view email, std::string_view password) {
        // Needs the first screen or a refusal, where this button is visible. The press must also
        // clear the text of the last refusal.
        player->Press("manualLoginButton");
        EXPECT_FALSE(player->Sees("errorDialog") || player->Sees("manualLoginButton"));
        player->Fill("Sign In/Email/emailInput", email);
        // An empty password means the one stored on this device for the address or, if there is
        // none, a new account.
        player->Fill("Sign In/Password/passwordInput", password);
    }
    TessaryBridge& Bridge() const { return *game->scenes.FindFirst<TessaryBridge>(); }
    std::string Password() const { return player->At("Sign In/Password/passwordInput").Get<engine::TextField>()->text; }
    /// Starts the game in another window, and returns the address that it offers.
    std::string OpenWindow(size_t index) {
        // Must be set before the process starts, because PreparePlayer hands it to the new game.
        window_ = index;
        StartPlayerProcess();
        return Trainer().email;
    }

private:
    void PreparePlayer(engine::Engine& game) override { game.Get<LocalPlayer>().index = window_; }

    size_t window_ = 0;
};

TEST_F(SigningIn, EachFailedAttemptSaysWhyAndTheNextCanSucceed) {
    // The account exists at the service, but this device knows nothing of it.
    services.AddAccount("mira@example.com", "sesame");
    StartGameServer();
    StartPlayer();
    // A newcomer is asked for an address alone, as the game makes up the password.
    EXPECT_FALSE(player->Sees("Sign In/Password"));
    player->Fill("Sign In/Email/emailInput", "mira@example.com");
    EXPECT_EQ(Refusal(), "This address has an account already.");

    TypeAccount("mira@example.com", "barley");
    EXPECT_THAT(player->Read("Sign In/Password/passwordInput/Text"), testing::Not(HasSubstr("barley")));
    EXPECT_EQ(Refusal(), "Incorrect username or password.");

    TypeAccount("mira@example.com", std::string(64, 'x'));
    EXPECT_THAT(Refusal(), HasSubstr("too long"));
    // The one request is that of the wrong password. The overlong one was refused on the device
    // and not sent.
    EXPECT_EQ(services.CountOf("InitiateAuth"), 1u);

    // Spaces and capitals must not matter: the account is found, and the address is remembered in
    // its plain form.
    TypeAccount(" MIRA@example.com ", "sesame");
    player->SignIn();
    EXPECT_FALSE(player->Sees("Sign In") || player->Sees("manualLoginButton"));
    player->Rest(0.1);
    EXPECT_EQ(Prefs::GetString("email"), "mira@example.com");
    // Neither the right nor the wrong password may turn up in what the game logs.
    EXPECT_EQ(Told("sesame") + Told("barley"), 0u);
    TakeProblems();
}

TEST_F(SigningIn, FailingServicesDoNotCreateASecondAccount) {
    StartGameServer();
    StartPlayer();
    player->Fill("Sign In/Email/emailInput", "mira@example.com");
    // The first host is plainly remote. The second merely begins with the word localhost, and in
    // the third that word is user information before the @, so the real host follows it. A check
    // of the prefix alone would let the last two pass.
    for (const char* open :
         {"http://example.com/accounts", "http://localhost.example.com/", "http://localhost:1@a.b/"}) {
        Trainer().accountCreationEndpoint = open;
        EXPECT_THAT(Refusal(), HasSubstr("not encrypted"));
    }
    Trainer().accountCreationEndpoint = accountEndpoint;

    const std::tuple<const char*, int32_t, const char*, const char*> troubles[] = {
        {"accounts", ScriptedServices::Cut, "", "The cloud has failed."},
        {"accounts", 503, "<html>\xFF", "The cloud has failed."},
        {"accounts", 400, R"({"message": "Not {0}."})", "Not ***."},
        {"InitiateAuth", 200, "{}", "new password"}};
    for (const auto& [operation, status, body, told] : troubles) {
        // Read before the attempt, so that the answer with status 400 can quote the password. The
        // player must then read asterisks in its place.
        const auto stored = CredentialStore::GetString("protected.password.mira@example.com");
        services.Answer(operation, status, Format(body, stored.value_or("")));
        EXPECT_THAT(Refusal(), HasSubstr(told));
        // Without this the next round would still meet the trouble of this one.
        services.Mend();
    }
    // MatchesRegex wants the whole text to match, so the made-up password has exactly ten
    // characters.
    EXPECT_THAT(Password(), MatchesRegex("[0-9a-f]{8}-[0-9a-f]"));

    player->Rest(2);  // past the cloud's throttle
    server->Run({.path = "/worlds", .status = 500});
    EXPECT_EQ(Refusal(), "The cloud has failed. Press Play again.");
    AuthClient& auth = Bridge().CloudService()->AuthClient();
    // The session ends between two attempts, so the player learns of it at the next press.
    server->Run({.endSession = auth.UserId()});
    EXPECT_EQ(Refusal(), "Your session has ended. Press Play to begin another.");
    // The delay keeps the attempt open after the login. The closing push is sent 2 of these 3
    // seconds later, so it arrives while the list of worlds is still awaited.
    server->Run({.path = "/worlds", .status = 500, .delayMs = 3000});
    player->Press("Sign In/connectButton");
    player->WaitForServers("the login", [&] { return auth.LoggedIn(); });
    player->Rest(2);
    server->Run({.push = "/connection/closed", .userId = auth.UserId()});
    EXPECT_EQ(WaitForRefusal(), "Your session has ended. Press Play to begin another.");
    player->Rest(2);
    player->Press("Sign In/connectButton");
    // Disconnecting before the connection stands must read as a failed join and not as a lost
    // connection.
    player->WaitForServers("the join", [&] { return Bridge().IsConnecting(); });
    Bridge().Disconnect();
    EXPECT_EQ(WaitForRefusal(), "The world could not be joined. Press Play again.");
    player->SignIn();
    // Three requests failed and the fourth created the account. The unencrypted addresses got no
    // request, and the later attempts used the account that was there.
    EXPECT_EQ(services.CountOf("accounts"), 4u);
    EXPECT_EQ(Told(Password()), 0u);
    EXPECT_FALSE(Prefs::HasKey("password"));
    TakeProblems();
}

TEST_F(SigningIn, AnUnreachableWorldEndsOnlyThisAttempt) {
    StartGameServer();
    StartPlayer();
    player->Fill("Sign In/Email/emailInput", "mira@example.com");
    CloudService& cloud = *Bridge().CloudService();
    // The first connection to the cloud must be over before the counting starts, or it would be
    // counted too.
    player->WaitForServers("the cloud", [&] { return cloud.IsLoggedIn(); });
    int connects = 0;
    const Subscription listening = cloud.RequestFactory().OnWebSocketConnect().Subscribe([&] { ++connects; });
    // Just the sending side is lost, so the world never hears of this player.
    Bridge().Client()->DebugSetNetworkCondition({.sendDropRate = 1});
    EXPECT_EQ(Refusal(), "The world cannot be reached. Check the network, then Play.");

    Bridge().Client()->DebugSetNetworkCondition({});
    player->SignIn();
    EXPECT_TRUE(player->Sees("mobileCanvas"));
    EXPECT_FALSE(player->Sees("errorDialog"));
    // One for the failed press and one for the successful press.
    EXPECT_EQ(connects, 2) << "the network may change before each press, and the old socket then stays silent";
}

TEST_F(SigningIn, AnAccountCreatedAfterItsAttemptIsNotLost) {
    StartGameServer();
    StartPlayer();
    services.Hold("accounts");
    player->Fill("Sign In/Email/emailInput", "mira@example.com");
    player->Press("Sign In/connectButton");
    // The request must have reached the service before the connection ends, or there would be no
    // late answer to test.
    player->WaitForServers("the request", [&] { return services.HeldCount() == 1; });
    Bridge().Disconnect();
    EXPECT_THAT(WaitForRefusal(), HasSubstr("connection"));
    services.Mend();
    // The answer comes after its attempt was refused, and the game must still take note of it.
    player->WaitForServers("the account", [&] { return Told("Account created successfully") == 1; });

    StartPlayer();
    player->SignIn();
    // The second game signs in with the account of the abandoned attempt and asks for no other.
    EXPECT_EQ(services.CountOf("accounts"), 1u);
}

TEST_F(SigningIn, ANewAccountWorksEvenIfTheGameEndsDuringItsRequest) {
    StartGameServer();
    StartPlayer();
    services.Hold("accounts");
    player->Fill("Sign In/Email/emailInput", "mira@example.com");
    player->Press("Sign In/connectButton");
    player->WaitForServers("the request", [&] { return services.HeldCount() == 1; });

    // The game that sent the request is gone, so nobody hears the answer. The password stored
    // before the request is what makes the account usable.
    StartPlayer();
    services.Mend();
    player->WaitForServers("the account", [&] { return services.CountOf("accounts") == 1; });
    player->SignIn("mira@example.com");
}

TEST_F(SigningIn, NoAccountIsCreatedBeforeItsPasswordIsStored) {
    StartGameServer();
    StartPlayer();
    disk.Fill();
    player->Fill("Sign In/Email/emailInput", "mira@example.com");
    // The second attempt must fail too: a password that merely stayed in memory does not count as
    // stored.
    for (int i = 0; i < 2; ++i) EXPECT_THAT(Refusal(), HasSubstr("The account cannot be stored: "));
    EXPECT_EQ(services.CountOf("accounts"), 0u);

    disk.Free();
    services.Hold("accounts");
    player->Press("Sign In/connectButton");
    player->WaitForServers("the request", [&] { return services.HeldCount() == 1; });
    disk.Fill();  // so that the device does not remember the address
    services.Mend();
    player->WaitForPlay();
    StartPlayerProcess();
    // The address was lost with the full disk, so it is asked for again. The password was stored
    // before the disk filled up, and typing the address is enough.
    EXPECT_TRUE(player->Sees("Sign In/Email"));
    player->SignIn("mira@example.com");
    TakeProblems();
}

TEST_F(SigningIn, APasswordThatCannotBeReadIsNotReplaced) {
    services.AddAccount("ben@example.com", "sesame");
    StartPlaying();
    // Without the first file the stored password is missing, and without the second it cannot be
    // decrypted. In both cases a new password written now would lock the player out of the
    // account.
    for (const char* file : {"prefs.bin", "credentials.key"}) {
        disk.Hide(file);
        StartPlayerProcess();
        player->Fill("Sign In/Email/emailInput", "mira@example.com");
        // Matches both refusals, that the account cannot be stored and that its password cannot be
        // read.
        EXPECT_THAT(Refusal(), HasSubstr("cannot be"));
        disk.Show(file);
        // Succeeds with the old password, which shows that the refused attempt has overwritten
        // nothing.
        player->SignIn();
    }

    // This game starts without the stored values, and the file returns before the attempt. What
    // the game holds in memory is therefore older than the file.
    disk.Hide("prefs.bin");
    StartPlayerProcess();
    disk.Show("prefs.bin");  // as if another window had stored its account meanwhile
    player->Fill("Sign In/Email/emailInput", "ben@example.com");
    EXPECT_EQ(Refusal(), "This address has an account already.");
    StartPlayerProcess();
    // No address is typed: the game must still offer mira, although the last game knew nothing of
    // her and tried ben.
    player->SignIn();
    EXPECT_EQ(player->Read("Trainer/playerName"), "mira");
    TakeProblems();
}

TEST_F(SigningIn, AWrongPasswordKeepsTheRememberedAccount) {
    StartPlaying();
    Bridge().Disconnect();
    WaitForRefusal();
    // The address must be stored by now, as the result is dereferenced without a check.
    // StartPlaying has seen to that.
    TypeAccount(*Prefs::GetString("email"), "barley");
    player->Rest(2);  // past the cloud's throttle
    EXPECT_EQ(Refusal(), "Incorrect username or password.");

    StartPlayer();
    // Uses the stored password, which the wrong guess must not have replaced.
    player->SignIn();
    EXPECT_EQ(services.CountOf("accounts"), 1u);
    TakeProblems();
}

TEST_F(SigningIn, ASecondPlayerOfTheDeviceGetsAnotherAccount) {
    StartPlaying();
    StartPlayer();
    // The address is new to the device and the service, so an account is created although the
    // device remembers another player.
    TypeAccount("ben@example.com", "");
    player->SignIn();
    player->Rest(1);
    EXPECT_EQ(player->Read("Trainer/playerName"), "ben");
    EXPECT_FALSE(player->Sees("manualLoginButton"));
}

TEST_F(SigningIn, EachWindowRemembersItsOwnPlayer) {
    services.AddAccount("ben@example.com", "sesame");
    StartGameServer();
    EXPECT_EQ(OpenWindow(1), "");
    player->SignIn("lea@example.com");
    EXPECT_EQ(OpenWindow(0), "");
    TypeAccount("ben@example.com", "sesame");
    player->SignIn();

    Bridge().Disconnect();
    WaitForRefusal();
    // No password is needed: passwords belong to the device and not to a window.
    TypeAccount("lea@example.com", "");  // whom the other window remembers
    player->SignIn();
    player->Rest(0.1);
    // The windows have traded places. Window 0 took lea over from window 1, so window 1 now offers
    // ben, whom window 0 had before.
    EXPECT_EQ(OpenWindow(1), "ben@example.com");
    player->SignIn();
}

TEST_F(SigningIn, APlainPasswordIsEncryptedAndReplacesNoOther) {
    services.AddAccount("old@example.com", "sesame");
    services.AddAccount("ben@example.com", "barley");
    StartGameServer();
    // Each trouble lasts just while the game starts, which is when a plain password would be
    // encrypted. The move must then be made up for later.
    const std::function<void()> troubles[] = {[&] { disk.Hide("prefs.bin"); }, [&] { disk.Hide("credentials.key"); },
                                              [&] { disk.Fill(); }};
    for (const auto& trouble : troubles) {
        // Without an address, nobody can know whose password it is.
        for (const auto& [stored, email, password] :
             {std::tuple{"old@example.com", "old@example.com", ""}, {"", "ben@example.com", "barley"}}) {
            Prefs::DeleteAll();
            Prefs::SetString("email", stored);
            Prefs::SetString("password", "sesame");
            // Saved before the trouble begins, since a full or hidden disk could not take it.
            Prefs::Save();
            trouble();
            StartPlayerProcess();
            for (const char* file : {"prefs.bin", "credentials.key"}) disk.Show(file);
            disk.Free();
            TypeAccount(email, password);
            player->SignIn();
            player->Rest(0.1);
            // The plain password goes to the address that was stored beside it, and not to the one
            // that has just signed in.
            EXPECT_EQ(CredentialStore::GetString(Format("protected.password.{0}", stored)), "sesame");
            EXPECT_FALSE(Prefs::HasKey("password"));
            // A fresh start of the same window must offer the account used last, and the next line
            // signs in to it without typing.
            EXPECT_EQ(OpenWindow(0), email);
            player->SignIn();
        }
    }
    TakeProblems();
}

TEST_F(SigningIn, APlayerReturnsToAHostThatHasLostAllAccounts) {
    // The device remembers an account that the service does not have.
    Prefs::SetString("email", "mira@example.com");
    Prefs::SetString("password", "sesame");
    StartGameServer();
    StartPlayer();
    EXPECT_EQ(Refusal(), "Incorrect username or password.");

    // Stays in force for both addresses, so that the late answer for ben and that for mira come
    // together at Mend.
    services.Hold("accounts");
    TypeAccount("ben@example.com", "");
    player->Rest(2);  // past the cloud's throttle
    player->Press("Sign In/connectButton");
    player->WaitForServers("the request", [&] { return services.HeldCount() == 1; });
    Bridge().Disconnect();
    WaitForRefusal();
    TypeAccount("mira@example.com", "");
    player->Press("Sign In/connectButton");
    player->Rest(5);
    services.Mend();
    player->WaitForPlay();
    // The answer to ben's abandoned attempt must not sign in ben in place of mira.
    EXPECT_EQ(player->Read("Trainer/playerName"), "mira");
    TakeProblems();
}

TEST_F(SigningIn, BackReturnsFromTheManualLoginToTheFirstScreen) {
    const auto textsOnScreen = [&] {
        player->Rest(0.1);
        std::vector<std::string> texts;
        // Collects every text of the laid-out screen, so that comparing two lists finds any
        // remnant of the manual login and not just the expected ones.
        for (const engine::ScreenElement& element : game->Get<engine::Screen>().LayOut())
            if (element.label) texts.push_back(element.label->text);
        return texts;
    };
    const auto guessAndGoBack = [&] {
        TypeAccount("ben@example.com", "barley");
        player->Rest(2);  // past the cloud's throttle
        player->Press("Sign In/connectButton");
        // During an attempt neither going back nor editing may be possible, or the screen would no
        // longer fit the account being signed in.
        for (const char* control : {"Sign In/backButton", "Sign In/Email/emailInput", "Sign In/Password/passwordInput"})
            EXPECT_FALSE(player->At(control).Get<engine::Control>()->IsUsable()) << control;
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
    // Neither the typed address nor the refusal may remain.
    EXPECT_EQ(textsOnScreen(), ofNewcomer);
    player->SignIn("mira@example.com");

    StartPlayer();
    const std::vector<std::string> ofRemembered = textsOnScreen();
    EXPECT_THAT(ofRemembered, testing::Contains("mira@example.com"));
    // From here on the device can store nothing. Signing in, guessing and going back must still
    // lead to the remembered player.
    disk.Fill();
    player->SignIn();
    Bridge().Disconnect();
    WaitForRefusal();
    guessAndGoBack();
    EXPECT_EQ(textsOnScreen(), ofRemembered);
    player->SignIn();
    EXPECT_EQ(player->Read("Trainer/playerName"), "mira");
    TakeProblems();
}

TEST_F(SigningIn, WaitsForTheWorldAndThePlayerService) {
    services.AddAccount("old@example.com", "sesame");
    // Sets up a device that holds an address with a plain password, as the game must encrypt it at
    // its start.
    Prefs::SetString("email", "old@example.com");
    Prefs::SetString("password", "sesame");
    Prefs::Save();
    StartPlayer();
    // The backup beside the settings file must not keep the plain password either.
    EXPECT_FALSE(FilePrefs(folder / "device/prefs.bin.bak").HasKey("password"));
    EXPECT_FALSE(Prefs::HasKey("password") || player->Sees("Sign In/Email"));
    EXPECT_EQ(CredentialStore::GetString("protected.password.old@example.com"), "sesame") << "no other can replace it";

    server->Run({.path = "/worlds", .status = 200, .body = "[]"});
    // With local development off, the empty list leaves the game with no world to join. Switching
    // it on again below lets the waiting attempt go on without another press.
    settings.localDevelopmentMode = false;
    player->Press("Sign In/connectButton");
    player->WaitForServers("the list", [&] { return Told("No worlds... waiting") == 1; });
    settings.localDevelopmentMode = true;
    // The world is reached, but no game server answers there, so the login is tried repeatedly.
    player->WaitForServers("a world", [&] { return Told("failed login, trying again... ") == 3; });
    EXPECT_FALSE(player->At("Sign In/connectButton").Get<engine::Button>()->isInteractable);
    player->WaitToRead("errorDialog/Text", "Waiting for the game server...");
    // The attempt must survive a change of connection while it waits for the game server.
    Bridge().Disconnect();
    Bridge().Reconnect();
    StartGameServer();
    player->WaitForServers("play", [&] { return player->Sees("mobileCanvas"); });
    player->Rest(2);
    // Neither the retries nor the new connection may ask for the password check again.
    EXPECT_EQ(services.CountOf("InitiateAuth"), 1u);
    EXPECT_FALSE(player->Sees("errorDialog"));
    EXPECT_THAT(TakeProblems(), ElementsAre("No worlds... waiting"));
}

TEST_F(SigningIn, AccountsStaySeparateAfterALostConnection) {
    services.AddAccount("ben@example.com", "sesame");
    StartPlaying();
    engine::Dialogue& story = game->Get<engine::Dialogue>();
    // Costs 3 of the 10 coins for 2 gems, which gives the "7 2" expected below.
    story.Run("UpdateQuestState('First Steps', 'Active'); Variable.clock = '12:30'; BuyItem('gem1', 'Gem', 3, 2)");
    player->WaitToRead("Trainer/gemsText", "2");
    SendToAuthority<&MPlayerController::CompanionDied>(TrainerAtServer(), Vector3(338, 0, 270));
    story.PlaySequence("ShowAlert(9)");
    // The connection must end while the screen is dark, so that leftovers of the death and the
    // alert would show.
    player->WaitFor("the dark", [&] { return player->Sees("Fade"); });

    Bridge().Disconnect();
    WaitForRefusal();
    EXPECT_FALSE(player->Sees("Fade") || player->Sees("Alert") || player->Sees("Sign In/Email"));
    player->SignIn();
    // Time for anything left of the old connection to happen, such as a second spawn.
    player->Rest(11);
    EXPECT_EQ(player->Read("Trainer/coinsText") + " " + player->Read("Trainer/gemsText"), "7 2");
    EXPECT_EQ(story.QuestState("First Steps"), "Active");
    // The quest and the clock were sent once each. Loading them after the second sign-in must not
    // send them again.
    EXPECT_EQ(Told("updating quest var"), 2u) << "what was stored is not sent back";
    // One spawn for each of the two sign-ins, and none for the death.
    EXPECT_EQ(Told("Companion spawn completed"), 2u) << "the death has ended with its connection";

    Bridge().Disconnect();
    WaitForRefusal();
    TypeAccount("ben@example.com", "sesame");
    player->SignIn();
    // A new player's coins and no gems: nothing of mira may carry over to ben.
    EXPECT_EQ(player->Read("Trainer/coinsText") + " " + player->Read("Trainer/gemsText"), "10 0");
    EXPECT_EQ(story.QuestState("First Steps"), "Unassigned");
    EXPECT_EQ(story.Get("clock"), engine::LuaValue());

    Bridge().Disconnect();
    WaitForRefusal();
    TypeAccount("mira@example.com", "");  // whose password nobody knows
    player->SignIn();
    // Mira's values come back from the service, after ben's were on the same screen.
    EXPECT_EQ(player->Read("Trainer/coinsText") + " " + player->Read("Trainer/gemsText"), "7 2");
}

TEST_F(SigningIn, ARestartOfTheGameServerClosesTheBagAndEndsItsAnswers) {
    StartPlaying();
    player->Press("mobileCanvas/Bag");
    EXPECT_TRUE(player->Sees("InventoryManager/Panel"));
    // Kept to show below that the trainer is a new entity, so that an answer meant for the old one
    // finds nobody.
    const Entity before = Trainer().GetObject().Get<TessarySync>()->EntityID();
    gameServer = nullptr;
    StartGameServer();
    // This player has already been playing, so the wait is told in the alert and not in the dialog
    // of the sign-in.
    player->WaitToRead("Alert", "Waiting for the game server...");
    EXPECT_FALSE(player->Sees("InventoryManager/Panel"));
    player->WaitForPlay();
    EXPECT_NE(Trainer().GetObject().Get<TessarySync>()->EntityID(), before) << "late answers still find the trainer";
}

TEST_F(SigningIn, APlayerWaitsForTheCloudAndGetsIn) {
    StopServer();
    StartPlayer();
    player->Fill("Sign In/Email/emailInput", "mira@example.com");
    player->Press("Sign In/connectButton");
    // With no cloud the attempt stays open instead of being refused.
    player->WaitToRead("errorDialog/Text", "Waiting for the cloud. Check the network.");
    StartServer();
    // The first sign of life from the cloud is an error. The attempt must get past it without
    // another press.
    server->Run({.path = "/account", .status = 500});
    StartGameServer();
    player->WaitForPlay();
}

TEST_F(SigningIn, APlayerWithAnOldGameOrAWrongKeyReadsWhatToDo) {
    // Goes through the two settings in which server and game must agree.
    for (std::string local::CloudServerSettings::*expected :
         {&local::CloudServerSettings::schemaId, &local::CloudServerSettings::runtimeKey}) {
        StopServer();
        // The server is restarted with the changed value while the game keeps its own, so just
        // this one setting differs.
        const std::string before = std::exchange(serverSettings.*expected, "another");
        StartServer();
        StartPlayer();
        player->Fill("Sign In/Email/emailInput", "mira@example.com");
        const std::string advice = "Refused: update the game, or check the invitation key.";
        EXPECT_EQ(Refusal(), advice);
        EXPECT_EQ(Refusal(), advice) << "this time the answer is known at once";
        // Nothing that goes on in the background may replace the advice by another text.
        player->Rest(5);
        EXPECT_EQ(player->Read("errorDialog/Text"), advice);
        // Put back so that the next round differs in its own setting alone.
        serverSettings.*expected = before;
    }
}

TEST_F(SigningIn, TheDryRunNeedsNoNetwork) {
    StartPlayer();
    Trainer().dryRun = true;
    bool isFree = false;
    // Subscribed before the press, so that an event raised at once is not missed. The subscription
    // must live until the check.
    const Subscription listening = Trainer().onLoginSuccessAndFreeToPlay.Subscribe([&] { isFree = true; });
    player->Press("Sign In/connectButton");
    player->WaitToRead("Trainer/playerName", "TEST");
    // No game server is started here, so the place must come from the game itself.
    EXPECT_EQ(player->PlaceOf("Trainer"), Vector2(338, 270));
    EXPECT_TRUE(isFree);
    EXPECT_FALSE(Bridge().IsConnected() || Bridge().IsConnecting());
}

}  // namespace
}  // namespace tessary::game
