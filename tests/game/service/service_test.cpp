/*
 * Runs the real game server together with client games in one process and checks what trainers
 * hear, what the records hold and what is uploaded. A test usually calls Serve, lets clients
 * arrive and sign in, sends commands through a Visitor and advances the games with Run or
 * RunUntil. The answers collect in NotingTrainer, while the server's state is read through the
 * service and RecordOf. The cloud is scripted by "services", which can fail, hold or cut its
 * calls; the last tests put the local player services in its place. Times are in seconds of the
 * games.
 */
#include <nlohmann/json.hpp>
#include <thread>

#include "engine/clock.h"
#include "engine/describe.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/screen/text_label.h"
#include "foundation/files.h"
#include "foundation/random.h"
#include "foundation/tasks/process.h"
#include "game/creatures/ai_states.h"
#include "game/creatures/grovlin_controller.h"
#include "game/items/grovlin_item.h"
#include "game/service/aws_client.h"
#include "game/service/companion_rules.h"
#include "game/trainer/dialogue_sync.h"
#include "game/world/land.h"
#include "local/player_services/player_services.h"
#include "packages/animals/ai_brain.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/damageable.h"
#include "packages/animals/stats.h"
#include "tests/support/game_fixture.h"
#include "tests/support/seed_count.h"
#include "tests/support/world.h"

namespace tessary::game {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using testing::StartsWith;

// The fixture also searches the console lines for this text, so it must be one that no ordinary
// log line contains.
const std::string servicePassword = "pass-of-the-test";

/// The JSON text of a record with a place, 10 coins and so many quest variables.
std::string RecordWithVariables(int count) {
    Json record{{"pos", {1, 2, 3}}, {"items", {"coin1:10"}}, {"quests", Json::array()}};
    // Each entry is a key with an empty value, such as "v0:", which the trainer later hears as
    // "quest v0=".
    for (int i = 0; i < count; ++i) record["quests"].push_back(Format("v{0}:", i));
    return record.dump();
}

/// A passive trainer that records what the service sends to it.
struct NotingTrainer : MPlayerController {
    using Text = const std::string&;
    // The name must equal the one that the fixture writes into the trainer's template, or the
    // template would not create this class. The fixture registers it before any game starts.
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<NotingTrainer, MPlayerController>("Noting.Trainer");
        return info;
    }
    // The empty overrides keep the behaviour of the base class from running, so that nothing but
    // the test and the server acts on the trainer.
    void OnWake() override {}
    void OnStart() override {}
    void OnUpdate() override {}
    void UpdateCompanionExp(int32_t, bool) override {}
    void AddStat(engine::Ref<TessarySync>, Text, float, engine::Ref<engine::SceneObject>) override {}

    void AssignCompanion(engine::Ref<engine::SceneObject> object) override { assigned = object; }
    void LoginError(Text error) override { heard.push_back("error " + error); }
    void CompanionDied(const Vector3& at) override { heard.push_back(Format("died {0},{1},{2}", at.x, at.y, at.z)); }
    // Kept apart from "heard" and overwritten by the next one, so a notice does not disturb the
    // tests that compare the heard lines exactly.
    void Notify(Text line) override { notice = line; }
    void SetQuestVariable(Text key, Text value) override { heard.push_back(Format("quest {0}={1}", key, value)); }
    void TakeItemSuccess(Text id, Text name, int32_t amount, bool alerts) override {
        heard.push_back(Format("item {0} '{1}' {2} {3}", id, name, amount, alerts));
        // The server reports changes, not totals. Their sum must therefore equal the amount in the
        // record, which the tests of picking and trading rely on. It is 64 bits wide so that
        // several large changes cannot overflow it.
        amounts[id] += amount;
    }
    void LoginSuccess(Text place, Text name, Text address) override {
        heard.push_back(Format("in {0} {1} {2}", place, name, address));
    }

    std::vector<std::string> heard;
    std::string notice;
    std::map<std::string, int64_t> amounts;
    engine::Ref<engine::SceneObject> assigned;
};

/// The real game server, and clients that send it whatever the test likes.
class PlayerServiceTest : public GameTest {
protected:
    // One client: its game, its trainer and the trainer's sync, all as the client sees them. The
    // server has its own copies, which CopyOf finds.
    struct Visitor {
        engine::SceneObject& Object() const { return sync->GetObject(); }
        // Empties the list, so the next call returns only what has come since.
        std::vector<std::string> TakeHeard() const { return std::exchange(trainer->heard, {}); }
        // Changes the client's copy. The server learns the place when the games run on, so a test
        // must run them before it relies on the new place.
        void Place(const Vector3& position, bool isGrounded = true) const {
            Object().GetTransform().SetPosition(position);
            Object().Get<engine::AnimalController>()->SetGrounded(isGrounded);
        }
        // Sends the command through the client's own copy of the service, over the connection, so
        // the server has to check it like any other request. The arguments need not be honest
        // ones.
        template <auto command>
        void Send(auto&&... arguments) const {
            const auto service = ServiceOf(*game);
            SyncOf(service)->SendOrderedCommand<command>(service, MessageTarget::AuthorityOnly, arguments...);
        }
        // The price is for the whole purchase: two apples for 15 cost 15 coins, not 30. The
        // service takes it from the client.
        void Buy(const std::string& id, int32_t price, int32_t amount) const {
            Send<&PlayerHandler::BuyItem>(sync, id, "Name", price, amount);
        }
        void SetVariable(const std::string& key, const std::string& value) const {
            Send<&PlayerHandler::UpdateQuestVariable>(sync, key, value);
        }

        TestGame* game;
        Sync sync;
        engine::Ref<NotingTrainer> trainer;
    };

    PlayerServiceTest() {
        engine::RegisterClasses({&NotingTrainer::Class()});
        std::string trainer = ReadFile(Folder() / "templates/Trainer.json");
        const std::string& real = MPlayerController::Class().fullName;
        // The search starts from the beginning each time, so the new name must not contain the old
        // one, or the loop would not end.
        for (size_t at; (at = trainer.find(real)) != std::string::npos;)
            trainer.replace(at, real.size(), "Noting.Trainer");
        WriteContent("templates/Trainer", trainer);
        for (const char* name : {"anna", "ben", "cleo"}) services.AddAccount(Format("{0}@x", name), servicePassword);
        // Holds for every test of this fixture: no console line may contain a secret. The
        // deployment is read when a line is printed, so secrets that a test replaces later are
        // covered too.
        subscriptions.Listen(onConsoleLine, [this](std::string_view line) {
            for (const std::string& secret :
                 {servicePassword, deployment.APP_CLIENT_SECRET, deployment.CRED_SECRET, std::string("access-token")})
                EXPECT_EQ(line.find(secret), line.npos) << line;
        });
    }

    // A given snapshot has to be stored before the server starts, because the server reads it
    // while starting. Without one, a second call continues with what the last server has uploaded.
    void Serve(const std::string& snapshot = "") {
        if (!snapshot.empty()) services.AddSnapshot(snapshot);
        server = &StartGameServer();
        service = ServiceOf(*server);
        EXPECT_TRUE(RunUntil([&] { return service->isReady; }));
    }

