/*
 * Records what the game writes to the console while one player runs against scripted services, and
 * fails the test over leftover problems. The constructor routes each entry into console_, and into
 * problems_ too unless it is a plain log. The destructor judges problems_ after EndPeers, so
 * complaints from the shutdown count.
 */
#include "tests/game/trainer/play_fixture.h"

#include <iostream>

#include "foundation/settings/prefs.h"

namespace tessary::game {

PlayTest::PlayTest() : LocalGame(FrameSeconds) {
    deployment = services.Settings();
    accountEndpoint = services.AccountEndpoint();
    EngineConsole::SetSink([this](const ConsoleEntry& entry) {
        console_.emplace_back(entry.text);
        if (entry.type != ConsoleEntryType::Log) problems_.emplace_back(entry.text);
    });
}

PlayTest::~PlayTest() {
    if (HasFailure()) std::cout << Join(console_, "\n") << LogText();
    services.Mend();
    EndPeers();
    EXPECT_THAT(problems_, testing::IsEmpty());
    // The sink holds a pointer to this fixture, so it is cleared before the fixture is gone.
    EngineConsole::SetSink({});
}

void PlayTest::StartPlaying() {
    StartGameServer();
    StartPlayer();
    player->SignIn("mira@example.com");
}

void PlayTest::StartPlayerProcess() {
    game = nullptr;
    Prefs::ResetPoolInOrvel();
    StartPlayer();
}

engine::Ref<MPlayerController> PlayTest::TrainerAtServer() const {
    return gameServer->scenes.FindFirst<MPlayerController>();
}

size_t PlayTest::Told(std::string_view text) const {
    return std::ranges::count_if(console_, [&](const std::string& line) { return line.find(text) != line.npos; });
}

}  // namespace tessary::game
