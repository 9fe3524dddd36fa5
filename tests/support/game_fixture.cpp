/*
 * Runs the real game content on the network fixture's server and simulated clock. The constructor
 * copies the content into the fixture's folder, from which the engines load it, and StartEngine
 * adds the deployment settings. After a frame of the games, RunFrame blocks in real time until the
 * service calls that are not held back have ended.
 */
#include "tests/support/game_fixture.h"

#include <fstream>

#include "foundation/platform.h"
#include "game/service/aws_client.h"
#include "game/start.h"
#include "game_schema/definition.h"
#include "local/replication/server.h"
#include "tests/support/world.h"

namespace tessary::game {

GameTest::GameTest() : NetworkTest({.definition = game_schema::definition}) {
    namespace fs = std::filesystem;
    fs::copy(Platform::Current().contentPath, Folder(),
             fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    // Remove the runtime settings, because the fixture has its own, without a cloud, and a second instance would be
    // refused.
    std::string project;
    // JSON text contains no null character, so this reads the whole file.
    std::getline(std::ifstream(Folder() / "project.json"), project, '\0');
    const std::string_view runtime = R"("settings/runtime")";
    // The range ends before the next quote or bracket, so the comma after the entry goes too:
    // ["settings/runtime", "a"] becomes ["a"]. The project must list the entry, because erase
    // throws if the search finds nothing.
    const size_t at = project.find(runtime), next = project.find_first_of("\"]", at + runtime.size());
    WriteContent("project", project.erase(at, next - at));
}

GameTest::~GameTest() {
    // The services must still exist when a game server ends.
    subscriptions.Reset();
    services.Mend();
    // The base destructor clears the games too, but it runs after the members of this class, such
    // as the services, are destroyed.
    games.clear();
}

void GameTest::StartEngine(engine::Engine& engine) {
    Start(engine);
    engine.Get<Deployment>().settings = deployment;
}

void GameTest::RunFrame() {
    NetworkTest::RunFrame();
    AwaitServices();
}

// All games share the 30 seconds. A failed assertion leaves just this function, so the test goes
// on.
void GameTest::AwaitServices() {
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    for (const auto& game : games) {
        AwsClient* const client = game->engine->Find<AwsClient>();
        while (client && client->RunningCalls() > services.HeldCount()) {
            ASSERT_LT(std::chrono::steady_clock::now(), limit) << "a service does not answer";
            client->Wait(std::chrono::milliseconds(5));
        }
    }
}

void GameTest::Stop(TestGame& game) {
    std::erase_if(games, [&](const auto& other) { return other.get() == &game; });
}

void GameTest::Kill(TestGame& game) {
    // This and the loss must come before Stop, which destroys the engine and lets it end normally.
    if (const auto service = ServiceOf(game)) service->dryRun = true;
    game.Lose(1);
    Stop(game);
}

TestGame& GameTest::StartGameServer() {
    TestGame& server = AddGameIn("World");
    Connect(server, ConnectionType::Simulator);
    return server;
}

TestGame& GameTest::AddPlayer() {
    TestGame& player = AddGameIn("Client");
    Connect(player);
    const Sync trainer = SyncOf(TrainerOf(player));
    // Frozen and unconnected games are skipped, since no copy can reach them. If the player has no
    // trainer when Connect returns, the wait fails after 10 simulated seconds.
    const auto hasTrainer = [&](const auto& game) {
        return game->isFrozen || !game->bridge || !game->bridge->IsConnected() || CopyOf(trainer, *game);
    };
    EXPECT_TRUE(RunUntil([&] { return std::ranges::all_of(games, hasTrainer); }));
    return player;
}

engine::Ref<PlayerHandler> GameTest::ServiceOf(const TestGame& game) {
    return game.engine->scenes.FindFirst<PlayerHandler>();
}

engine::Ref<MPlayerController> GameTest::TrainerOf(const TestGame& player) {
    // The scene may also hold copies of other players' trainers, and the state authority tells its
    // own from them.
    for (const auto& trainer : player.engine->scenes.FindAll<MPlayerController>())
        if (SyncOf(trainer)->HasStateAuthority()) return trainer;
    return nullptr;
}

GameTest::Sync GameTest::SyncOf(const engine::Ref<engine::Component>& component) {
    return component ? component->GetObject().Get<TessarySync>() : nullptr;
}

GameTest::Sync GameTest::CopyOf(const Sync& sync, const TestGame& game) const {
    if (!sync || !sync->IsSynchronizedWithNetwork()) return nullptr;
    // Each client has its own ids for the entities, and only the server can convert between them.
    local::Room& room = *world->server->FindRoom(0);
    const local::Participant *from = room.Find(sync->TessaryBridge()->ClientID()),
                             *to = room.Find(game.bridge->ClientID());
    if (!from || !to) return nullptr;
    return game.bridge->EntityIdToTessarySync(
        to->View().Names().ToClient(from->View().Names().ToRoom(sync->EntityID())));
}

}  // namespace tessary::game
