#pragma once

#include "interpolation/interpolation_settings.h"
#include "interpolation/value_traits.h"

namespace tessary {

/// Smooths one member with a spring that pulls the displayed value towards the interpolated value. It keeps the
/// velocity and the time of its last step. A BindingInterpolator owns it.
class Smoothing {
public:
    /// The value at the given network time. The first step counts from time 0, and so lands on the target. A time
    /// before the last one is an error that changes nothing.
    template <IsSmoothed T>
    T Smooth(const SmoothingSettings& settings, const T& currentValue, const T& targetValue, double time);

    /// Code that moves the samples into another coordinate space must rotate the velocity with them.
    template <IsSmoothed T>
    T CurrentVelocity() const;
    template <IsSmoothed T>
    void SetCurrentVelocity(const T& velocity);

private:
    float GetDeltaTime(double time);

    double lastTime_ = 0;
    Vector4d velocity_;  ///< as many components as the value has
};

}  // namespace tessary
