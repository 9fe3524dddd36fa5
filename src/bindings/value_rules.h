#pragma once

#include <algorithm>

#include "bindings/lod_data.h"

/// The rules for each value type of a synced member: when two values differ, how a value is clamped to its range, and
/// the key that decides whether a change is worth sending. The value itself is sent, never its key.
namespace tessary::rules {

template <class T>
concept FloatVector = std::same_as<T, Vector2> || std::same_as<T, Vector3>;

/// Whether two values differ. Only colours have a tolerance. 0 is equal to -0, not-a-number differs from itself, and a
/// rotation differs from its negation.
template <class T>
bool DiffersFrom(const T& a, const T& b) {
    if constexpr (std::same_as<T, Color>) {
        const float r = a.r - b.r, g = a.g - b.g, blue = a.b - b.b, alpha = a.a - b.a;
        return !(((r * r + g * g) + blue * blue) + alpha * alpha < 9.9999994e-11f);
    } else if constexpr (std::same_as<T, Quaternion>) {
        return a.x != b.x || a.y != b.y || a.z != b.z || a.w != b.w;
    } else if constexpr (std::same_as<T, Vector3>) {
        return a.x != b.x || a.y != b.y || a.z != b.z;
    } else if constexpr (std::same_as<T, Vector2>) {
        return a.x != b.x || a.y != b.y;
    } else {
        return a != b;
    }
}

template <class T>
concept Clamped = std::same_as<T, int32_t> || std::same_as<T, uint32_t> || std::same_as<T, float> || FloatVector<T>;

/// Limits a value to its range. Keeps not-a-number.
template <Clamped T>
T ClampToRange(T value, int64_t min, int64_t max) {
    if constexpr (FloatVector<T>) {
        for (int i = 0; i < T::length(); ++i) value[i] = ClampToRange(value[i], min, max);
        return value;
    } else {
        using Wide = std::conditional_t<std::integral<T>, int64_t, float>;
        const auto low = static_cast<Wide>(min), high = static_cast<Wide>(max), wide = static_cast<Wide>(value);
        return static_cast<T>(wide < low ? low : wide > high ? high : wide);
    }
}

/// Returns what a remote copy shows for a received value.
template <class T>
void ApplyRange(T& value, const BindingArchetypeData* data) {
    if constexpr (Clamped<T>)
        if (data && data->IsRangeType()) value = ClampToRange(value, data->minRange, data->maxRange);
}

template <class T>
concept Keyed = std::floating_point<T> || FloatVector<T> || std::same_as<T, Quaternion> || std::same_as<T, Color>;

/// Whether the key of a T can differ from the value.
template <class T>
bool HasKey(const BindingArchetypeData* data) {
    if (!Keyed<T> || !data || data->fields.empty()) return false;
    return std::same_as<T, Quaternion> || std::same_as<T, Color> ||
           data->fields[0].floatCompression != FloatCompression::None;
}

/// Returns the key of a value according to step 0, which must exist. Throws an ArgumentOutOfRangeException for invalid
/// settings.
template <Keyed T>
T GetCompressedValue(T value, const BindingArchetypeData& data) {
    const BindingLODStepData& step = data.fields[0];
    if constexpr (FloatVector<T>) {
        for (int i = 0; i < T::length(); ++i) value[i] = GetCompressedValue(value[i], data);
    } else if constexpr (std::same_as<T, Quaternion>) {
        value = CompressQuaternion(value, step.bits);
    } else if constexpr (std::same_as<T, Color>) {
        for (float* channel : {&value.r, &value.g, &value.b, &value.a})
            *channel = static_cast<float>(CompressFixedPoint(*channel, 0, 1, step.precision));
    } else if (step.floatCompression == FloatCompression::FixedPoint) {
        value = static_cast<T>(CompressFixedPoint(value, data.minRange, data.maxRange, step.precision));
    } else if (step.floatCompression == FloatCompression::Truncated) {
        if constexpr (std::same_as<T, float>) {
            value = GetTruncatedFloatValue(value, step.bits);
        } else {
            value = GetTruncatedDoubleValue(value, step.bits);
        }
    }
    return value;
}

}  // namespace tessary::rules
