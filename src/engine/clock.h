#pragma once

#include <cstdint>

namespace tessary::engine {

/// Keeps the engine's time, in seconds. In each frame it advances through zero or more fixed steps and then to the time
/// of the frame. During a fixed step, all getters except FrameUnscaledTime return the time of that step. Time never
/// runs backwards.
class Clock {
public:
    Clock(double fixedTimeStep, double maximumDeltaTime)
        : fixedTimeStep_(fixedTimeStep), maximumDeltaTime_(maximumDeltaTime) {}

    double Time() const { return now_.scaled; }  ///< slowed down, sped up or stopped by the time scale
    double UnscaledTime() const { return now_.unscaled; }
    /// One value for the whole frame, fixed steps included.
    double FrameUnscaledTime() const { return frame_.unscaled; }
    /// That of the running fixed step; outside of one, that of the last.
    double FixedUnscaledTime() const { return fixedUnscaledTime_; }

    /// Scaled seconds since the last frame; inside a fixed step, its length.
    float DeltaTime() const {
        return static_cast<float>(isInFixedStep_ ? fixedTimeStep_ : frame_.scaled - lastFrame_.scaled);
    }
    float UnscaledDeltaTime() const { return static_cast<float>(frame_.unscaled - lastFrame_.unscaled); }

    double TimeScale() const { return timeScale_; }
    /// Acts from the next frame on. What is not a positive number counts as 0.
    void SetTimeScale(double scale);
    double FixedTimeStep() const { return fixedTimeStep_; }
    /// However long a frame took, scaled time advances by no more than this, so that fixed steps cannot pile up.
    double MaximumDeltaTime() const { return maximumDeltaTime_; }

    int64_t FrameCount() const { return frameCount_; }  ///< 1 in the first frame

private:
    friend class Engine;
    struct Times {
        double scaled = 0, unscaled = 0;
    };

    void BeginFrame(double seconds);
    /// Goes on to the next fixed step of this frame, or, when it has no more, to the frame's own time.
    bool NextFixedStep();
    /// Goes on to the frame's own time at once.
    void SkipFixedSteps();

    double fixedTimeStep_, maximumDeltaTime_;
    double timeScale_ = 1;
    int64_t frameCount_ = 0;
    Times lastFrame_, frame_, now_;
    double fixedTime_ = 0, fixedUnscaledTime_ = 0;
    bool isInFixedStep_ = false;
};

/// The time of day: milliseconds since 1970, or 100 nanoseconds each since 1601, both in UTC.
int64_t UtcUnixMilliseconds();
int64_t UtcFileTime();

}  // namespace tessary::engine
