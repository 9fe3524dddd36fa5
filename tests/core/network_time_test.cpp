#include "core/network_time.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "tests/support/log_lines.h"

namespace tessary {
namespace {

class Clock : public testing::Test {
protected:
    static Ping StablePing(int32_t latency) { return {latency, true, latency}; }
    NetworkTime time{Logger()};
};

TEST_F(Clock, CountsFrames) {
    const struct {
        double fixedStep, maximumDelta;
        std::vector<double> times;
        int64_t frames, fixedFrames;
    } cases[] = {
        {0, 0, {0.1}, 6, 0},
        {0.02, 0, {0.1}, 6, 5},
        {0, 0.25, {2}, 15, 0},
        {0, 0, {1, 0.5, 1}, 90, 0},  // going back counts as nothing
        {0, 0, {1.0 / 60 - 5e-7}, 1, 0},
        {0, 0, {std::nan(""), 1, 2}, 60, 0},
    };
    for (const auto& [fixedStep, maximumDelta, times, frames, fixedFrames] : cases) {
        NetworkTime time{Logger()};
        time.FixedTimeStep = fixedStep;
        time.MaximumDeltaTime = maximumDelta;
        for (const double now : times) time.Step(now);
        EXPECT_EQ(time.ClientSimulationFrame().Frame, frames);
        EXPECT_EQ(time.ClientFixedSimulationFrame().Frame, fixedFrames);
    }
    for (int i = 1; i <= 100'000; ++i) time.Step(i / 60.0);
    EXPECT_EQ(time.ClientSimulationFrame().Frame, 100'000);
}

TEST_F(Clock, APauseSkipsThePassingTime) {
    time.Step(1);
    time.Pause = true;
    time.Step(5);
    time.Pause = false;
    time.Step(6);
    EXPECT_EQ(time.ClientSimulationFrame().Frame, 120);
}

TEST_F(Clock, ConvergesToTheServersFrame) {
    const struct {
        int64_t ahead;
        Ping ping;
        bool accountsForPing;
        double scale;
    } cases[] = {
        {3, {}, false, 1},     {4, {}, false, 0.96},
        {60, {}, false, 0.5},  {-60, {}, false, 1.5},
        {-10, {}, false, 1.1}, {10, StablePing(50), true, 0.93},
        {10, {}, true, 1},     {10, StablePing(40), true, 0.92},
        {257, {}, false, 1},  // too far: it jumps
    };
    for (const auto& [ahead, ping, accountsForPing, scale] : cases) {
        time.Reset(0, false);
        time.SetServerSimulationFrame(1000, {});
        time.AccountForPing = accountsForPing;
        time.SetServerSimulationFrame(1000 - ahead, ping);
        EXPECT_DOUBLE_EQ(time.TargetTimeScale(), scale) << ahead;
        EXPECT_EQ(time.ClientSimulationFrame(), ahead == 257 ? 1000 - ahead : 1000);
    }
}

TEST_F(Clock, ChangesItsTimeScaleSmoothly) {
    time.MultiClientMode = true;
    time.SetServerSimulationFrame(1000, {});
    time.SetServerSimulationFrame(940, {});
    double before = 1;
    for (int i = 1; i <= 60; ++i) {
        time.Step(i / 60.0);
        EXPECT_LT(time.NetworkTimeScaleAsDouble(), before);
        before = time.NetworkTimeScaleAsDouble();
    }
    EXPECT_NEAR(before, 0.5, 0.02);
    EXPECT_LT(time.ClientSimulationFrame().Frame, 1045);  // its own steps are slower too
    time.SmoothTimeScaleChange = false;
    time.SetServerSimulationFrame(time.ClientSimulationFrame(), {});
    time.Step(2);
    EXPECT_EQ(time.NetworkTimeScaleAsDouble(), 1);
}

TEST_F(Clock, RaisesItsEventsInOrder) {
    std::string events;
    const Subscription subscriptions[] = {
        time.OnTimeReset.Subscribe([&] { events += 'r'; }), time.OnFixedNetworkUpdate.Subscribe([&] {
            events += 'f';
            throw Exception("logged");
        }),
        time.OnLateFixedNetworkUpdate.Subscribe([&] { events += 'l'; }),
        time.OnServerSimulationFrameReceived.Subscribe(
            [&](AbsoluteSimulationFrame server, auto client) { events += server == client ? 's' : 'x'; })};
    EXPECT_EQ(time.SessionTime(), 0);
    time.FixedTimeStep = 0.5;
    LogLines log;
    time.SetServerSimulationFrame(600, {});
    time.Step(1);
    EXPECT_EQ(events, "rsflfl");
    EXPECT_EQ(time.ClientFixedSimulationFrame(), 22);
    EXPECT_EQ(log.lines.size(), 2u);
    EXPECT_DOUBLE_EQ(time.SessionTimeAsDouble(), 1);
    EXPECT_DOUBLE_EQ(time.TimeAsDouble(), 11);
}

TEST_F(Clock, AHandlerMayResetItOrDisconnect) {
    for (const bool disconnects : {false, true}) {
        const Subscription subscription =
            time.OnTimeReset.Subscribe([&] { disconnects ? time.HandleDisconnected() : time.Reset(700, false); });
        time.SetServerSimulationFrame(600, {});
        EXPECT_EQ(time.IsTimeSynced(), !disconnects);
        time.Reset(0, false);
    }
}

TEST_F(Clock, SurvivesAnyFrameFromTheNetwork) {
    const int64_t frames[] = {INT64_MIN, INT64_MAX, -1, 0, INT64_MIN};
    time.FixedTimeStep = 0.02;
    time.AccountForPing = true;
    for (const int64_t frame : frames) {
        time.SetServerSimulationFrame(frame, StablePing(INT32_MAX));
        time.Step(time.SessionTimeAsDouble());
        EXPECT_GE(time.TargetTimeScale(), 0.5);
        EXPECT_LE(time.TargetTimeScale(), 1.5);
    }
}

}  // namespace
}  // namespace tessary
