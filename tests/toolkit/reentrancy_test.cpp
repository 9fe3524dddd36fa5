/*
 * Destroys, disconnects, unloads and quits from inside the toolkit's callbacks, and checks that
 * the other peers keep their objects and that no errors are logged. Meddler sits on the templates
 * and passes wakes, events and disabling to one static function, which the running test supplies.
 * The first test does one deed at one moment per pair of games; the second lets three games act at
 * random and compares what they see at the end. The function is shared by the engines of a test,
 * so calls are sorted by engine, and it has to be emptied before its captures go away.
 */
#include <cstdlib>
#include <map>
#include <random>

#include "engine/describe.h"
#include "tests/support/toolkit_support.h"

// Game code that does what it likes from inside events, wakes and stages.
namespace tessary {
namespace {

/// Stands on every template of these tests, and calls the test at each chance that game code gets.
struct Meddler : engine::Component {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<Meddler, Component>("Test.Meddler").ExecutionOrder(-950);
        return info;
    }
    static inline std::function<void(TessarySync&, std::string_view moment)> meddle;

    // The sync is fetched first because Call does nothing without it. The wake is announced last,
    // when the listeners are in place, so that whatever a deed done at wake sets off already gets
    // through to the test.
    void OnWake() override {
        sync = GetObject().Get<TessarySync>();
        const auto at = [this](auto& event, const char* moment) {
            Listen(event, [=, this](auto&&...) { Call(moment); });
        };
        at(sync->onBeforeNetworkedInstantiation, "before");
        at(sync->onNetworkedInstantiation, "instantiated");
        at(sync->onNetworkedDestruction, "destruction");
        at(sync->OnStateAuthority, "+state");
        at(sync->OnStateRemote, "-state");
        at(sync->OnAuthTransferComplete, "transferred");
        // Subscribed apart from the others because this handler gives an answer, while the lambda
        // above returns nothing.
        request = sync->OnAuthorityRequested.Subscribe([this](auto&&...) {
            Call("request");
            return true;
        });
        Call("wake");
    }
    void OnDisabled() override { Call("disabled"); }
    void Call(std::string_view moment) const {
        if (meddle && sync) meddle(*sync, moment);
    }

    engine::Ref<TessarySync> sync;
    Subscription request;
};

class MeddlingTest : public NetworkTest {
protected:
    static constexpr const char* templates[] = {"lamb", "pooled", "gate", "rock"};

    // The templates take different paths: the lamb is handed over on request, the pooled one comes
    // from a NetworkPool, the gate is unique by its fixed UUID, and the rock persists and is
    // adopted. Their names have to match the list above, from which the random games draw.
    MeddlingTest() {
        engine::RegisterClasses({&Meddler::Class()});
        const std::string meddler = R"({"class": "Test.Meddler"})";
        AddTemplate("lamb", {R"("authorityTransferType": "Request")", meddler});
        AddTemplate("pooled", {"", meddler, "", R"("objectInstantiator": {"class": "Tessary.Toolkit.NetworkPool"})"});
        AddTemplate("gate", {R"("uniquenessType": "NoDuplicates", "tessaryUUID": "north")", meddler});
        AddTemplate("rock", {R"("lifetimeType": "Persistent", "orphanedBehavior": "AutoAdopt")", meddler});
    }
    ~MeddlingTest() override { Meddler::meddle = {}; }

