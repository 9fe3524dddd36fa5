#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <type_traits>
#include <vector>

#include "foundation/net/entity.h"
#include "foundation/vectors.h"

/// Lists the value types that can be interpolated, and the traits in which they differ.
namespace tessary {

/// The templates of this folder are compiled once for each of these, in their source files. The second argument is the
/// type's name in Interpolator.
// clang-format off
#define TESSARY_FOR_EACH_INTERPOLATED_TYPE(Do)                                                                     \
    Do(bool, Boolean) Do(uint8_t, Byte) Do(int8_t, SByte) Do(char16_t, Char) Do(int16_t, Short)                    \
    Do(uint16_t, UShort) Do(int32_t, Int) Do(uint32_t, UInt) Do(int64_t, Long) Do(uint64_t, ULong)                 \
    Do(float, Float) Do(double, Double) Do(Vector2, Vector2) Do(Vector3, Vector3) Do(Quaternion, Quaternion)       \
    Do(Color, Color) Do(Entity, EntityReference) Do(std::string, String) Do(std::vector<uint8_t>, Bytes)
// clang-format on

template <class T, class... Choices>
concept OneOf = (std::same_as<T, Choices> || ...);

/// Nothing lies between two of its values.
template <class T>
concept StepsOnly = OneOf<T, bool, char16_t, Entity, std::string, std::vector<uint8_t>>;
template <class T>
concept FollowsSplines = OneOf<T, float, double, Vector2, Vector3>;
template <class T>
concept IsSmoothed = OneOf<T, float, double, Vector2, Vector3, Quaternion>;
template <class T>
concept CanTeleport = OneOf<T, int32_t, float, Vector2, Vector3, Quaternion>;

/// A value that only steps is returned by reference, so that no text is copied.
template <class T>
using BlendResult = std::conditional_t<StepsOnly<T>, const T&, T>;

}  // namespace tessary
