#include "engine/math.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/trigonometric.hpp>
#include <limits>

namespace tessary::engine {

bool Approximately(float a, float b) {
    const float tolerance =
        std::max(1e-6f * std::max(std::abs(a), std::abs(b)), 8 * std::numeric_limits<float>::denorm_min());
    return std::abs(b - a) < tolerance;
}

bool Approximately(const Vector3& a, const Vector3& b) {
    const Vector3 difference = a - b;
    return glm::dot(difference, difference) < 1e-10f;
}

Vector3 Normalized(const Vector3& vector) {
    const float length = glm::length(vector);
    return length > 1e-5f ? vector / length : Vector3(0, 0, 0);
}

Vector3 ToEulerAngles(const Quaternion& q) {
    // The rotation is y * x * z; the sine of its x angle is minus the height of the forward direction.
    const float sineOfX = std::clamp(2 * (q.w * q.x - q.y * q.z), -1.0f, 1.0f);
    Vector3 radians;
    radians.x = std::asin(sineOfX);
    if (std::abs(sineOfX) > 0.999999f) {  // straight up or down: y and z turn about the same axis, so z stays 0
        radians.y = std::atan2(2 * (q.w * q.y - q.x * q.z), 1 - 2 * (q.y * q.y + q.z * q.z));
        radians.z = 0;
    } else {
        radians.y = std::atan2(2 * (q.w * q.y + q.x * q.z), 1 - 2 * (q.x * q.x + q.y * q.y));
        radians.z = std::atan2(2 * (q.w * q.z + q.x * q.y), 1 - 2 * (q.x * q.x + q.z * q.z));
    }
    Vector3 degrees = glm::degrees(radians);
    for (int i = 0; i < 3; ++i) {
        if (degrees[i] < 0) degrees[i] += 360;
        if (degrees[i] >= 360) degrees[i] = 0;  // a tiny negative angle rounds up to the full turn
    }
    return degrees;
}

Quaternion FromEulerAngles(const Vector3& degrees) {
    const Vector3 half = glm::radians(degrees) * 0.5f;
    const Quaternion x(std::cos(half.x), std::sin(half.x), 0, 0);
    const Quaternion y(std::cos(half.y), 0, std::sin(half.y), 0);
    const Quaternion z(std::cos(half.z), 0, 0, std::sin(half.z));
    return y * x * z;
}

}  // namespace tessary::engine
