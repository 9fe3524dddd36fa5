/*
 * Turns the real length of each frame into scaled time and fixed steps. After BeginFrame,
 * NextFixedStep must be called until it returns false, which moves now_ to the time of the frame;
 * SkipFixedSteps does this in one call.
 */
#include "engine/clock.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "foundation/text.h"

namespace tessary::engine {

void Clock::SetTimeScale(double scale) { timeScale_ = std::isfinite(scale) ? std::max(scale, 0.0) : 0; }

void Clock::BeginFrame(double seconds) {
    seconds = std::isfinite(seconds) ? std::max(seconds, 0.0) : 0;
    lastFrame_ = frame_;
    // With a maximum of 0.1 and a scale of 2, a frame of 0.5 seconds adds 0.2 scaled but 0.5
    // unscaled seconds.
    frame_.scaled += std::min(seconds, maximumDeltaTime_) * timeScale_;
    frame_.unscaled += seconds;
    ++frameCount_;
}

bool Clock::NextFixedStep() {
    // With steps of 0.02 and a first frame that ends at 0.05, steps run at 0.02 and 0.04; the
    // remaining 0.01 counts towards the next frame.
    isInFixedStep_ = fixedTimeStep_ > 0 && fixedTime_ + fixedTimeStep_ <= frame_.scaled;
    if (!isInFixedStep_) {
        now_ = frame_;
        return false;
    }
    fixedTime_ += fixedTimeStep_;
    // The divisor is positive if the last frame's steps were finished, as the next step then lay
    // beyond lastFrame_.scaled.
    const double progress = (fixedTime_ - lastFrame_.scaled) / (frame_.scaled - lastFrame_.scaled);
    now_.scaled = fixedTime_;
    now_.unscaled = std::lerp(lastFrame_.unscaled, frame_.unscaled, std::clamp(progress, 0.0, 1.0));
    fixedUnscaledTime_ = now_.unscaled;
    return true;
}

void Clock::SkipFixedSteps() {
    while (NextFixedStep()) continue;
}

int64_t UtcUnixMilliseconds() {
    const auto now =
        std::chrono::system_clock::now().time_since_epoch();  // jumps when the system clock is set, which is intended
    return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

int64_t UtcFileTime() {
    constexpr int64_t from1601To1970 = 11'644'473'600 * 10'000'000;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration_cast<TimeSpan>(now).count() + from1601To1970;
}

}  // namespace tessary::engine
