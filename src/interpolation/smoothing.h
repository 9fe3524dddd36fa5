#pragma once

#include "interpolation/interpolation_settings.h"
#include "interpolation/value_traits.h"

namespace tessary {

/// Smooths one member with a spring that pulls the displayed value towards the interpolated value. It keeps the
/// velocity and the time of its last step. A BindingInterpolator owns it.
class Smoothing {
public:
    /// Returns the value at the given network time. The first step counts from time 0, and so reaches the target.
    /// Throws if the time is before that of the last step.
    template <IsSmoothed T>
    T Smooth(const SmoothingSettings& settings, const T& currentValue, const T& targetValue, double time);

    // Code that converts the samples to another coordinate space must rotate the velocity too.
    template <IsSmoothed T>
    T CurrentVelocity() const;
    template <IsSmoothed T>
    void SetCurrentVelocity(const T& velocity);

private:
    float GetDeltaTime(double time);

    double lastTime_ = 0;
    Vector4d velocity_;  ///< uses as many components as the value has
};

}  // namespace tessary
