#pragma once

#include <optional>
#include <string_view>

#include "bindings/value_types.h"

namespace tessary {

/// The limits of the numeric types, and conversions between bits, precision and range. Unsupported arguments throw an
/// ArgumentOutOfRangeException.
struct ArchetypeMath {
    struct Limits {
        double min, max;
    };
    struct Range {
        int64_t min, max;
        bool operator==(const Range&) const = default;
    };

    /// Returns the limits of a type, or none unless it is a 32-bit integer, a float or a double.
    static std::optional<Limits> TryGetTypeLimits(const engine::ValueType* valueType);
    static Limits GetTypeLimits(const engine::ValueType* valueType);
    /// Returns the nearest integer in the range of the type.
    static int64_t ClampWithinTypeLimits(double value, const engine::ValueType* valueType, bool& clamped);
    static std::string_view GetSimpleTypeAlias(const engine::ValueType* valueType);

    static uint64_t GetTotalRangeByBitsAndPrecision(int32_t bits, double precision);
    /// Returns the range around 0. If the number of steps is odd, the upper end has one more.
    static Range GetRangeByBitsAndPrecision(int32_t bits, double precision);
    static double GetPrecisionByBitsAndRange(int32_t bits, uint64_t range);
    /// Returns the precision, rounded up to a power of ten, or 0 if it is greater than 1.
    static double GetRoundedPrecisionByBitsAndRange(int32_t bits, uint64_t range);
    static double GetTruncatedFloatErrorPercentageByBits(int32_t bits);

    static int32_t GetBitsMultiplier(SchemaType schemaType);
    /// Returns the number of bits for a range. It is one too many for some ranges whose size is a power of two, but
    /// stored data relies on that.
    static int32_t GetBitsForIntValue(int64_t minRangeInclusive, int64_t maxRangeInclusive);
    static std::optional<int32_t> TryGetBitsForFixedFloatValue(int64_t minRange, int64_t maxRange, double precision);
    static bool CanOverride(SchemaType schemaType);
};

}  // namespace tessary
