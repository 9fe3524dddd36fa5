/*
 * Calculates the value between the two middle samples of four, at the blend factor t. Interpolate
 * picks the way at run time by the interpolator's method and at compile time by the type: a Lerp
 * overload, a Catmull-Rom spline, the interpolator's own function for the type, or simply the
 * later sample. Since t may exceed 1 when the value runs past the newest sample, the Lerp
 * functions for numbers keep their results within the range of the type.
 */
#include "interpolation/interpolator.h"

#include <algorithm>
#include <cmath>

#include "foundation/errors.h"
#include "foundation/numbers.h"
#include "interpolation/interpolation_utils.h"

namespace tessary {
namespace {

template <std::floating_point T>
T Lerp(T a, T b, float t) {
    // Equal ends return unchanged, because the weighted sum could round to a slightly different
    // number.
    return a == b ? a : InterpolationUtils::ClampFloat(b * t + (1 - t) * a);
}

template <std::integral T>
requires(sizeof(T) < sizeof(int64_t)) T Lerp(T a, T b, float t) {
    // The difference is taken in 64 bits, where it cannot overflow. For uint8_t, 200 and 250 at t
    // = 1.5 give 275, which is limited to 255.
    return SaturateCast<T>(a + std::nearbyint(static_cast<double>(int64_t{b} - a) * t));
}

/// Interpolates integers, for which a double has too few digits. The factor is rounded to seven decimal digits, and the
/// rest of the calculation is exact.
template <std::integral T>
requires(sizeof(T) == sizeof(int64_t)) T Lerp(T a, T b, float t) {
    using Wide = __int128;
    constexpr int maxDecimals = 28;
    double digits = t;
    Wide scale = 1;
    // Shifts t until it has seven digits before the point: 0.25 becomes 2500000 with a scale of
    // 10^7. The limit on the steps ends the loop for t = 0 and keeps the scale within 128 bits.
    for (int i = 0; i < maxDecimals && std::abs(digits) < 1e6; ++i) {
        digits *= 10;
        scale *= 10;
    }

    const Wide way = (Wide{b} - a) * SaturateCast<int32_t>(std::nearbyint(digits));
    Wide result = a + way / scale;
    const Wide direction = way < 0 ? -1 : 1;
    const Wide twiceTheRest = 2 * direction * (way % scale);
    // Rounds to nearest, and halves to even. From 0 to 10 at t = 0.25 the exact value is 2.5 and
    // the result 2; from 0 to 14 it is 3.5 and the result 4.
    if (twiceTheRest > scale || (twiceTheRest == scale && result % 2 != 0)) result += direction;
    return static_cast<T>(std::clamp<Wide>(result, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
}

Vector2 Lerp(const Vector2& a, const Vector2& b, float t) { return {Lerp(a.x, b.x, t), Lerp(a.y, b.y, t)}; }
Vector3 Lerp(const Vector3& a, const Vector3& b, float t) {
    return {Lerp(a.x, b.x, t), Lerp(a.y, b.y, t), Lerp(a.z, b.z, t)};
}
Color Lerp(const Color& a, const Color& b, float t) {
    return {Lerp(a.r, b.r, t), Lerp(a.g, b.g, t), Lerp(a.b, b.b, t), Lerp(a.a, b.a, t)};
}
/// Blending a rotation with itself would add a rounding error, which would look like a change.
Quaternion Lerp(const Quaternion& a, const Quaternion& b, float t) { return a == b ? a : glm::slerp(a, b, t); }

// Numbers must be equal, while vectors may be about 0.00001 apart.
template <class T>
bool Coincide(const T& a, const T& b) {
    if constexpr (std::floating_point<T>) {
        return a - b == 0;
    } else {
        return glm::dot(a - b, a - b) < 1e-10f;
    }
}

/// Returns the point between p1 and p2, in Hermite form, calculated with the precision of T.
template <class T, class Real = std::conditional_t<std::same_as<T, double>, double, float>>
T CatmullRom(T p0, T p1, T p2, T p3, std::type_identity_t<Real> alpha, std::type_identity_t<Real> tension,
             std::type_identity_t<Real> t) {
    constexpr Real two = 2, three = 3;
    // Also keeps b from being 0, which the neighbours' distances are divided with below.
    if (Coincide(p1, p2)) return p2;
    // At the ends of the buffer a sample replaces its missing neighbour. A mirrored point keeps the direction.
    if (Coincide(p0, p1)) p0 = two * p1 - p2;
    // With p1 = 0, p2 = 10 and both neighbours missing, the mirrored points are -10 and 20. The
    // curve is then a straight line.
    if (Coincide(p3, p2)) p3 = two * p2 - p1;

    // The exponent sets how much the spacing of the points counts: 0 makes all three intervals 1,
    // and 1 uses the distances themselves.
    const Real a = std::pow(glm::distance(p0, p1), alpha);
    const Real b = std::pow(glm::distance(p1, p2), alpha);
    const Real c = std::pow(glm::distance(p2, p3), alpha);
    // The tangents at p1 and p2, scaled to the segment between them. A tension of 1 makes both
    // zero, so the value starts and ends each segment at rest.
    const T m1 = (1 - tension) * ((p2 - p1) + b * ((p1 - p0) / a - (p2 - p0) / (a + b)));
    const T m2 = (1 - tension) * ((p2 - p1) + b * ((p3 - p2) / c - (p3 - p1) / (b + c)));
    const T result =
        p1 + m1 * t + (-three * (p1 - p2) - two * m1 - m2) * (t * t) + (two * (p1 - p2) + m1 + m2) * (t * t * t);
    // Not-a-number differs from itself, so one such component is enough to fall back to p2.
    const bool isNumber = result == result;
    return isNumber ? result : p2;
}

}  // namespace

template <class T>
BlendResult<T> Interpolator::Interpolate(const T& value0, const T& value1, const T& value2, const T& value3,
                                         float t) const {
    if constexpr (!StepsOnly<T>) {
        if (method_ == Method::Linear) return Lerp(value1, value2, t);
    }
    if constexpr (FollowsSplines<T>) {
        if (method_ == Method::Spline) return CatmullRom(value0, value1, value2, value3, Alpha(), tension_, t);
    }
    // Reached by types that the chosen method cannot blend. They show the later sample for the
    // whole segment.
    if (method_ != Method::Own) return value2;
#define TESSARY_CALL(Type, Name) \
    if constexpr (std::same_as<T, Type>) return Interpolate##Name(value0, value1, value2, value3, t);
    TESSARY_FOR_EACH_INTERPOLATED_TYPE(TESSARY_CALL)
#undef TESSARY_CALL
}

#define TESSARY_INSTANTIATE(T, Name) \
    template BlendResult<T> Interpolator::Interpolate<T>(const T&, const T&, const T&, const T&, float) const;
// The template is defined in this source file, so other files can only link to the types
// instantiated here.
TESSARY_FOR_EACH_INTERPOLATED_TYPE(TESSARY_INSTANTIATE)
#undef TESSARY_INSTANTIATE

float Interpolator::Alpha() const {
    switch (curveType_) {
        case CurveType::Uniform:
            return 0;
        case CurveType::Centripetal:
            return 0.5f;
        case CurveType::Chordal:
            return 1;
    }
    throw ArgumentOutOfRangeException("curveType", Format("There is no curve type {0}", curveType_));
}

// The fields belong to the base class, whose Interpolate reads them, so they are assigned in the
// body instead of the initializer list.
SplineInterpolator::SplineInterpolator(CurveType curveType, float tension) : Interpolator(2, Method::Spline) {
    curveType_ = curveType;
    tension_ = tension;
}

}  // namespace tessary
