/*
 * Checks the summary made from latency samples, including whether they vary little enough to count
 * as stable, and the error logged when sends outrun the expected rate. Times are passed in by
 * hand, so nothing waits.
 */
#include "wire/latency.h"

#include <gmock/gmock.h>

#include "tests/support/log_lines.h"

namespace tessary {
namespace {

TEST(LatencyTest, IsStableIfTheSamplesAreSimilar) {
    // For 10, 200, 10 the standard deviation is about 89.6, yet a limit of 89 passes: fractions
    // are cut off. Two samples are too few by default, but suffice when MaxSamples is 2.
    struct {
        std::vector<uint16_t> samples;
        PingSettings settings;
        Ping expected;
    } const cases[] = {
        {{100, 120, 110}, {}, {110, true, 110}},
        {{10, 200, 10}, {.MaxStablePingDeviation = 88}, {73, false, 10}},
        {{10, 200, 10}, {.MaxStablePingDeviation = 89}, {73, true, 10}},
        {std::vector<uint16_t>(10, 65535), {}, {65535, true, 65535}},
        {{0, 65535}, {2, 32767}, {32767, true, 65535}},  // the squares do not overflow
        {{100, 100}, {}, {100, false, 100}},             // too few
        {{9000, 100, 110}, {.MaxSamples = 2}, {105, true, 110}},
        {{9000, 100}, {.MaxSamples = -1}, {100, true, 100}},
        {{}, {}, {0, false, 0}},
        {{}, {.MinSamplesForStability = 0}, {0, true, 0}},
    };
    for (const auto& row : cases) {
        LatencyCollection latencies(row.settings);
        for (const uint16_t sample : row.samples) latencies.AddLatency(sample);
        const Ping ping = latencies.Ping();
        EXPECT_EQ(ping.AverageLatencyMs, row.expected.AverageLatencyMs);
        EXPECT_EQ(ping.IsStable, row.expected.IsStable) << ping.AverageLatencyMs;
        EXPECT_EQ(ping.LatestLatencyMs, row.expected.LatestLatencyMs);
    }
}

TEST(LatencyTest, TooManySendsAreLogged) {
    using std::chrono::seconds;
    LogLines log;
    SendRateCounter counter{Logger()};
    for (int i = 0; i < 84; ++i) counter.Bump(20, seconds(1));
    counter.Bump(20, seconds(4));  // 21 per second are within the margin
    EXPECT_THAT(log.lines, testing::IsEmpty());
    // The first period held 84 calls in 4 seconds, or 21 per second. This one runs from second 4
    // to 8, and its 100 calls give 25.
    for (int i = 0; i < 100; ++i) counter.Bump(20, seconds(5));
    counter.Bump(20, seconds(8));
    EXPECT_THAT(log.lines, testing::ElementsAre(
                               "Error Expected rate exceeded expectedRate=20 currentRate=25 sendCount=100 period=4"));
}

}  // namespace
}  // namespace tessary