    /// A simulator may send more than a player's allowance.
    Visitor Arrive(ConnectionType type = ConnectionType::Client) {
        TestGame& game = AddGame();
        game.engine->Create("Dialogue").Add<GvlDialogueSync>();  // creatures above level 1 call it
        Connect(game, type);
        const Sync sync = game.Spawn(templates::trainer, arrival);
        const Visitor visitor{&game, sync, sync->GetObject().Get<NotingTrainer>()};
        // Without its controller the trainer stays where Place puts it, and keeps the grounded
        // state that the test has set.
        visitor.Object().Get<engine::AnimalController>()->SetEnabled(false);
        visitor.Place(arrival);
        // Both directions are needed: the client's copy of the service to send commands, and the
        // server's copy of the trainer to act for.
        EXPECT_TRUE(RunUntil([&] { return ServiceOf(game) && CopyOf(sync, *server); }));
        return visitor;
    }
    /// Returns what the trainer has received up to the response.
    std::vector<std::string> SignIn(const Visitor& visitor, const std::string& email,
                                    const std::string& password = servicePassword) {
        visitor.Send<&PlayerHandler::PlayerLogin>(visitor.Object(), email, password);
        return AwaitAnswer(visitor);
    }
    // The line with "in " or "error " ends an answer; items and quest variables come before it.
    // The limit of 35 seconds leaves time for a sign-in whose cloud call is held until it is given
    // up.
    std::vector<std::string> AwaitAnswer(const Visitor& visitor) {
        const auto isAnswer = [](const std::string& line) {
            return line.starts_with("in ") || line.starts_with("error ");
        };
        EXPECT_TRUE(RunUntil([&] { return std::ranges::any_of(visitor.trainer->heard, isAnswer); }, 35));
        return visitor.TakeHeard();
    }
    // Takes the lines of the sign-in as well, so a test that calls TakeHeard afterwards sees only
    // the results of its own requests.
    Visitor Enter(const std::string& email, ConnectionType type = ConnectionType::Client) {
        const Visitor visitor = Arrive(type);
        EXPECT_THAT(SignIn(visitor, email), Contains(StartsWith("in ")));
        return visitor;
    }
    /// Starts a sign-in for a trainer of the game server's own, for tests that need more trainers than clients.
    Sync SignInOnServer(const std::string& email) {
        // The call returns before the sign-in is complete; a test has to run the games until the
        // player is counted.
        services.AddAccount(email, servicePassword);
        const Sync trainer = server->Spawn(templates::trainer, arrival);
        service->PlayerLogin(trainer->GetObject(), email, servicePassword);
        return trainer;
    }
    /// As the game server has it.
    engine::Ref<GrovlinController> CallCompanion(const Visitor& visitor) {
        // Cleared first, because otherwise the wait would end at once with the companion of an
        // earlier call.
        visitor.trainer->assigned = nullptr;
        visitor.Send<&PlayerHandler::SpawnCompanion>(visitor.Object());
        EXPECT_TRUE(RunUntil([&] { return bool(visitor.trainer->assigned); }));
        return CopyOf(visitor.trainer->assigned->Get<TessarySync>(), *server)->GetObject().Get<GrovlinController>();
    }
    /// It is alive, and eats nothing.
    engine::Ref<GrovlinController> CallSleepingCompanion(const Visitor& visitor) {
        const auto companion = CallCompanion(visitor);
        companion->AIBrain->SetEnabled(false);
        return companion;
    }
    static engine::Stat& StatOf(const engine::Ref<GrovlinController>& creature, std::string_view name) {
        return *creature->GetObject().Get<engine::Stats>()->Find(name);
    }
    static void Defeat(const engine::Ref<GrovlinController>& creature,
                       const engine::Ref<engine::SceneObject>& killer = nullptr) {
        // A minimum of 1000 is far above the health of about 100 that companions have in these
        // tests, so one hit is enough.
        creature->GetObject().Get<engine::Damageable>()->Receive({.modifier = {.minimum = 1000}, .damager = killer});
    }
    // Adds a record if there is none. Tests that an account has no record must use playerInfo.Find
    // instead.
    PlayerRecord& RecordOf(std::string_view email) { return service->playerInfo.FindOrAdd(email); }

    TestGame* server = nullptr;
    engine::Ref<PlayerHandler> service;
};

// Sign-in.

TEST_F(PlayerServiceTest, NewPlayersGetCoinsAndKnownOnesTheirRecord) {
    // The stored gem1:-2 arrives as 0, since only coins may be owed, while coin1:-5 stays. Cleo's
    // record has no entry for coins, so she gets the first 10 like a new player.
    Serve(R"({"ben@x":{"pos":[1.5,2,3],"items":["gem1:-2","coin1:-5"],"quests":["var#a:12:30","quest#B:Active"]},)"
          R"("cleo@x":{"items":["gem1:1"],"quests":["var#main.progress:4"]}})");
    const Visitor anna = Arrive();
    EXPECT_THAT(SignIn(anna, "anna@x"), ElementsAre("item coin1 '' 10 False", "in 420,1.98,465 anna 0x0"));
    EXPECT_THAT(SignIn(anna, "ben@x"), ElementsAre("error This trainer is signed in already."));
    const Visitor ben = Arrive();
    EXPECT_THAT(SignIn(ben, "ben@x"), ElementsAre("item gem1 '' 0 False", "item coin1 '' -5 False", "quest var#a=12:30",
                                                  "quest quest#B=Active", "in 1.5,2,3 ben 0x0"));
    Run();
    // The trainer still stands at the place of arrival. Storing that place now would overwrite the
    // one it has been sent to.
    EXPECT_EQ(RecordOf("ben@x").Position(), Vector3(1.5f, 2, 3)) << "the trainer has had no time to go there";
    Stop(*ben.game);
    Run();
    // The user name occurs twice, and the last one counts. The address replaces the 0x0 that
    // accounts without one get.
    services.Answer("GetUser", 200, R"({"UserAttributes": [{"Name": "custom:username", "Value": "old"},
        {"Name": "address", "Value": "0xC1"}, {"Name": "custom:username", "Value": "Cleo"}]})");
    EXPECT_THAT(SignIn(Arrive(), "cleo@x"), ElementsAre("item gem1 '' 1 False", "item coin1 '' 10 False",
                                                        "quest var#main.progress=4", "in 203,-300,17.4 Cleo 0xC1"))
        << "beside the spawn point, where another new player may stand";
}

