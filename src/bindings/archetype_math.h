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

    /// Only 32-bit integers, floats and doubles have limits.
    static std::optional<Limits> TryGetTypeLimits(const engine::ValueType* valueType);
    static Limits GetTypeLimits(const engine::ValueType* valueType);
    /// The nearest whole number that the type holds.
    static int64_t ClampWithinTypeLimits(double value, const engine::ValueType* valueType, bool& clamped);
    static std::string_view GetSimpleTypeAlias(const engine::ValueType* valueType);

    static uint64_t GetTotalRangeByBitsAndPrecision(int32_t bits, double precision);
    /// Around 0; an odd total has the step more at its upper end.
    static Range GetRangeByBitsAndPrecision(int32_t bits, double precision);
    static double GetPrecisionByBitsAndRange(int32_t bits, uint64_t range);
    /// A power of ten that is at least as coarse; 0 when the precision is above 1.
    static double GetRoundedPrecisionByBitsAndRange(int32_t bits, uint64_t range);
    static double GetTruncatedFloatErrorPercentageByBits(int32_t bits);

    static int32_t GetBitsMultiplier(SchemaType schemaType);
    /// One too many for some spans that are a power of two; stored data counts on that.
    static int32_t GetBitsForIntValue(int64_t minRangeInclusive, int64_t maxRangeInclusive);
    static std::optional<int32_t> TryGetBitsForFixedFloatValue(int64_t minRange, int64_t maxRange, double precision);
    static bool CanOverride(SchemaType schemaType);
};

}  // namespace tessary