    /// Warnings are the due of such code; errors are not.
    void ExpectNoErrors() {
        for (const std::string& problem : TakeProblems())
            EXPECT_THAT(problem,
                        testing::Not(testing::ContainsRegex("[Ee]xception|ToolkitEntitiesManager|SameAuthority")));
    }
};

TEST_F(MeddlingTest, CallbacksMayDoAnythingAtAnyTime) {
    using Deed = std::function<void(TestGame&, TessarySync*)>;
    // A deed gets a null sync when the moment has no living object, as when the lamb is gone by
    // the time of a disconnect, so those that need one check it.
    const std::map<std::string, Deed> deeds = {
        {"make", [](TestGame& game, auto) { game.Spawn("rock")->lifetimeType = LifetimeType::SessionBased; }},
        {"destroy",
         [](auto&, TessarySync* sync) {
             if (sync) engine::DestroyNow(sync->GetObject());
         }},
        {"deactivate",
         [](auto&, TessarySync* sync) {
             if (sync) sync->GetObject().SetActive(false);
         }},
        {"destroy all",
         [](TestGame& game, auto) {
             for (const Sync& sync : game.engine->scenes.FindAll<TessarySync>()) engine::DestroyNow(sync);
         }},
        {"reconnect",
         [](TestGame& game, auto) {
             game.bridge->Disconnect();
             game.bridge->Reconnect();
         }},
        {"destroy the bridge", [](TestGame& game, auto) { engine::DestroyNow(game.bridge->GetObject()); }},
        {"unload", [](TestGame& game, auto) { game.engine->scenes.Unload(game.scene); }},
        {"quit", [](TestGame& game, auto) { game.engine->Quit(); }},
    };
    // The first nine moments are announced by Meddler, the other five by the bridge listeners
    // below. With eight deeds that makes 112 runs, each with games of its own.
    for (const std::string_view moment :
         {"wake", "before", "instantiated", "+state", "-state", "request", "transferred", "destruction", "disabled",
          "connected", "created", "destroyed", "disconnected", "tick"}) {
        for (const auto& [name, deed] : deeds) {
            SCOPED_TRACE(Format("{0} at {1}", name, moment));
            // Anna is connected and serves as the undisturbed witness. Bert connects after the
            // listeners are in place, so that his connection and his first entities are not
            // missed.
            TestGame &anna = Join(), &bert = AddGame();
            const Sync own = bert.Spawn("lamb"), pooled = anna.Spawn("pooled");
            bert.Spawn("gate");
            anna.Spawn("gate");
            bool isDone = false;
            // The flag is set before the deed runs. Take "make" at "wake": the new rock has a
            // Meddler that wakes too, finds the flag set and does nothing. Were it set afterwards,
            // rocks would make rocks without end.
            const auto meddle = [&, &deed = deed](TessarySync* sync, std::string_view now) {
                if (now == moment && !std::exchange(isDone, true)) deed(bert, sync);
            };
            // Installed after the objects above were made, so that their own waking does not use
            // up the one deed. Calls from Anna's objects are dropped by comparing engines.
            Meddler::meddle = [&](TessarySync& sync, std::string_view now) {
                if (&sync.GetEngine() == bert.engine.get()) meddle(&sync, now);
            };
            Subscriptions listeners;
            listeners.Listen(bert.bridge->onConnected, [&](auto) { meddle(own.OrNull(), "connected"); });
            listeners.Listen(bert.bridge->onDisconnected, [&](auto&&...) { meddle(own.OrNull(), "disconnected"); });
            listeners.Listen(bert.bridge->OnFixedNetworkUpdate(), [&] { meddle(own.OrNull(), "tick"); });
            listeners.Listen(bert.bridge->onNetworkEntityCreated,
                             [&](auto, const auto& state) { meddle(state.Sync.OrNull(), "created"); });
            listeners.Listen(bert.bridge->onNetworkEntityDestroyed,
                             [&](auto, const auto& state, auto) { meddle(state.Sync.OrNull(), "destroyed"); });

            bert.bridge->Connect(Endpoint());
            Run();
            if (const Sync copy = anna.First("lamb")) copy->RequestAuthority(AuthorityType::Full);
            Run();
            EXPECT_THAT(anna.All("pooled"), testing::ElementsAre(pooled));
            EXPECT_LE(bert.All("pooled").size(), 1u);
            pooled->ReleaseInstance();
            Run();
            if (bert.bridge) bert.bridge->Disconnect();
            Run(0.1);
            // Without this, a moment that never came would pass as a success.
            EXPECT_TRUE(isDone);
            EXPECT_THAT(bert.All("pooled"), testing::IsEmpty());

            // Tearing down the games disables objects, which would call back into code that refers
            // to Bert, so the callbacks go first. The problems are checked last to include those
            // of the teardown.
            listeners.Reset();
            Meddler::meddle = {};
            games.clear();
            ExpectNoErrors();
        }
    }
}

/// Three games make, pass on and destroy objects, and come and go, over a bad network; half of it from inside events.
/// The variable TESSARY_SEEDS says how many seeds are played.
class RandomGamesTest : public MeddlingTest, public testing::WithParamInterface<int> {
protected:
    size_t Below(size_t limit) { return random_() % limit; }