TEST_F(PlayerServiceTest, EachFailedSignInSaysWhyAndTheNextOneWorks) {
    Serve();
    const Visitor anna = Arrive(ConnectionType::Simulator);
    std::string log;
    const Subscription lines = onConsoleLine.Subscribe([&](std::string_view line) { log += line; });
    EXPECT_THAT(SignIn(anna, "anna@x", "wrong"), ElementsAre("error Incorrect username or password."));
    EXPECT_THAT(log, HasSubstr("[server] login exception: anna@x: InitiateAuth has failed"));
    // A name too long to be sent is reported as a problem, but the player still gets an answer and
    // does not wait in vain.
    EXPECT_THAT(SignIn(anna, std::string(200, '\xC3')), ElementsAre("error Incorrect username or password."));
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("StringTooLong")));
    // Each row spoils one answer of a sign-in: cut, not JSON, cut off within the token, of the
    // wrong type, or nested so deeply that a recursive parser could exhaust its stack. One error
    // text repeats the password: the player may read it, but the fixture fails if the console
    // shows it.
    const std::tuple<const char*, int32_t, std::string, const char*> troubles[] = {
        {"InitiateAuth", ScriptedServices::Cut, "", "The cloud has failed."},
        {"InitiateAuth", 503, "<html>", "The cloud has failed."},
        {"InitiateAuth", 400, R"({"Message": "Not )" + servicePassword + "\"}", "Not pass"},
        {"InitiateAuth", 200, R"({"AuthenticationResult": {"AccessToken": "access-token)", "The cloud has failed."},
        {"InitiateAuth", 200, R"({"AuthenticationResult": ["access-token"]})", "The cloud has failed."},
        {"InitiateAuth", 200, std::string(100'000, '['), "The cloud has failed."},
        {"InitiateAuth", 200, R"({"ChallengeName": "NEW_PASSWORD_REQUIRED"})", "The account needs a new password."},
        {"GetUser", 500, R"({"message": 3, "__type": []})", "The cloud has failed."},
        {"GetUser", 200, R"({"UserAttributes": [{"Name": "email"}]})", "The account has no user name."}};
    for (const auto& [operation, status, body, reason] : troubles) {
        services.Answer(operation, status, body);
        EXPECT_THAT(SignIn(anna, "anna@x"), ElementsAre(AllOf(StartsWith("error "), HasSubstr(reason))));
        services.Mend();
    }
    // A held call gets no answer at all, so this sign-in ends by its time limit.
    services.Hold("GetUser");
    EXPECT_THAT(SignIn(anna, "anna@x"), ElementsAre("error The cloud has failed. Press Play again."));
    services.Mend();
    anna.Send<&PlayerHandler::SpawnCompanion>(anna.Object());
    EXPECT_THAT(AwaitAnswer(anna), ElementsAre(StartsWith("error Invalid Token: ")));
    // A failed sign-in must leave no record behind, or it would use up room in the world.
    EXPECT_EQ(service->playerInfo.Save(), "{}");
    EXPECT_THAT(SignIn(anna, "anna@x"), Contains(StartsWith("in ")));
}

TEST_F(PlayerServiceTest, ASecondSignInToOneAccountCausesANotice) {
    Serve();
    const Visitor first = Arrive(), other = Arrive(), second = Arrive();
    SignIn(first, "anna@x");
    SignIn(other, "ben@x");
    EXPECT_THAT(SignIn(second, "anna@x"), Contains(StartsWith("in ")));
    // The notice is delayed: nothing within 5 seconds, but it is there after 8. It goes to the
    // trainer that signed in last, not to the first one or to other players.
    Run(5);
    EXPECT_EQ(second.trainer->notice, "") << "the other may have crashed a moment ago";
    Run(3);
    EXPECT_THAT(second.trainer->notice, HasSubstr("open twice"));
    EXPECT_EQ(first.trainer->notice + other.trainer->notice, "");
}

TEST_F(PlayerServiceTest, ARepeatedSignInIsIgnored) {
    Serve();
    // A sign-in can be interrupted at either of its two calls, so both are tried.
    for (const char* operation : {"InitiateAuth", "GetUser"}) {
        const Visitor anna = Arrive(), ben = Arrive();
        services.Hold(operation);
        for (const Visitor& visitor : {anna, anna, ben})
            visitor.Send<&PlayerHandler::PlayerLogin>(visitor.Object(), visitor.game == ben.game ? "ben@x" : "anna@x",
                                                      servicePassword);
        Run();
        // Three requests have caused two calls, since anna's second one came while her first was
        // still running.
        EXPECT_EQ(services.HeldCount(), 2u);
        Stop(*ben.game);
        Run();
        services.Mend();
        Run();
        // After the sign-in, too, the same request is ignored without a line. A request for
        // another account would get an error instead.
        anna.Send<&PlayerHandler::PlayerLogin>(anna.Object(), "anna@x", servicePassword);
        Run();
        EXPECT_THAT(anna.TakeHeard(), ElementsAre("item coin1 '' 10 False", StartsWith("in ")));
        EXPECT_EQ(service->ConnectedPlayerCount(), 1u);
        // His call was answered after he had left, and must then add no record.
        EXPECT_EQ(service->playerInfo.Find("ben@x"), nullptr);
        // She leaves so that the second round can again expect exactly one player.
        Stop(*anna.game);
    }
}

TEST_F(PlayerServiceTest, ALostConnectionSignsAllPlayersOut) {
    Serve(R"({"anna@x":{"quests":["var#main.progress:6"]}})");
    const Visitor anna = Enter("anna@x"), cleo = Arrive();
    const auto older = CallCompanion(anna), companion = CallCompanion(anna);
    // Holds cleo's sign-in halfway, so that the connection is lost during it. When Mend releases
    // the call, its result must not sign anyone in.
    services.Hold("GetUser");
    cleo.Send<&PlayerHandler::PlayerLogin>(cleo.Object(), "cleo@x", servicePassword);
    Run();
    Defeat(companion);
    server->bridge->Disconnect();
    Stop(*anna.game);
    Stop(*cleo.game);
    Connect(*server, ConnectionType::Simulator);
    const Visitor ben = Arrive(), other = Arrive();
    services.Mend();
    // Neither of the two has signed in to the new session. Their purchases must not reach a record
    // through something left over from the old one.
    ben.Buy("apple1", 5, 1);
    other.Buy("apple1", 5, 1);
    Run();
    // Both companions must be gone, the older one as well as the defeated one.
    EXPECT_FALSE(older || companion);
    EXPECT_EQ(RecordOf("anna@x").Position(), spawnSpots[2]) << "her defeat counts";
    EXPECT_EQ(service->ConnectedPlayerCount(), 0u);
    EXPECT_FALSE(RecordOf("anna@x").HasItem("apple1"));
    EXPECT_THAT(SignIn(ben, "ben@x"), Contains(HasSubstr(" ben ")));
}

TEST_F(PlayerServiceTest, LongRecordsAndFloodsDelayOnlyTheirPlayers) {
    // The trainer hears one line for the coins, one for each variable and one for the entry: 41
    // for anna and 601 for ben.
    Serve(Format(R"({"anna@x":{0},"ben@x":{1}})", RecordWithVariables(39), RecordWithVariables(599)));
    const Visitor anna = Arrive(), ben = Arrive(), leaver = Arrive(), cleo = Enter("cleo@x", ConnectionType::Simulator);
    // Every purchase causes two lines, the item and the payment, so 1200 are due to cleo.
    for (int i = 0; i < 600; ++i) cleo.Buy(std::string(60, 'x'), 0, 1);
    // After 0.3 seconds some lines have come but not all 601, which shows that a long record is
    // sent in portions.
    const auto receivePartOfRecord = [&](const Visitor& visitor) {
        visitor.Send<&PlayerHandler::PlayerLogin>(visitor.Object(), "ben@x", servicePassword);
        Run(0.3);
        EXPECT_THAT(visitor.trainer->heard.size(), AllOf(testing::Gt(0u), testing::Lt(601u)));
    };
    receivePartOfRecord(leaver);
    // Leaves in the middle of the record. The rest must be dropped, and must not hinder the next
    // sign-in to the same account.
    Stop(*leaver.game);
    receivePartOfRecord(ben);
    anna.Send<&PlayerHandler::PlayerLogin>(anna.Object(), "anna@x", servicePassword);
    // Anna has her whole record while ben and cleo still wait for theirs: the portions are shared
    // out among the players, not sent one player after the other.
    Run(0.7);
    EXPECT_THAT(anna.TakeHeard(), AllOf(SizeIs(41), Contains("in 1,2,3 anna 0x0")));
    EXPECT_LT(cleo.trainer->heard.size(), 1200u);

    ASSERT_TRUE(RunUntil([&] { return ben.trainer->heard.size() == 601 && cleo.trainer->heard.size() == 1200; }));
    std::vector<std::string> all{"item coin1 '' 10 False"};
    for (int i = 0; i < 599; ++i) all.push_back(Format("quest v{0}=", i));
    all.push_back("in 1,2,3 ben 0x0");  // not the place where the trainer has waited
    EXPECT_EQ(ben.TakeHeard(), all);
    EXPECT_EQ(service->ConnectedPlayerCount(), 3u) << "without the one who has left";
    EXPECT_THAT(TakeProblems(), Each(HasSubstr("a packet filled with messages")));  // by the flood of requests
}

TEST_F(PlayerServiceTest, FortyPlayersSignInTogetherWithinThreeSeconds) {
    // Two items, fourteen variables and the entry make the 17 lines that each trainer waits for
    // below.
    Json record{{"items", {"coin1:10", "apple1:3"}}, {"quests", Json::array()}}, all;
    for (int i = 0; i < 14; ++i) record["quests"].push_back(Format("var#chapter{0}.progress:1", i));
    for (int i = 0; i < 40; ++i) {
        services.AddAccount(Format("p{0}@x", i), servicePassword);
        all[Format("p{0}@x", i)] = record;
    }
    Serve(all.dump());
    std::vector<engine::Ref<NotingTrainer>> trainers;
    for (int i = 0; i < 4; ++i) {  // games, with ten trainers each
        const Visitor visitor = Arrive(ConnectionType::Simulator);
        for (int k = 0; k < 10; ++k) {
            engine::SceneObject& trainer = visitor.game->Spawn(templates::trainer, arrival)->GetObject();
            // The email uses the number of trainers so far, so the accounts run from p0 to p39
            // across the four games.
            visitor.Send<&PlayerHandler::PlayerLogin>(trainer, Format("p{0}@x", trainers.size()), servicePassword);
            trainers.push_back(trainer.Get<NotingTrainer>());
        }
    }
    const auto isIn = [](const auto& trainer) { return trainer->heard.size() == 17; };
    EXPECT_TRUE(RunUntil([&] { return std::ranges::all_of(trainers, isIn); }, 3));
}

TEST_F(PlayerServiceTest, WaitingSignInsEndWithTheirTrainer) {
    Serve();
    const Visitor running = Arrive(), waiting = Arrive(), cleo = Arrive();
    services.Hold("InitiateAuth");
    running.Send<&PlayerHandler::PlayerLogin>(running.Object(), "anna@x", servicePassword);
    Run();
    // With anna's, these make 32 calls, as many as may run at once. Ben's sign-in is the next and
    // has to wait.
    for (int i = 1; i < 32; ++i) SignInOnServer(Format("crowd{0}@x", i));
    waiting.Send<&PlayerHandler::PlayerLogin>(waiting.Object(), "ben@x", servicePassword);
    Run();
    Stop(*running.game);
    Stop(*waiting.game);
    cleo.Send<&PlayerHandler::PlayerLogin>(cleo.Object(), "cleo@x", servicePassword);
    // Gives the server something to upload. The upload must not queue behind the held sign-ins.
    RecordOf("dora@x").AddItem("coin1", 1);
    EXPECT_TRUE(RunUntil([&] { return services.CountOf("PutItem") == 1; }, 10.1));
    EXPECT_EQ(services.HeldCount(), 32u) << "a running call keeps its place";

    services.Mend();
    EXPECT_THAT(AwaitAnswer(cleo), Contains(StartsWith("in ")));
    // The 32 held calls and cleo's. Ben's was never made, because he left while it was waiting.
    EXPECT_EQ(services.CountOf("InitiateAuth"), 33u);
}

// Items.

TEST_F(PlayerServiceTest, OnlyOnePlayerGetsAnItem) {
    Serve();
    const Visitor anna = Enter("anna@x"), ben = Enter("ben@x"), stranger = Arrive();
    const Sync coins = server->Spawn(templates::coins, arrival), apple = server->First(templates::apple);
    const auto pile = coins->GetObject().Get<GrovlinItem>();
    // Equal ends make the amount certain. It has to be calculated again because the pile has
    // already got an amount when it was spawned.
    pile->amountRange = {3, 3};
    pile->CalculateAmount();
    Run();
    EXPECT_EQ(CopyOf(coins, *ben.game)->GetObject().Get<engine::TextLabel>(engine::Where::Children)->text, "3 Coins");
    // Three requests for one pile; the first to arrive gets it. Whether that is anna or ben is
    // left open.
    for (const Visitor& visitor : {anna, ben, anna})
        visitor.Send<&PlayerHandler::PickItem>(visitor.sync, CopyOf(coins, *visitor.game));
    stranger.Send<&PlayerHandler::PickItem>(stranger.sync, CopyOf(apple, *stranger.game));
    Run();
    EXPECT_FALSE(coins || ben.game->First(templates::coins));
    // The set sorts the empty list first, so the expectation holds whichever of the two has won.
    EXPECT_THAT((std::set{anna.TakeHeard(), ben.TakeHeard()}),
                ElementsAre(IsEmpty(), ElementsAre("item coin1 'Coins' 3 False")));
    EXPECT_EQ(RecordOf("anna@x").Value(PlayerRecord::Items, "coin1"), ToText(anna.trainer->amounts["coin1"]));
    EXPECT_EQ(RecordOf("ben@x").Value(PlayerRecord::Items, "coin1"), ToText(ben.trainer->amounts["coin1"]));
    EXPECT_FALSE(apple->GetObject().Get<GrovlinItem>()->taken) << "by one who is not signed in";
}

TEST_F(PlayerServiceTest, PurchasesAreTrustedAndDropsLandBeforeTheTrainer) {
    Serve();
    const Visitor anna = Enter("anna@x");
    // Gives the server time to store anna's place on the ground, which the drops below start from.
    Run(1.5);
    CallSleepingCompanion(anna);
    // In the air the stored place does not change. The items must therefore appear before the old
    // place, not before the trainer's present one.
    anna.Place(arrival + Vector3(0, 3, 9), /*isGrounded*/ false);
    Run(1.5);
    // The coins go from 10 to -5 for the apples, to -1 with the four bought ones, and to -2 for
    // their price. Of two apples one is dropped.
    anna.Buy("apple1", 15, 2);
    anna.Buy("coin1", 1, 4);
    for (const char* id : {"apple1", "greenleaf"}) anna.Send<&PlayerHandler::DropItem>(anna.sync, id);
    ASSERT_TRUE(RunUntil([&] { return bool(server->First(templates::gem)); }));
    // Seen right after the drop, while the items are still 1 above the ground and 1.5 before the
    // trainer.
    for (const auto id : {templates::gem, templates::food})
        EXPECT_LT(glm::distance(server->First(id)->GetTransform().Position(), arrival + Vector3(0, 1, 1.5f)), 0.1f);
    Run(2);
    EXPECT_THAT(anna.TakeHeard(),
                ElementsAre("item apple1 'Name' 2 True", "item coin1 '' -15 False", "item coin1 'Name' 4 True",
                            "item coin1 '' -1 False", "item apple1 '' -1 False"));
    EXPECT_THAT(service->playerInfo.Save(), HasSubstr(R"("items":["coin1:-2","apple1:1"])"));
    for (const auto id : {templates::gem, templates::food})
        EXPECT_NEAR(anna.game->First(id)->GetTransform().Position().y, arrival.y, 0.2) << "it lies on the ground";
}

TEST_F(PlayerServiceTest, TheOldestDropIsRemovedBeyondTheLimits) {
    Serve();
    std::vector<Sync> trainers;
    for (int i = 0; i < 11; ++i) trainers.push_back(SignInOnServer(Format("p{0}@x", i)));
    // Shares its account with the first trainer. The limit holds for the account, so a second
    // trainer gives no extra drops.
    const Sync secondOfFirstAccount = SignInOnServer("p0@x");
    Run();
    const auto drop = [&](const Sync& trainer, int count) {
        for (int i = 0; i < count; ++i) service->DropItem(trainer, "gem1");
        return server->All(templates::gem);  // only the active ones, which can collide
    };
    // A drop needs a stored place. The 3 units between the places keep the drops of different
    // accounts apart.
    for (int i = 0; i < 11; ++i) RecordOf(Format("p{0}@x", i)).SetPosition(arrival + Vector3(3 * i, 0, 0));
    const Sync oldest = drop(trainers[1], 1).back(), first = drop(trainers[0], 1).back();
    // Of the 31 drops of this account the newest 10 remain; with the one of the second account
    // that makes 11.
    EXPECT_THAT(drop(secondOfFirstAccount, 30), AllOf(SizeIs(11), Contains(oldest), Not(Contains(first))));
    // Eight accounts with 10 drops each bring the total from 11 to 91, and 9 more reach the limit
    // of 100 for the world without exceeding it.
    for (int i = 2; i < 10; ++i) drop(trainers[i], 10);
    EXPECT_THAT(drop(trainers[10], 9), AllOf(SizeIs(100), Contains(oldest)));

    engine::DestroyNow(server->All(templates::gem).back()->GetObject());
    EXPECT_THAT(drop(trainers[10], 1), AllOf(SizeIs(100), Contains(oldest))) << "a drop that is gone does not count";
    EXPECT_THAT(drop(trainers[10], 1), AllOf(SizeIs(100), Not(Contains(oldest))));
    // Removed drops are inactive at once but destroyed at the end of the frame; after it not even
    // inactive ones may be left.
    RunFrame();
    EXPECT_THAT(server->All(templates::gem, engine::Inactive::Include), SizeIs(100));
}

// Companions.

TEST_F(PlayerServiceTest, AThirdCompanionReplacesTheOldest) {
    Serve();
    const Visitor anna = Enter("anna@x");
    const auto first = CallCompanion(anna), second = CallCompanion(anna);
    // Leaves one of the two places free, so the third companion must not push out the first. The
    // fourth does.
    engine::DestroyNow(second->GetObject());
    const auto third = CallCompanion(anna);
    EXPECT_TRUE(first) << "one that is gone does not count";
    const auto fourth = CallCompanion(anna);
    EXPECT_FALSE(first);
    EXPECT_TRUE(third && fourth);
    Stop(*anna.game);
    EXPECT_TRUE(RunUntil([&] { return !third && !fourth; }, 1));
}

TEST_F(PlayerServiceTest, ACompanionIsRestoredFromTheRecord) {
    // 27 points are level 3. The stored health and mana are above the 100 of a new companion, so
    // they must not be cut to its values.
    Serve(R"({"anna@x":{"companion.exp":27,"companion.hp":115,"companion.mp":110}})");
    const Visitor anna = Enter("anna@x"), ben = Enter("ben@x");
    const auto companion = CallCompanion(anna), bens = CallCompanion(ben);
    EXPECT_EQ(SyncOf(companion)->tessaryTag, "user:anna");
    EXPECT_EQ(companion->player->Get<TessarySync>(), CopyOf(anna.sync, *server));
    EXPECT_EQ(companion->level, 3);
    EXPECT_EQ(StatOf(companion, "Health").value, 115);
    EXPECT_EQ(StatOf(companion, "Mana").value, 110);
    EXPECT_EQ(StatOf(bens, "Health").value, 100);
    EXPECT_TRUE(CopyOf(SyncOf(companion), *ben.game));

    service->AddGvlExp(SyncOf(companion), 3, 9, /*isWild*/ true);
    service->AddGvlExp(SyncOf(companion), 3, 9, /*isWild*/ false);
    // The first gain is 27 and the second 40, which fits 3 times 9 and one and a half times that,
    // rounded down.
    EXPECT_EQ(companion->exp, 27 + 27 + 40);
    // The second call starts from the largest number and must stay there instead of wrapping.
    for (int i = 0; i < 2; ++i) service->AddGvlExp(SyncOf(bens), INT32_MAX, INT32_MAX, false);
    EXPECT_EQ(RecordOf("ben@x").Integer(PlayerRecord::Experience), INT32_MAX);

    StatOf(companion, "Health").value = 50;
    service->UpdateGrovlinStats(companion->GetObject());
    EXPECT_EQ(RecordOf("anna@x").Float(PlayerRecord::Health), 50);
    StatOf(companion, "Health").value = 0;
    // At zero health the record gets a health of 1, so that the next companion does not start
    // dead, and the mana is still updated: 7 replaces 90.
    for (const float mana : {90.0f, 7.0f}) {
        StatOf(companion, "Mana").value = mana;
        service->UpdateGrovlinStats(companion->GetObject());
    }
    // A dead companion gains nothing, so the experience stays 94.
    service->AddGvlExp(SyncOf(companion), 3, 9, true);
    EXPECT_THAT(service->playerInfo.Save(), HasSubstr(R"("companion.exp":94,"companion.hp":1.0,"companion.mp":7.0)"));

    Stop(*anna.game);
    EXPECT_TRUE(RunUntil([&] { return !companion && service->ConnectedPlayerCount() == 1; }, 1));
    EXPECT_TRUE(bens);
}

TEST_F(PlayerServiceTest, FoodLandsBeforeAFenceAndDisappearsIfUneaten) {
    Serve();
    const Visitor anna = Enter("anna@x");
    engine::Collider& fence = server->engine->Create("Fence").Add<engine::Collider>();
    // The fence stands between the trainer and the usual landing place 1.5 before it. The food
    // must stop short of it, not land on the far side where the companion cannot get it.
    fence.center = arrival + Vector3(0, 0.5f, 1);
    fence.size = {9, 1, 0.12f};
    Run(1.5);
    CallSleepingCompanion(anna);
    anna.Send<&PlayerHandler::DropItem>(anna.sync, "apple1");
    // The food is still there after 49 seconds and gone after 51, so it lasts for about 50.
    Run(49);
    const engine::Ref<engine::SceneObject> food = server->engine->scenes.FindByName("Food");
    ASSERT_TRUE(food);
    EXPECT_LT(glm::distance(food->GetTransform().Position(), arrival), 0.8f);
    Run(2);
    EXPECT_FALSE(food);
}

TEST_F(PlayerServiceTest, AnAppleIsSpentOnlyOnALivingCompanionAndOnlyOnce) {
    Serve(R"({"anna@x":{"items":["apple1:1","coin1:5"]}})");
    const Visitor anna = Enter("anna@x");
    Run(1.5);
    const auto applesAfterFeeding = [&] {
        // Two taps in a row must cost one apple, because food that still lies there is not
        // followed by another.
        for (int tap = 0; tap < 2; ++tap) anna.Send<&PlayerHandler::DropItem>(anna.sync, "apple1");
        Run(0.5);
        return RecordOf("anna@x").AmountOf("apple1");
    };
    EXPECT_EQ(applesAfterFeeding(), 1) << "without a companion";
    const auto companion = CallSleepingCompanion(anna);
    // Die and Reset act on the server's copy directly, so the same companion can be tested dead
    // and then alive.
    companion->Animal->Die();
    EXPECT_EQ(applesAfterFeeding(), 1) << "with a dead one";
    companion->Animal->Reset();
    EXPECT_EQ(applesAfterFeeding(), 0);
    // One object after six taps, four of which came when there was no living companion.
    EXPECT_EQ(server->engine->scenes.FindByTag(foodTag).size(), 1u);
}

TEST_F(PlayerServiceTest, ADeadCompanionAlwaysSendsItsTrainerBack) {
    Serve(R"({"anna@x":{"items":["gem1:1"],"quests":["var#main.progress:6"]}})");
    const Visitor anna = Enter("anna@x"), ben = Enter("ben@x");
    const auto rival = CallCompanion(ben),
               wild = server->Spawn(templates::sprig, arrival)->GetObject().Get<GrovlinController>();
    Run(1.1);
    const auto fallTo = [&](const engine::Ref<GrovlinController>& killer) {
        const auto companion = CallSleepingCompanion(anna);
        // The rival is among the attackers in all cases, beside an empty entry. What counts is the
        // killer: a defeat by the wild creature costs no gem although the rival has attacked as
        // well.
        companion->possibleAttackers = {nullptr, rival->GetObject()};
        Defeat(companion, killer->GetObject());
        // The defeated companion remains for a while: it is still there after 6.5 seconds and gone
        // within one more.
        Run(6.5);
        EXPECT_TRUE(companion);
        EXPECT_TRUE(RunUntil([&] { return !companion; }, 1));
        EXPECT_EQ(RecordOf("anna@x").Float(PlayerRecord::Health), 1);
        return anna.TakeHeard();
    };
    EXPECT_THAT(fallTo(wild), ElementsAre("died 788,-300,11"));
    EXPECT_THAT(fallTo(rival), ElementsAre("item gem1 '' -1 False", "died 788,-300,11"));
    // The trainer has no gem left, so the change is 0, but a gem is dropped all the same. That
    // explains the two gems at the end.
    EXPECT_THAT(fallTo(rival), ElementsAre("item gem1 '' 0 False", "died 788,-300,11"));
    // The client has not moved its trainer. The place it still reports must not replace the place
    // where it shall go.
    Run(2);
    EXPECT_EQ(RecordOf("anna@x").Position(), Vector3(788, -300, 11)) << "the trainer has not gone there yet";
    // Makes the drop of the gem fail. The defeat must still be completed.
    service->gemTemplate = nullptr;
    EXPECT_THAT(fallTo(rival), ElementsAre("died 788,-300,11"));
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("Could not drop the gem")));
    EXPECT_EQ(server->All(templates::gem).size(), 2u);
}

TEST_F(PlayerServiceTest, ADefeatCountsIfThePlayerOrTheServerLeavesAtOnce) {
    Serve(R"({"anna@x":{"quests":["var#main.progress:6"]},"ben@x":{"quests":["var#main.progress:6"]}})");
    const Visitor anna = Enter("anna@x"), ben = Enter("ben@x");
    const auto annas = CallSleepingCompanion(anna), bens = CallSleepingCompanion(ben);
    Run(1.1);
    Defeat(annas);
    // Anna leaves long before the time after which a defeated companion disappears, so the defeat
    // has to be settled when she goes.
    Stop(*anna.game);
    EXPECT_TRUE(RunUntil([&] { return service->ConnectedPlayerCount() == 1; }, 1));
    Defeat(bens);
    Stop(*server);
    // The two share a spawn point, but ben is placed 2.6 beside anna so that they do not stand in
    // each other.
    EXPECT_THAT(services.NewestSnapshot(), HasSubstr(R"("pos":[788.0,-300.0,11.0]},"ben@x")"));
    EXPECT_THAT(services.NewestSnapshot(), HasSubstr(R"("pos":[788.0,-300.0,8.4]}})"));
}

TEST_F(PlayerServiceTest, ALostCompanionIsMovedToItsTrainer) {
    Serve();
    const Visitor anna = Enter("anna@x");
    const auto companion = CallCompanion(anna);
    const auto isAt = [&](Vector3 offset) {
        return glm::distance(companion->GetTransform().Position(), arrival + offset) < 0.3f;
    };
    // A new companion appears 5 behind its trainer. The request to relocate puts it at 3 to the
    // side and 1.5 ahead instead.
    EXPECT_TRUE(isAt({0, 0, -5}));
    anna.Send<&PlayerHandler::RelocateCompanion>(anna.Object());
    EXPECT_TRUE(RunUntil([&] { return isAt({3, 0, 1.5f}); }, 0.5));
    const Land& land = *server->engine->scenes.FindFirst<Land>();
    const float wall = land.bounds[2];
    // Two units from the wall, the usual 3 to the side would lie 1 beyond it. The companion has to
    // be put on the inner side.
    anna.Place(land.At(wall - 2, 466));
    Run(0.5);
    anna.Send<&PlayerHandler::RelocateCompanion>(anna.Object());
    EXPECT_TRUE(RunUntil([&] { return companion->GetTransform().Position().x > wall - 5; }, 0.5));
    EXPECT_LT(companion->GetTransform().Position().x, wall);
    anna.Place(arrival);
    Run(0.5);
    // Far outside the land. Without any request, the server must find it lost within about 5
    // seconds and bring it back.
    companion->GetTransform().SetPosition({-1000, -1000, -1000});
    EXPECT_TRUE(RunUntil([&] { return isAt({0, 0, -5}); }, 5.1));
    EXPECT_TRUE(RunUntil([&] { return glm::distance(companion->GetTransform().Position(), arrival) < 2; }, 3))
        << "it follows again";

    // The gem's template has no Stats, so the spawn fails halfway. The player must get an error,
    // and the half-made object must be removed.
    service->companionTemplate = service->gemTemplate;
    anna.Send<&PlayerHandler::SpawnCompanion>(anna.Object());
    EXPECT_THAT(AwaitAnswer(anna), ElementsAre(StartsWith("error Error assigning companion to player: ")));
    EXPECT_THAT(TakeProblems(),
                Contains(HasSubstr("Critical error during companion spawn: The companion has no Stats.")));
    EXPECT_FALSE(server->First(templates::gem));
}

// Snapshots.

TEST_F(PlayerServiceTest, UploadsOnlyChangesAndSurvivesAnOutageOfTheTable) {
    // The new rows have to sort after this one although its time is in the future, or a later
    // start would load the old records.
    services.AddSnapshot("{}", 9'000'000'000'000);  // the clock has gone back since
    Serve();
    const Visitor anna = Enter("anna@x");
    // Long enough for two uploads, but after the first there is nothing new to store.
    Run(21);
    EXPECT_EQ(services.CountOf("PutItem"), 1u);
    services.Answer("PutItem", 500, R"({"__type": "InternalServerError"})");
    anna.Buy("apple1", 5, 1);
    Run(60);
    EXPECT_THAT(TakeProblems(),
                AllOf(SizeIs(6), Each(HasSubstr("PutItem has failed: status 500, InternalServerError"))));
    services.Mend();
    Run(10.1);
    EXPECT_THAT(services.NewestSnapshot(), HasSubstr(R"("items":["coin1:5","apple1:1"])"));

    // Holds an upload while the records change again. Its success must not mark the later purchase
    // as stored; the stop has to upload that one.
    services.Hold("PutItem");
    anna.Buy("apple1", 1, 1);
    ASSERT_TRUE(RunUntil([&] { return services.HeldCount() == 1; }, 10.1));
    anna.Buy("apple1", 1, 1);  // too late for this upload
    Run();
    services.Mend();
    Run();
    Stop(*server);
    EXPECT_THAT(services.NewestSnapshot(), HasSubstr(R"("items":["coin1:3","apple1:3"])"));
}

TEST_F(PlayerServiceTest, AnOrderlyStopLosesNothing) {
    Serve();
    const Visitor anna = Enter("anna@x");
    anna.SetVariable("var#saved", "1");
    Run(10.5);
    anna.SetVariable("var#lost", "1");
    Run();
    // A kill leaves no time for a last upload, so the variable set after the regular one is lost.
    Kill(*server);
    ASSERT_TRUE(RunUntil([&] { return !ServiceOf(*anna.game); }, 30));
    Stop(*anna.game);

    Serve();
    const Visitor again = Arrive();
    EXPECT_THAT(SignIn(again, "anna@x"), ElementsAre("item coin1 '' 10 False", "quest var#saved=1", StartsWith("in ")));
    Run(1.1);
    again.Buy("apple1", 5, 1);
    again.Place({450, 1, 470});
    ASSERT_TRUE(
        RunUntil([&] { return CopyOf(again.sync, *server)->GetTransform().Position() == Vector3(450, 1, 470); }));
    // Stop does not return before its last upload has ended, so another thread has to repair the
    // table meanwhile. It waits for the first failed attempt, which forces Stop to try again.
    services.Answer("PutItem", 500);
    const std::jthread repair([&, before = services.CountOf("PutItem")](const std::stop_token& end) {
        // The stop request ends the loop if no upload is tried at all; otherwise the destructor of
        // the thread would wait forever.
        while (services.CountOf("PutItem") == before && !end.stop_requested())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        services.Mend();
    });
    Stop(*server);
    // The place is included although no regular upload has run since the move: the stop collects
    // the latest places first.
    EXPECT_EQ(services.NewestSnapshot(),
              R"({"anna@x":{"items":["coin1:5","apple1:1"],"quests":["var#saved:1"],"pos":[450.0,1.0,470.0]}})");
}

TEST_F(PlayerServiceTest, AnotherGameServerOnTheRecordsIsReportedOnce) {
    constexpr int64_t minute = 60'000;
    Serve();
    const Visitor anna = Enter("anna@x");
    // Stores a row as another game server would, then causes an upload, during which the server
    // can notice it. Its own row must still become the newest, even if the other one is ahead of
    // the clock.
    const auto addRowAndUpload = [&](int64_t timestamp) {
        services.AddSnapshot("{}", timestamp);
        anna.Buy("apple1", 0, 1);
        Run(10.1);
        EXPECT_EQ(services.NewestSnapshot(), service->playerInfo.Save());
        return TakeProblems().size();
    };
    const int64_t start = engine::UtcUnixMilliseconds();
    EXPECT_EQ(addRowAndUpload(start + minute / 2), 0u) << "the previous game server may have stored its last changes";
    EXPECT_EQ(addRowAndUpload(start + 2 * minute), 1u);
    // Rows 48 and 50 minutes after the one before belong to the case already reported. After 100
    // quiet minutes the next row counts as a new case.
    EXPECT_EQ(addRowAndUpload(start + 50 * minute), 0u);
    EXPECT_EQ(addRowAndUpload(start + 100 * minute), 0u);
    EXPECT_EQ(addRowAndUpload(start + 200 * minute), 1u) << "the first one had been stopped";
}

TEST_F(PlayerServiceTest, AFullWorldRefusesNewAccountsAndGrowth) {
    // The long unknown key puts anna beyond her own room, and the other accounts fill the world,
    // so her record may not grow by a single character.
    Json all{{"anna@x", {{"items", {"coin1:10", "gem1:0"}}, {"hat", std::string(600, 'x')}}}};
    for (int i = 0; i < 1200; ++i) all[Format("p{0}@x", i)] = Json::object();
    Serve(all.dump());
    const Visitor anna = Enter("anna@x");
    EXPECT_THAT(SignIn(Arrive(), "ben@x"), ElementsAre("error This world has no room for another player."));
    EXPECT_EQ(service->ConnectedPlayerCount(), 1u);
    EXPECT_EQ(service->playerInfo.Find("ben@x"), nullptr);
    Run(2);

    const std::string before = service->playerInfo.Save();
    const Sync apple = server->First(templates::apple);
    const std::string forItem = "There is no room for this.",
                      forProgress = "There is no room for your progress: it is not saved.";
    const std::pair<std::function<void()>, std::string> requests[] = {
        {[&] { anna.Buy("apple1", 1, 1); }, forItem},
        {[&] { anna.Buy("gem1", 100, 1); }, forItem},  // only the coins get longer
        {[&] { anna.Send<&PlayerHandler::PickItem>(anna.sync, CopyOf(apple, *anna.game)); }, forItem},
        {[&] { anna.SetVariable("quest#First Steps", "Success"); }, forProgress}};
    for (const auto& [request, notice] : requests) {
        request();
        Run();
        EXPECT_EQ(std::exchange(anna.trainer->notice, ""), notice);
        EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("the record of anna@x is full")));
    }
    EXPECT_EQ(service->playerInfo.Save(), before);
    EXPECT_THAT(anna.TakeHeard(), IsEmpty());
    // A refused item stays in the world for others.
    EXPECT_TRUE(apple && !apple->GetObject().Get<GrovlinItem>()->taken);
    EXPECT_FALSE(server->First(templates::gem));

    anna.Buy("gem1", 1, 10);  // one digit more and one less
    Run(10.1);
    EXPECT_THAT(services.NewestSnapshot(), HasSubstr(R"(["coin1:9","gem1:10"])"));
}

TEST_F(PlayerServiceTest, ASignInDuringTheLoadWaitsForTheRecords) {
    Json all{{"anna@x", {{"items", {"coin1:3"}}}}};
    for (int i = 0; i < 1200; ++i) all[Format("p{0}@x", i)] = Json::object();
    services.AddSnapshot(all.dump());
    // Keeps the records from loading while both players sign in. An answer before that would treat
    // anna as new and give her 10 coins, and would let ben into a world that is full.
    services.Hold("Query");
    server = &StartGameServer();
    const Visitor anna = Arrive(), ben = Arrive();
    anna.Send<&PlayerHandler::PlayerLogin>(anna.Object(), "anna@x", servicePassword);
    ben.Send<&PlayerHandler::PlayerLogin>(ben.Object(), "ben@x", servicePassword);
    Run();
    services.Mend();
    EXPECT_THAT(AwaitAnswer(anna), ElementsAre("item coin1 '' 3 False", StartsWith("in ")));
    EXPECT_THAT(AwaitAnswer(ben), ElementsAre("error This world has no room for another player."));
}

TEST_F(PlayerServiceTest, ManyLargeAccountsDoNotPreventSaving) {
    Serve();
    const Visitor anna = Enter("anna@x");
    for (int account = 0; account < 60; ++account) {
        const Sync trainer = SignInOnServer(Format("p{0}@x", account));
        ASSERT_TRUE(RunUntil([&] { return service->ConnectedPlayerCount() == account + 2u; }));
        // The control character takes six bytes in JSON, so a value takes 378 and 25 of them more
        // than the 8000 that a record may have. The accounts use up the shared room, but anna's
        // own room must remain.
        for (int i = 0; i < 25; ++i) service->UpdateQuestVariable(trainer, ToText(i), std::string(63, '\1'));
    }
    anna.Buy("apple1", 5, 1);
    anna.SetVariable("quest#First Steps", "Success");
    Run(10.5);
    EXPECT_THAT(TakeProblems(), Each(HasSubstr("is full")));
    EXPECT_THAT(services.NewestSnapshot(), AllOf(HasSubstr("apple1:1"), HasSubstr("First Steps:Success")));
}

TEST_F(PlayerServiceTest, TheLastUploadTimesOut) {
    services.Hold("Query");
    // Calls the client directly and without a game, as this call blocks its thread. The short
    // limit keeps the test quick.
    EXPECT_THAT(
        [&] { AwsClient::CallAndWait(AwsService::Table(deployment), "Query", nullptr, std::chrono::milliseconds(50)); },
        testing::Throws<AwsException>(testing::ResultOf(&AwsException::ForLog, HasSubstr("Timeout"))));
}

TEST_F(PlayerServiceTest, ItOverwritesNoRecordsBeforeTheyHaveLoaded) {
    // A cut connection, no list of rows, a row without data and a row without a time. None of them
    // may be taken for an empty table.
    const std::pair<int32_t, const char*> answers[] = {{ScriptedServices::Cut, ""},
                                                       {200, "{}"},
                                                       {200, R"({"Items": [{"ts": {"N": "1"}}]})"},
                                                       {200, R"({"Items": [{"data": {"S": "{}"}}]})"}};
    for (const auto& [status, body] : answers) {
        services.Answer("Query", status, body);
        TestGame& game = StartGameServer();
        // A change that would normally be uploaded, both regularly and at the stop. Here it would
        // replace the stored records of all players with a single one.
        ServiceOf(game)->playerInfo.FindOrAdd("anna@x").AddItem("coin1", 10);
        Run();
        EXPECT_FALSE(ServiceOf(game)->isReady) << body;
        Stop(game);
        EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("could not load the records")));
    }
    EXPECT_EQ(services.CountOf("Query"), std::size(answers));
    EXPECT_EQ(services.CountOf("PutItem"), 0u);
}

