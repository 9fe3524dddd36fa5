/*
 * Runs a race among two to six simulated players, strikes them with random troubles, and checks
 * that the race goes on and that the players still present agree on its states. The test first
 * draws the conditions, because AddPlayer reads them, then adds players and waits until they have
 * met. After that it alternates between running frames and beginning a trouble. RunFrame drives
 * all games and ends a trouble when its time is up, which the trouble arranges through recover and
 * recoveryTime of the player. The fixture's decisions come from one seeded generator, so the order
 * of the draws is part of what a seed means.
 */
#include "tests/support/seed_count.h"
#include "tests/toolkit_extras/rollback_fixture.h"

namespace tessary {
namespace {

/// A player of a troubled race, who reconnects whenever the connection is lost.
struct Player {
    // The player refers to the game and the race without owning them, so even a const Player lets
    // the test change the race, as SetMoving does.
    TestGame& game;
    TroubledRace& race;
    bool isAway = false;            ///< whether the player has left or crashed
    double lateness = 0;            ///< seconds since the last frame
    double pause = 0;               ///< for how many seconds the player has been waiting for inputs
    double recoveryTime = 0;        ///< when the current trouble ends
    std::function<void()> recover;  ///< ends the current trouble; empty if there is none
};

/// Each seed draws half of the troubles. In every second seed, all players stay and receive the whole race. Their
/// states must then be equal from the first move to the last.
class TroubledRandomRacesTest : public RollbackTest, public testing::WithParamInterface<int> {
protected:
    // Seeds 1, 5, 9 and so on pass 3 seconds, the others 6. The short value thus falls on odd
    // seeds, whose states may part.
    TroubledRandomRacesTest() : RollbackTest(std::chrono::seconds(GetParam() % 4 == 1 ? 3 : 6)) {
        chance.seed(static_cast<uint32_t>(GetParam()));
    }

    // Each call takes from the shared generator, so an added, removed or moved draw changes the
    // later decisions of a seed.
    bool Draw(double probability = 0.5) { return Between(0, 1) < probability; }
    double Between(double least, double most) { return std::uniform_real_distribution<>(least, most)(chance); }

    void RunFrame() override {
        world->Run(0.01);  // one frame
        now += 1.0 / 60;
        for (Player& player : players) {
            player.lateness += 1.0 / 60;
            // A skipped frame leaves its time in lateness, and the next frame that runs gets the
            // sum: after three skips, 4/60 of a second at once. Uneven frames stop skipping at 0.2
            // seconds, but a frozen game collects time for as long as it is frozen.
            if (player.game.isFrozen || (hasUnevenFrames && player.lateness < 0.2 && Draw())) continue;
            player.game.engine->RunFrame(std::exchange(player.lateness, 0));
            // Players who are away stay disconnected; for the others this is also how they return
            // after "leaves" has ended.
            if (!player.isAway && player.game.bridge->Client()->IsDisconnected())
                player.game.bridge->Connect(Endpoint());
        }
        for (Player& player : players) {
            // One frame without a pause sets the count back to zero, so longestPause is the
            // longest unbroken wait of any one player.
            player.pause = player.game.bridge->NetworkTime()->Pause ? player.pause + 1.0 / 60 : 0;
            longestPause = std::max(longestPause, player.pause);
            // The function is taken out before it runs, so that it may set a follow-up with Last.
            // Clearing it afterwards would erase that follow-up.
            if (player.recover && now >= player.recoveryTime) std::exchange(player.recover, {})();
        }
    }

    void AddPlayer() {
        TestGame& game = AddGame();
        Race::RegisterScript(*game.engine);
        game.bridge->ClientConnectionEntry = game.Config("racer");
        game.network->Seed(chance());
        game.network->Lose(loss, delay);
        TroubledRace& race = game.bridge->GetObject().Add<TroubledRace>();
        race.chance.seed(static_cast<uint32_t>(chance()));
        if (hasSpectators && Draw(0.3)) {
            race.setsInputs = [&race] {
                const engine::Ref<TessarySync> cart = race.Cart();
                if (cart && cart->HasInputAuthority()) cart->Input()->SetInteger("move", 0);
                return false;
            };
        } else if (setsOnlyChanges && Draw()) {
            race.setsInputs = [&race, wasMoving = false]() mutable {
                // True when isMoving has flipped since the last call, otherwise in about one call
                // of 12. The exchange stores the new value at once, so a flip counts only once.
                return std::exchange(wasMoving, race.isMoving) != race.isMoving || race.chance() % 12 == 0;
            };
        }
        // Only a reset during the moving phase counts. It makes the test compare a fresh stretch
        // of the race instead of the whole.
        subscriptions.Listen(game.bridge->OnTimeReset(), [this, &race] { hasClockJumped |= race.isMoving; });
        game.engine->RunFrame(0.01);  // the race must start before its bridge connects
        players.push_back({game, race});
    }

