#include "bindings/archetype_math.h"

#include <algorithm>
#include <cmath>

#include "foundation/numbers.h"
#include "wire/streams/quantisation.h"

namespace tessary {
namespace {

template <class T>
constexpr ArchetypeMath::Limits limitsOf{std::numeric_limits<T>::lowest(), std::numeric_limits<T>::max()};

double LargestCode(int32_t bits) { return std::ldexp(1.0, bits) - 1; }

[[noreturn]] void FailValueType(const engine::ValueType* type) {
    throw ArgumentOutOfRangeException("valueType",
                                      Format("Unsupported value type: {0}", type ? type->fullName() : "none"));
}

}  // namespace

std::optional<ArchetypeMath::Limits> ArchetypeMath::TryGetTypeLimits(const engine::ValueType* valueType) {
    if (valueType == &engine::valueType<uint32_t>) return limitsOf<uint32_t>;
    if (valueType == &engine::valueType<int32_t>) return limitsOf<int32_t>;
    if (valueType == &engine::valueType<float>) return limitsOf<float>;
    if (valueType == &engine::valueType<double>) return limitsOf<double>;
    return std::nullopt;
}

ArchetypeMath::Limits ArchetypeMath::GetTypeLimits(const engine::ValueType* valueType) {
    if (const auto limits = TryGetTypeLimits(valueType)) return *limits;
    FailValueType(valueType);
}

int64_t ArchetypeMath::ClampWithinTypeLimits(double value, const engine::ValueType* valueType, bool& clamped) {
    if (!std::isfinite(value)) throw ArgumentOutOfRangeException("value", Format("Unsupported value: {0}", value));
    const auto [min, max] = GetTypeLimits(valueType);
    clamped = value < min || value > max;
    return SaturateCast<int64_t>(std::nearbyint(std::clamp(value, min, max)));
}

std::string_view ArchetypeMath::GetSimpleTypeAlias(const engine::ValueType* valueType) {
    const TypeData* data = TypeUtils::Find(valueType);
    if (data && data->kind >= KindOf<uint8_t>() && data->kind <= KindOf<double>()) return data->niceName;
    FailValueType(valueType);
}

uint64_t ArchetypeMath::GetTotalRangeByBitsAndPrecision(int32_t bits, double precision) {
    return SaturateCast<uint64_t>(LargestCode(bits) * precision);
}

ArchetypeMath::Range ArchetypeMath::GetRangeByBitsAndPrecision(int32_t bits, double precision) {
    const uint64_t total = GetTotalRangeByBitsAndPrecision(bits, precision);
    const auto half = SaturateCast<int64_t>(static_cast<double>(total) * 0.5);
    return {-half, SaturateAdd<int64_t>(half, total > 2 * static_cast<uint64_t>(half))};
}

double ArchetypeMath::GetPrecisionByBitsAndRange(int32_t bits, uint64_t range) {
    return static_cast<double>(range) / LargestCode(bits);
}

double ArchetypeMath::GetRoundedPrecisionByBitsAndRange(int32_t bits, uint64_t range) {
    const auto steps = SaturateCast<uint64_t>(1 / GetPrecisionByBitsAndRange(bits, range));
    return steps == 0 ? 0 : 1 / std::pow(10.0, std::trunc(std::log10(static_cast<double>(steps))));
}

double ArchetypeMath::GetTruncatedFloatErrorPercentageByBits(int32_t bits) {
    constexpr int32_t signAndExponent = 9;
    if (bits > signAndExponent) return 100 / (double{std::ldexp(1.0f, bits - signAndExponent)} + 1);
    throw ArgumentOutOfRangeException(
        "bits", Format("Invalid number of bits. Must be more than {0}: {1}", signAndExponent, bits));
}

int32_t ArchetypeMath::GetBitsMultiplier(SchemaType schemaType) {
    const TypeData* data = TypeUtils::Find(schemaType);
    return data ? data->bitsMultiplier : 1;
}

int32_t ArchetypeMath::GetBitsForIntValue(int64_t minRangeInclusive, int64_t maxRangeInclusive) {
    const auto [low, high] = std::minmax(minRangeInclusive, maxRangeInclusive);
    const int64_t span = SaturateAdd<int64_t>(SaturateSubtract(high, low), 1);
    return SaturateCast<int32_t>(std::ceil(std::log(static_cast<double>(span)) / std::log(2.0)));
}

std::optional<int32_t> ArchetypeMath::TryGetBitsForFixedFloatValue(int64_t minRange, int64_t maxRange,
                                                                   double precision) try {
    return GetNumberOfBitsForFixedPointCompression(minRange, maxRange, precision);
} catch (const ArgumentException&) {
    return std::nullopt;
}

bool ArchetypeMath::CanOverride(SchemaType schemaType) {
    using enum SchemaType;
    constexpr std::array types{Int, Float, Vector2, Vector3, Color, UInt};
    return std::ranges::find(types, schemaType) != types.end();
}

}  // namespace tessary
