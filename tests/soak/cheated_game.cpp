/*
 * Plays one seeded game in which a game server and two honest players share a world with cheats,
 * and collects the harm done to the honest side. Play brings in the participants and runs the
 * world, and RunFrame lets the cheats and the players act before each frame. A request that needs
 * an answer goes through Await into the player's list, and the command handlers take it off with
 * Settle. The apples and steps counted here are finally compared with the saved records, and the
 * world is searched for remains.
 */
#include "tests/soak/cheated_game.h"

#include <ctime>
#include <list>

#include "game/creatures/grovlin_controller.h"
#include "game/items/item_database.h"
#include "game/trainer/requests.h"
#include "local/replication/server.h"
#include "packages/animals/animal_input.h"
#include "packages/dice.h"
#include "tests/soak/cheat.h"
#include "tests/support/game_fixture.h"

namespace tessary::game {
namespace {

// secondsForAnswer limits the wait for a player service as well as the age of an answer, both in
// game time.
constexpr double secondsOfPlay = 30, secondsForAnswer = 2, secondsUntilSaved = 12;

// Counts only the time that this thread spends on a processor, so waiting for one does not
// lengthen a frame.
double CpuSeconds() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

bool IsAmong(std::string_view method, std::initializer_list<std::string_view> methods) {
    return std::ranges::find(methods, method) != methods.end();
}

bool IsSignedByCheat(const CommandRecord& command) {
    for (size_t i = 0; i < command.Fields().size(); ++i)
        if (command.Fields()[i].kind == KindOf<std::string_view>() &&
            command.Get(command.FieldAt<std::string_view>(i)).starts_with(Cheat::Signature))
            return true;
    return false;
}

class CheatedGame final : public GameTest {
public:
    CheatedGame(uint32_t seed, uint32_t cheatCount) : seed_(seed), cheatCount_(cheatCount), random_(seed) {}

    CheatedGameResult Play() {
        subscriptions.Listen(onConsoleLine, [this](std::string_view line) {
            if (line.find(Cheat::ForgedLine) != line.npos) Harm("a forged log line", line);
        });
        PrepareAccounts();
        const bool areCheatsFirst = OneIn(3);
        if (areCheatsFirst) {
            AddCheats();
            Run(random_.NextInteger(1, 8));
        }
        AddGameServer();
        AddHonestPlayer("anna@x");
        if (!areCheatsFirst) AddCheats();
        // The second player joins a game in progress: after 12 s alone, both play for the
        // remaining 18 of the 30 s.
        const double secondsAlone = random_.NextInteger(1, 20);
        Run(secondsAlone);
        AddHonestPlayer("ben@x");
        Run(secondsOfPlay - secondsAlone);

        // The cheats leave and the players stop asking before the world runs on. Checking without
        // this pause would report requests that are merely under way.
        cheats_.clear();
        isOver_ = true;
        Run(secondsUntilSaved);
        CheckLedgers();
        CheckWorld();
        // The handlers go before the games, because they refer to the players and would count the
        // disconnections of the shutdown as harm.
        subscriptions.Reset();
        games.clear();
        TakeProblems();  // cheats may cause warnings
        return result_;
    }

private:
    /// A command that must arrive at the player or, if it is an order, at the game server.
    struct Awaited {
        // Only a view, so the text must outlive the entry. Await is given string literals.
        std::string_view method;
        DateTime since;
    };
    struct HonestPlayer {
        std::string email;
        TestGame* game;
        engine::Ref<MPlayerController> trainer;
        std::vector<Awaited> awaited;
        bool hasPlayed = false;
        int32_t apples = 0, steps = 0;
    };

    void TestBody() override {}
    bool OneIn(int32_t count) { return random_.NextInteger(0, count) == 0; }

    // Keeps the first detail of a kind and drops later ones: after "left in the world: a
    // connection", an entity that is left adds no line. A new kind must not be the beginning of
    // another.
    void Harm(std::string_view kind, std::string_view detail) {
        const auto isOfKind = [&](const std::string& harm) { return harm.starts_with(kind); };
        if (std::ranges::none_of(result_.harms, isOfKind)) result_.harms.push_back(Format("{0}: {1}", kind, detail));
    }

    // The participants.

    /// Gives the cheats no accounts, new ones, or old ones whose long records nearly fill the table's row.
    void PrepareAccounts() {
        if (OneIn(4)) return;
        for (int i = 0; i < Cheat::AccountCount; ++i)
            services.AddAccount(Cheat::Email(i), std::string(Cheat::Password));
        if (OneIn(2)) return;
        std::string quests, snapshot = R"({"anna@x":{},"ben@x":{})";
        // Grows to 7850 characters: 10 entries of 5, 90 of 6, 900 of 7 and 120 of 8, commas
        // included. The last comma is then removed, because JSON allows none before the closing
        // bracket.
        for (int i = 0; quests.size() < 7850; ++i) quests += Format(R"("{0}:",)", i);
        quests.pop_back();
        for (int i = 0; i < 50; ++i) snapshot += ",\"" + Cheat::Email(i) + R"(":{"quests":[)" + quests + "]}";
        services.AddSnapshot(snapshot + "}");
    }