    /// Lets a watcher or a game server, which takes no part in the race, come or go.
    void ChangeWatchers() {
        // The type is drawn even if the watcher then leaves and does not need it.
        ClientCore& watcher = *world->clients[chance() % world->clients.size()]->core;
        const ConnectionType type = Draw() ? ConnectionType::Client : ConnectionType::Simulator;
        watcher.IsDisconnected() ? watcher.Connect(Endpoint(type), {}, type) : watcher.Disconnect();
    }

    std::vector<Player*> Present() {
        std::vector<Player*> present;
        for (Player& player : players)
            if (!player.isAway) present.push_back(&player);
        return present;
    }
    // Every player present must count all players present and all connected watchers: with three
    // players and one watcher, each must see four clients.
    bool HaveAllMet() {
        const std::vector<Player*> present = Present();
        const auto watchers = static_cast<size_t>(
            std::ranges::count_if(world->clients, [](const auto& client) { return client->core->IsConnected(); }));
        return std::ranges::all_of(present, [&](const Player* player) {
            return player->race.LocalClient() && player->race.AllClients().size() == present.size() + watchers;
        });
    }
    void SetMoving(bool isMoving) {
        for (const Player& player : players) player.race.isMoving = isMoving;
    }

    struct Trouble {
        // Troubles with this flag are left out of the seeds in which all players stay.
        bool changesTheState;
        // The test also compares these names to leave troubles out, so a changed text must be
        // changed there too.
        std::string_view name;
        std::function<void(Player&)> begin;
    };
    // A player has room for one recovery. A second call replaces the first, which then does not
    // run, so the test begins no trouble for a player whose recover is set.
    static void Last(Player& player, double until, std::function<void()> recover) {
        player.recoveryTime = until;
        player.recover = std::move(recover);
    }
    void Freeze(Player& player, double seconds) {
        player.game.isFrozen = mayBeAwaited = true;
        Last(player, now + seconds, [&player] { player.game.isFrozen = false; });
    }
    /// Freezes the player or cuts the connection for a time after which all must go on with equal states.
    void Stall(Player& player) {
        // A stall that comes too early does nothing and sets no recovery, although the story names
        // it.
        if (now < nextStall) return;
        nextStall = now + 6;  // or the others pause for so long that their clocks jump
        mayBeAwaited = true;
        if (Draw()) return Freeze(player, Between(0, 2));
        // The first entry drops what the player sends, the second what it receives.
        constexpr Condition cuts[] = {{.sendDropRate = 1}, {.receiveDropRate = 1}, {0, 1, 0, 1}};
        ClientCore& client = *player.game.bridge->Client();
        client.DebugSetNetworkCondition(cuts[chance() % 3]);
        Last(player, now + Between(0, 2), [&client] { client.DebugSetNetworkCondition({}); });
    }
    std::vector<Trouble> AllTroubles();