TEST_F(PlayerServiceTest, TheRecordsLoadWhenTheTableRecovers) {
    services.AddSnapshot(R"({"anna@x": {"items": ["gem1:3"]}})");
    // No later event triggers the load: the server itself has to try again after the failure.
    services.Answer("Query", ScriptedServices::Cut, "");
    service = ServiceOf(StartGameServer());
    Run();
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("could not load the records")));
    services.Mend();
    EXPECT_TRUE(RunUntil([&] { return service->isReady; }));
    EXPECT_THAT(service->playerInfo.Save(), HasSubstr("gem1:3"));
}

// Clients that lie.

TEST_F(PlayerServiceTest, NoClientCanActForAnother) {
    Serve();
    const Visitor anna = Enter("anna@x"), ben = Enter("ben@x", ConnectionType::Simulator);  // for the parent link
    const auto companion = CallCompanion(ben);
    const Sync apple = server->First(templates::apple);
    Run(2);
    const std::string before = service->playerInfo.Save();
    const Sync pet = CopyOf(SyncOf(companion), *ben.game), none;
    // Another player's trainer, ben's own companion and nothing at all: none of them is a trainer
    // that ben may act for.
    for (const Sync& victim : {CopyOf(anna.sync, *ben.game), pet, none}) {
        const engine::Ref<engine::SceneObject> object = victim ? &victim->GetObject() : nullptr;
        ben.Send<&PlayerHandler::BuyItem>(victim, "apple1", "", 5, 1);
        ben.Send<&PlayerHandler::DropItem>(victim, "apple1");
        ben.Send<&PlayerHandler::PickItem>(victim, CopyOf(apple, *ben.game));
        ben.Send<&PlayerHandler::UpdateQuestVariable>(victim, "a", "b");
        ben.Send<&PlayerHandler::PlayerLogin>(object, "ben@x", "wrong");
        ben.Send<&PlayerHandler::SpawnCompanion>(object);
        ben.Send<&PlayerHandler::KillGrovlin>(object);
        ben.Send<&PlayerHandler::AddGvlExp>(victim, 99, 99, true);
    }
    // Ben has authority over the trainer, so these arrive; and the trainer is a child of the companion.
    ben.Object().GetTransform().SetParent(pet->GetTransform());
    // In the air the place is not stored, so moving the trainer under the companion does not
    // change the record that is compared below.
    ben.Object().Get<engine::AnimalController>()->SetGrounded(false);
    Run();
    ben.Send<&PlayerHandler::KillGrovlin>(ben.Object());
    ben.Send<&PlayerHandler::AddGvlExp>(ben.sync, 99, 99, true);
    // The trainer is his own now, but the things are not: another player, a companion and nothing,
    // none of which can be picked up or given away.
    for (const Sync& thing : {CopyOf(anna.sync, *ben.game), pet, none}) {
        ben.Send<&PlayerHandler::PickItem>(ben.sync, thing);
        ben.Send<&PlayerHandler::AbandonCompanionAuthority>(ben.sync, thing);
    }
    Run();
    EXPECT_EQ(service->playerInfo.Save(), before);
    EXPECT_THAT(anna.TakeHeard(), IsEmpty());
    EXPECT_THAT(ben.TakeHeard(), IsEmpty());
    EXPECT_FALSE(apple->GetObject().Get<GrovlinItem>()->taken);
    // Still one companion: the commands have neither called another nor killed this one.
    EXPECT_EQ(server->All(templates::sprig).size(), 1u);
    TakeProblems();
}

