/*
 * Runs a local server and several engines in one process, on one simulated clock. The test first
 * writes its content as JSON files into a folder; a game added later loads them, and gets a scene
 * with a bridge and then a simulated network before it connects. RunFrame advances the world and
 * then the games that are not frozen, and RunUntil repeats it until a condition holds or the time
 * is over. Console warnings and errors collect in a list that must be empty at the end.
 */
#include "tests/support/network_fixture.h"

#include <fstream>

#include "foundation/net/local_token.h"
#include "foundation/settings/runtime_settings.h"
#include "local/harness/simulated_connections.h"
#include "tests/support/world.h"
#include "toolkit/templates/sync_config_registry.h"
#include "toolkit/toolkit.h"

namespace tessary {
namespace {

// An empty text stays empty, so a part that the test omits leaves no stray comma in the JSON.
std::string AfterComma(const std::string& json) { return json.empty() ? json : ", " + json; }

}  // namespace

TessarySyncConfig& TestGame::Config(std::string_view assetId) const {
    return *engine->Get<TessarySyncConfigRegistry>().TryGetFromAssetId(assetId);
}

TestGame::Sync TestGame::Spawn(std::string_view assetId, const Vector3& position) const {
    return Config(assetId).GetInstance({.bridge = bridge, .position = position});
}

std::vector<TestGame::Sync> TestGame::All(std::string_view assetId, engine::Inactive inactive) const {
    std::vector<Sync> all = engine->scenes.FindAll<TessarySync>(inactive);
    std::erase_if(all, [&](const Sync& sync) { return sync->AssetId() != assetId; });
    return all;
}

TestGame::Sync TestGame::First(std::string_view assetId) const {
    const std::vector<Sync> all = All(assetId);
    return all.empty() ? nullptr : all.front();
}

void TestGame::Lose(float rate, uint64_t seed) const {
    // Seeding comes first, so that the sequence of losses starts at the given seed.
    network->Seed(seed);
    network->Lose(rate);
}

// The process id in the folder's name keeps test processes that run at the same time apart.
NetworkTest::NetworkTest(local::ServerSettings settings)
    : runtimeSettings(std::make_unique<RuntimeSettings>()),
      folder_(std::filesystem::path(testing::TempDir()) / ("toolkit-" + std::to_string(getpid()))) {
    EngineConsole::SetSink([this](const ConsoleEntry& entry) {
        if (entry.type != ConsoleEntryType::Log) problems_.emplace_back(entry.text);
        onConsoleLine.Raise(entry.text);
    });
    world = std::make_unique<local::World>(std::move(settings));
    runtimeSettings->OnEnable();
    runtimeSettings->disableKeepAlive = true;  // it would send in real time, from a thread of its own
    connections_ = std::make_unique<SimulatedConnections>(world->clock);
    std::filesystem::create_directories(folder_);
    // Drops what the setup itself logged, so that the test answers just for later entries.
    problems_.clear();
}

NetworkTest::~NetworkTest() {
    subscriptions.Reset();
    // The games end before the check, so that problems from their shutdown count, and before the
    // world, whose network they use.
    games.clear();
    EXPECT_THAT(problems_, testing::IsEmpty());
    world.reset();
    // The sink refers to this fixture, so it must be gone before the members are.
    EngineConsole::SetSink({});
    std::filesystem::remove_all(folder_);
}

void NetworkTest::WriteContent(const std::string& path, const std::string& json) {
    std::filesystem::create_directories((folder_ / path).parent_path());
    std::ofstream(folder_ / (path + ".json")) << json;
}

void NetworkTest::AddTemplate(const std::string& assetId, const TemplateText& text) {
    const std::string prefab = "templates/" + assetId, config = "configs/" + assetId;
    const std::string sync = R"({"class": "Tessary.Toolkit.TessarySync", "tessarySyncConfig": ")" + config + '"' +
                             AfterComma(text.sync) + "}";
    WriteContent(prefab, R"({"name": ")" + assetId + R"(", "components": [)" + sync + AfterComma(text.components) +
                             "]" + AfterComma(text.object) + "}");
    const std::string provider =
        R"("objectProvider": {"class": "Tessary.Toolkit.DirectReferenceProvider", "prefab": {"asset": ")" + prefab +
        "\"}}";
    // A second provider would repeat the key in the JSON object.
    const bool hasProvider = text.config.find("objectProvider") != std::string::npos;
    WriteContent(config, R"({"class": "Tessary.Toolkit.TessarySyncConfig", "id": ")" + assetId + '"' +
                             AfterComma(hasProvider ? "" : provider) + AfterComma(text.config) + "}");

    // The registry is rewritten with all templates so far. After "lamb" and "barn" it lists
    // "configs/lamb", "configs/barn".
    configPaths_.push_back('"' + config + '"');
    WriteContent("registry", R"({"class": "Tessary.Toolkit.TessarySyncConfigRegistry", "storedConfigs": [)" +
                                 tessary::Join(configPaths_, ", ") + "]}");
    // This replaces the whole project file, including one that a derived fixture has put there.
    WriteContent("project", R"({"preloaded": ["registry"]})");
}

