#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <limits>

#include "foundation/vectors.h"

namespace tessary {

/// Step functions for a critically damped spring, which all smoothing uses. Each moves current towards target for
/// deltaTime seconds, updates the velocity and returns the new value. Single and double precision are mixed on purpose.
struct InterpolationUtils {
    static constexpr float DegreesPerRadian = 57.29578f;
    static constexpr double NoSpeedLimit = std::numeric_limits<double>::infinity();

    /// The function to call: uses SmoothDampDouble, or PoorMansLerpDouble if that overflows. A smoothTime of 0 returns
    /// the target, and a maxSpeed of 0 means no limit. If current is not-a-number, returns the target; if the target
    /// is, returns current.
    static double SmoothMixDouble(double current, double target, double& velocity, float smoothTime, double maxSpeed,
                                  float deltaTime);
    /// The spring itself. It never overshoots the target.
    static double SmoothDampDouble(double current, double target, double& velocity, float smoothTime, double maxSpeed,
                                   float deltaTime);
    static double PoorMansLerpDouble(double current, double target, double& velocity, float smoothTime, double maxSpeed,
                                     float deltaTime);
    /// Rotates along the shorter way, by at most maxSpeed degrees a second. An invalid rotation, such as all zeros, is
    /// handled like not-a-number in SmoothMixDouble.
    static Quaternion SmoothDampQuaternion(const Quaternion& current, const Quaternion& target,
                                           Vector4d& currentVelocity, float smoothTime, float maxSpeed,
                                           float deltaTime);
    /// Converts a rotation to an axis and an angle of at most 180 degrees.
    static void ToAngleAxisShortest(const Quaternion& q, float& angle, Vector3& axis);

    /// Replaces an infinity by the largest number with its sign. Keeps not-a-number.
    template <std::floating_point T>
    static constexpr T ClampFloat(T value) {
        return std::clamp(value, std::numeric_limits<T>::lowest(), std::numeric_limits<T>::max());
    }
};

// Inline, so that the components of a value share the two divisions, and the compiler can fold constant settings.

inline double InterpolationUtils::SmoothMixDouble(double current, double target, double& velocity, float smoothTime,
                                                  double maxSpeed, float deltaTime) {
    if (smoothTime <= 0) return target;
    if (maxSpeed <= 0) maxSpeed = NoSpeedLimit;
    const double result = SmoothDampDouble(current, target, velocity, smoothTime, maxSpeed, deltaTime);
    if (std::isfinite(result)) return result;
    if (std::isnan(current) || std::isnan(target)) {
        velocity = 0;
        return std::isnan(target) ? current : target;
    }
    return PoorMansLerpDouble(current, target, velocity, smoothTime, maxSpeed, deltaTime);
}

inline double InterpolationUtils::SmoothDampDouble(double current, double target, double& velocity, float smoothTime,
                                                   double maxSpeed, float deltaTime) {
    smoothTime = std::max(smoothTime, 0.0001f);
    const float omega = 2 / smoothTime;
    const float x = omega * deltaTime;
    const float decay = 1 / ((x + 1) + x * (x * 0.48f) + x * (x * (x * 0.235f)));  // close to exp(-x)

    const double maxChange = smoothTime * maxSpeed;
    const double change = std::min(std::max(current - target, -maxChange), maxChange);
    const double temp = (velocity + omega * change) * deltaTime;
    velocity = (velocity - omega * temp) * decay;
    const double output = ClampFloat(current - change) + (change + temp) * decay;

    const bool hasOvershot = !std::isnan(output) && (target - current > 0) == (output > target);
    if (!hasOvershot) return output;
    velocity = (target - target) / deltaTime;
    return target;
}

}  // namespace tessary