TEST_F(PlayerServiceTest, AnInvalidPositionAffectsNoOtherPlayer) {
    Serve();
    const Visitor anna = Enter("anna@x"), ben = Arrive();
    // Never on the ground since the arrival, so the record has no place and a drop has nowhere to
    // start. Other requests must work nevertheless.
    ben.Place(arrival, /*isGrounded*/ false);
    Run();
    SignIn(ben, "ben@x");
    ben.Send<&PlayerHandler::DropItem>(ben.sync, "gem1");
    ben.Buy("apple1", 1, 1);
    Run();
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("has no stored place")));
    EXPECT_THAT(ben.TakeHeard(), Contains("item apple1 'Name' 1 True"));

    // Two numbers that are not finite and two so large that arithmetic with them can overflow. The
    // rotation gets them too, because the places for drops and companions depend on it.
    for (const float number : {NAN, INFINITY, FLT_MAX, -1e20f}) {
        ben.Place(Vector3(number));
        ben.Object().GetTransform().SetRotation({number, number, 0, 0});
        Run(1.2);
        ben.Send<&PlayerHandler::SpawnCompanion>(ben.Object());
        ben.Send<&PlayerHandler::RelocateCompanion>(ben.Object());
        ben.Send<&PlayerHandler::DropItem>(ben.sync, "gem1");
        Run();
    }
    CallSleepingCompanion(anna);
    anna.Send<&PlayerHandler::DropItem>(anna.sync, "apple1");
    Run(2);
    EXPECT_NEAR(anna.game->First(templates::food)->GetTransform().Position().y, arrival.y, 0.2);
    // A number that JSON cannot express would make the whole snapshot invalid, and with it the
    // records of everybody.
    EXPECT_NO_THROW(PlayerRecords().Load(service->playerInfo.Save()));
    TakeProblems();
}

