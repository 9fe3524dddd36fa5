/*
 * Checks the stopwatch, the UTC clock and the random number helpers. The stopwatch checks bound
 * running time from below, because a sleep may last longer than asked, and demand exact equality
 * while the watch stands still. ScriptedRandom feeds chosen draws to the normal distribution so
 * that its result can be computed by hand, while SystemRandom is judged by range and average.
 */
#include "foundation/clock.h"

#include <gtest/gtest.h>

#include <cmath>
#include <thread>
#include <vector>

#include "foundation/random.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;

TEST(StopwatchTest, AccumulatesWhileItRuns) {
    SystemStopwatch stopwatch;
    std::this_thread::sleep_for(1ms);
    EXPECT_EQ(stopwatch.Elapsed(), 0s);
    stopwatch.Start();
    std::this_thread::sleep_for(2ms);
    stopwatch.Stop();
    const TimeSpan first = stopwatch.Elapsed();
    EXPECT_GE(first, 2ms);
    std::this_thread::sleep_for(1ms);
    EXPECT_EQ(stopwatch.Elapsed(), first);
    stopwatch.Start();
    std::this_thread::sleep_for(1ms);
    EXPECT_GE(stopwatch.Elapsed(), first + 1ms);
    stopwatch.Reset();
    EXPECT_EQ(stopwatch.ElapsedMilliseconds(), 0);
}

TEST(DateTimeProviderTest, ReturnsUtcAndNeverGoesBack) {
    const auto& clock = SystemDateTimeProvider::Instance();
    const DateTime first = clock->UtcNow();
    EXPECT_LT(std::chrono::abs(first - std::chrono::system_clock::now()), 1s);
    EXPECT_GE(clock->UtcNow(), first);
}

struct ScriptedRandom : IRandom {
    std::vector<double> draws;
    double NextDouble() override {
        // front() on an empty vector is undefined, so a test must script at least as many draws as
        // the code under test takes.
        const double draw = draws.front();
        draws.erase(draws.begin());
        return draw;
    }
};

TEST(RandomTest, NormalDistributionTakesTwoDraws) {
    ScriptedRandom random;
    random.draws = {0.5, 0.75, 0.1, 0.2};
    // The draws 0.5 and 0.75 give the Box-Muller radius sqrt(-2 ln 0.5) = sqrt(2 ln 2), about
    // 1.177.
    EXPECT_DOUBLE_EQ(random.NextNormalDistribution(0, 1), std::sqrt(2 * std::log(2)));
    // A deviation of 0 still uses up two draws, which empties the script of four.
    EXPECT_EQ(random.NextNormalDistribution(10, 0), 10);
    EXPECT_TRUE(random.draws.empty());
}

TEST(RandomTest, NumbersAreBelowOneAndGuidsDiffer) {
    SystemRandom random(1);
    double sum = 0;
    for (int i = 0; i < 1000; ++i) {
        const double draw = random.NextDouble();
        ASSERT_GE(draw, 0);
        ASSERT_LT(draw, 1);
        sum += draw;
    }
    EXPECT_NEAR(sum / 1000, 0.5, 0.05);
    const std::string guid = NewGuid();
    EXPECT_EQ(guid.size(), 32u);
    EXPECT_EQ(guid.find_first_not_of("0123456789abcdef"), std::string::npos);
    // In a version 4 UUID, written without hyphens, the digit at index 12 is the version.
    EXPECT_EQ(guid[12], '4');
    EXPECT_NE(guid, NewGuid());
}

}  // namespace
}  // namespace tessary
