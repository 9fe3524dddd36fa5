/*
 * Lets the bridges of several games log in to a local cloud, find worlds and rooms there and join
 * them on a simulated server. AddGame builds a game with a main bridge, AddPlayer also waits for
 * its login, and PlayUntil advances the clock while the frame hook runs each engine. The tests
 * then compare the state of the bridges with that of the server and the log, including the cases
 * where a bridge must not connect or goes away in the middle of an event.
 */
#include "cloud/services/cloud_rooms.h"
#include "cloud/services/lobbies/lobbies_service.h"
#include "cloud/services/lobbies/lobby_session.h"
#include "cloud/services/worlds_service.h"
#include "core/client_core.h"
#include "engine/engine.h"
#include "local/harness/simulated_connections.h"
#include "local/replication/server.h"
#include "tests/support/cloud_fixture.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/toolkit.h"

namespace tessary {
namespace {

/// Games whose bridges find their way through the local cloud.
class BridgeCloudTest : public CloudFixture {
protected:
    using Bridge = engine::Ref<TessaryBridge>;

    BridgeCloudTest() {
        settings.disableKeepAlive = true;
        // Walks over the list of engines, so a game must not be added or removed from within a
        // frame.
        eachFrame = [this] {
            for (const auto& engine : engines) engine->RunFrame(0.02);
        };
    }

    /// The main bridge of a new game.
    Bridge AddGame() {
        // The reference stays valid when later games make the vector grow, because only the
        // pointers move.
        engine::Engine& engine = *engines.emplace_back(std::make_unique<engine::Engine>(engine::EngineSettings{}));
        Toolkit::Start(engine);
        engine.scenes.Create("Test");
        engine::SceneObject& object = engine.Create("Bridge");
        // Inactive while the bridge is added, so that mainBridge is already set when the object is
        // activated.
        object.SetActive(false);
        const Bridge bridge = object.Add<TessaryBridge>();
        bridge->mainBridge = true;
        object.SetActive(true);
        return bridge;
    }
    Bridge AddPlayer() {
        const Bridge bridge = AddGame();
        // Only returns a bridge with a logged-in service, which the calls for worlds and lobbies
        // in the tests rely on.
        RunUntil([&] { return bridge->CloudService()->IsLoggedIn(); });
        return bridge;
    }
    void PlayUntil(const std::function<bool()>& holds) {
        AdvanceUntil(holds, std::chrono::seconds(10), std::chrono::milliseconds(50));
    }