TEST_F(PlayerServiceTest, NoClientCanFillTheSnapshot) {
    Serve();
    const Visitor ben = Enter("ben@x", ConnectionType::Simulator);
    // Entries are stored as the id, a colon and the amount, so an id with a colon, or an empty
    // one, could not be read back as it was.
    for (const char* id : {"", "a:b", ":"}) ben.Buy(id, 1, 1);
    // Bytes that are not UTF-8 must not spoil the JSON. The negative price pays out more coins
    // than fit, so the amount stops at INT32_MAX, as the last check shows.
    ben.Buy("\xFF\xFE", INT32_MIN, INT32_MIN);
    ben.SetVariable("var#main.progress", "soon");
    Run();
    EXPECT_THAT(TakeProblems(), AllOf(SizeIs(3), Each(HasSubstr("refusing an item"))));
    // Empty values try to fill the record with many entries, long ones with few.
    for (const std::string& value : {std::string(), std::string(63, '\1')}) {
        for (int i = 0; i < 900; ++i) {
            ben.SetVariable(Format("v{0}", i), value);
            if (i % 4 == 0) {
                ben.Buy(Format("i{0}", i), 0, 1);
                RunFrame();
            }
        }
    }
    Run(3);
    EXPECT_THAT(TakeProblems(), AllOf(Not(IsEmpty()), Each(HasSubstr("the record of ben@x is full"))));
    EXPECT_LE(RecordOf("ben@x").Size(), 8000u);
    Stop(*ben.game);
    Stop(*server);
    // The new server must be able to load what the attempts have left.
    Serve();
    EXPECT_EQ(Enter("ben@x").trainer->amounts["coin1"], INT32_MAX);
}

