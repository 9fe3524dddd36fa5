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

    /// t is 0 at value1 and 1 at value2, and may run on beyond. value0 and value3 are their neighbours.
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

/// A straight line, or for rotations the shorter arc. Whole numbers are rounded and stay within their type.
class LinearInterpolator final : public Interpolator {
public:
    static const engine::ClassInfo& Class();
    LinearInterpolator() : Interpolator(Method::Linear) {}
};

/// A Catmull-Rom curve through four samples. Rotations, colours and whole numbers step.
class SplineInterpolator final : public Interpolator {
public:
    static const engine::ClassInfo& Class();
    explicit SplineInterpolator(CurveType curveType = CurveType::Centripetal, float tension = 0);
};

}  // namespace tessary
