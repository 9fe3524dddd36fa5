/*
 * Holds the less common parts of smoothing: the linear step that replaces an overflowing spring,
 * and the spring for rotations. The latter runs the scalar spring on each quaternion component and
 * then brings the result back to unit length.
 */
#include "interpolation/interpolation_utils.h"

#include <cmath>

#include "engine/math.h"

namespace tessary {
namespace {

// False for all zeros, and for components that are infinite or not-a-number. The length need not
// be 1.
bool IsRotation(const Quaternion& q) {
    const float squaredLength = glm::dot(q, q);
    return squaredLength > 0 && std::isfinite(squaredLength);
}

/// Rotates towards the target by at most maxDegrees.
Quaternion LimitTurn(const Quaternion& current, const Quaternion& target, float maxDegrees) {
    float angle;
    Vector3 axis;
    // This is the turn that leads from the target to current, so applying its inverse to current
    // moves towards the target. With 90 degrees between them and a limit of 30, current turns by
    // 30.
    InterpolationUtils::ToAngleAxisShortest(current * glm::inverse(target), angle, axis);
    return angle > maxDegrees ? glm::inverse(glm::angleAxis(glm::radians(maxDegrees), axis)) * current : target;
}

}  // namespace

// Needs a positive smoothTime and maxSpeed, which SmoothMixDouble ensures. A maxSpeed of 0 would
// hold the value in place here.
double InterpolationUtils::PoorMansLerpDouble(double current, double target, double& velocity, float smoothTime,
                                              double maxSpeed, float deltaTime) {
    if (deltaTime == 0) return current;
    const float share = deltaTime / smoothTime;
    // Weights both ends instead of scaling their difference, which could overflow. From 0 to 10
    // with deltaTime 0.02 and smoothTime 0.1, the share is 0.2, next is 2 and the velocity 100.
    const double next = share >= 1 ? target : share * target + (1 - share) * current;
    velocity = ClampFloat((next - current) / deltaTime);
    if (std::isnan(velocity)) {
        velocity = 0;
        return target;
    }
    if (std::abs(velocity) <= maxSpeed) return next;
    // With a maxSpeed of 50, the example above yields 1 instead of 2.
    velocity = std::copysign(maxSpeed, velocity);
    return current + velocity * deltaTime;
}

[[gnu::flatten]] Quaternion InterpolationUtils::SmoothDampQuaternion(const Quaternion& current,
                                                                     const Quaternion& target,
                                                                     Vector4d& currentVelocity, float smoothTime,
                                                                     float maxSpeed, float deltaTime) {
    if (smoothTime <= 0) return target;
    if (!IsRotation(current) || !IsRotation(target)) {
        currentVelocity = Vector4d::zero;
        return IsRotation(current) ? current : IsRotation(target) ? target : engine::noRotation;
    }
    if (deltaTime == 0) return current;

    // The same limit as maxChange in SmoothDampDouble, but as an angle: 90 degrees a second and a
    // smoothTime of 0.1 put the goal at most 9 degrees away. The steps below therefore run without
    // a limit.
    Quaternion goal = maxSpeed > 0 ? LimitTurn(current, target, maxSpeed * smoothTime) : target;
    // q and -q are the same rotation. The sign nearer to current makes the components take the
    // shorter way.
    if (!(glm::dot(current, goal) > 0)) goal = -goal;

    const auto step = [&](float from, float to, double& velocity) {
        return SmoothMixDouble(from, to, velocity, smoothTime, NoSpeedLimit, deltaTime);
    };
    Vector4d& v = currentVelocity;
    const Vector4d result = Vector4d::Normalize({step(current.x, goal.x, v.x), step(current.y, goal.y, v.y),
                                                 step(current.z, goal.z, v.z), step(current.w, goal.w, v.w)});
    // The part of the velocity that points off the unit sphere does not rotate anything.
    const Vector4d outwards = Vector4d::Project(v, result);
    v = {v.x - outwards.x, v.y - outwards.y, v.z - outwards.z, v.w - outwards.w};
    return Quaternion(glm::dquat(result.w, result.x, result.y, result.z));
}

void InterpolationUtils::ToAngleAxisShortest(const Quaternion& q, float& angle, Vector3& axis) {
    // Not glm::angle, which ignores the sign of w for small angles, so that the axis would point the wrong way.
    const Vector3 direction(q.x, q.y, q.z);
    const float length = glm::length(direction);
    angle = 2 * std::atan2(length, q.w) * DegreesPerRadian;
    axis = length > 0 ? direction / length : Vector3(1, 0, 0);
    // For w = -0.5 the angle is 240 degrees, which becomes 120 around the opposite axis.
    if (angle < 180) return;
    angle = 360 - angle;
    axis = -axis;
}

}  // namespace tessary
