#pragma once

#include "game/service/player_handler.h"
#include "game/trainer/trainer.h"
#include "game_schema/templates.h"
#include "local/harness/scripted_services.h"
#include "tests/support/network_fixture.h"

namespace tessary::game {

/// A fixture that runs the game in one process, on the test's clock: the local server, a game server and players. The
/// game server and each player have an engine with the real content.
///
///     TestGame &server = StartGameServer(), &anna = AddPlayer();
///     server.Spawn(templates::sprig, arrival);
///     ASSERT_TRUE(RunUntil([&] { return bool(anna.First(templates::sprig)); }));
///
/// The content is a copy, so WriteContent may add to it and replace files before the first game starts. There is no
/// cloud. AddGame and Join give a game without a scene file: a bridge and nothing else, not even ground.
class GameTest : public NetworkTest {
protected:
    static constexpr Vector3 arrival{420, 1.98f, 465};  ///< where the trainers arrive

    GameTest();
    ~GameTest() override;
    void StartEngine(engine::Engine& engine) override;
    void RunFrame() override;
    /// Waits for the player services' responses in real time, while the clock of the test stands still.
    void AwaitServices();

    /// Starts a game server: the scene World, connected as a simulator.
    TestGame& StartGameServer();
    /// Ends a game normally. A game server saves its last snapshot.
    void Stop(TestGame& game);
    /// Ends the game as if its process were killed: it sends nothing more.
    void Kill(TestGame& game);
    /// Starts a player's game: the scene Client, connected. Returns when all games in the world have its trainer.
    TestGame& AddPlayer();

    /// Returns the player service in a game, or none before it has arrived.
    static engine::Ref<PlayerHandler> ServiceOf(const TestGame& game);
    /// Returns this player's trainer.
    static engine::Ref<MPlayerController> TrainerOf(const TestGame& player);
    static Sync SyncOf(const engine::Ref<engine::Component>& component);
    /// Returns the object for the same entity in another game, or none.
    Sync CopyOf(const Sync& sync, const TestGame& game) const;

    ScriptedServices services;
    /// The settings for new games. To store something, load those of a local::PlayerServices that outlives
    /// the games.
    DeploymentSettings deployment = services.Settings();
};

}  // namespace tessary::game