void NetworkTest::StartEngine(engine::Engine& engine) { Toolkit::Start(engine, world->settings.definition); }

// The games are allocated one by one, so a returned reference stays valid when the vector grows,
// until that game is erased.
TestGame& NetworkTest::AddEngine() {
    TestGame& game = *games.emplace_back(std::make_unique<TestGame>());
    game.engine = std::make_unique<engine::Engine>(engine::EngineSettings{.content = folder_});
    StartEngine(*game.engine);
    return game;
}

TestGame& NetworkTest::GiveNetwork(TestGame& game) {
    game.network = world->MakeNetwork();
    game.bridge->SetTransportFactory(game.network);
    return game;
}

TestGame& NetworkTest::AddGameIn(const std::string& scene) {
    TestGame& game = AddEngine();
    game.scene = game.engine->scenes.LoadNow(scene);
    game.bridge = game.engine->scenes.FindFirst<TessaryBridge>();
    return GiveNetwork(game);
}

TestGame& NetworkTest::AddGame(const BridgeSetup& setup) {
    TestGame& game = AddEngine();
    game.scene = game.engine->scenes.Create("Test");
    engine::SceneObject& object = game.engine->Create("Bridge");
    // The bridge wakes when its object becomes active, so it must be added to an inactive one for
    // setup to come first.
    object.SetActive(false);
    game.bridge = object.Add<TessaryBridge>();
    if (setup) setup(*game.bridge);
    object.SetActive(true);
    return GiveNetwork(game);
}

TestGame& NetworkTest::Join(const BridgeSetup& setup) {
    TestGame& game = AddGame(setup);
    Connect(game);
    return game;
}

void NetworkTest::Connect(TestGame& game, ConnectionType type) {
    game.bridge->Connect(Endpoint(type), type);
    EXPECT_TRUE(RunUntil([&] { return game.bridge->IsConnected(); }));
}

local::TestClient& NetworkTest::JoinPlain() {
    local::TestClient& client = world->AddClient();
    client.core->Connect(world->Endpoint());
    EXPECT_TRUE(RunUntil([&] { return client.core->IsConnected(); }));
    return client;
}

EndpointData NetworkTest::Endpoint(ConnectionType type) const {
    EndpointData endpoint = world->Endpoint();
    endpoint.customLocalToken = true;
    endpoint.authToken = AuthToken::ForLocalDevelopment(type, local::secret);
    return endpoint;
}

void NetworkTest::RunFrame() {
    world->Run(0.01);  // one frame
    // An index is used because a frame's callbacks may add a game, which would invalidate
    // iterators.
    for (size_t i = 0; i < games.size(); ++i) {
        TestGame& game = *games[i];
        if (game.isFrozen) continue;
        // The remainder is 0 to 6000, which gives -0.003 to 0.003 seconds. The dice have a fixed
        // default seed, so runs repeat.
        const double lateness = static_cast<double>(frameDice_() % 6001) / 1e6 - 0.003;
        // Subtracting the previous lateness keeps the errors from adding up. With 2 ms late and
        // then 1 ms early, the frames last 18.667 and 13.667 ms, together 1 ms less than two
        // normal ones.
        game.engine->RunFrame(0.016667 + lateness - std::exchange(game.lateness, lateness));
    }
}

bool NetworkTest::RunUntil(const std::function<bool()>& condition, double seconds) {
    // The default 10 seconds are at most 600 frames. The condition is tested before each frame and
    // once after the last, so one that already holds costs no frame.
    for (int frame = 0; frame < seconds * 60; ++frame) {
        if (condition()) return true;
        RunFrame();
    }
    return condition();
}

void NetworkTest::Run(double seconds) {
    RunUntil([] { return false; }, seconds);
}

}  // namespace tessary