    void AddCheats() {
        // The seeds lie a million apart, so cheats of neighbouring games do not share one: game 3
        // uses 3, 1000003, 2000003.
        for (uint32_t i = 0; i < cheatCount_; ++i) cheats_.emplace_back(*world, seed_ + i * 1'000'000);
    }

    // Must run before the honest players join, because CheckWorld takes the first entry of
    // honestClients_ for the game server.
    void AddGameServer() {
        server_ = &StartGameServer();
        server_->engine->Get<engine::Dice>().Seed(seed_);
        Watch(*server_, "the game server", result_.longestServerFrame);
        subscriptions.Listen(server_->bridge->Client()->OnCommand,
                             [this](const CommandRecord& command, MessageTarget, Entity target) {
                                 CheckAtGameServer(command, server_->bridge->EntityIdToTessarySync(target));
                             });
    }

    void AddHonestPlayer(const std::string& email) {
        services.AddAccount(email, "honest");
        TestGame& game = AddGameIn("Client");
        Connect(game);
        Watch(game, email, result_.longestPlayerFrame);
        const auto isServed = [&] { return ServiceOf(game) && ServiceOf(game)->isReady; };
        if (!RunUntil(isServed, secondsForAnswer)) return Harm("no player service in time", email);

        HonestPlayer& player = players_.emplace_back(HonestPlayer{email, &game, TrainerOf(game)});
        subscriptions.Listen(game.bridge->Client()->OnCommand, [this, &player](const CommandRecord& command, auto...) {
            CheckAtPlayer(player, command);
        });
        // Not through the sign-in screen, which stores the password for the whole process.
        AskService<&PlayerHandler::PlayerLogin>(*game.engine, player.trainer->GetObject(), email, "honest");
        Await(player, "LoginSuccess");
    }

    // Puts a timer at each end of the frame loop. longestFrame is captured by reference and must
    // outlive the game's frames; the callers pass fields of result_. The games share frameStart_,
    // so the frame of one must end before that of another begins.
    void Watch(TestGame& game, const std::string& name, double& longestFrame) {
        honestClients_.push_back(game.bridge->ClientID());
        subscriptions.Listen(game.bridge->onDisconnected, [this, name](auto, ConnectionCloseReason reason) {
            Harm("disconnected", Format("{0}, {1}", name, reason));
        });
        engine::FrameLoop loop = game.engine->GetFrameLoop();
        loop.insert(loop.begin(), {"StartTiming", [this] { frameStart_ = CpuSeconds(); }});
        loop.push_back({"EndTiming", [&] { longestFrame = std::max(longestFrame, CpuSeconds() - frameStart_); }});
        game.engine->SetFrameLoop(loop);
    }

    // Honest play.

    void RunFrame() override {
        for (Cheat& cheat : cheats_) cheat.Act();
        for (HonestPlayer& player : players_) Act(player);
        GameTest::RunFrame();
        TakeProblems();
    }

    void Act(HonestPlayer& player) {
        if (!player.trainer->IsPlaying() || !player.game->bridge->IsConnected()) return;
        if (!std::exchange(player.hasPlayed, true)) Await(player, "AssignCompanion");  // the scene has asked for it
        engine::Engine& engine = *player.game->engine;
        // The angle grows by 2 radians a second, so the stick makes a full turn in about 3.14 s
        // and the player walks in circles.
        const auto angle = static_cast<float>(engine.clock.Time() * 2);
        player.trainer->GetObject().Get<engine::AnimalInput>()->stick = {std::sin(angle), std::cos(angle)};
        if (isOver_) return;

        const Sync sync = player.trainer->Sync();
        if (OneIn(30)) {
            AskService<&PlayerHandler::BuyItem>(engine, sync, std::string(appleItemId), "Apple", 0, 1);
            Await(player, "TakeItemSuccess");
            ++player.apples;
        }
        // No answer is awaited here. The value is absolute, so the saved record must show the last
        // number sent.
        if (OneIn(60))
            AskService<&PlayerHandler::UpdateQuestVariable>(engine, sync, std::string(Cheat::Quest),
                                                            ToText(++player.steps));
        if (player.trainer->companion && OneIn(60)) {
            player.trainer->OrderFollowPlayer();
            Await(player, "SetPlayerTargetAndFollow");
        }
    }

    // The ledger.

    void Await(HonestPlayer& player, std::string_view method) { player.awaited.push_back({method, world->clock->now}); }

