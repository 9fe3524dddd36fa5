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

    /// The config of a template that the test has added.
    TessarySyncConfig& Config(std::string_view assetId) const;
    /// A new object of this peer.
    Sync Spawn(std::string_view assetId, const Vector3& position = {}) const;
    /// The active objects of a template, in the order of the hierarchy.
    std::vector<Sync> All(std::string_view assetId, engine::Inactive inactive = engine::Inactive::Skip) const;
    /// The first of them; none when there is none.
    Sync First(std::string_view assetId) const;
    /// So many of its packets get lost, in both directions, in a way that the seed repeats.
    void Lose(float rate, uint64_t seed = 1) const;

    std::unique_ptr<engine::Engine> engine;
    engine::Scene scene;
    engine::Ref<TessaryBridge> bridge;
    std::shared_ptr<local::TestNetwork> network;
    bool isFrozen = false;  ///< its process stands still
    double lateness = 0;    ///< of the end of its last frame, in seconds
};

/// A fixture that runs the local server and any number of games in one process, over real sockets, on a simulated
/// clock:
///
///     AddTemplate("lamb", {.sync = R"("lifetimeType": "Persistent")"});
///     TestGame &anna = Join(), &bert = Join();
///     anna.Spawn("lamb");
///     ASSERT_TRUE(RunUntil([&] { return bool(bert.First("lamb")); }));
///
/// Write content before the first game starts. A test fails if it leaves a logged warning or error unclaimed.
class NetworkTest : public testing::Test {
protected:
    using Sync = TestGame::Sync;
    using BridgeSetup = std::function<void(TessaryBridge&)>;

    explicit NetworkTest(local::ServerSettings settings = {});
    ~NetworkTest() override;

    /// Pieces of JSON, each without the brackets around it.
    struct TemplateText {
        std::string sync;        ///< members of its TessarySync
        std::string components;  ///< further components
        std::string object;      ///< members of the object, such as "children"
        std::string config;      ///< members of its config; without "objectProvider" it refers to the template directly
    };
    /// The template "templates/<id>", named like its id, and its config "configs/<id>", which every game registers.
    void AddTemplate(const std::string& assetId, const TemplateText& text = {});
    /// A file of the games' content folder; the path is without ".json".
    void WriteContent(const std::string& path, const std::string& json);

    /// Where the content of the games lies.
    const std::filesystem::path& Folder() const { return folder_; }
    /// What comes before the first scene of each game.
    virtual void StartEngine(engine::Engine& engine);
    /// A game that has loaded this scene, which has a bridge; it is not connected.
    TestGame& AddGameIn(const std::string& scene);
    /// A game whose bridge has woken, after the setup, and is not connected.
    TestGame& AddGame(const BridgeSetup& setup = {});
    /// A game that is in the world already.
    TestGame& Join(const BridgeSetup& setup = {});
    /// Connects, and runs until that is done.
    void Connect(TestGame& game, ConnectionType type = ConnectionType::Client);
    /// A client without engine and bridge, see tests/support/world.h; it is in the world already.
    local::TestClient& JoinPlain();
    /// With a token for that role.
    EndpointData Endpoint(ConnectionType type = ConnectionType::Client) const;

    /// Runs all peers frame by frame, at 60 per second, until the condition holds. Returns false on timeout.
    bool RunUntil(const std::function<bool()>& condition, double seconds = 10);
    /// The default is long enough for anything to travel there and back.
    void Run(double seconds = 0.5);
    /// Like a real frame, that of each game ends up to 3 ms early or late. Every run has the same frames.
    virtual void RunFrame();

    /// The warnings and errors of log and console since the last question; those of the log hold "logId=Name".
    std::vector<std::string> TakeProblems() { return std::exchange(problems_, {}); }

    std::unique_ptr<RuntimeSettings> runtimeSettings;  ///< those of all games
    std::unique_ptr<local::World> world;               ///< the server, the clock and the plain clients
    std::vector<std::unique_ptr<TestGame>> games;
    Event<std::string_view> onConsoleLine;  ///< of any kind
    Subscriptions subscriptions;            ///< for the test's listeners; they end before the games do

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
