#pragma once

#include "foundation/enums.h"
#include "interpolation/value_traits.h"

namespace tessary {

namespace engine {
struct ClassInfo;
}

/// How the knots of a spline are spaced: evenly, by the root of the samples' distance, or by the distance itself.
TESSARY_ENUM(CurveType, int32_t, Uniform = 0, Centripetal = 1, Chordal = 2)

/// Interpolates between the samples around a point in time; this base class steps to the newer sample. All members with
/// the same settings share it, so it keeps no state. To blend a type in another way, derive a class and override a
/// function of that type, such as InterpolateFloat or InterpolateVector3; value_traits.h lists their names. The shorter
/// form gets only the two samples around the point in time.
class Interpolator {
public:
    static const engine::ClassInfo& Class();
    Interpolator() = default;
    virtual ~Interpolator() = default;

    /// Interpolates between value1 (t = 0) and value2 (t = 1). t may be greater than 1. value0 and value3 are their
    /// neighbours.
    template <class T>
    BlendResult<T> Interpolate(const T& value0, const T& value1, const T& value2, const T& value3, float t) const;
    int NumberOfSamplesToStayBehind() const { return numberOfSamplesToStayBehind_; }

protected:
    enum class Method { Own, Linear, Spline };
    /// To blend value1 and value2, a member must stay one sample behind; with value3, two.
    explicit Interpolator(int numberOfSamplesToStayBehind, Method method = Method::Own)
        : method_(method), numberOfSamplesToStayBehind_(numberOfSamplesToStayBehind) {}

#define TESSARY_DECLARE(T, Name)                                                                                    \
    virtual BlendResult<T> Interpolate##Name(const T&, const T& value1, const T& value2, const T&, float t) const { \
        return Interpolate##Name(value1, value2, t);                                                                \
    }                                                                                                               \
    virtual BlendResult<T> Interpolate##Name(const T&, const T& value2, float) const { return value2; }
    TESSARY_FOR_EACH_INTERPOLATED_TYPE(TESSARY_DECLARE)
#undef TESSARY_DECLARE

    CurveType curveType_ = CurveType::Centripetal;
    float tension_ = 0;  ///< 1 flattens the spline at every sample

private:
    float Alpha() const;

    Method method_ = Method::Own;  ///< the methods of this file need no virtual call
    int numberOfSamplesToStayBehind_ = 0;
};

/// Interpolates along a straight line or, for rotations, along the shorter arc. Integers are rounded and stay within
/// the range of their type.
class LinearInterpolator final : public Interpolator {
public:
    static const engine::ClassInfo& Class();
    LinearInterpolator() : Interpolator(1, Method::Linear) {}
};

/// Interpolates along a Catmull-Rom curve through four samples. Rotations, colours and integers step instead.
class SplineInterpolator final : public Interpolator {
public:
    static const engine::ClassInfo& Class();
    explicit SplineInterpolator(CurveType curveType = CurveType::Centripetal, float tension = 0);
};

}  // namespace tessary