    /// Removes a command that has arrived from the awaited ones. Returns false if the player was not waiting for it.
    bool Settle(HonestPlayer& player, std::string_view method) {
        // Takes the oldest entry: with apples asked for at 4 s and 5 s, the first answer settles
        // the one from 4 s. A late answer is settled too, so CheckLedgers does not report it again
        // as missing.
        const auto awaited = std::ranges::find(player.awaited, method, &Awaited::method);
        if (awaited == player.awaited.end()) return false;
        const double seconds = std::chrono::duration<double>(world->clock->now - awaited->since).count();
        if (seconds > secondsForAnswer) Harm("a late answer", Format("{0} after {1} s", method, seconds));
        result_.longestAnswer = std::max(result_.longestAnswer, seconds);
        player.awaited.erase(awaited);
        return true;
    }

    /// The honest players stay in the safe zone, so the game server must not report any fight to them.
    void CheckAtPlayer(HonestPlayer& player, const CommandRecord& command) {
        const std::string_view method = MethodOf(command.Type());
        if (command.Type().name.find(templates::trainer) == std::string_view::npos && method != "GenericCommand")
            return;
        // The players ask only for apples, so coins are never in the ledger. The field is read
        // only once the method has matched.
        const bool isCoins =
            method == "TakeItemSuccess" && command.Get(command.FieldAt<std::string_view>(0)) == coinItemId;
        const bool isReport = isCoins || IsAmong(method, {"AddStat", "UpdateCompanionExp"});
        // The signature is tested first, so a signed command never settles an entry, even one that
        // the player is waiting for.
        if (IsSignedByCheat(command) || !(isReport || Settle(player, method)))
            return Harm("a stranger's notice", method);
        // With the companion comes an order to follow, which must reach the game server and is
        // settled there.
        if (method == "AssignCompanion") Await(player, "SetPlayerTargetAndFollow");
    }

    void CheckAtGameServer(const CommandRecord& command, const Sync& target) {
        const std::string_view method = MethodOf(command.Type());
        const auto creature = target ? target->GetObject().Get<GrovlinController>() : nullptr;
        if (!creature || command.Type().name.find(target->AssetId()) == std::string_view::npos) return;
        // By default, a creature that has a player may get commands of a type that the Master
        // sends. For the creature of an honest player that is not enough: the command must settle
        // an entry in that player's ledger.
        bool isAllowed = creature->player.InstanceId() != 0 && command.Type().sentBy == SentBy::Master;
        for (HonestPlayer& player : players_)
            if (creature->player && CopyOf(player.trainer->Sync(), *server_) == creature->player->Get<TessarySync>())
                isAllowed = Settle(player, method);
        if (!isAllowed) Harm("a stranger's order", method);
    }

    void CheckLedgers() {
        PlayerRecords saved;
        if (const std::string snapshot = services.NewestSnapshot(); !snapshot.empty()) saved.Load(snapshot);
        for (const HonestPlayer& player : players_) {
            if (!player.awaited.empty()) Harm("no answer", player.awaited.front().method);
            if (!player.trainer->companion) Harm("no companion", player.email);
            const PlayerRecord& record = saved.FindOrAdd(player.email);
            if (record.Value(PlayerRecord::Items, appleItemId) != ToText(player.apples) ||
                record.Value(PlayerRecord::Quests, Cheat::Quest).value_or("0") != ToText(player.steps))
                Harm("not saved", player.email);
        }
    }

    /// Items that a cheat has dropped may stay, because they belong to the game server and anybody can pick them up.
    void CheckWorld() {
        local::Room& room = *world->server->FindRoom(0);
        if (room.ClientCount() > honestClients_.size()) Harm("left in the world", "a connection");
        if (const local::Participant* const gameServer = room.Find(honestClients_.front()))
            for (size_t i = 0; i < gameServer->View().VisibleCount(); ++i)
                if (std::ranges::count(honestClients_, room.Find(gameServer->View().VisibleAt(i))->maker) == 0)
                    Harm("left in the world", "an entity");
        const auto isCompanion = [](const auto& creature) { return creature->player.InstanceId() != 0; };
        if (std::ranges::count_if(server_->engine->scenes.FindAll<GrovlinController>(), isCompanion) >
            std::ssize(players_))
            Harm("left in the world", "a companion");
        // One of the games is the server, which has no trainer: with two players there are 3
        // games, and each may show 2 trainers.
        for (const auto& game : games)
            if (game->All(templates::trainer).size() > games.size() - 1) Harm("left in the world", "a trainer");
    }

    const uint32_t seed_, cheatCount_;
    SystemRandom random_;
    TestGame* server_ = nullptr;
    // A list, because the command handlers keep references to its elements while another player is
    // added.
    std::list<HonestPlayer> players_;
    std::vector<ClientID> honestClients_;  // the game server first
    std::list<Cheat> cheats_;
    bool isOver_ = false;
    double frameStart_ = 0;
    CheatedGameResult result_;
};

}  // namespace

CheatedGameResult PlayCheatedGame(uint32_t seed, uint32_t cheatCount) { return CheatedGame(seed, cheatCount).Play(); }

}  // namespace tessary::game
