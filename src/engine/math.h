#pragma once

#include "foundation/vectors.h"

/// Comparisons and conversions for the math types. The whole game uses these tolerances.
namespace tessary::engine {

inline constexpr Quaternion noRotation{1, 0, 0, 0};

/// The difference is below a millionth of the larger magnitude, or next to nothing.
bool Approximately(float a, float b);
/// Closer to each other than 1e-5.
bool Approximately(const Vector3& a, const Vector3& b);
/// The vector with length 1; zero for a length up to 1e-5.
Vector3 Normalized(const Vector3& vector);

/// Degrees about x, y and z, from 0 up to 360. A rotation by them turns about z first, then x, then y.
Vector3 ToEulerAngles(const Quaternion& rotation);
Quaternion FromEulerAngles(const Vector3& degrees);

}  // namespace tessary::engine