TEST_F(PlayerServiceTest, NoClientCanForgeALogLine) {
    // A line break, an escape character and a control character beyond ASCII, followed by a mark
    // to search for. Printed as they are, they could begin a false line or control a terminal.
    const std::string forged = "\n\x1B\u009B:forged";
    size_t lines = 0;
    Subscription log = onConsoleLine.Subscribe([&](std::string_view line) {
        // Directly before every mark there must be the question mark that replaces a control
        // character.
        for (size_t at = 0; (at = line.find(":forged", at)) != line.npos; ++at, ++lines)
            EXPECT_THAT(std::string(line.substr(0, at)), testing::EndsWith("?")) << line;
    });
    services.AddAccount(forged, servicePassword);
    Serve(Json{{"anna@x", {{"quests", {forged}}}}}.dump());
    const Visitor ben = Arrive();
    ben.Place(arrival, /*isGrounded*/ false);
    Run();
    SignIn(ben, forged);
    ben.Buy(forged, 1, 1);
    ben.Send<&PlayerHandler::DropItem>(ben.sync, forged);
    ben.SetVariable(forged, forged);
    Run(5);  // the check of companions names the player
    ben.Place(arrival);
    CallCompanion(ben)->GetTransform().SetPosition({-1000, -1000, -1000});
    // Fills the record until it is full, so that the messages about that, which name the key, are
    // tested as well.
    for (int i = 0; i < 30; ++i)
        service->UpdateQuestVariable(CopyOf(ben.sync, *server), ToText(i) + forged, std::string(63, '\1'));
    Run(5);
    // Guards against an empty success: the check above has no effect if the mark is never printed.
    EXPECT_GT(lines, 40u);
    TakeProblems();
}