    // One draw out of 20 decides: 0 disconnects, 1 to 3 reconnect, 4 to 9 spawn, and the rest act
    // on a random object of the drawn template, or spawn if there is none. With 12, a foreign
    // object is requested and an own lamb destroyed; with 17, an own rock is abandoned and an own
    // lamb transferred.
    void DoSomething(TestGame& game) {
        const std::string assetId = templates[Below(std::size(templates))];
        const std::vector<Sync> objects = game.All(assetId);
        const Sync sync = objects.empty() ? nullptr : objects[Below(objects.size())];
        const size_t choice = Below(20);
        if (choice == 0) return game.bridge->Disconnect();
        if (choice < 4) {
            if (!game.bridge->IsConnected()) game.bridge->Reconnect();
            return;
        }
        if (choice < 10 || !sync) {
            game.Spawn(assetId);
        } else if (!sync->IsSynchronizedWithNetwork() || !sync->TessaryBridge()) {
            return;
        } else if (!sync->HasStateAuthority()) {
            sync->RequestAuthority(AuthorityType::Full);
        } else if (choice < 15) {
            // At once: what only waits for its destruction may still lose its authority.
            if (assetId == "pooled" || sync->IsUnique())
                sync->ReleaseInstance();
            else
                engine::DestroyNow(sync->GetObject());
        } else if (sync->IsPersistent()) {
            sync->AbandonAuthority();
        } else if (const TestGame& other = *games[Below(games.size())]; other.bridge->IsConnected()) {
            sync->TransferAuthority(other.bridge->ClientID());
        }
    }

    using Census = std::map<std::string, size_t>;
    // An object without an entity is counted as "unbound" and not under its name, so a leftover
    // copy on one peer makes the censuses differ.
    static void Count(const TestGame& game, bool onlyHeld, Census& census) {
        for (const std::string assetId : templates)
            for (const Sync& sync : game.All(assetId))
                if (!onlyHeld || sync->HasStateAuthority()) {
                    ++census[sync->IsSynchronizedWithNetwork() ? assetId : "unbound"];
                    ++census["all"];
                }
    }

    std::mt19937 random_{static_cast<uint32_t>(GetParam())};
    int depth_ = 0;
};

TEST_P(RandomGamesTest, EndInAgreement) {
    for (int i = 0; i < 3; ++i) Join().Lose(0.1f, random_());
    Meddler::meddle = [&](TessarySync& sync, std::string_view) {
        // Acts in one of eight calls on average. A deed raises events that lead back here, so
        // nesting stops at three levels.
        if (depth_ > 2 || Below(8) > 0) return;
        ++depth_;
        for (const auto& game : games)
            if (game->engine.get() == &sync.GetEngine()) DoSomething(*game);
        --depth_;
    };
    for (int frame = 0; frame < 400; ++frame) {
        if (Below(3) == 0) DoSomething(*games[Below(games.size())]);
        RunFrame();
    }
    Meddler::meddle = {};
    for (const auto& game : games) game->Lose(0);
    Run(7);  // until the server has missed those whose goodbye was lost
    for (const auto& game : games)
        if (!game->bridge->IsConnected()) game->bridge->Reconnect();
    Run(3);

    // A lamb with two owners is counted twice in held but once in what a peer sees, and one
    // without an owner is missing from held, so either upsets the comparison.
    Census held;
    for (const auto& game : games) Count(*game, true, held);
    for (const auto& game : games) {
        Census seen;
        Count(*game, false, seen);
        EXPECT_EQ(seen, held);  // every peer has every object, and each has one owner
        EXPECT_EQ(game->bridge->EntityCount(), seen["all"] + 1);
    }
    EXPECT_LE(held["gate"], 1u);
    ExpectNoErrors();
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomGamesTest, testing::Range(0, SeedCount()));

}  // namespace
}  // namespace tessary
