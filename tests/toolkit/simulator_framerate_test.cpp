/*
 * Checks that a simulator run has its target frame rate held at 30 in each tested frame, while a
 * player run keeps 60. The fixture counts matching warnings through a console sink, and its
 * destructor undoes the sink, the simulator flag and the platform values, which are global and
 * would otherwise leak into later tests.
 */
#include "toolkit/simulator_framerate.h"

#include <gmock/gmock.h>

#include "engine/engine.h"
#include "foundation/log/console.h"
#include "foundation/platform.h"
#include "foundation/settings/simulator.h"

namespace tessary {
namespace {

class SimulatorFramerateTest : public testing::Test {
protected:
    SimulatorFramerateTest() {
        EngineConsole::SetSink([this](const ConsoleEntry& entry) {
            if (entry.text.find("logId=SimulatorFrameRateChanged") != std::string_view::npos) ++warnings;
        });
    }
    ~SimulatorFramerateTest() override {
        EngineConsole::SetSink({});
        SimulatorUtility::Reset();
        Platform::Current() = platform;
    }

    // Copied before a test body changes anything, so that the destructor can write it back.
    const Platform platform = Platform::Current();
    engine::Engine engine;
    int warnings = 0;
};

TEST_F(SimulatorFramerateTest, ForcesTheRateInEveryFrameAndWarnsOnce) {
    SimulatorUtility::SetIsSimulator(true);
    SimulatorFramerate::Init(engine);
    EXPECT_EQ(Platform::Current().targetFrameRate, 30);
    for (const int32_t rate : {60, 0}) {
        Platform::Current().targetFrameRate = rate;
        engine.RunFrame(0.03);
        EXPECT_EQ(Platform::Current().targetFrameRate, 30);
    }
    EXPECT_EQ(warnings, 1);
}

TEST_F(SimulatorFramerateTest, DoesNotAffectPlayers) {
    SimulatorFramerate::Init(engine);
    engine.RunFrame(0.03);
    EXPECT_EQ(Platform::Current().targetFrameRate, 60);
}

}  // namespace
}  // namespace tessary
