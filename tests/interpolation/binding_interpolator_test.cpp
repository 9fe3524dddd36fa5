/*
 * Drives a BindingInterpolator by hand on a clock of 60 frames a second. Samples go in through
 * AppendSample with the sender's frame and the local one, and a value comes out of
 * PerformInterpolation, which gets the value shown last and the time. From the two frames the
 * interpolator estimates the latency, and from it a delay behind the clock at which it shows
 * samples. Copy packs this into Receive and Stage, and many tests run two copies side by side that
 * differ in one respect and compare what they show.
 */
#include "interpolation/binding_interpolator.h"

#include <gmock/gmock.h>

#include <deque>
#include <functional>
#include <random>

#include "engine/engine.h"

namespace tessary {
namespace {

// The order of the members matters: the settings are created through the engine, copy is built on
// the settings, and member refers into copy. Tests change settings after that and expect the
// interpolator to notice.
class Interpolating : public testing::Test {
protected:
    /// A remote copy of one float, with its clock.
    struct Copy {
        // A rate of 20 samples a second is one for every 3 frames, which is what Walk sends.
        explicit Copy(InterpolationSettings& settings) : member(settings, 20) {}

        // The sample is stamped with the frame in which the owner sent it. The usual latency of 6
        // frames is 0.1 seconds.
        void Receive(float value, bool stopped = false) { member.AppendSample(value, stopped, frame - latency, frame); }
        // The value shown last goes back in as the current one, so a stage depends on those before
        // it. The clock moves on after the stage.
        void Stage() { shown = member.PerformInterpolation(shown, frame++ / 60.0); }
        void Wait(int frames) {
            while (frames-- > 0) Stage();
        }
        /// The owner walks on by 1 in each frame.
        void Walk(int samples) {
            while (samples-- > 0) {
                Receive(sent += 3);
                Wait(3);
            }
        }

        BindingInterpolator<float> member;
        // Frame 6000 is second 100, which leaves room for a clock that jumps back.
        int64_t frame = 6000;
        int latency = 6;
        float sent = 0, shown = 0;
    };

