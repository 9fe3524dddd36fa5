#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <functional>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "engine/engine.h"
#include "local/replication/settings.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/sync_config.h"

namespace tessary {

class RuntimeSettings;
class SimulatedConnections;
namespace local {
class TestClient;
class TestNetwork;
class World;
}  // namespace local

/// One game in a test: a started engine with a scene that contains a bridge.
struct TestGame {
    using Sync = engine::Ref<TessarySync>;

    /// Returns the config of a template that the test has added.
    TessarySyncConfig& Config(std::string_view assetId) const;
    /// Creates an object on this peer.
    Sync Spawn(std::string_view assetId, const Vector3& position = {}) const;
    /// Returns the active objects of a template, in the order of the hierarchy.
    std::vector<Sync> All(std::string_view assetId, engine::Inactive inactive = engine::Inactive::Skip) const;
    /// Returns the first active object of a template, or none.
    Sync First(std::string_view assetId) const;
    /// Drops this share of its packets, in both directions. The seed makes the losses repeatable.
    void Lose(float rate, uint64_t seed = 1) const;

    std::unique_ptr<engine::Engine> engine;
    engine::Scene scene;
    engine::Ref<TessaryBridge> bridge;
    std::shared_ptr<local::TestNetwork> network;
    bool isFrozen = false;  ///< whether its process is frozen
    double lateness = 0;    ///< how late its last frame ended, in seconds
};

/// A fixture that runs the local server and any number of games in one process, over real sockets, on a simulated
/// clock:
///
///     AddTemplate("lamb", {.sync = R"("lifetimeType": "Persistent")"});
///     TestGame &anna = Join(), &bert = Join();
///     anna.Spawn("lamb");
///     ASSERT_TRUE(RunUntil([&] { return bool(bert.First("lamb")); }));
///
/// All of them use the definition in the settings, by default only the built-in record types. Write content before the
/// first game starts. A test fails if it leaves a logged warning or error unclaimed.
class NetworkTest : public testing::Test {
protected:
    using Sync = TestGame::Sync;
    using BridgeSetup = std::function<void(TessaryBridge&)>;

    explicit NetworkTest(local::ServerSettings settings = {});
    ~NetworkTest() override;

    /// Parts of a template as JSON, each without the enclosing brackets.
    struct TemplateText {
        std::string sync;        ///< members of its TessarySync
        std::string components;  ///< further components
        std::string object;      ///< members of the object, such as "children"
        std::string config;      ///< members of its config; without "objectProvider" it refers to the template directly
    };
    /// Adds the template "templates/<id>", whose name is its id, and its config "configs/<id>", which every game
    /// registers.
    void AddTemplate(const std::string& assetId, const TemplateText& text = {});
    /// Writes a file of the games' content folder. The path is without ".json".
    void WriteContent(const std::string& path, const std::string& json);

    /// Returns the content folder of the games.
    const std::filesystem::path& Folder() const { return folder_; }
    /// Called before the first scene of each game.
    virtual void StartEngine(engine::Engine& engine);
    /// Adds a game with this scene, which must have a bridge. It is not connected.
    TestGame& AddGameIn(const std::string& scene);
    /// Adds a game with a bridge, and calls setup before the bridge wakes. It is not connected.
    TestGame& AddGame(const BridgeSetup& setup = {});
    /// Adds a game and connects it.
    TestGame& Join(const BridgeSetup& setup = {});
    /// Connects a game, and runs until it is connected.
    void Connect(TestGame& game, ConnectionType type = ConnectionType::Client);
    /// Adds a connected client without engine and bridge; see tests/support/world.h.
    local::TestClient& JoinPlain();
    /// Returns the server's endpoint, with a token for this type of connection.
    EndpointData Endpoint(ConnectionType type = ConnectionType::Client) const;

    /// Runs all peers frame by frame, at 60 per second, until the condition holds. Returns false on timeout.
    bool RunUntil(const std::function<bool()>& condition, double seconds = 10);
    /// Runs all peers. The default time is long enough for a round trip.
    void Run(double seconds = 0.5);
    /// Runs a frame of each game. Like a real frame, each ends up to 3 ms early or late, in the same way in every run.
    virtual void RunFrame();

    /// Returns the warnings and errors of log and console since the last call. Those of the log contain "logId=Name".
    std::vector<std::string> TakeProblems() { return std::exchange(problems_, {}); }

    std::unique_ptr<RuntimeSettings> runtimeSettings;  ///< the settings of all games
    std::unique_ptr<local::World> world;               ///< the server, the clock and the plain clients
    std::vector<std::unique_ptr<TestGame>> games;
    Event<std::string_view> onConsoleLine;  ///< raised for every line
    Subscriptions subscriptions;            ///< the test's listeners, which are removed before the games end

private:
    TestGame& AddEngine();
    TestGame& GiveNetwork(TestGame& game);

    std::filesystem::path folder_;
    std::vector<std::string> configPaths_;
    std::vector<std::string> problems_;
    std::minstd_rand frameDice_;
    std::unique_ptr<SimulatedConnections> connections_;
};

}  // namespace tessary
