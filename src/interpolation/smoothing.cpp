/*
 * Moves a displayed value towards a target step by step, carrying the velocity from one step to
 * the next. Smooth takes the elapsed time once, then damps a number or each vector component on
 * its own, and a rotation as a whole. All types share the four components of velocity_, so one
 * object can serve only one value; the velocity accessors map those components to the value's
 * type.
 */
#include "interpolation/smoothing.h"

#include <cmath>

#include "interpolation/interpolation_utils.h"

namespace tessary {
namespace {

/// Whether the value is infinite, or the largest number, to which blending turns an infinity.
template <std::floating_point T>
bool IsAtInfinity(T value) {
    // The largest finite number counts too; NaN does not, because its comparison is false.
    return std::abs(value) >= std::numeric_limits<T>::max();
}

template <std::floating_point T>
T SmoothComponent(T current, T target, double& velocity, const SmoothingSettings& settings, float deltaTime) {
    // The way back from infinity would take seconds, or for ever with a speed limit.
    const bool isOutOfReach = IsAtInfinity(current) || (IsAtInfinity(target) && settings.maxSpeed <= 0);
    double result = target;
    // Jumps to the target and drops the velocity: from infinity to 5, the result is 5 at once. A
    // finite value with an infinite target is still damped if maxSpeed is above 0, and so is any
    // value with a NaN target.
    if (isOutOfReach && !std::isnan(target)) {
        velocity = 0;
    } else {
        result = InterpolationUtils::SmoothMixDouble(current, target, velocity, settings.smoothTime, settings.maxSpeed,
                                                     deltaTime);
    }
    if constexpr (std::same_as<T, float>) return InterpolationUtils::ClampFloat(static_cast<float>(result));
    return result;
}

}  // namespace

template <IsSmoothed T>
[[gnu::flatten]] T Smoothing::Smooth(const SmoothingSettings& settings, const T& currentValue, const T& targetValue,
                                     double time) {
    // Called once for the whole value, because it moves lastTime_ on; a second call for y would
    // get 0.
    const float deltaTime = GetDeltaTime(time);
    if constexpr (std::floating_point<T>) {
        return SmoothComponent(currentValue, targetValue, velocity_.x, settings, deltaTime);
    } else if constexpr (std::same_as<T, Quaternion>) {
        return InterpolationUtils::SmoothDampQuaternion(currentValue, targetValue, velocity_, settings.smoothTime,
                                                        settings.maxSpeed, deltaTime);
    } else {
        T result;
        result.x = SmoothComponent(currentValue.x, targetValue.x, velocity_.x, settings, deltaTime);
        result.y = SmoothComponent(currentValue.y, targetValue.y, velocity_.y, settings, deltaTime);
        if constexpr (std::same_as<T, Vector3>)
            result.z = SmoothComponent(currentValue.z, targetValue.z, velocity_.z, settings, deltaTime);
        return result;
    }
}

template <IsSmoothed T>
T Smoothing::CurrentVelocity() const {
    if constexpr (std::floating_point<T>) {
        return static_cast<T>(velocity_.x);
    } else if constexpr (std::same_as<T, Quaternion>) {
        // The glm constructor takes w first, while velocity_ is stored as x, y, z, w.
        return T(glm::dquat(velocity_.w, velocity_.x, velocity_.y, velocity_.z));
    } else {
        return T(glm::dvec3(velocity_.x, velocity_.y, velocity_.z));
    }
}

template <IsSmoothed T>
void Smoothing::SetCurrentVelocity(const T& velocity) {
    if constexpr (std::floating_point<T>) {
        velocity_ = {velocity, 0, 0, 0};
    } else if constexpr (std::same_as<T, Vector2>) {
        velocity_ = {velocity.x, velocity.y, 0, 0};
    } else if constexpr (std::same_as<T, Vector3>) {
        velocity_ = {velocity.x, velocity.y, velocity.z, 0};
    } else {
        velocity_ = {velocity.x, velocity.y, velocity.z, velocity.w};
    }
}

#define TESSARY_INSTANTIATE(T)                                                             \
    template T Smoothing::Smooth<T>(const SmoothingSettings&, const T&, const T&, double); \
    template T Smoothing::CurrentVelocity<T>() const;                                      \
    template void Smoothing::SetCurrentVelocity<T>(const T&);
TESSARY_INSTANTIATE(float)
TESSARY_INSTANTIATE(double)
TESSARY_INSTANTIATE(Vector2)
TESSARY_INSTANTIATE(Vector3)
TESSARY_INSTANTIATE(Quaternion)
#undef TESSARY_INSTANTIATE

float Smoothing::GetDeltaTime(double time) {
    // Subtracted as doubles before narrowing, because a float holds a large time too coarsely:
    // near 100000 seconds its steps are about 0.008.
    const auto deltaTime = static_cast<float>(time - lastTime_);
    // Equal times pass and give 0. A throw leaves lastTime_ as it was, so the next valid call
    // counts from the last good step.
    if (deltaTime < 0) {
        throw Exception(
            "deltaTime should only be positive. Possibly passed in InterpolationSettings.Time instead of NetworkTime "
            "into a smoothing function.");
    }
    lastTime_ = time;
    return deltaTime;
}

}  // namespace tessary
