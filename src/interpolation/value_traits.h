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

/// The templates of this folder are compiled once for each of these, in their source files.
// clang-format off
#define TESSARY_FOR_EACH_INTERPOLATED_TYPE(Do)                                                                     \
    Do(bool) Do(uint8_t) Do(int8_t) Do(char16_t) Do(int16_t) Do(uint16_t) Do(int32_t) Do(uint32_t) Do(int64_t)     \
    Do(uint64_t) Do(float) Do(double) Do(Vector2) Do(Vector3) Do(Quaternion) Do(Color) Do(Entity) Do(std::string) \
    Do(std::vector<uint8_t>)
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
