/*
 * Pushes timed values into sample buffers and checks which samples are found, dropped or measured,
 * then checks the interpolators that read such buffers. The plain tests build their input with
 * BufferOf and read it back with ValuesOf. The others run in an engine: Load writes a settings
 * asset, restarts and loads it, and a BindingInterpolator built on those settings takes samples
 * and returns values. Frames count sixty to the second, so a sample of frame 66 has the time 1.1.
 */
#include <gmock/gmock.h>

#include "interpolation/binding_interpolator.h"
#include "interpolation/sample_buffer.h"
#include "tests/support/engine_fixture.h"
#include "tests/support/log_lines.h"

namespace tessary {
namespace {

using testing::ElementsAre;

/// Each sample's value is its time.
SampleBuffer<double> BufferOf(const std::vector<double>& times) {
    SampleBuffer<double> buffer;
    for (const double time : times) buffer.PushFront(time, false, time);
    return buffer;
}
std::vector<double> ValuesOf(SampleBuffer<double>& buffer) {
    std::vector<double> values;
    for (const Sample<double>& sample : buffer) values.push_back(sample.Value);
    return values;
}

TEST(SampleBuffer, FindsThePairAroundATime) {
    const SampleBuffer<double> buffer = BufferOf({1, 2, 3, 4});
    // A time before the first sample gives that sample twice. A time that equals a sample makes it
    // the older of the pair, so 1 gives 1 and 2. From 3 on the result stays at the newest pair,
    // even for 9, which lies behind both.
    const std::pair<double, const char*> cases[] = {{0.5, "1 1 0 False"}, {1, "1 2 0 False"}, {2.5, "2 3 1 False"},
                                                    {3, "3 4 2 True"},    {4, "3 4 2 True"},  {9, "3 4 2 True"}};
    for (const auto& [time, expected] : cases) {
        const auto [older, newer, index, isLast] = buffer.GetAdjacentSamples(time);
        EXPECT_EQ(Format("{0} {1} {2} {3}", older.Value, newer.Value, index, isLast), expected) << time;
    }
}

TEST(SampleBuffer, DropsUnneededSamples) {
    // With one sample to stay behind, the time 3.5 still needs 3, and with two it needs 2 as well.
    // At 10 the sample 3 stays although 4 is already past, and with none to stay behind just the
    // newest is left.
    const struct {
        double time;
        int behind;
        std::vector<double> left;
    } cases[] = {{3.5, 1, {3, 4}},       {2.5, 1, {2, 3, 4}}, {3.5, 2, {2, 3, 4}},
                 {0.5, 1, {1, 2, 3, 4}}, {0, 0, {4}},         {10, 1, {3, 4}}};
    for (const auto& c : cases) {
        SampleBuffer<double> buffer = BufferOf({1, 2, 3, 4});
        buffer.RemoveOutdatedSamples(c.time, c.behind);
        EXPECT_EQ(ValuesOf(buffer), c.left);
    }
}

TEST(SampleBuffer, ALateSampleReplacesTheNewestValue) {
    SampleBuffer<double> buffer = BufferOf({1, 2});
    // The time 1.5 lies before the newest sample's 2, so the value and the stop go into that
    // sample, its time stays 2 and the count does not grow.
    buffer.PushFront(7, true, 1.5);
    EXPECT_EQ(buffer.Count(), 2);
    EXPECT_EQ(buffer.Last()->ToString(), "Value: 7, Stopped: True Time: 2");
}

TEST(SampleBuffer, KeepsItsOrderWhenItGrows) {
    SampleBuffer<double> buffer = BufferOf({-3, -2, -1});
    for (const double expected : {-3, -2, -1}) EXPECT_EQ(buffer.PopBack()->Value, expected);
    EXPECT_FALSE(buffer.PopBack());
    std::vector<double> pushed;
    // The pushes start in a buffer that has been used and emptied again, so the order must hold
    // wherever the earlier samples stood.
    for (int i = 0; i < 41; ++i) buffer.PushFront(pushed.emplace_back(i), false, i);
    EXPECT_EQ(ValuesOf(buffer), pushed);
    // Reset takes away the samples but not the capacity.
    buffer.Reset();
    EXPECT_EQ(buffer.Last(), nullptr);
    EXPECT_EQ(buffer.Capacity(), 60);
}

// Gaps count from the newest sample backwards and end at a stopped one: with 9 stopped in 0, 9, 12
// there is no gap, with 0 stopped the gap from 9 to 12 remains. In the case of seven frames the 3
// between 15 and 18 counts, and the older 6 and 9 do not.
TEST(SampleBuffer, MeasuresTheLongestRecentGap) {
    const struct {
        std::vector<double> frames;
        int stoppedIndex;
        std::optional<double> gap;
    } cases[] = {{{0, 3, 5}, -1, 3},
                 {{0}, -1, {}},
                 {{0, 9, 12}, 1, {}},
                 {{0, 9, 12}, 0, 3},
                 {{0, 9, 15, 18, 19, 20, 21}, -1, 3},
                 {{-1, 30, 33}, -1, 3},
                 {{120, 123}, -1, 2},  // the frame of 123 / 60 is cut off to 122
                 {{-1e30, 1e30}, -1, INT64_MAX}};
    for (const auto& c : cases) {
        SampleBuffer<double> buffer;
        // Before the push, the count equals the index that the new sample will get, so just the
        // sample at stoppedIndex is marked as stopped.
        for (const double frame : c.frames) buffer.PushFront(0, buffer.Count() == c.stoppedIndex, frame / 60);
        EXPECT_EQ(buffer.TryMeasureMaxSampleInterval(), c.gap ? std::optional(*c.gap / 60) : std::nullopt);
    }
}

class InterpolationContent : public engine::EngineTest {
protected:
    InterpolationContent() { RegisterInterpolationClasses(); }
    // The members are pasted behind the class and a comma, so they must hold at least one member
    // and no comma at either end.
    InterpolationSettings& Load(const std::string& name, const std::string& members) {
        WriteContent(name, R"({"class": "Tessary.Interpolation.InterpolationSettings", )" + members + "}");
        // The restart comes after the write, so a name that was loaded before, such as Walk, is
        // loaded with its new text.
        Restart();
        return *engine->assets.Load<InterpolationSettings>(name);
    }
};

TEST_F(InterpolationContent, NamesEachInterpolatorByItsClass) {
    // The empty name leaves the base class Interpolator itself, which stays no sample behind.
    for (const auto& [name, behind] : {std::pair("", 0), std::pair("Linear", 1), std::pair("Spline", 2)}) {
        const std::string members =
            R"("interpolator": {"class": "Tessary.Interpolation.)" + std::string(name) + "Interpolator\"}";
        EXPECT_EQ(Load("Walk", members).interpolator->NumberOfSamplesToStayBehind(), behind);
    }
    const InterpolationSettings& settings = Load("Walk", R"(
        "interpolator": {"class": "Tessary.Interpolation.SplineInterpolator", "curveType": "Uniform", "tension": 0.5},
        "smoothing": {"maxSpeed": 3}, "latencySettings": {"additionalLatency": 2}, "maxDistance": 4)");
    // This agrees with a cubic Hermite curve from 1 to 5. Its slopes (5 - 0) / 2 and (14 - 1) / 2
    // are halved by the tension to 1.25 and 3.25, which gives 1.625 + 0.17578125 - 0.15234375.
    EXPECT_EQ(settings.interpolator->Interpolate(0., 1., 5., 14., 0.25f), 1.6484375);
    // The smooth time and the network latency factor are not in the text, so they show that
    // members left out keep their defaults beside given ones.
    EXPECT_THAT((std::array{settings.smoothing.smoothTime, settings.smoothing.maxSpeed,
                            settings.latencySettings.networkLatencyFactor, settings.latencySettings.additionalLatency,
                            settings.maxDistance}),
                ElementsAre(0.05f, 3, 1, 2, 4));
    EXPECT_THROW(BindingInterpolator<float>(Load("Walk", R"("interpolator": null)"), 20), Exception);
}

struct AngleInterpolator final : Interpolator {
    static const engine::ClassInfo& Class() {
        // The static object keeps one address for the rest of the program, so a pointer to it can
        // be registered.
        static const engine::ClassInfo info = engine::Describe<AngleInterpolator, Interpolator>("AngleInterpolator");
        return info;
    }
    AngleInterpolator() : Interpolator(1) {}
    float InterpolateFloat(const float& from, const float& to, float t) const override {
        // The remainder takes the shorter way around the circle: from 350 to 10 it is 20 and not
        // -340, so halfway gives 360. The result is not brought back below 360.
        return from + std::remainder(to - from, 360.f) * t;
    }
};

TEST_F(InterpolationContent, AGameBlendsInItsOwnWay) {
    engine::RegisterClasses({&AngleInterpolator::Class()});
    InterpolationSettings& settings = Load("Turn", R"("interpolator": {"class": "AngleInterpolator"})");
    BindingInterpolator<float> member(settings, 20);
    member.AppendSample(350, false, 60, 60);
    member.AppendSample(10, false, 66, 66);
    EXPECT_FLOAT_EQ(member.GetValueAt(1.05), 360);
    // The member has to ask its settings for the interpolator at each read, since the same samples
    // now give 350 - 340 / 2 = 180.
    settings.interpolator = std::make_unique<LinearInterpolator>();
    EXPECT_FLOAT_EQ(member.GetValueAt(1.05), 180) << "exchanged";
}

TEST_F(InterpolationContent, TheNameNoneDisablesInterpolation) {
    for (const auto& [name, isNone] : {std::pair("None", true), std::pair("none", false)}) {
        InterpolationSettings& settings = Load(name, R"("maxDistance": 1)");
        EXPECT_EQ(settings.IsInterpolationNone(), isNone);
        // Whether the settings are none is decided by the name at loading, with regard to case,
        // and a later name changes nothing.
        settings.SetName(isNone ? "Other" : "None");
        EXPECT_EQ(settings.IsInterpolationNone(), isNone);
    }
}

TEST_F(InterpolationContent, TheSharedSettingsNoneAreRecreated) {
    const engine::Ref<InterpolationSettings> first = InterpolationSettings::Empty(*engine);
    EXPECT_EQ(&InterpolationSettings::Empty(*engine), &*first);
    // This user keeps working with settings that are destroyed before its first sample.
    BindingInterpolator<std::string> user(*first, 20);
    engine::DestroyNow(first);
    RunFrames();
    EXPECT_TRUE(InterpolationSettings::Empty(*engine).IsAlive());

    user.AppendSample("one", false, 60, 66);
    // Without interpolation one sample is kept, and the last to arrive wins although its frame 30
    // is older than 60.
    user.AppendSample("two", true, 30, 69);
    EXPECT_EQ(user.Buffer().Count(), 1);
    EXPECT_EQ(user.GetLastSample()->ToString(), "Value: two, Stopped: True Time: 0.5");
    EXPECT_EQ(user.TargetDelay(), 1.0 / 60);
}

TEST_F(InterpolationContent, ReadingAnEmptyBufferLogsAWarning) {
    const LogLines log;
    BindingInterpolator<float> member(InterpolationSettings::CreateDefault(*engine), 20);
    // With no sample the given value 7 comes back, and the three calls together may log the
    // warning just once.
    EXPECT_EQ(member.PerformInterpolation(7, 10), 7);
    EXPECT_EQ(member.Delay(), 0);
    EXPECT_EQ(member.CalculateInterpolationPercentage(10).t, -1);
    EXPECT_THAT(log.lines, testing::Contains(testing::HasSubstr("empty sample buffer")).Times(1));
}

}  // namespace
}  // namespace tessary
