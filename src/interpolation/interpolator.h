#pragma once

#include "foundation/enums.h"
#include "interpolation/value_traits.h"

namespace tessary {

namespace engine {
struct ClassInfo;
}

/// How the knots of a spline are spaced: evenly, by the root of the samples' distance, or by the distance itself.
TESSARY_ENUM(CurveType, int32_t, Uniform = 0, Centripetal = 1, Chordal = 2)

/// Interpolates between the samples around a point in time; this base class steps to the newer sample. Its settings own
/// it, and it keeps no state. The derived classes only select the method, so a copy sliced to this base behaves the
/// same.
class Interpolator {
public:
    static const engine::ClassInfo& Class();
    Interpolator() = default;
    virtual ~Interpolator() = default;

    /// Interpolates between value1 (t = 0) and value2 (t = 1). t may be greater than 1. value0 and value3 are their
    /// neighbours.
    template <class T>
    BlendResult<T> Interpolate(const T& value0, const T& value1, const T& value2, const T& value3, float t) const;
    int NumberOfSamplesToStayBehind() const { return static_cast<int>(method_); }

protected:
    enum class Method { Step, Linear, Spline };
    explicit Interpolator(Method method) : method_(method) {}

    CurveType curveType_ = CurveType::Centripetal;
    float tension_ = 0;  ///< 1 flattens the spline at every sample

private:
    float Alpha() const;

    Method method_ = Method::Step;
};

/// Interpolates along a straight line or, for rotations, along the shorter arc. Integers are rounded and stay within
/// the range of their type.
class LinearInterpolator final : public Interpolator {
public:
    static const engine::ClassInfo& Class();
    LinearInterpolator() : Interpolator(Method::Linear) {}
};

/// Interpolates along a Catmull-Rom curve through four samples. Rotations, colours and integers step instead.
class SplineInterpolator final : public Interpolator {
public:
    static const engine::ClassInfo& Class();
    explicit SplineInterpolator(CurveType curveType = CurveType::Centripetal, float tension = 0);
};

}  // namespace tessary
