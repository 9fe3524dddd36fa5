#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <string_view>
#include <type_traits>

#include "foundation/log/log.h"
#include "foundation/vectors.h"

namespace tessary {

/// Range checks for values that enter or leave the game. They correct the value or log a warning, and never throw.
struct Bounds {
    /// Corrects each component like SanitizeNanAndInfinity. Logs one warning with the original position.
    static void CheckPositionForNanAndInfinity(Vector3& position, const Logger& logger);
    /// Replaces not-a-number by 0, and an infinity by the largest number with its sign. Sets the flag if the value
    /// changes, but never clears it.
    static void SanitizeNanAndInfinity(float& value, bool& hasNanOrInfinity);

    /// Limits a value to a range. If the minimum is greater than the maximum, returns the maximum.
    template <std::integral T>
    static constexpr T Clamp(T value, std::type_identity_t<T> min, std::type_identity_t<T> max) {
        return std::min(std::max(value, min), max);
    }

    /// Logs a warning if the value is outside of [min, max]. A float may be outside by 0.001. Not-a-number causes no
    /// warning.
    template <class T>
    static void Check(T value, std::type_identity_t<T> min, std::type_identity_t<T> max, std::string_view variableName,
                      const Logger& logger) {
        constexpr T tolerance = std::floating_point<T> ? T(0.001) : T(0);
        if (!(value < min - tolerance) && !(value > max + tolerance)) return;
        logger.Warning(
            Warning::BoundsVariable,
            {{"name", variableName}, {"allowed", Format("[{0}, {1}]", min, max)}, {"actual", ToText(value)}});
    }
};

inline constexpr double EpsilonDouble = 0.001;
inline constexpr float EpsilonFloat = 0.001f;

/// Whether the difference of two numbers exceeds the tolerance. Always false for not-a-number.
inline bool DiffersFrom(double a, double b, double epsilon = EpsilonDouble) { return std::abs(a - b) > epsilon; }
inline bool DiffersFrom(float a, float b, float epsilon = EpsilonFloat) { return std::abs(a - b) > epsilon; }
/// Whether any component of two vectors or rotations differs.
template <glm::length_t Length>
bool DiffersFrom(const glm::vec<Length, float>& a, const glm::vec<Length, float>& b, float epsilon = EpsilonFloat) {
    for (glm::length_t i = 0; i < Length; ++i)
        if (DiffersFrom(a[i], b[i], epsilon)) return true;
    return false;
}
inline bool DiffersFrom(const Quaternion& a, const Quaternion& b, float epsilon = EpsilonFloat) {
    return DiffersFrom(Vector4(a.x, a.y, a.z, a.w), Vector4(b.x, b.y, b.z, b.w), epsilon);
}

}  // namespace tessary