    // Declared before the engines and therefore destroyed after them, so games can still close
    // their connections.
    const SimulatedConnections connections{clock};
    std::vector<std::unique_ptr<engine::Engine>> engines;
};

TEST_F(BridgeCloudTest, TwoGuestsMeetInTheFirstWorldOfTheList) {
    const Bridge anna = AddPlayer(), bert = AddPlayer();
    EXPECT_NE(anna->CloudService()->AuthClient().UserId(), bert->CloudService()->AuthClient().UserId());
    for (const Bridge& bridge : {anna, bert})
        bridge->JoinWorld(Await(bridge->CloudService()->Worlds().FetchWorldsAsync()).at(0));

    PlayUntil([&] { return anna->IsConnected() && bert->IsConnected(); });
    // Being connected is the view of the games. The server is asked too, since both must be in the
    // same room.
    PlayUntil([&] { return server->WorldServer()->FindRoom(0)->ClientCount() == 2; });
    EXPECT_EQ(anna->Client()->LastEndpointData().rsVersion, settings.versionInfo->engine);
    EXPECT_EQ(CountInLog("Warning") + CountInLog("Error"), 0u) << LogText();
}

TEST_F(BridgeCloudTest, PlayersOfALobbyJoinOneRoom) {
    const Bridge anna = AddPlayer(), bert = AddPlayer(), cleo = AddPlayer(), dora = AddPlayer();
    const auto lobbiesOf = [](const Bridge& bridge) { return &bridge->CloudService()->Rooms().LobbyService(); };
    std::vector<LobbiesService::Session> sessions;
    // All ask for the same tag, so the first call creates the lobby and the others find it. The
    // sessions keep this order: index 0 is Anna's, index 3 is Dora's.
    for (const Bridge& bridge : {anna, bert, cleo, dora})
        sessions.push_back(Await(lobbiesOf(bridge)->FindOrCreateLobbyAsync({}, {.Tag = "duel"})));
    // Cleo's game wants to join by itself, and Dora's bridge goes just as the game starts.
    std::optional<RoomData> room;
    // With a listener here the bridge leaves joining to the game, so Cleo gets the room but no
    // connection.
    const Subscription ofCleo = lobbiesOf(cleo)->OnPlaySessionStarted.Subscribe(
        [&](const std::string&, const RoomData& started) { room = started; });
    const Subscription ofDora = lobbiesOf(dora)->OnPlaySessionStartedInternal.Subscribe([&](const RoomData&) {
        dora->Dispose();
        engine::Destroy(*dora);
    });

    Await(sessions[0]->LobbyOwnerActions()->StartGameSessionAsync());
    // The room is tested first, as it is empty until Cleo's event arrives. The two clients are
    // Anna and Bert.
    PlayUntil([&] { return room && server->RoomServer().FindRoom(room->Id)->ClientCount() == 2; });
    EXPECT_TRUE(anna->IsConnected() && bert->IsConnected());
    EXPECT_FALSE(cleo->IsConnected() || cleo->IsConnecting());
    EXPECT_TRUE(sessions[3]->IsDisposed());
    EXPECT_EQ(Await(lobbiesOf(cleo)->FetchLobbyStatsAsync()).PlayersStats.PlayersInRooms, 2);
    EXPECT_EQ(CountInLog("Warning") + CountInLog("Error"), 0u) << LogText();
}

TEST_F(BridgeCloudTest, JoinsOnlyValidEndpoints) {
    const Bridge bridge = AddGame();
    bridge->JoinWorld({});
    // Has a host, so the check gets as far as the missing token. The secret must not reach the
    // log, which the last line checks.
    bridge->JoinRoom({.Host = {.Ip = "far.example", .Port = 1, .Region = "eu"}, .Secret = "hush"});
    EXPECT_FALSE(bridge->IsConnecting());
    EXPECT_EQ(CountInLog("Invalid EndpointData: EndpointData is missing its 'host'."), 1u);
    EXPECT_EQ(CountInLog("Invalid EndpointData: EndpointData is missing its 'authToken'."), 1u);
    EXPECT_EQ(CountInLog("hush"), 0u);
}

TEST_F(BridgeCloudTest, NeedsAProjectForTheCloud) {
    // Has to happen before the game is added, because the bridge would otherwise begin to log in.
    settings.projectID.clear();
    AddGame();
    Advance(std::chrono::seconds(5));
    EXPECT_EQ(server->Connections().Count(), 0u);
    EXPECT_THAT(Requests(), testing::IsEmpty());
}

TEST_F(BridgeCloudTest, TheServiceEndsWithItsBridgeOrItsGame) {
    for (const bool endsGame : {false, true}) {
        const Bridge bridge = AddPlayer();
        // Keeps the service alive beyond its bridge, so it can be asked afterwards. Its login has
        // to end with the bridge, not with the last reference.
        const std::shared_ptr<CloudService> service = bridge->CloudService();
        EXPECT_EQ(CloudService::FromMasterBridge(), service);
        EXPECT_EQ(User::Main().UserId, service->AuthClient().UserId());

        if (endsGame) {
            // The newest game is the last in the list, so this ends the one that was just added.
            // It happens between frames.
            engines.pop_back();
        } else {
            // Destroys the bridge from within a callback of its own service, which therefore has
            // to survive that call.
            service->Worlds().FetchWorlds([&](const auto&) { engine::Destroy(*bridge); });
            RunUntil([&] { return !bridge; });
        }
        RunUntil([&] { return server->Connections().Count() == 0; });
        EXPECT_FALSE(service->IsLoggedIn());
        EXPECT_EQ(CloudService::FromMasterBridge(), nullptr);
    }
    EXPECT_EQ(CountInLog("Warning") + CountInLog("Error"), 0u) << LogText();
}

}  // namespace
}  // namespace tessary
