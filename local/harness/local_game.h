#pragma once

#include "game/service/deployment_settings.h"
#include "game/trainer/trainer.h"
#include "local/harness/scripted_player.h"
#include "local/harness/test_cloud.h"

namespace tessary {
class SimulatedConnections;
}

namespace tessary::game {

/// Runs the whole game in one process, for `grovlin --alone` and for tests: the local cloud with its world, a game
/// server and one player. Each peer is an engine with the real content. All share one clock, which each Frame advances
/// without sleeping, and which stops while a response from the player services is pending.
class LocalGame : public TestCloud {
public:
    explicit LocalGame(double frameSeconds);
    virtual ~LocalGame();

    void StartGameServer();
    /// Simulates a killed process: the game server stores nothing more and sends nothing more.
    void KillGameServer();
    /// Starts the player's game, on the same device. Ends a running one first.
    void StartPlayer();
    MPlayerController& Trainer() const;

    const double frameSeconds;
    DeploymentSettings deployment;  ///< used by the next start
    std::string accountEndpoint;    ///< used by the next start
    uint64_t seed = 1;              ///< the random seed for fights and drops; used by the next start
    std::unique_ptr<engine::Engine> gameServer, game;
    std::unique_ptr<ScriptedPlayer> player;

protected:
    virtual void PreparePlayer(engine::Engine&) {}  ///< before the player's scene loads
    virtual void RunFrameOf(engine::Engine& peer) { peer.RunFrame(frameSeconds); }
    /// The number of pending responses for which the clock does not stop, because a test holds them back.
    virtual size_t HeldAnswers() const { return 0; }
    /// Ends all peers. Call it before the player services end, because a game server saves its records when it ends.
    void EndPeers();

private:
    void RunPeers();
    void AwaitAnswers();

    /// Kept until the end, because destroying them would send a disconnect.
    std::vector<std::unique_ptr<engine::Engine>> killed_;
    std::unique_ptr<SimulatedConnections> connections_;
};

}  // namespace tessary::game
