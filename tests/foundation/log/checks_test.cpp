/*
 * Checks the helpers that warn about values out of bounds, repair NaN and infinity, and compare
 * with a tolerance. A LineTarget collects each log record as one line of text, so a test can
 * demand silence for good values and exact wording for bad ones.
 */
#include "foundation/log/checks.h"

#include <gtest/gtest.h>

#include <limits>
#include <vector>

namespace tessary {
namespace {

constexpr float NaN = std::numeric_limits<float>::quiet_NaN();
constexpr float Infinity = std::numeric_limits<float>::infinity();
constexpr float Max = std::numeric_limits<float>::max();

class LineTarget final : public ILogTarget {
public:
    std::vector<std::string> lines;
    LogLevel Level() const override { return LogLevel::Trace; }
    // Does nothing, so the level stays at Trace.
    void SetLevel(LogLevel) override {}
    void Log(LogLevel, std::string_view message, LogArgs args, const Logger&) override {
        std::string line(message);
        for (const LogArg& arg : args) {
            // Left out so that the expected lines hold just the arguments of the check itself.
            if (arg.key == Logger::IDArg) continue;
            line += Format(" {0}=", arg.key);
            arg.value.AppendTo(line);
        }
        lines.push_back(line);
    }
};

TEST(Checks, WarnsAboutValuesOutOfRange) {
    const auto target = std::make_shared<LineTarget>();
    const Logger logger("Test", {}, {target});
    // Values slightly past a limit pass: 1.0005 is silent, while 1.002 below is reported. NaN
    // gives no warning either, and the limits themselves are allowed.
    Bounds::Check(1.0005f, 0, 1, "speed", logger);
    Bounds::Check(NaN, 0, 1, "speed", logger);
    Bounds::Check(-5, -5, 5, "level", logger);
    Vector3 position(1, 2, 3);
    Bounds::CheckPositionForNanAndInfinity(position, logger);
    EXPECT_TRUE(target->lines.empty());

    Bounds::Check(1.002f, 0, 1, "speed", logger);
    Bounds::Check(-6, -5, 5, "level", logger);
    // This value does not fit a signed 32-bit integer, so it shows that unsigned values are
    // compared and printed as such.
    Bounds::Check(4'000'000'000u, 0u, 5u, "count", logger);
    position = {NaN, Infinity, 2};
    Bounds::CheckPositionForNanAndInfinity(position, logger);
    // NaN becomes 0 and infinity the largest float, but the warning shows the position as it was
    // before the repair.
    EXPECT_EQ(position, Vector3(0, Max, 2));
    EXPECT_EQ(target->lines, (std::vector<std::string>{
                                 "Variable out of bounds. name=speed allowed=[0, 1] actual=1.002",
                                 "Variable out of bounds. name=level allowed=[-5, 5] actual=-6",
                                 "Variable out of bounds. name=count allowed=[0, 5] actual=4000000000",
                                 "Detected invalid position. position=(NaN, Infinity, 2)",
                             }));

    bool wasInvalid = true;
    float value = -Infinity;
    Bounds::SanitizeNanAndInfinity(value, wasInvalid);
    EXPECT_EQ(value, -Max);
    // The value is valid by now, and the flag must stay true. One flag can therefore gather the
    // result of several calls.
    Bounds::SanitizeNanAndInfinity(value, wasInvalid);
    EXPECT_TRUE(wasInvalid);
    // When the minimum exceeds the maximum, the maximum wins.
    EXPECT_EQ(Bounds::Clamp(7, 10, 3), 3);
}

TEST(Checks, ValuesDifferBeyondTheTolerance) {
    // The default tolerance lets a difference of 0.0009 pass but not one of 0.002; the call with
    // 0.0001 reports even the former.
    EXPECT_FALSE(DiffersFrom(0.1f, 0.1009f));
    EXPECT_TRUE(DiffersFrom(0.1f, 0.102f));
    // A comparison with NaN does not count as a difference.
    EXPECT_FALSE(DiffersFrom(NaN, 1.0f));
    EXPECT_TRUE(DiffersFrom(0.1, 0.1009, 0.0001));
    EXPECT_FALSE(DiffersFrom(Vector3(1, 2, 3), Vector3(1, 2, 3.0009f)));
    EXPECT_TRUE(DiffersFrom(Vector4(1, 2, 3, 4), Vector4(1, 2, 3, 4.1f)));
    EXPECT_TRUE(DiffersFrom(Quaternion(1, 0, 0, 0), Quaternion(0.9f, 0, 0, 0)));
}

}  // namespace
}  // namespace tessary
