#pragma once

#include <gmock/gmock.h>

#include "local/harness/local_game.h"
#include "local/harness/scripted_services.h"
#include "tests/support/failing_disk.h"

namespace tessary::game {

/// A fixture that runs one player's whole game against scripted services. A test fails if it leaves a warning or an
/// error that it has not taken with TakeProblems.
class PlayTest : public testing::Test, public LocalGame {
protected:
    static constexpr double FrameSeconds = 1.0 / 30;

    PlayTest();
    ~PlayTest() override;

    /// Starts the game server and the player, who signs in with a new account.
    void StartPlaying();
    /// Starts the player's game in a new process, which knows only what is on the disk.
    void StartPlayerProcess();

    /// Returns the game server's copy of the player's trainer, to send commands to it.
    engine::Ref<MPlayerController> TrainerAtServer() const;
    /// Returns how many console lines contain the text.
    size_t Told(std::string_view text) const;
    std::vector<std::string> TakeProblems() { return std::exchange(problems_, {}); }

    ScriptedServices services;
    const FailingDisk disk;

private:
    size_t HeldAnswers() const override { return services.HeldCount(); }

    std::vector<std::string> console_, problems_;
};

}  // namespace tessary::game
