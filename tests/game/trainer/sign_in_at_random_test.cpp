/*
 * Plays ten random turns of sign-in amid failures, then mends everything and demands that the
 * player gets in with nothing lost. The seed draws half of the troubles and half of the deeds; a
 * turn toggles one trouble, presses Play and does one deed. Meanwhile RunFrameOf sets the packet
 * loss before each frame of the player's game and reads the screen after it. Toggle notes when a
 * trouble was last seen, and IsTrue uses these notes to decide whether a new text has a cause, so
 * a wrong text fails in the frame where it appears.
 */
#include "cloud/cloud_service.h"
#include "core/client_core.h"
#include "engine_extras/screen/controls.h"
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

using testing::HasSubstr;

/// Plays one player's sign-ins while all services and the device's disk fail and come back. The player must always be
/// playing, or be free to press Play, or read within 20 seconds what the game is waiting for. Each text must be true
/// when it appears.
class SigningInAtRandom : public PlayTest, public testing::WithParamInterface<int> {
protected:
    // The order matters: Toggle takes everything up to Session as a trouble that needs a running
    // cloud server.
    enum Cause { Cloud, Session, Network, Accounts, Identity, Table, GameServer, Guess, Disk };
    struct Trouble {
        Cause cause;
        std::function<void()> begin;
        std::function<void()> mend;  ///< empty for a trouble that passes by itself
        bool isOn = false;
        // In seconds of Now(). Infinity means that the player may still read of it at any later
        // time, until Forget sets it to 0.
        double lastSeen = 0;
    };
    using Deed = std::function<void()>;

    template <class T>
    const T& PickOf(const std::vector<T>& all) {
        // The upper bound is exclusive, and the list must not be empty. The result refers into the
        // list, so a temporary list lasts just for the expression that picks from it.
        return all[random.NextInteger(0, static_cast<int32_t>(all.size()))];
    }
    template <class T>
    std::vector<T> DrawHalf(std::vector<T> all) {
        // Rounds up and keeps the order: of the 21 troubles 11 remain, of the 6 deeds 3.
        for (size_t left = (all.size() + 1) / 2; all.size() > left;)
            all.erase(all.begin() + random.NextInteger(0, static_cast<int32_t>(all.size())));
        return all;
    }