/// Players trade, leave and come back over a bad network, while the table fails and the game server starts again.
TEST_F(PlayerServiceTest, InventoriesAndRecordsAgreeAfterRandomTrade) {
    const std::string emails[] = {"anna@x", "ben@x", "cleo@x"}, ids[] = {"apple1", "gem1", "coin1", "greenleaf"};
    Serve();
    std::vector<Visitor> players;
    for (const std::string& email : emails) players.push_back(Enter(email));
    for (int seed = 1; seed <= SeedCount(1); ++seed) {
        SCOPED_TRACE(seed);
        SystemRandom random(seed);
        for (int step = 0; step < 40; ++step) {
            // The upper bound is exclusive: "roll" is 0 to 39, so 15 of 40 steps are purchases and
            // one in 40 starts the server again.
            const int32_t who = random.NextInteger(0, 3), roll = random.NextInteger(0, 40);
            const std::string& id = ids[random.NextInteger(0, 4)];
            Visitor& player = players[who];
            // The seed for the lost packets follows from the run and the step, so a failure can be
            // repeated.
            player.game->Lose(0.2f, seed * 100 + step);
            if (roll < 15) {
                player.Buy(id, random.NextInteger(-5, 9), random.NextInteger(1, 4));
            } else if (roll < 22 && RecordOf(emails[who]).Position()) {
                player.Send<&PlayerHandler::DropItem>(player.sync, "gem1");
            } else if (roll < 35) {
                // All players reach for the same gem, so that at most one of them may get it.
                for (const Visitor& other : players)
                    if (const Sync gem = CopyOf(server->First(templates::gem), *other.game))
                        other.Send<&PlayerHandler::PickItem>(other.sync, gem);
            } else if (roll < 37) {
                services.Answer("PutItem", ScriptedServices::Cut);
            } else if (roll < 39) {
                // The farewell must not be lost, or the server would still count the player as
                // present.
                player.game->Lose(0);
                Stop(*player.game);
                player = Enter(emails[who]);
            } else {
                // The stop has to upload the last records, so the table must work again before it.
                services.Mend();
                for (const Visitor& other : players) {
                    other.game->Lose(0);
                    Stop(*other.game);
                }
                Stop(*server);
                Serve();
                for (size_t i = 0; i < players.size(); ++i) players[i] = Enter(emails[i]);
            }
            Run(0.05);
        }
        services.Mend();
        for (const Visitor& player : players) player.game->Lose(0);
        Run(2);
        // With the network and the table repaired, one regular upload must bring the stored text
        // up to date with the records.
        ASSERT_TRUE(RunUntil([&] { return services.NewestSnapshot() == service->playerInfo.Save(); }, 10.1));
        ASSERT_EQ(service->ConnectedPlayerCount(), players.size());
        for (size_t i = 0; i < players.size(); ++i) {
            std::map<std::string, int64_t> stored;
            for (const auto& item : RecordOf(emails[i]).Entries(PlayerRecord::Items))
                stored[std::string(item.key)] = PlayerRecord::AmountOf(item);
            // Sums of changes heard on one side, amounts in the record on the other: a change that
            // was lost, repeated or sent to the wrong player makes them differ. A player who came
            // back has counted from the record on.
            ASSERT_EQ(players[i].trainer->amounts, stored);
        }
        ASSERT_THAT(TakeProblems(), Each(HasSubstr("could not upload")));
    }
}

// The local player services.

class LocalPlayerServicesTest : public PlayerServiceTest {
protected:
    LocalPlayerServicesTest() { setenv("http_proxy", "http://localhost:1", 1); }  // must see no password
    ~LocalPlayerServicesTest() override {
        // The games use the local services, which are a member of this class and so are destroyed
        // before the base class. They have to end first.
        games.clear();
        unsetenv("http_proxy");
    }

    void StartServices(const std::string& folder = "services") {
        // Ends earlier services before the new ones start. The deployment then points to them, so
        // a game server must be started after this call.
        local.emplace(Folder() / folder);
        deployment = DeploymentSettings::Load(local->DeploymentFile());
    }
    /// Returns the answer, followed by its status.
    std::string RequestAccount(std::string_view email, std::string_view password = servicePassword) const {
        const std::string body = Format(R"({"message": {"email": "{0}", "pwd": "{1}"}})", email, password);
        // Appends the status to the answer, which is why the tests look at its end. The proxy has
        // to be switched off because the constructor sets one.
        const std::string arguments = Format("-s --noproxy * -w %{http_code} -d {0} {1}",
                                             ProcessUtil::QuoteArgument(body), local->AccountEndpoint());
        return ProcessUtil::RunProcess("curl", arguments, 30'000).output;
    }

    std::optional<local::PlayerServices> local;
};

TEST_F(LocalPlayerServicesTest, AccountsAndRecordsSurviveAKill) {
    StartServices();
    EXPECT_THAT(RequestAccount("dora@x"), testing::EndsWith("200"));
    EXPECT_THAT(RequestAccount("dora@x"), testing::EndsWith("200")) << "the first answer may have been lost";
    EXPECT_THAT(RequestAccount("dora@x", "thief"), testing::EndsWith("409"));
    EXPECT_THAT(RequestAccount("dora"), testing::EndsWith("400"));
    Serve();
    const Visitor dora = Arrive();
    EXPECT_THAT(SignIn(dora, "dora@x", "wrong"), ElementsAre("error Incorrect username or password."));
    // An unknown account gets the same answer as a wrong password, so nobody can find out which
    // accounts exist.
    EXPECT_THAT(SignIn(dora, "dara@x"), ElementsAre("error Incorrect username or password."));
    EXPECT_THAT(SignIn(dora, "dora@x"), ElementsAre("item coin1 '' 10 False", "in 420,1.98,465 dora 0x0"));
    // Causes one upload before the purchase. The next start then has to choose the newer of two
    // rows.
    Run(10);  // an older row
    dora.Buy("apple1", 5, 1);
    Run();
    Stop(*dora.game);
    Stop(*server);

    // A kill would leave these files.
    std::filesystem::copy(Folder() / "services", Folder() / "killed");
    StartServices("killed");
    Serve();
    EXPECT_THAT(SignIn(Arrive(), "dora@x"),
                ElementsAre("item coin1 '' 5 False", "item apple1 '' 1 False", StartsWith("in ")));
    for (const auto& file : std::filesystem::directory_iterator(Folder() / "killed")) {
        const char* const startOfToken = "eyJhbGciOi";
        EXPECT_THAT(ReadFile(file), AllOf(Not(HasSubstr(servicePassword)), Not(HasSubstr(startOfToken)))) << file;
        EXPECT_EQ(file.status().permissions() & std::filesystem::perms::others_all, std::filesystem::perms::none)
            << file;
    }
}

TEST_F(LocalPlayerServicesTest, WorldsShareTheAccountsButNoRecords) {
    StartServices();
    RequestAccount("dora@x");
    Serve();
    const Visitor dora = Enter("dora@x");
    dora.Buy("apple1", 5, 1);
    Run();
    Stop(*dora.game);
    // The 50 bytes up to the limit are for ben's key and brackets. The record is put in directly,
    // past the check for room, to test a snapshot as long as the limit allows.
    Run(2);
    // A full world has 409,000 bytes, and each of these quotes takes two.
    const size_t room = 408'950 - service->playerInfo.Save().size();
    service->playerInfo.FindOrAdd("ben@x").SetValue(PlayerRecord::Quests, "v", std::string(room / 2, '"'));
    const std::string records = service->playerInfo.Save();
    Stop(*server);

    // The same services with another partition: dora can still sign in, but starts with 10 coins
    // like a new player.
    deployment.tablePartition = "second world";
    Serve();
    EXPECT_THAT(SignIn(Arrive(), "dora@x"), ElementsAre("item coin1 '' 10 False", StartsWith("in ")));
    Stop(*server);

    deployment.tablePartition = "players";
    Serve();
    EXPECT_TRUE(service->playerInfo.Save() == records) << "not printed, because they are long";
}

TEST_F(LocalPlayerServicesTest, RefuseAGameServerWithWrongSecrets) {
    StartServices();
    RequestAccount("dora@x");
    // Both secrets are spoiled, and each shows on its own: one in the answer to the sign-in, the
    // other in the signature of the request to the table.
    deployment.CRED_SECRET += "x";
    deployment.APP_CLIENT_SECRET += "x";
    // Serve would wait for records that can never load with a wrong signature, so the server is
    // started without it.
    server = &StartGameServer();
    EXPECT_THAT(SignIn(Arrive(), "dora@x"), ElementsAre("error Unable to verify secret hash for client."));
    EXPECT_THAT(TakeProblems(), Contains(HasSubstr("Query has failed: status 400, InvalidSignatureException")));
}

}  // namespace
}  // namespace tessary::game