    engine::Engine engine;
    InterpolationSettings& settings = InterpolationSettings::CreateDefault(engine);
    Copy copy{settings};
    BindingInterpolator<float>& member = copy.member;
};

TEST_F(Interpolating, OvershootsAndReturnsToTheNewestSample) {
    // The samples lie at 1, 1.05 and 1.1 seconds with their frame as the value, so the line
    // through them reads 60 * time.
    for (const int frame : {60, 63, 66}) member.AppendSample(static_cast<float>(frame), false, frame, frame + 6);
    EXPECT_EQ(member.TakeValueAt(0.5), 60);
    // 0.02 seconds beyond the newest sample the line goes on, to 1.12 * 60 = 67.2. At 1.19 that
    // has gone on too long: the value falls back to 66 and counts as stopped.
    EXPECT_FLOAT_EQ(member.TakeValueAt(1.12), 67.2f);
    EXPECT_FALSE(member.IsStopped());
    EXPECT_EQ(member.TakeValueAt(1.19), 66);
    EXPECT_TRUE(member.IsStopped());
}

TEST_F(Interpolating, AskingForAValueChangesNothing) {
    Copy asked(settings);
    for (int i = 0; i < 60; ++i) {
        for (Copy* each : {&copy, &asked}) each->Walk(1);
        // Both queries ask for a time far ahead, which would upset the state if they kept
        // anything. The comparison is exact, so a small trace of them would show too.
        asked.member.GetValueAt(1e9);
        asked.member.CalculateInterpolationPercentage(1e9);
        ASSERT_EQ(asked.shown, copy.shown);
    }
}

TEST_F(Interpolating, AResultHasACompleteTextForm) {
    settings.latencySettings = {2, 0.25f};
    member.AppendSample(1, false, 60, 60);
    member.AppendSample(2, true, 90, 105);
    const InterpolationResult<float> result = member.CalculateInterpolationPercentage(1.6);
    // The target delay adds up from twice the latency of 0.25, the extra 0.25, the sample interval
    // of 0.5 and one frame of 1/60. The latency comes from frames 90 and 105. The delay is still 0
    // because no stage has run.
    EXPECT_EQ(result.ToString(),
              "1:Value: 1, Stopped: False Time: 1 2:Value: 2, Stopped: True Time: 1.5 t:1 delay:0 "
              "targetDelay:1.2666666666666666 networkLatency0.25 measuredSampleInterval:0.5 isStopped:True");
}

TEST_F(Interpolating, OnlyNewerSamplesWithAFrameMeasureTheLatency) {
    const struct {
        int64_t frame, local;
        double latency;
    } samples[] = {{60, 90, 0}, {63, 69, 0.1}, {63, 90, 0.1}, {50, 90, 0.1}, {-1, 90, 0.1}, {95, 90, 0}};
    // The first sample measures nothing, though it is 30 frames old. Frame 63 at 69 gives 6 / 60 =
    // 0.1, and the same frame again, an older one and the unknown -1 leave that alone. A frame
    // ahead of the local clock counts as 0, not as a negative latency.
    for (const auto& sample : samples) {
        member.AppendSample(0, false, sample.frame, sample.local);
        EXPECT_NEAR(member.NetworkLatency(), sample.latency, 1e-9) << sample.frame;
    }
}

TEST_F(Interpolating, TheDelayAdaptsSlowlyExceptAfterAReset) {
    copy.Walk(20);
    const double delay = member.Delay();
    settings.latencySettings.additionalLatency = 1;
    copy.Walk(1);
    // The target has risen by a whole second, but three stages may move the delay by 0.01 at most.
    EXPECT_NEAR(member.Delay(), delay + 0.005, 0.005);

    member.SetSampleRate(10);
    // The new rate is not taken for a measurement; it counts after the Reset.
    EXPECT_LT(member.MeasuredSampleInterval(), 0.1);
    member.Reset();
    EXPECT_EQ(member.GetLastSample(), nullptr);
    copy.Walk(1);
    // After a Reset the delay takes its target at once: 0.1 for the interval at 10 samples a
    // second, 0.1 latency, 1 extra and one frame.
    EXPECT_NEAR(member.Delay(), 0.1 + 0.1 + 1 + 1.0 / 60, 1e-9);
    // A rate that makes no sense falls back to 20.
    member.SetSampleRate(-1);
    EXPECT_EQ(member.SampleRate(), 20);
}

TEST_F(Interpolating, ATeleportIsShownAtOnce) {
    settings.maxDistance = 50;
    copy.Walk(10);
    copy.latency = 12;
    // Exactly 50 from the newest sample, and the limit itself counts as beyond. With 12 frames of
    // latency the stamp is older than that of the last sample, so the measured latency stays at
    // 0.1.
    copy.Receive(copy.sent + 50);
    copy.Stage();
    EXPECT_EQ(copy.shown, copy.sent + 50);
    EXPECT_NEAR(member.NetworkLatency(), 0.1, 1e-9);

    copy.Walk(10);
    // Both samples arrive before the next stage. The jump goes to the sample that teleported, and
    // 503 is then approached in the normal way.
    member.AppendSample(500, false, copy.frame - 9, copy.frame);
    member.AppendSample(503, false, copy.frame - 6, copy.frame);
    copy.Stage();
    EXPECT_EQ(copy.shown, 500);
}

TEST_F(Interpolating, FiveTypesCanTeleport) {
    const auto teleports = [&]<class T>(T a, T b) {
        return BindingInterpolator<T>(settings, 20).IsBeyondTeleportDistance(a, b);
    };
    const auto turn = [](float degrees) { return glm::angleAxis(glm::radians(degrees), Vector3(1, 0, 0)); };
    // With the settings as created, no distance is a teleport.
    EXPECT_FALSE(teleports(0.f, 1e9f));
    settings.maxDistance = 5;
    // The distance between these two does not fit into 32 bits, so it has to be taken in a wider
    // type.
    EXPECT_TRUE(teleports(INT32_MIN, INT32_MAX));
    EXPECT_FALSE(teleports(-2, 2));
    // The length is exactly 5, while the next one is the root of 24, about 4.9.
    EXPECT_TRUE(teleports(Vector2(0, 0), Vector2(3, 4)));
    EXPECT_FALSE(teleports(Vector3(0, 0, 0), Vector3(2, 2, 4)));
    // Rotations are measured in degrees. A negated quaternion is the same rotation, so the next
    // line sees 4 degrees and not a long way round.
    EXPECT_TRUE(teleports(turn(0), turn(6)));
    EXPECT_FALSE(teleports(turn(0), -turn(4)));
    EXPECT_FALSE(teleports(0., 1e9));
    EXPECT_FALSE(teleports(0u, 1000u));
}

TEST_F(Interpolating, TheOwnerSendsTheValueOfTheFramesTime) {
    double start = 100;
    for (int round = 0; round < 2; ++round, start = 7) {  // the second after the clock has gone back
        for (int i = 0; i < 100; ++i) {
            const double time = start + i * 0.011;
            member.AppendSample(static_cast<float>(10 * time), false, true, time, time);
            if (i % 5 != 4) continue;
            // The start of the frame lies up to 1/60 second before the newest sample, so the value
            // has to be blended between samples taken every 0.011 seconds.
            const double frameTime = std::floor(time * 60) / 60;
            ASSERT_NEAR(member.TakeValueAt(frameTime), 10 * frameTime, 1e-3);
            member.RemoveOutdatedSamples(frameTime);
            // At most two samples can be newer than the frame's time, and one before it is still
            // needed to blend from.
            ASSERT_LE(member.Buffer().Count(), 3);
        }
    }
}

TEST_F(Interpolating, AClockJumpingBackResetsTheEstimates) {
    copy.Walk(20);
    // From frame 6060 back to second 10. The old samples now lie in the future, so the newest is
    // kept alone, as a stopped one at the present time, and latency and delay start afresh.
    copy.frame = 600;
    copy.Stage();
    EXPECT_EQ(copy.shown, copy.sent);
    EXPECT_EQ(member.GetLastSample()->ToString(), "Value: 60, Stopped: True Time: 10");
    EXPECT_EQ(member.NetworkLatency(), 0);
    EXPECT_DOUBLE_EQ(member.Delay(), 0.05 + 1.0 / 60);
    copy.Walk(20);
    EXPECT_NEAR(copy.shown, copy.sent - 4, 2);
}

TEST_F(Interpolating, InvalidSamplesHaveNoEffect) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    const struct {
        float value;
        int64_t frame;
    } cases[] = {{std::nanf(""), 6024},
                 {infinity, 6024},
                 {-infinity, 6024},
                 {9, INT64_MAX},
                 {9, INT64_MIN},
                 {9, -1},
                 {9, 0},
                 {9, 9000},
                 {9, 6021},
                 {9, 6000}};
    for (const auto& bad : cases) {
        for (const std::string_view before : {"nothing", "rest", "walk"}) {
            for (const int stagesAfter : {0, 3}) {
                SCOPED_TRACE(Format("{0} at {1} after {2}, {3} stages", bad.value, bad.frame, before, stagesAfter));
                Copy disturbed(settings), calm(settings);
                for (Copy* each : {&disturbed, &calm}) {
                    if (before != "nothing") each->Walk(before == "walk" ? 10 : 1);
                    if (before == "rest") each->Receive(each->sent, true);
                    // Brings all three histories to frame 6030: 30 stages after nothing, 27 after
                    // one sample, none after ten.
                    each->Wait(static_cast<int>(6030 - each->frame));
                    if (each == &disturbed) each->member.AppendSample(bad.value, false, bad.frame, each->frame);
                    each->Wait(stagesAfter);
                    each->Walk(10);
                }
                // A frame that could be true is a true measurement, whose delay wears off.
                const bool isCredible = bad.frame == 6000;
                if (isCredible) {
                    disturbed.Walk(40);
                    calm.Walk(40);
                }
                // Less than the distance between two samples may remain of the disturbance.
                EXPECT_NEAR(disturbed.shown, calm.shown, 3);
            }
        }
    }
}

TEST_F(Interpolating, OnlyANewObjectJumpsFromASampleOfUnknownTime) {
    for (const bool hasRested : {false, true}) {
        SCOPED_TRACE(hasRested);
        Copy moved(settings);
        if (hasRested) moved.Walk(10);
        moved.Wait(60);
        moved.member.AppendSample(30, true, -1, moved.frame);
        moved.Receive(60);
        moved.Stage();
        EXPECT_EQ(moved.shown == 60, !hasRested) << moved.shown;  // a thing that has rested glides there
    }
}

TEST_F(Interpolating, ACopyStaysOnItsWayWhileItsClockIsBehind) {
    copy.Walk(20);
    copy.latency = -120;  // this process has stood still for two seconds
    // The last stamp was 6 frames behind the clock and the next is 120 ahead, so the owner has
    // walked 126 on top of the 3 that Walk adds.
    copy.sent += 126;
    for (int i = 0; i < 40; ++i) {
        if (i == 20) {  // the clock has caught up
            // Moving the clock by 126 while the latency goes from -120 to 6 leaves the stamps in
            // an unbroken row.
            copy.frame += 126;
            copy.latency = 6;
        }
        const float before = copy.shown;
        copy.Walk(1);
        EXPECT_GE(copy.shown, before) << i;
        EXPECT_LE(copy.shown, copy.sent) << i;
    }
}

TEST_F(Interpolating, ALongSampleIntervalIsMeasured) {
    for (const int interval : {10, 15, 20, 30}) {
        Copy slow(settings);
        for (int i = 0; i < 600; ++i) {
            if (i % interval == 0) slow.Receive(static_cast<float>(i));
            const float before = slow.shown;
            slow.Stage();
            // The settings promise a sample every 3 frames. The first 150 frames are for finding
            // out the true interval; after that the value may wait but not turn back.
            ASSERT_TRUE(i < 150 || slow.shown >= before) << "frame " << i << " at an interval of " << interval;
        }
    }
}

/// Walks and rests in turns, through up to four frames of jitter. A second copy leaves out the stages that it may.
TEST_F(Interpolating, JitterCausesNoReversalsOrJumps) {
    struct Packet {
        int64_t arrival, frame;
        float value;
        bool stopped;
    };
    for (unsigned seed = 0; seed < 200; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        Copy steady(settings), lazy(settings);
        std::deque<Packet> network;
        const int64_t latency = 1 + random() % 12;
        float value = 0;
        int leftOut = 0;
        for (int leg = 0; leg < 3; ++leg) {
            // A multiple of 3 from 15 to 102, so that the last step falls on a frame with a
            // sample, which carries the stop.
            const int walk = 3 * (5 + static_cast<int>(random() % 30));
            for (int i = 0; i < walk + 240; ++i) {
                const int64_t frame = steady.frame;
                if (i > 0 && i <= walk) ++value;
                if (i % 3 == 0 && i <= walk)
                    network.push_back({frame + latency + int(random() % 5), frame, value, i == walk});
                // Looks at the front alone: a packet that is early waits for the one before it, so
                // jitter changes the timing but not the order.
                for (; !network.empty() && network.front().arrival <= frame; network.pop_front()) {
                    const Packet& packet = network.front();
                    // The lazy copy may have left out stages, so before the sample goes in it is
                    // told its value and the time of the frame before, which is when the steady
                    // one was last staged.
                    lazy.member.Resume(lazy.shown, (frame - 1) / 60.0);
                    for (Copy* each : {&steady, &lazy})
                        each->member.AppendSample(packet.value, packet.stopped, packet.frame, frame);
                }
                const float before = steady.shown;
                steady.Stage();
                // A settled copy needs no stage, but its frame has to be counted by hand or the
                // two clocks would drift apart.
                if (lazy.member.HasSettled()) {
                    ++lazy.frame;
                    ++leftOut;
                } else {
                    lazy.Stage();
                }
                ASSERT_GE(steady.shown, before) << "frame " << i << " of " << walk << " in leg " << leg;
                if (leg > 0) {
                    ASSERT_LT(steady.shown, before + 2.5f);
                }
                ASSERT_NEAR(lazy.shown, steady.shown, 0.02);
            }
            // The 240 frames of rest are enough to arrive at the value itself.
            ASSERT_FLOAT_EQ(steady.shown, value);
        }
        // Makes sure that leaving out stages was really tried.
        ASSERT_GT(leftOut, 100);
    }
}

}  // namespace
}  // namespace tessary