    // Recoveries and running troubles hold references to players while AddPlayer may append
    // another. A deque keeps such references valid on push_back, which a vector would not when it
    // grows.
    std::deque<Player> players;
    double now = 0, nextStall = 0, longestPause = 0;
    float loss = 0, delay = 0;
    bool hasSpectators = false, setsOnlyChanges = false, hasUnevenFrames = false;
    bool hasClockJumped = false;
    bool mayBeAwaited = false;  ///< whether the inputs of a player may have been missing for more than a moment
};

std::vector<TroubledRandomRacesTest::Trouble> TroubledRandomRacesTest::AllTroubles() {
    const auto hasCart = [](const Player& player) { return bool(player.race.Cart()); };
    return {
        {false, "is not ready",
         [this](Player& player) {
             const auto client = player.race.LocalClient();
             if (!client) return;
             const engine::Ref<TessaryInput> input = client->Sync()->Input();
             input->ProcessingEnabled = false;
             // The input may be gone when the trouble ends, so the recovery keeps a Ref and checks
             // it first.
             Last(player, now + Between(0, 5), [input] {
                 if (input) input->ProcessingEnabled = true;
             });
         }},
        {false, "fails",
         [this](Player& player) {
             // Half of these troubles throw on each call, the others on about one in 20. The last
             // check of the test accepts problems with this message.
             player.race.trouble = [this, rate = Draw() ? 1 : 0.05] {
                 if (Draw(rate)) throw Exception("of the game");
             };
             Last(player, now + Between(0, 5), [&player] { player.race.trouble = [] {}; });
         }},
        {false, "stalls", [this](Player& player) { Stall(player); }},
        {false, "sends packets in the wrong order",
         [this](Player& player) {
             ClientCore& client = *player.game.bridge->Client();
             client.DebugHoldAllPackets(true);
             // The recovery has two steps: after 0.05 seconds new packets pass again, and 0.1
             // seconds later the held ones follow, overtaken by those sent in between.
             Last(player, now + 0.05, [this, &player, &client] {
                 client.DebugHoldAllPackets(false);
                 Last(player, now + 0.1, [&client] { client.DebugReleaseAllHeldPackets(); });
             });
         }},
        {false, "changes the scene",
         [this](Player& player) {
             player.game.bridge->SceneManager()->SetClientScene(static_cast<uint32_t>(chance() % 5));
         }},
        {false, "takes the cart",
         [this](Player& player) {
             const engine::Ref<TessarySync> cart = player.race.Cart();
             if (!cart || cart->HasStateAuthority()) return;
             mayBeAwaited = true;
             cart->IsOrphaned() ? cart->Adopt() : cart->RequestAuthority(AuthorityType::Full);
         }},
        {false, "gets or loses a watcher", [this](Player&) { ChangeWatchers(); }},
        {true, "switches the simulation off",
         [this](Player& player) {
             player.race.SetSimulationEnabled(false);
             Last(player, now + Between(0, 5), [&player] { player.race.SetSimulationEnabled(true); });
         }},
        {true, "freezes for long", [this](Player& player) { Freeze(player, Between(2, 5)); }},
        {true, "leaves",
         [this](Player& player) {
             player.isAway = mayBeAwaited = true;  // the disconnect request may be lost
             player.game.bridge->Disconnect();
             // In the other half of the cases no recovery is set, and the player stays away until
             // the end.
             if (Draw()) Last(player, now + Between(0, 5), [&player] { player.isAway = false; });
         }},
        {true, "crashes",
         [this](Player& player) {
             // Without a recovery, the game stays frozen for the rest of the test. Its bridge is
             // not told to disconnect, unlike in "leaves".
             player.isAway = true;
             player.game.isFrozen = mayBeAwaited = true;
         }},
        {true, "is joined by another",
         [this](Player&) {
             // The limit of six includes players who have left or crashed.
             if (players.size() < 6) AddPlayer();
         }},
        {true, "makes or destroys the cart",
         [=, this](Player& player) {
             const engine::Ref<TessarySync> cart = player.race.Cart();
             if (cart && cart->HasStateAuthority()) engine::Destroy(cart->GetObject());
             // The search for a cart covers players who are away too, so a cart that only such a
             // player still has prevents a new one.
             if (std::ranges::none_of(players, hasCart) && player.race.LocalClient()) player.game.Spawn("cart");
         }},
        {true, "abandons the cart",
         [](Player& player) {
             const engine::Ref<TessarySync> cart = player.race.Cart();
             if (cart && cart->IsSynchronizedWithNetwork() && cart->HasStateAuthority()) cart->AbandonAuthority();
         }},
    };
}

TEST_P(TroubledRandomRacesTest, GoOnAndEndInAgreement) {
    const bool staysEqual = GetParam() % 2 == 0;
    std::vector<Trouble> troubles = AllTroubles();
    // Troubles that change the state go without a draw in even seeds; each of the rest is dropped
    // with a chance of one half.
    std::erase_if(troubles, [&](const Trouble& trouble) { return (trouble.changesTheState && staysEqual) || Draw(); });
    hasSpectators = Draw();
    setsOnlyChanges = Draw();
    hasUnevenFrames = Draw();
    if (Draw()) loss = static_cast<float>(Between(0, 0.2));
    if (Draw()) delay = static_cast<float>(Between(0, 0.2));
    for (int i = 0; i < 2; ++i) world->AddClient();
    const bool isWatched = Draw();
    if (isWatched) ChangeWatchers();
    // Starts with two to five players, so at least one more can join later.
    for (size_t count = 2 + chance() % 4; players.size() < count;) AddPlayer();
    ASSERT_TRUE(RunUntil([&] { return HaveAllMet(); }, 20));
    if (Draw()) {
        // A client that changes its scene loses the cart for a moment.
        if (staysEqual)
            std::erase_if(troubles, [](const Trouble& trouble) { return trouble.name == "changes the scene"; });
        players[0].game.Spawn("cart");
        const auto hasCart = [](const Player& player) { return bool(player.race.Cart()); };
        ASSERT_TRUE(RunUntil([&] { return std::ranges::all_of(players, hasCart); }));
    }

    std::string story =
        Format("loss {0}, delay {1}, spectators {2}, only changes {3}, uneven frames {4}, cart {5}, watched {6}\n",
               loss, delay, hasSpectators, setsOnlyChanges, hasUnevenFrames, bool(players[0].race.Cart()), isWatched);
    if (Draw()) {
        Run(1);
    } else {
        // The others may not have this player's first input yet.
        Player& player = players[chance() % players.size()];
        story += Format("{0}: {1} stalls\n", now, player.game.bridge->ClientID());
        Stall(player);
    }
    // Nobody may move in a frame that another player simulated before all had joined.
    int64_t startFrame = 0;
    // The newest frame of any player becomes the start for all: with players at frames 118, 121
    // and 120, all start at 121.
    for (const Player& player : players) startFrame = std::max(startFrame, player.race.CurrentSimulationFrame());
    for (const Player& player : players) player.race.startFrame = startFrame;
    SetMoving(true);
    for (const double end = now + 12; now < end && !troubles.empty();) {
        Run(Between(0, 1));
        const std::vector<Player*> present = Present();
        Player& player = *present[chance() % present.size()];
        const Trouble& trouble = troubles[chance() % troubles.size()];
        // The last player present may neither leave nor crash. This keeps the list of present
        // players from becoming empty, which the modulo above and present[0] below rely on.
        if (player.recover || (present.size() == 1 && (trouble.name == "leaves" || trouble.name == "crashes")))
            continue;
        // Written before the trouble begins, so that the story also names one that throws or finds
        // nothing to do.
        story += Format("{0}: {1} {2}\n", now, player.game.bridge->ClientID(), trouble.name);
        trouble.begin(player);
    }
    while (std::ranges::any_of(players, [](const Player& player) { return bool(player.recover); })) RunFrame();
    // The troubles that end have ended by now. With even frames and no more loss, the players get
    // ten seconds to settle before they are judged.
    hasUnevenFrames = false;
    for (const Player& player : players) player.game.network->Lose(0);
    Run(10);

    SCOPED_TRACE(story);
    EXPECT_TRUE(HaveAllMet());
    // The longest pause is judged only if no trouble could have held inputs back; otherwise the
    // check compares 0 with 1 and passes.
    EXPECT_LT(mayBeAwaited ? 0 : longestPause, 1);
    const std::vector<Player*> present = Present();
    std::vector<int64_t> frames;
    for (const Player* player : present) frames.push_back(player->race.StateStore.NewestFrame());
    if (const engine::Ref<TessarySync> cart = present[0]->race.Cart(); cart && cart->IsOrphaned()) cart->Adopt();
    Run(1);
    // Each race must gain more than 40 frames in the second just run, so one that stands still or
    // crawls fails.
    for (size_t i = 0; i < present.size(); ++i)
        EXPECT_GT(present[i]->race.StateStore.NewestFrame(), frames[i] + 40)
            << ToText(present[i]->game.bridge->ClientID());
    SetMoving(false);
    Run(2);
    // States that were allowed to part cannot be compared from the start. All players then begin
    // again from an empty state and history, and only the two seconds of moving that follow, with
    // the rest around them, must agree.
    if (!staysEqual || hasClockJumped) {
        for (const Player* player : present) {
            player->race.state = {};
            player->race.history.clear();
        }
        Run(1);
        SetMoving(true);
        Run(2);
        SetMoving(false);
        Run(2);
    }
    // The first number must exceed 100, so that a comparison of next to nothing does not pass. The
    // first player is also compared with itself.
    for (const Player* player : present)
        EXPECT_THAT(player->race.CompareWith(present[0]->race), testing::Pair(testing::Gt(100), 0))
            << ToText(player->game.bridge->ClientID());
    // The server refuses to hand the cart over to a player who is gone.
    const std::string refusal = staysEqual ? "of the game" : "logId=EntityManagerAuthorityTransferFailed";
    EXPECT_THAT(TakeProblems(),
                testing::Each(testing::AnyOf(testing::HasSubstr("of the game"), testing::HasSubstr(refusal))));
}

// Seeds count up from 0, so even and odd ones alternate and both kinds of race are run.
INSTANTIATE_TEST_SUITE_P(Seeds, TroubledRandomRacesTest, testing::Range(0, SeedCount(4)));

}  // namespace
}  // namespace tessary
