#pragma once

namespace tessary::game {

/// Tracks the progress of a timed transition, as a fraction from 0 to 1. A duration of 0 completes immediately.
///
///     for (Motion fade(0.3f); fade.Advance(clock.DeltaTime());) {
///         image.color.a = fade.Share();
///         co_await NextFrame();
///     }
class Motion {
public:
    Motion() = default;  ///< creates one that is over
    explicit Motion(float seconds) : seconds_(seconds), isOver_(false) {}

    /// Returns true for each step up to and including the one that reaches the goal.
    bool Advance(float seconds) {
        if (isOver_) return false;
        elapsed_ += seconds;
        isOver_ = !(elapsed_ < seconds_);
        return true;
    }
    float Share() const { return isOver_ ? 1 : seconds_ > 0 ? elapsed_ / seconds_ : 0; }
    float Elapsed() const { return elapsed_; }
    bool IsOver() const { return isOver_; }

private:
    float seconds_ = 0, elapsed_ = 0;
    bool isOver_ = true;
};

/// Returns the value after a step towards the goal, which has at most the given length and never goes beyond the goal.
/// The goal may change between two steps.
inline float MoveTowards(float value, float goal, float step) {
    return value + step < goal ? value + step : value - step > goal ? value - step : goal;
}

}  // namespace tessary::game
