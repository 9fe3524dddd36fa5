#pragma once

#include <cstdint>

namespace tessary::engine {

/// Keeps the engine's time, in seconds. In each frame it advances through zero or more fixed steps and then to the time
/// of the frame. During a fixed step, the getters return the time of that step, except FrameUnscaledTime and
/// UnscaledDeltaTime, which stay those of the frame. Time never runs backwards.
class Clock {
public:
    Clock(double fixedTimeStep, double maximumDeltaTime)
        : fixedTimeStep_(fixedTimeStep), maximumDeltaTime_(maximumDeltaTime) {}

    double Time() const { return now_.scaled; }  ///< slowed down, sped up or stopped by the time scale
    double UnscaledTime() const { return now_.unscaled; }
    /// The same during the whole frame, including its fixed steps.
    double FrameUnscaledTime() const { return frame_.unscaled; }
    /// The time of the running fixed step or, outside of one, of the last one.
    double FixedUnscaledTime() const { return fixedUnscaledTime_; }

    /// Scaled seconds since the last frame; inside a fixed step, its length.
    float DeltaTime() const {
        return static_cast<float>(isInFixedStep_ ? fixedTimeStep_ : frame_.scaled - lastFrame_.scaled);
    }
    float UnscaledDeltaTime() const { return static_cast<float>(frame_.unscaled - lastFrame_.unscaled); }

    double TimeScale() const { return timeScale_; }
    /// Takes effect in the next frame. Anything but a positive number counts as 0.
    void SetTimeScale(double scale);
    double FixedTimeStep() const { return fixedTimeStep_; }
    /// The most real seconds that a frame adds to scaled time, before the scale applies, so that fixed steps cannot
    /// pile up after a long one.
    double MaximumDeltaTime() const { return maximumDeltaTime_; }

    int64_t FrameCount() const { return frameCount_; }  ///< 1 in the first frame

private:
    friend class Engine;
    struct Times {
        double scaled = 0, unscaled = 0;
    };

    void BeginFrame(double seconds);
    /// Advances to the next fixed step of this frame. After the last one it advances to the frame's own time and
    /// returns false.
    bool NextFixedStep();
    /// Advances to the frame's own time at once.
    void SkipFixedSteps();

    double fixedTimeStep_, maximumDeltaTime_;
    double timeScale_ = 1;
    int64_t frameCount_ = 0;
    Times lastFrame_, frame_, now_;
    double fixedTime_ = 0, fixedUnscaledTime_ = 0;
    bool isInFixedStep_ = false;
};

/// The time of day in UTC, in milliseconds since 1970 or in units of 100 nanoseconds since 1601.
int64_t UtcUnixMilliseconds();
int64_t UtcFileTime();

}  // namespace tessary::engine
