/*
 * Checks the arithmetic beneath interpolation against worked numbers. Interpolators take four
 * neighbouring samples and a factor, and blend from the second to the third, or beyond it for a
 * factor above 1; types that cannot blend give the third. Smoothing then moves a current value
 * towards a target with a spring, and keeps its velocity and the last time between calls, so its
 * times must not run backwards. Both parts have to return usable values for overflow, NaN and
 * infinity.
 */
#include <gmock/gmock.h>

#include <limits>

#include "engine/math.h"
#include "interpolation/interpolation_utils.h"
#include "interpolation/smoothing.h"

namespace tessary {
namespace {

template <class T>
using Limits = std::numeric_limits<T>;
constexpr float notANumber = Limits<float>::quiet_NaN(), infinity = Limits<float>::infinity();

template <class T>
T Line(T from, T to, float t) {
    // The outer samples merely repeat the ends, as a line depends on the inner two.
    return LinearInterpolator().Interpolate(from, from, to, to, t);
}
Quaternion Turn(float degrees) { return glm::angleAxis(glm::radians(degrees), Vector3(0, 1, 0)); }
// Holds for turns about the y axis, which are the ones Turn makes. The ratio y / w is the same for
// q and -q.
float DegreesOf(const Quaternion& q) { return glm::degrees(2 * std::atan(q.y / q.w)); }

/// Evenly spaced values, so that line and spline must agree wherever both blend.
template <class T>
T Nth(float n) {
    // The numbers suit the narrowest type: 20 * 3.5 = 70 fits into int8_t, and the factors used
    // give whole numbers, so rounding plays no part. For bool just the third sample is true, which
    // tells it from its neighbours.
    if constexpr (std::same_as<T, Quaternion>)
        return Turn(10 * n);
    else if constexpr (std::same_as<T, Color>)
        return {n, 2 * n, -n, 1};
    else if constexpr (std::same_as<T, Vector2>)
        return {n, -2 * n};
    else if constexpr (std::same_as<T, Vector3>)
        return {n, -2 * n, 5};
    else if constexpr (std::same_as<T, Entity>)
        return Entity(static_cast<uint16_t>(n), 0, Entity::Relative);
    else if constexpr (std::same_as<T, bool>)
        return n == 2;
    else if constexpr (std::is_arithmetic_v<T>)
        return static_cast<T>(20 * n);
    else
        return T(static_cast<size_t>(n), 'x');
}

template <class T>
void ExpectBlends(bool isLinear, bool isSpline) {
    SCOPED_TRACE(TypeName<T>());
    const std::pair<Interpolator, bool> cases[] = {
        {Interpolator(), false}, {LinearInterpolator(), isLinear}, {SplineInterpolator(), isSpline}};
    for (const auto& [interpolator, blends] : cases) {
        // A factor of 2.5 goes beyond the third sample: from 1 it leads to 3.5. A type that does
        // not blend gives sample 2 whatever the factor is.
        for (const float t : {0.f, 0.25f, 1.f, 2.5f}) {
            const T got = interpolator.Interpolate(Nth<T>(0), Nth<T>(1), Nth<T>(2), Nth<T>(3), t);
            const T expected = Nth<T>(blends ? 1 + t : 2);
            bool fits = got == expected;
            // Types that are smoothed may be off by a rounding error; the others have to match
            // exactly.
            if constexpr (IsSmoothed<T>) fits = glm::length(got - expected) < 1e-4;
            EXPECT_TRUE(fits) << "method " << interpolator.NumberOfSamplesToStayBehind() << " at " << t;
        }
    }
}
template <class... Types>
void ExpectAllBlend(bool isLinear, bool isSpline) {
    (ExpectBlends<Types>(isLinear, isSpline), ...);
}

TEST(Interpolator, EveryTypeIsInterpolated) {
    // The plain Interpolator blends none of these types, and the spline leaves integers, rotations
    // and colours to the line.
    ExpectAllBlend<float, double, Vector2, Vector3>(true, true);
    ExpectAllBlend<uint8_t, int8_t, int16_t, uint16_t, int32_t, uint32_t, int64_t, uint64_t, Quaternion, Color>(true,
                                                                                                                false);
    ExpectAllBlend<bool, char16_t, Entity, std::string, std::vector<uint8_t>>(false, false);
}

TEST(Interpolator, IntegersRoundToEvenAndStayInRange) {
    // A way of 2.5 becomes 2 and one of 7.5 becomes 8, the even neighbours. Downwards, -2.5
    // becomes -2, hence 18 from 20.
    EXPECT_EQ(Line<uint8_t>(10, 20, 0.25f), 12);
    EXPECT_EQ(Line<uint8_t>(10, 20, 0.75f), 18);
    EXPECT_EQ(Line<uint8_t>(20, 10, 0.25f), 18);
    EXPECT_EQ(Line<uint8_t>(11, 12, 0.5f), 11);  // the way is rounded, not the sum
    // 200 + 2.5 * 50 = 325 stops at 255 instead of wrapping round.
    EXPECT_EQ(Line<uint8_t>(200, 250, 2.5f), 255);
    EXPECT_EQ(Line<int8_t>(-100, -120, 2.5f), -128);
    EXPECT_EQ(Line<uint32_t>(100, 0, 2), 0u);
    // The way between these ends does not fit into int32_t, so it has to be worked out in a wider
    // type.
    EXPECT_EQ(Line<int32_t>(INT32_MIN, INT32_MAX, 2.5f), INT32_MAX);
}

// Near 10^18 neighbouring doubles are 128 apart, so blending in double would lose the step from
// big + 1 to big + 5. The factor counts with seven digits: 1.f / 3 is taken as 0.3333333. Unlike
// the narrow integers above, the sum is rounded here: 1 to 2 and 2 to 1 both pass 1.5 and give 2.
TEST(Interpolator, NumbersOf64BitsAreExact) {
    constexpr int64_t big = 1'000'000'000'000'000'000;
    const struct {
        int64_t from, to;
        float t;
        int64_t expected;
    } cases[] = {{0, big, 0.1f, big / 10},
                 {0, big, 1.f / 3, 333'333'300'000'000'000},
                 {0, big, 1e-15f, 1000},
                 {0, 5, 0.5f, 2},
                 {0, 3, 0.5f, 2},
                 {0, -5, 0.5f, -2},
                 {1, 2, 0.5f, 2},
                 {2, 1, 0.5f, 2},
                 {big + 1, big + 5, 0.5f, big + 3},
                 {INT64_MIN, INT64_MAX, 1, INT64_MAX},
                 {INT64_MAX, INT64_MIN, 2.5f, INT64_MIN}};
    for (const auto& c : cases) EXPECT_EQ(Line(c.from, c.to, c.t), c.expected) << c.from << " to " << c.to;
    EXPECT_EQ(Line<uint64_t>(UINT64_MAX - 4, UINT64_MAX, 0.75f), UINT64_MAX - 1);
    EXPECT_EQ(Line<uint64_t>(0, UINT64_MAX, 2.5f), UINT64_MAX);
    EXPECT_EQ(Line<uint64_t>(UINT64_MAX, 0, 2.5f), 0u);
}

TEST(Interpolator, LinesStayFinite) {
    // Equal ends give their value whatever the factor is, even NaN.
    EXPECT_EQ(Line(5.f, 5.f, notANumber), 5);
    // Twice 3e38 is more than a float can hold; the largest finite value takes the place of
    // infinity.
    EXPECT_EQ(Line(0.f, 3e38f, 2), Limits<float>::max());
    EXPECT_EQ(Line(0., -1e308, 2), Limits<double>::lowest());
}

TEST(Interpolator, SplinesFollowTheirKnotsAndTension) {
    const struct {
        CurveType type;
        float tension;
        double p0, p1, p2, p3, expected;
    } cases[] = {{CurveType::Uniform, 0, 0, 1, 5, 14, 1.671875},   // tangents 2.5 and 6.5
                 {CurveType::Centripetal, 0, 0, 1, 5, 14, 1.775},  // 8/3 and 4.8
                 {CurveType::Chordal, 0, 0, 1, 5, 14, 2},         {CurveType::Uniform, 1, 0, 1, 5, 14, 1.625},
                 {CurveType::Centripetal, 0, 1, 1, 5, 5, 2},  // mirrored ends
                 {CurveType::Centripetal, 0, 0, 5, 5, 9, 5},      {CurveType::Centripetal, 0, notANumber, 1, 5, 9, 5}};
    for (const auto& c : cases)
        EXPECT_NEAR(SplineInterpolator(c.type, c.tension).Interpolate(c.p0, c.p1, c.p2, c.p3, 0.25f), c.expected, 1e-9);
    EXPECT_THROW(SplineInterpolator(CurveType{3}).Interpolate(0., 1., 2., 3., 0), ArgumentOutOfRangeException);
}

TEST(Smoothing, TheSpringHasItsKnownStep) {
    double velocity = 0;
    // Smoothing time 1, no speed limit, a step of 0.1 seconds. The damping is 1 / 1.22108 =
    // 0.81895, so 10 - 12 * 0.81895 = 0.1726 remains as the new value.
    EXPECT_NEAR(InterpolationUtils::SmoothMixDouble(0, 10, velocity, 1, 0, 0.1f), 0.17263, 1e-5);
    EXPECT_NEAR(velocity, 3.2758, 1e-4);
    velocity = 0;
    // A limit of 1 over a smoothing time of 1 cuts the distance of 10 down to 1, and so the step
    // to a tenth.
    EXPECT_NEAR(InterpolationUtils::SmoothMixDouble(0, 10, velocity, 1, 1, 0.1f), 0.017263, 1e-6);
    velocity = 1000;
    EXPECT_EQ(InterpolationUtils::SmoothMixDouble(0, 10, velocity, 1, 0, 0.1f), 10);  // never past the target
    EXPECT_EQ(velocity, 0);
}

TEST(Smoothing, AZeroLengthStepIsCorrectedByTheNext) {
    Smoothing smoothing;
    EXPECT_NEAR(smoothing.Smooth(SmoothingSettings::Default, 0.f, 1.f, 100), 1, 1e-5);
    EXPECT_EQ(smoothing.Smooth(SmoothingSettings::Default, 1.f, 1.f, 100), 1);
    // The time has not moved since the first call, so the velocity has no step to be divided by.
    // It must not spoil the next call, which goes 0.2 in 0.01 seconds and so has a velocity of 20.
    EXPECT_TRUE(std::isnan(smoothing.CurrentVelocity<float>()));
    EXPECT_NEAR(smoothing.Smooth(SmoothingSettings::Default, 1.f, 2.f, 100.01), 1.2, 1e-5);
    EXPECT_NEAR(smoothing.CurrentVelocity<float>(), 20, 1e-3);
}

TEST(Smoothing, RefusesAnEarlierTimeEvenWhenSwitchedOff) {
    Smoothing smoothing;
    // Empty settings return the target at once, yet the time is still remembered.
    EXPECT_EQ(smoothing.Smooth(SmoothingSettings::Empty, 0., 7., 10), 7);
    EXPECT_THROW(smoothing.Smooth(SmoothingSettings::Empty, 0., 7., 9), Exception);
    // 9.5 would be later than 9, so this throws only because the refused call did not replace the
    // 10.
    EXPECT_THROW(smoothing.Smooth(SmoothingSettings::Empty, 0., 7., 9.5), Exception);
}

TEST(Smoothing, TheSpeedLimitHoldsForEachComponent) {
    Smoothing smoothing;
    Vector3 value{};
    for (int i = 1; i <= 600; ++i) value = smoothing.Smooth({0.05f, 1}, value, Vector3(50, -50, 0), i / 600.0);
    // One second at a speed of 1, less the start, leads to about 0.96 on both axes. A limit on the
    // length of the vector would allow each just 0.71.
    EXPECT_LT(glm::distance(value, Vector3(0.96f, -0.96f, 0)), 0.04f);
    EXPECT_LT(glm::distance(smoothing.CurrentVelocity<Vector3>(), Vector3(1, -1, 0)), 0.04f);
}

TEST(Smoothing, RotationsTakeTheShorterWayWithinTheirLimit) {
    // The same rotation with both signs, so the result has to be the same.
    for (const Quaternion& target : {Turn(40), -Turn(40)}) {
        // 0 means no limit, which reaches the 40 degrees. At 20 degrees a second the second ends
        // near 19, as the spring needs a moment to get going.
        for (const auto& [maxSpeed, expected] : {std::pair(0.f, 40.f), std::pair(20.f, 19.f)}) {
            Smoothing smoothing;
            Quaternion value = engine::noRotation;
            for (int i = 1; i <= 600; ++i) value = smoothing.Smooth({0.05f, maxSpeed}, value, target, i / 600.0);
            EXPECT_NEAR(DegreesOf(value), expected, 0.6);
            // Starting from no rotation, the value keeps its sign instead of following the negated
            // target.
            EXPECT_GT(value.w, 0);
        }
    }
}

template <class T>
void ExpectSmoothed(const T& current, const T& target, const T& expected, const T& velocity, float maxSpeed = 1) {
    Smoothing smoothing;
    smoothing.SetCurrentVelocity(velocity);
    EXPECT_EQ(smoothing.CurrentVelocity<T>(), velocity);
    // Compared as text, in which a NaN left in the result would show up as a difference.
    EXPECT_EQ(ToText(smoothing.Smooth({0.05f, maxSpeed}, current, target, 0.01)), ToText(expected));
    // A repaired value must not carry on with the velocity from before.
    EXPECT_EQ(smoothing.CurrentVelocity<T>(), T{});
}

TEST(Smoothing, NoValueGetsStuck) {
    // A current value that is no number gives way to the target; a target that is none leaves the
    // current value as it is. Either way the result is finite again after one call.
    ExpectSmoothed(notANumber, 3.f, 3.f, 1.f);
    ExpectSmoothed<double>(3, notANumber, 3, 1);
    ExpectSmoothed<Vector2>({infinity, notANumber}, {1, 2}, {1, 2}, {3, 4});
    // An infinite target is brought down to the largest float, and without a speed limit it is
    // reached at once.
    ExpectSmoothed(1.f, infinity, Limits<float>::max(), 1.f, 0);
    for (const Quaternion& bad : {Quaternion{}, Quaternion(1, notANumber, 0, 0), Quaternion(1, 0, infinity, 0)}) {
        const Quaternion velocity(1, 2, 3, 4);
        ExpectSmoothed(bad, Turn(30), Turn(30), velocity);
        ExpectSmoothed(Turn(30), bad, Turn(30), velocity);
        // With neither side usable, no rotation is what remains.
        ExpectSmoothed(bad, bad, engine::noRotation, velocity);
    }
}

}  // namespace
}  // namespace tessary
