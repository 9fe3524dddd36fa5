/*
 * Keeps the bits, precision and range of a synced member consistent at each level of detail.
 * BindingArchetypeData owns the range and a list of steps, and passes its type and range down to
 * them. A step takes defaults for its type, and Verify then decides which of its numbers leads and
 * derives the others. Steps do not watch the data, so whoever changes the range or a step's
 * compression must call Verify afterwards. Ranges are therefore set before steps are verified.
 */
#include "bindings/lod_data.h"

#include <algorithm>
#include <cmath>

#include "engine/describe.h"
#include "foundation/numbers.h"

namespace tessary {

using engine::ClassInfo;
using engine::Describe;
using engine::ValueType;

const ClassInfo& BindingLODStepData::Class() {
    // The level is left out of the description because SetToData assigns it.
    static const ClassInfo info = Describe<BindingLODStepData>("Tessary.Toolkit.Archetypes.BindingLODStepData")
                                      .Field<&BindingLODStepData::type>("type")
                                      .Field<&BindingLODStepData::bits>("bits")
                                      .Field<&BindingLODStepData::precision>("precision")
                                      .Field<&BindingLODStepData::floatCompression>("floatCompression");
    return info;
}

BindingLODStepData::Overrides BindingLODStepData::GetDefaultOverrides(SchemaType type) {
    // An unknown type is a valid state and gives zeros, whereas a type without type data is an
    // error and throws.
    if (type == SchemaType::Unknown) return {FloatCompression::None, 0, 0};
    const TypeData* data = TypeUtils::Find(type);
    if (!data) throw ArgumentOutOfRangeException("type", Format("Unsupported schema type: {0}", type));
    return {FloatCompression::None, data->defaultPrecision, data->defaultBits};
}

int32_t BindingLODStepData::GetDefaultBits(SchemaType type) {
    // Counts all components of a value, but not the extra bit that TotalBits adds for rotations.
    return GetDefaultOverrides(type).bits * ArchetypeMath::GetBitsMultiplier(type);
}

// The data's compression is not copied. A float step thus starts uncompressed, and Verify gives it
// 32 bits.
BindingLODStepData::BindingLODStepData(const BindingArchetypeData& data, int32_t level) {
    UpdateModel(data, level, true);
    Verify(data.minRange, data.maxRange);
}

bool BindingLODStepData::IsFloatType() const { return BindingArchetypeData::IsFloatBased(type); }

int32_t BindingLODStepData::TotalBits() const {
    // A rotation needs one more bit, for the sign of w.
    const int signOfW = type == SchemaType::Quaternion;
    // The product is formed in 64 bits and then limited, so large stored bit counts cannot
    // overflow.
    return SaturateCast<int32_t>(int64_t{bits} * ArchetypeMath::GetBitsMultiplier(type) + signOfW);
}

bool BindingLODStepData::IsOverriding() const {
    const Overrides defaults = GetDefaultOverrides(type);
    // The bits of an integer follow from its range, so a difference from the default is not an
    // override. Among the types that are not floats, only rotations and colors count.
    if (!IsFloatType()) return BindingArchetypeData::IsBitsBased(type) && bits != defaults.bits;
    return bits != defaults.bits || floatCompression != defaults.compression || precision != defaults.precision;
}

bool BindingLODStepData::SetPrecision(double value) { return std::exchange(precision, value) != value; }

// Leaves the compression, type and level as they are.
void BindingLODStepData::SetDefaultOverrides(SchemaType ofType) {
    const Overrides defaults = GetDefaultOverrides(ofType);
    bits = defaults.bits;
    precision = defaults.precision;
}

void BindingLODStepData::SetToData(const BindingArchetypeData& data, int32_t newLevel) {
    level = newLevel;
    type = data.type;
}

void BindingLODStepData::UpdateModel(const BindingArchetypeData& model, int32_t newLevel, bool forceUpdate) {
    // The types must be compared before SetToData overwrites the old one. The new defaults are not
    // yet fitted to the range; that takes a call to Verify.
    if (forceUpdate || type != model.type) SetDefaultOverrides(model.type);
    SetToData(model, newLevel);
}

// The range matters only for integers and fixed-point floats. Types without a branch keep their
// values.
void BindingLODStepData::Verify(int64_t minRange, int64_t maxRange) {
    if (type == SchemaType::Int || type == SchemaType::UInt) {
        bits = ArchetypeMath::GetBitsForIntValue(minRange, maxRange);
    } else if (IsFloatType()) {
        VerifyFloat(minRange, maxRange);
    } else if (type == SchemaType::Quaternion) {
        bits = std::clamp(bits, 2, 32);
        // The full circle is divided into 2^bits steps: 10 bits give 360 / 1024, or about 0.35
        // degrees.
        precision = 360 / std::ldexp(1.0, bits);
    } else if (type == SchemaType::Color) {
        bits = std::clamp(bits, 1, 32);
        precision = ArchetypeMath::GetPrecisionByBitsAndRange(bits, 1);
    }
}

// Without compression the bits are fixed, with truncation the bits determine the precision, and
// with fixed point the precision determines the bits.
void BindingLODStepData::VerifyFloat(int64_t minRange, int64_t maxRange) {
    if (floatCompression == FloatCompression::None) {
        bits = FLOAT_DEFAULT_BITS;
    } else if (floatCompression == FloatCompression::Truncated) {
        bits = std::clamp(bits, 10, 32);
        precision = ArchetypeMath::GetTruncatedFloatErrorPercentageByBits(bits);
    } else if (floatCompression == FloatCompression::FixedPoint) {
        // If no bit count can be found for this range and precision, the current one is kept.
        bits = ArchetypeMath::TryGetBitsForFixedFloatValue(minRange, maxRange, precision).value_or(bits);
        // The unsigned subtraction is exact even for INT64_MIN to INT64_MAX, where a signed one
        // would overflow.
        const uint64_t range = static_cast<uint64_t>(maxRange) - static_cast<uint64_t>(minRange);
        const double rounded = ArchetypeMath::GetRoundedPrecisionByBitsAndRange(bits, range);
        // The precision can only become coarser, and rounding raises it to 0.1 at most. With 0.01
        // requested, a rounded 0.05 gives 0.05 and a rounded 0.5 gives 0.1, while a requested 0.2
        // stays.
        precision = std::max(precision, std::min(rounded, FLOAT_MIN_PRECISION));
    } else {
        throw ArgumentOutOfRangeException("floatCompression",
                                          Format("Unsupported FloatCompression: {0}", floatCompression));
    }
}

const ClassInfo& BindingArchetypeData::Class() {
    static const ClassInfo info = Describe<BindingArchetypeData>("Tessary.Toolkit.Archetypes.BindingArchetypeData")
                                      .Field<&BindingArchetypeData::type>("type")
                                      .Field<&BindingArchetypeData::minRange>("minRange")
                                      .Field<&BindingArchetypeData::maxRange>("maxRange")
                                      .Field<&BindingArchetypeData::sampleRate>("sampleRate")
                                      .Field<&BindingArchetypeData::floatCompression>("floatCompression")
                                      .Field<&BindingArchetypeData::fields>("fields");
    return info;
}

bool BindingArchetypeData::IsFloatBased(SchemaType type) {
    return type == SchemaType::Float || type == SchemaType::Vector2 || type == SchemaType::Vector3;
}

BindingArchetypeData::BindingArchetypeData(SchemaType type, const ValueType* valueType, bool isMethod)
    : IsMethod(isMethod), type(type) {
    SetRangesToDefaultValues(valueType);
}

bool BindingArchetypeData::IsRangeType() const {
    // This looks at the compression of the data, not at that of the steps.
    if (IsFloatType()) return floatCompression == FloatCompression::FixedPoint;
    return type == SchemaType::Int || type == SchemaType::UInt;
}

bool BindingArchetypeData::CanOverride() const {
    return IsMethod || type == SchemaType::Quaternion || ArchetypeMath::CanOverride(type);
}

uint64_t BindingArchetypeData::TotalRange() const {
    // The difference is taken in double to avoid signed overflow. The full int64_t range gives
    // 2^64, one more than uint64_t can hold, hence the limiting cast.
    return SaturateCast<uint64_t>(std::nearbyint(static_cast<double>(maxRange) - static_cast<double>(minRange)));
}

void BindingArchetypeData::SetRangesToDefaultValues(const ValueType* valueType) {
    // The limits of the value type come first, as it may be narrower than the schema type. Types
    // with neither limits nor an integer schema keep their range.
    if (const auto limits = ArchetypeMath::TryGetTypeLimits(valueType)) {
        SetRange(SaturateCast<int64_t>(limits->min), SaturateCast<int64_t>(limits->max));
    } else if (type == SchemaType::UInt) {
        SetRange(0, UINT32_MAX);
    } else if (type == SchemaType::Int) {
        SetRange(INT32_MIN, INT32_MAX);
    }
}

bool BindingArchetypeData::Update(SchemaType newType, const ValueType* valueType, int32_t lodSteps) {
    const bool isRetyped = std::exchange(type, newType) != newType;
    if (isRetyped) SetRangesToDefaultValues(valueType);
    // AddLODStep has to be the left operand. On the right it would be skipped whenever the type
    // has changed, and the steps would be missing.
    return AddLODStep(lodSteps) || isRetyped;
}

bool BindingArchetypeData::AddLODStep(int32_t lodStep) {
    const size_t before = fields.size();
    for (auto level = static_cast<int32_t>(before); level < lodStep; ++level) {
        // The first step is made from the data. Later ones copy the last step, so a new level
        // starts with the settings of the one before it. With one step and a lodStep of 3, levels
        // 1 and 2 are added.
        fields.push_back(fields.empty() ? BindingLODStepData(*this, 0) : fields.back());
        fields.back().SetToData(*this, level);
    }
    return fields.size() != before;
}

void BindingArchetypeData::RemoveLODLevel(int32_t lodStep, int32_t maxLods) {
    // An index outside the list removes nothing, but the list is still cut to maxLods below.
    if (lodStep >= 0 && lodStep < std::ssize(fields)) fields.erase(fields.begin() + lodStep);
    // A negative maximum counts as 0, because it would become a huge size when converted.
    if (std::ssize(fields) > maxLods) fields.resize(std::max(maxLods, 0));
}

const BindingLODStepData* BindingArchetypeData::GetLODstep(int32_t lodStep) const {
    // The list must not be empty here, or the upper bound of the clamp would be -1. With two
    // steps, level 5 gives index 1 and level -1 gives index 0.
    return fields.empty() ? nullptr : &fields[std::clamp<ptrdiff_t>(lodStep, 0, std::ssize(fields) - 1)];
}

int32_t BindingArchetypeData::GetTotalBitsOfLOD(int32_t lodStep) const {
    // Unlike GetLODstep, a level without its own step counts as 0 bits and does not use the last
    // step.
    return lodStep >= 0 && lodStep < std::ssize(fields) ? fields[lodStep].TotalBits() : 0;
}

void BindingArchetypeData::CopyFrom(const BindingArchetypeData& other) {
    type = other.type;
    SetRange(other.minRange, other.maxRange);
    floatCompression = other.floatCompression;
    fields = other.fields;
    for (BindingLODStepData& step : fields) step.type = type;
}

void BindingArchetypeData::ResetValuesToDefault(const ValueType* valueType, bool resetRanges,
                                                bool resetBitsAndPrecision) {
    // The ranges are reset first because the bits of the steps depend on them.
    if (resetRanges) ResetRanges(valueType);
    if (resetBitsAndPrecision) ResetBitsAndPrecision();
    // This also runs when only the ranges were reset, since the steps must then be fitted to the
    // new range.
    for (BindingLODStepData& step : fields) step.Verify(minRange, maxRange);
}

void BindingArchetypeData::ResetRanges(const ValueType* valueType) {
    if (!IsRangeType()) return SetRange(0, 0);
    if (IsFloatType()) {
        // For fixed-point floats the range follows from the defaults: 32 bits in steps of 0.001
        // span about 4.29 million units.
        const auto [min, max] = ArchetypeMath::GetRangeByBitsAndPrecision(BindingLODStepData::FLOAT_DEFAULT_BITS,
                                                                          BindingLODStepData::FLOAT_DEFAULT_PRECISION);
        return SetRange(min, max);
    }
    // The limits are tested here because SetRangesToDefaultValues would silently use the 32-bit
    // range without them. If there are none, the range stays as it is and an error is logged.
    if (ArchetypeMath::TryGetTypeLimits(valueType)) return SetRangesToDefaultValues(valueType);
    EngineConsole::Error(Format("Failed to get type limits for {0}", valueType ? valueType->fullName() : ""));
}

void BindingArchetypeData::ResetBitsAndPrecision() {
    for (BindingLODStepData& step : fields) {
        step.SetDefaultOverrides(type);
        // The defaults know nothing of the range or the step's compression, so they have to be
        // verified before use.
        step.Verify(minRange, maxRange);
    }
}

ArchetypeMath::Range BindingArchetypeData::GetRangeByLODs() const {
    // Starts with the widest range and narrows it with each step. Steps covering -100 to 100 and
    // -50 to 200 leave -50 to 100. Without steps the full range remains.
    ArchetypeMath::Range common{INT64_MIN, INT64_MAX};
    for (const BindingLODStepData& step : fields) {
        const auto [min, max] = ArchetypeMath::GetRangeByBitsAndPrecision(step.bits, step.precision);
        common = {std::max(common.min, min), std::min(common.max, max)};
    }
    return common;
}

bool BindingArchetypeData::FixSerializedDataInFields() {
    bool isChanged = false;
    for (int32_t level = 0; level < std::ssize(fields); ++level) {
        if (fields[level].type == SchemaType::Unknown || fields[level].bits != 0) continue;
        // The reset must be forced: the type usually matches already, and UpdateModel would then
        // leave the bits at 0.
        fields[level].UpdateModel(*this, level, true);
        isChanged = true;
    }
    return isChanged;
}

const ClassInfo& ArchetypeLODStep::Class() {
    static const ClassInfo info = Describe<ArchetypeLODStep>("Tessary.Toolkit.Archetypes.ArchetypeLODStep")
                                      .Field<&ArchetypeLODStep::distance>("distance");
    return info;
}

}  // namespace tessary
