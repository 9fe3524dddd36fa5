#pragma once

#include <concepts>
#include <limits>
#include <utility>

/// Saturating conversions and arithmetic, which clamp a result to the range of its type instead of overflowing.
namespace tessary {

/// Converts a number that may come from a peer or a file. A value out of range becomes the nearest valid one, and
/// not-a-number becomes 0.
template <std::integral To, class From>
constexpr To SaturateCast(From value) {
    if constexpr (std::floating_point<From>) {
        if (value != value) return 0;
        // The largest integer may round up when widened, so the upper bound is tested with "not below".
        if (value >= static_cast<From>(std::numeric_limits<To>::max())) return std::numeric_limits<To>::max();
        if (value <= static_cast<From>(std::numeric_limits<To>::min())) return std::numeric_limits<To>::min();
    } else {
        if (std::cmp_greater(value, std::numeric_limits<To>::max())) return std::numeric_limits<To>::max();
        if (std::cmp_less(value, std::numeric_limits<To>::min())) return std::numeric_limits<To>::min();
    }
    return static_cast<To>(value);
}

/// Returns a + b, limited to the range of the type.
template <std::signed_integral T>
constexpr T SaturateAdd(T a, T b) {
    T sum;
    if (!__builtin_add_overflow(a, b, &sum)) return sum;
    return b < 0 ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
}

/// Returns a - b, limited to the range of the type.
template <std::signed_integral T>
constexpr T SaturateSubtract(T a, T b) {
    T difference;
    if (!__builtin_sub_overflow(a, b, &difference)) return difference;
    return b > 0 ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
}

}  // namespace tessary