    std::vector<Trouble> AllTroubles() {
        const auto mend = [this] { services.Mend(); };
        // The inner lambdas copy their arguments because the troubles outlive this call. Status
        // and body are drawn when the trouble begins, so the same trouble can differ from one
        // beginning to the next.
        const auto answer = [&](Cause cause, const char* operation, std::vector<int32_t> statuses) {
            return Trouble{cause,
                           [=, this] {
                               services.Answer(operation, PickOf(statuses), PickOf<std::string>({"", "{}", "<html>"}));
                           },
                           mend};
        };
        const auto hold = [&](Cause cause, const char* operation) {
            return Trouble{cause, [=, this] { services.Hold(operation); }, mend};
        };
        const auto disturb = [&](Cause cause, std::vector<local::CloudScript> scripts) {
            // Shared, because the two lambdas are copied separately and the mending one must end
            // the subscription that the beginning one has made.
            const auto requests = std::make_shared<Subscription>();
            return Trouble{cause,
                           [=, this] {
                               *requests = server->OnRequest.Subscribe([this, script = PickOf(scripts)](auto& call) {
                                   // A prefix is enough, so a target that goes on after the path
                                   // is disturbed too.
                                   if (!call.target.starts_with(script.path)) return;
                                   server->Run({.path = script.path, .times = 0});  // of another trouble
                                   server->Run(script);
                               });
                           },
                           [=] { requests->Reset(); }};
        };
        // An entry without a second function passes by itself. The cause decides which texts
        // IsTrue accepts, so a new trouble needs the cause of every text that it can bring about.
        // When the cloud comes back, the game server is started anew along with it.
        return {{Cloud, [this] { StopServer(); }, [this] { StartServer(), RestartGameServer(); }},
                {Cloud, [this] { server->Run({.abort = true}); }},
                disturb(Cloud, {{.path = "/worlds", .status = 500},
                                {.path = "/worlds", .body = "<html>"},
                                {.path = "/worlds", .body = "[]"},
                                {.path = "/worlds", .delayMs = 20'000}}),
                disturb(Cloud, {{.path = "/account", .status = 401},
                                {.path = "/account", .status = 503},
                                {.path = "/account", .delayMs = 3'000},
                                {.path = "/account", .delayMs = 20'000}}),
                disturb(Session, {{.path = "/worlds", .status = 401}}),
                {Session, [this] { server->Run({.endSession = CloudOfPlayer().AuthClient().UserId()}); }},
                {Session, [this] { OpenTheGameTwice(); }, [this] { secondGame_->Dispose(); }},
                {Network, [this] { Bridge().Disconnect(); }},
                {Network, [this] { isCutOff_ = true; }, [this] { isCutOff_ = false; }},
                answer(Accounts, "accounts", {ScriptedServices::Cut, 400, 503}),
                hold(Accounts, "accounts"),
                answer(Identity, "InitiateAuth", {ScriptedServices::Cut, 200, 400, 500}),
                hold(Identity, "InitiateAuth"),
                answer(Identity, "GetUser", {ScriptedServices::Cut, 200, 400, 500}),
                {Table, [this] { services.Answer("Query", 500), RestartGameServer(); }, mend},
                {GameServer, [this] { KillGameServer(); }, [this] { RestartGameServer(); }},
                {GameServer, [this] { RestartGameServer(); }},
                {Guess, [this] { GuessThePassword(); }},
                {Disk, [this] { disk.Fill(); }, [this] { disk.Free(); }},
                {Disk, [this] { disk.Hide("prefs.bin"); }, [this] { disk.Show("prefs.bin"); }},
                {Disk, [this] { disk.Hide("credentials.key"); }, [this] { disk.Show("credentials.key"); }}};
    }
    std::vector<Deed> AllDeeds() {
        return {[this] { PressIfUsable("manualLoginButton"); },
                [this] { PressIfUsable("Sign In/backButton"); },
                [this] { RestartPlayer(); },
                [this] { Story().Run("BuyItem('gem1', 'Gem', 1, 1)"); },
                [this] { Story().Run("Variable.steps = (Variable.steps or 0) + 1"); },
                [this] {
                    // A GameServer trouble may have left no game server to send from.
                    if (gameServer) SendToAuthority<&MPlayerController::SetBattleUI>(TrainerAtServer());
                }};
    }

    void Toggle(Trouble& trouble) {
        // Beginning these needs the server, but mending must go through even without one, since
        // that is how a stopped cloud comes back.
        if (!trouble.isOn && trouble.cause <= Session && !server) return;  // the cloud is down already
        EngineConsole::Log(Format("{0} a trouble: {1}", trouble.isOn ? "mending" : "beginning", int(trouble.cause)));
        (trouble.isOn ? trouble.mend : trouble.begin)();
        // A trouble without a mending function is never on, so toggling it again begins it again.
        // The others alternate.
        trouble.isOn = !trouble.isOn && trouble.mend;
        // The player may read of these much later: of an ended session at the next sign-in, and of a wrong password
        // when the game server answers.
        const bool isReadLater = trouble.cause == Session || trouble.cause == Guess;
        // Set on mending too, so that the memory in IsTrue counts from the end of a trouble and
        // not from its beginning.
        trouble.lastSeen = isReadLater ? std::numeric_limits<double>::infinity() : Now();
    }

    void RestartGameServer() {
        // The old server goes before the new one starts, so that there are never two at once.
        gameServer = nullptr;
        StartGameServer();
    }
    void RestartPlayer() {
        // The draw gives 0 or 1, so about half of the restarts lose what was not yet saved.
        if (random.NextInteger(0, 2) == 0) Prefs::ResetPoolInOrvel();  // a killed game saves nothing
        StartPlayerProcess();
        // After about half of the restarts a new account would get the next address. Draws of 1, 0
        // and 1 lead from mira0 to mira2.
        accountCount_ += random.NextInteger(0, 2);
    }
    void OpenTheGameTwice() {
        // Signs in with the identity of the player's own client, so that two games share one user.
        secondGame_ = NewClient(/*autoLoginAsGuest*/ true, CloudOfPlayer().AuthClient().UniqueID().Serialize());
    }
    void GuessThePassword() {
        PressIfUsable("manualLoginButton");
        // The form may be out of reach, for example during an attempt. Toggle remembers the guess
        // even then, which merely allows a text that does not come.
        if (!IsUsable("Sign In/Password/passwordInput")) return;
        Type("Sign In/Email/emailInput", "mira0@example.com");
        Type("Sign In/Password/passwordInput", "barley");
        PressIfUsable("Sign In/connectButton");
    }
    /// Signs in to the account on this device, or creates one if there is none.
    void PressPlay() {
        // Leaves the manual login first, so that Play does not use an address and password left
        // there by a guess.
        PressIfUsable("Sign In/backButton");
        if (Trainer().isCreateAccount && IsUsable("Sign In/Email/emailInput"))
            Type("Sign In/Email/emailInput", Address(accountCount_));
        PressIfUsable("Sign In/connectButton");
    }
    static std::string Address(int account) { return Format("mira{0}@example.com", account); }
    /// Signs in to each account that this device has created, without a password.
    void VisitAllAccounts() {
        // Includes accountCount_ itself, since it is the number of the latest address and not a
        // count. An address whose attempts all failed has no account and is skipped.
        for (int account = 0; account <= accountCount_; ++account) {
            if (!services.HasAccount(Address(account))) continue;
            // The disconnection below belongs to no trouble. This makes IsTrue accept its network
            // texts for the next 5 seconds.
            lastBadStart_ = Now();
            Bridge().Disconnect();
            player->Rest(2);  // past the cloud's throttle
            PressIfUsable("manualLoginButton");
            Type("Sign In/Email/emailInput", Address(account));
            GetIn([this] { PressIfUsable("Sign In/connectButton"); });
        }
    }
    void GetIn(const Deed& press) {
        press();
        player->Rest(5);
        // A session that ended earlier may be told of just now, at the first press after it. That
        // refusal is legitimate once, so a second press must get in.
        if (player->Read("errorDialog/Text").starts_with("Your session has ended.")) press();
        player->WaitFor("play", [&] { return Trainer().IsPlaying() && Trainer().companion; });
    }
    void Type(std::string_view path, std::string text) {
        player->At(path).Get<engine::TextField>()->text = std::move(text);
    }
    void PressIfUsable(std::string_view path) {
        // Deeds come at random on any screen, so a control that the player could not use now is
        // passed over without a failure.
        if (IsUsable(path)) player->At(path).Get<engine::Control>()->Click();
    }
    bool IsUsable(std::string_view path) const { return player->At(path).Get<engine::Control>()->IsUsable(); }

    // Looked up at each call, because a restart of the player replaces the game and would leave a
    // stored reference dangling.
    TessaryBridge& Bridge() const { return *game->scenes.FindFirst<TessaryBridge>(); }
    CloudService& CloudOfPlayer() const { return *Bridge().CloudService(); }
    engine::Dialogue& Story() const { return game->Get<engine::Dialogue>(); }
    // Seconds on the clock of the test, which the rests and frames share, and not real time.
    double Now() const { return std::chrono::duration<double>(clock->now.time_since_epoch()).count(); }

    // Must stand before the members that draw from it: troubles here and hasBadStarts_ below.
    // Their order fixes the sequence of draws, so moving one changes what a given seed plays.
    SystemRandom random{static_cast<uint64_t>(GetParam())};
    std::vector<Trouble> troubles = DrawHalf(AllTroubles());

private:
    void RunFrameOf(engine::Engine& peer) override {
        // Other engines, such as the game server's, run without these checks. The loss is set
        // before the frame so that it applies to the packets of this very frame.
        if (&peer == game.get()) DropPackets();
        PlayTest::RunFrameOf(peer);
        if (&peer == game.get() && player) Read();
    }
    /// Drops all packets while the player is cut off, and most of those in a bad start.
    void DropPackets() {
        ClientCore* const client = Bridge().Client();
        if (!client) return;
        // Moves along until the connection stands, then stays. If the last frame without a
        // connection was at 12 seconds, the bad start lasts until 17.
        if (!client->IsConnected()) connectedAt_ = Now();
        const bool isBadStart = hasBadStarts_ && Now() < connectedAt_ + 5;
        // An idle client sends nothing that could get lost, so it gives no excuse for a network
        // text.
        if (isBadStart && (client->IsConnected() || client->IsAttemptingToConnect())) lastBadStart_ = Now();
        // A direction loses everything or nothing for one frame, and the two draw separately. In a
        // bad start about 56 of 100 frames lose both directions and about 6 lose neither.
        const auto draw = [&] { return isCutOff_ || (isBadStart && random.NextDouble() < 0.75) ? 1.0f : 0.0f; };
        client->DebugSetNetworkCondition({.sendDropRate = draw(), .receiveDropRate = draw()});
    }
    void Read() {
        std::string text = player->Read("errorDialog/Text");
        if (text.empty()) text = player->Read("Alert");
        // Any text, play itself or a usable Play button ends the silence.
        if (!text.empty() || Trainer().IsPlaying() || IsUsable("Sign In/connectButton")) silentSince_ = Now();
        if (Now() - silentSince_ > 20) {
            ADD_FAILURE() << "The player waits and reads nothing.";
            // Starts the count again, so that a long silence fails once in 20 seconds and not in
            // each frame.
            silentSince_ = Now();
        }
        // Checked just when the text changes, since it may outlast its cause. A text that vanishes
        // and comes back is checked again, because lastText_ was empty in between.
        if (text != lastText_ && !text.empty() && !IsTrue(text)) ADD_FAILURE() << "Untrue: " << text;
        // Neither may appear again by itself.
        if (text != lastText_ && text.starts_with("Your session has ended.")) Forget(Session);
        if (text != lastText_ && text.starts_with("Incorrect username")) Forget(Guess);
        lastText_ = std::move(text);
    }
    void Forget(Cause cause) {
        // Comes after the check in Read, as the text must still find its cause there. A trouble
        // that is on keeps counting, whatever lastSeen says.
        for (Trouble& trouble : troubles)
            if (trouble.cause == cause) trouble.lastSeen = 0;
    }
    bool IsTrue(const std::string& text) const {
        // This hint has no trouble behind it and is true whenever the player plays.
        if (text == "Lost? Ask the guide.") return Trainer().IsPlaying();
        // The entries are prefixes, so the rest of a text may vary. A text that matches none has
        // no cause and counts as untrue, which makes a new message fail here until it is listed.
        static const std::pair<const char*, std::vector<Cause>> causes[] = {
            {"Your session has ended. Press Play to begin another.", {Session}},
            {"The cloud has failed. Press Play again.", {Cloud, Accounts, Identity}},
            {"The host has closed the world. Press Play when it is open again.", {Cloud}},
            {"The world cannot be reached. Check the network, then Play.", {Cloud, Network}},
            {"The world could not be joined.", {Cloud, Network}},
            {"The connection to the world has ended", {Cloud, Network}},
            {"Waiting for the cloud.", {Cloud, Session}},
            {"Waiting for the world.", {Cloud, Network}},
            {"Waiting for your new account...", {Accounts}},
            {"Waiting for the game server...", {Cloud, Network, Accounts, Identity, Table, GameServer}},
            {"The account needs a new password.", {Identity}},
            {"The account has no user name.", {Identity}},
            {"Incorrect username or password.", {Guess}},
            {"This address has an account already.", {Accounts}},
            {"The account cannot be stored", {Disk}},
            {"The stored password of this account cannot be read.", {Disk}}};
        // In seconds. The requests of a client may time out one after the other.
        constexpr double memory = 30, memoryOfBadStart = 5;
        const auto isCause = [&](Cause cause) {
            return std::ranges::any_of(causes, [&](const auto& entry) {
                return text.starts_with(entry.first) && std::ranges::count(entry.second, cause) > 0;
            });
        };
        // A cloud trouble mended at second 100 still explains "The cloud has failed." just before
        // second 130, but not at 130.
        return (lastBadStart_ > Now() - memoryOfBadStart && isCause(Network)) ||
               std::ranges::any_of(troubles, [&](const Trouble& trouble) {
                   return (trouble.isOn || trouble.lastSeen > Now() - memory) && isCause(trouble.cause);
               });
    }

    // Drawn once for the whole run, so about half of the seeds have bad starts throughout.
    const bool hasBadStarts_ = random.NextInteger(0, 2) == 0;  ///< whether each connection begins on a bad network
    bool isCutOff_ = false;
    double connectedAt_ = 0, lastBadStart_ = 0;
    std::shared_ptr<CloudService> secondGame_;
    double silentSince_ = Now();
    std::string lastText_;
    // The number in the newest address, beginning with mira0.
    int accountCount_ = 0;
};

TEST_P(SigningInAtRandom, ThePlayerPlaysOrReadsWhatToDo) {
    StartGameServer();
    StartPlayer();
    const std::vector<Deed> deeds = DrawHalf(AllDeeds());
    for (int turn = 0; turn < 10; ++turn) {
        // Drawn with repetition: a second draw of the same trouble mends it, and one not drawn
        // again lasts to the end, so several can overlap.
        Toggle(troubles[random.NextInteger(0, static_cast<int32_t>(troubles.size()))]);
        // The product of two draws favours short waits: 5 seconds on average, 20 at most.
        player->Rest(random.NextDouble() * random.NextDouble() * 20);
        PressPlay();
        player->Rest(random.NextDouble() * 10);
        PickOf(deeds)();
    }
    // Toggling a trouble that is off would begin it, so those are left out.
    for (Trouble& trouble : troubles)
        if (trouble.isOn) Toggle(trouble);
    services.Mend();
    // As long as the longest delay of a scripted answer.
    player->Rest(20);
    GetIn([this] { PressPlay(); });
    VisitAllAccounts();

    // Gives the account visited last a purchase and a step of its own, so that the snapshot has
    // something to show even if no deed did.
    Story().Run("BuyItem('gem1', 'Gem', 1, 1); Variable.steps = (Variable.steps or 0) + 1");
    player->Rest(7);  // longer than a bad start
    // A gem costs one coin and a player begins with 10 coins, so the sum holds however many were
    // bought. A purchase lost halfway or applied twice on one side breaks it.
    EXPECT_EQ(Trainer().GetCoins() + Trainer().ItemCount("gem1"), 10);
    EXPECT_EQ(game->scenes.FindAll<PlayerHandler>().size(), 1u);
    EXPECT_EQ(FindOne<PlayerHandler>(*gameServer)->ConnectedPlayerCount(), 1u);
    const auto creatures = gameServer->scenes.FindAll<GrovlinController>();
    // Companions of earlier connections must be gone, or more than one creature would have a
    // player.
    EXPECT_EQ(std::ranges::count_if(creatures, [](const auto& each) { return bool(each->player); }), 1);

    // Without a game server no later snapshot can follow, so the newest one must agree with what
    // the player still sees.
    gameServer = nullptr;
    // The closing quote belongs to the pattern: a count of 1 must not match a stored 12.
    EXPECT_THAT(services.NewestSnapshot(), HasSubstr(Format("\"gem1:{0}\"", Trainer().ItemCount("gem1"))));
    EXPECT_THAT(services.NewestSnapshot(),
                HasSubstr(Format("\"var#steps:{0}\"", engine::LuaText(Story().Get("steps")))));
    // Which problems were logged depends on the seed, so they are taken without a comparison.
    TakeProblems();
}
// The end of Range is exclusive, hence the added 1: a count of 5 gives the seeds 1 to 5.
INSTANTIATE_TEST_SUITE_P(Seeds, SigningInAtRandom, testing::Range(1, SeedCount(1) + 1));

}  // namespace
}  // namespace tessary::game
