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
    /// Corrects each component as SanitizeNanAndInfinity does, with one warning that shows the position as it was.
    static void CheckPositionForNanAndInfinity(Vector3& position, const Logger& logger);
    /// Not-a-number becomes 0, an infinity the largest number of its sign. Sets the flag on a change, never clears it.
    static void SanitizeNanAndInfinity(float& value, bool& hasNanOrInfinity);

    /// The maximum wins over a minimum above it.
    template <std::integral T>
    static constexpr T Clamp(T value, std::type_identity_t<T> min, std::type_identity_t<T> max) {
        return std::min(std::max(value, min), max);
    }

    /// Warns about a value outside [min, max]. A float may lie 0.001 outside; not-a-number is never outside.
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

/// Whether two numbers lie further apart than the tolerance; not-a-number never does.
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
