#pragma once

#include "apps/grovlin/visitor.h"
#include "game/player/trainer.h"
#include "tests/cloud/cloud_fixture.h"
#include "tests/game/scripted_services.h"

namespace tessary {
struct KestinServices;
}

namespace tessary::game {

/// One player's whole road, with the real content: the local cloud with its world, a game server and his game, in one
/// process and in the time of the test. A test fails when it leaves a warning or an error untaken.
class PlayTest : public CloudFixture {
protected:
    static constexpr double FrameSeconds = 1.0 / 30;

    PlayTest();
    ~PlayTest() override;

    void StartGameServer();
    /// Ends the one that runs, and starts the player's game on the same device.
    void StartPlayer();
    /// Both, and a new account.
    void StartPlaying();

    MPlayerController& Trainer() const;
    /// The player's trainer as the game server has it, to send it commands.
    engine::Ref<MPlayerController> TrainerAtServer() const;
    /// How many lines of the console hold that text.
    size_t Told(std::string_view text) const;
    std::vector<std::string> TakeProblems() { return std::exchange(problems_, {}); }

    ScriptedServices services;
    DeploymentSettings deployment = services.Settings();
    std::string accountEndpoint = services.AccountEndpoint();
    std::unique_ptr<engine::Engine> gameServer, game;
    std::unique_ptr<Visitor> player;

private:
    void RunEngines();

    std::vector<std::string> console_, problems_;
    std::unique_ptr<KestinServices> systemServices_;
};

}  // namespace tessary::game
