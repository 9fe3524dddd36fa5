#pragma once

#include "foundation/vectors.h"

/// Comparisons and conversions for the math types. The whole game uses these tolerances.
namespace tessary::engine {

inline constexpr Quaternion noRotation{1, 0, 0, 0};

/// Whether the difference is less than a millionth of the larger magnitude, or negligible.
bool Approximately(float a, float b);
/// Whether the distance is less than 1e-5.
bool Approximately(const Vector3& a, const Vector3& b);
/// Returns the vector scaled to length 1, or zero if its length is 1e-5 or less.
Vector3 Normalized(const Vector3& vector);

/// Returns the angles about x, y and z in degrees, from 0 to below 360. They apply in the order z, x, y.
Vector3 ToEulerAngles(const Quaternion& rotation);
Quaternion FromEulerAngles(const Vector3& degrees);

}  // namespace tessary::engine
