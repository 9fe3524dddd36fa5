#pragma once

#include "game/service/player_handler.h"
#include "game/trainer/trainer.h"
#include "local/harness/scripted_services.h"
#include "schema/project/templates.h"
#include "tests/support/network_fixture.h"

namespace tessary::game {

/// A fixture that runs the game in one process, on the test's clock: the local server, a game server and players. The
/// game server and each player have an engine with the real content.
///
///     TestGame &server = StartGameServer(), &anna = AddPlayer();
///     server.Spawn(templates::creatureA1, arrival);
///     ASSERT_TRUE(RunUntil([&] { return bool(anna.First(templates::creatureA1)); }));
///
/// The content is a copy, so WriteContent may add to it and replace files before the first game starts. There is no
/// cloud. AddGame and Join give a game without a scene file: a bridge and nothing else, not even ground.
class GameTest : public NetworkTest {
protected:
    static constexpr Vector3 arrival{420, 1.98f, 465};  ///< where the trainers stand

    explicit GameTest(local::ServerSettings settings = {});
    ~GameTest() override;
    void StartEngine(engine::Engine& engine) override;
    void RunFrame() override;
    /// The time stands still while the player service waits for an answer that is not held back.
    void AwaitServices();

    /// The scene World, connected as a simulator.
    TestGame& StartGameServer();
    /// Ends that game in good order; a game server writes its last snapshot.
    void Stop(TestGame& game);
    /// Ends the game as if its process were killed: it sends nothing more.
    void Kill(TestGame& game);
    /// The scene Client, connected; it returns when all games in the world have its trainer.
    TestGame& AddPlayer();

    /// The player service as that game has it; none before it has arrived.
    static engine::Ref<PlayerHandler> ServiceOf(const TestGame& game);
    /// The trainer that this player holds.
    static engine::Ref<MPlayerController> TrainerOf(const TestGame& player);
    static Sync SyncOf(const engine::Ref<engine::Component>& component);
    /// What stands for the same entity in another game; none while there is nothing.
    Sync CopyOf(const Sync& sync, const TestGame& game) const;

    ScriptedServices services;
    /// What games that start get. For the real emulators, load that of a LocalPlayerServices that outlives the games.
    DeploymentSettings deployment = services.Settings();
};

}  // namespace tessary::game
