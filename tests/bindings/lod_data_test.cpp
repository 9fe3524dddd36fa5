/*
 * Checks how the level-of-detail settings of a binding are completed and corrected, and what the
 * value rules then make of a value. The first tests build archetype data, change its steps and
 * compare the bits, precision and range that come out. The last test hands such data straight to
 * the comparing, clamping and rounding rules, so it sees the effect of a step on real values.
 */
#include <gmock/gmock.h>

#include "bindings/value_rules.h"

namespace tessary {
namespace {

using engine::valueType;
using enum FloatCompression;

// Stores the step exactly as given. A caller that wants corrected bits and precision has to call
// ResetValuesToDefault afterwards, while the rounding tests use the raw step.
BindingArchetypeData DataWithStep(SchemaType type, BindingLODStepData::Overrides step, int64_t min = 0,
                                  int64_t max = 0) {
    BindingArchetypeData data(type, nullptr, false);
    data.SetRange(min, max);
    data.fields.push_back({});
    data.fields[0].type = type;
    data.fields[0].floatCompression = step.compression;
    data.fields[0].precision = step.precision;
    data.fields[0].bits = step.bits;
    return data;
}

TEST(LodData, VerifyAdjustsBitsAndPrecision) {
    const struct {
        BindingArchetypeData data;
        int32_t totalBits;
        double precision;
    } cases[] = {
        {DataWithStep(SchemaType::Float, {FixedPoint, 0.003, 32}, 0, 10), 12, 0.01},
        {DataWithStep(SchemaType::Float, {FixedPoint, 0.001, 32}, -1000, 1000), 21, 0.001},
        {DataWithStep(SchemaType::Float, {FixedPoint, 0.5, 7}, 3, 3), 7, 0.5},
        {DataWithStep(SchemaType::Float, {Truncated, 0, 5}), 10, 100.0 / 3},
        {DataWithStep(SchemaType::Float, {Truncated, 0, 40}), 32, 100.0 / (0x800000 + 1)},
        {DataWithStep(SchemaType::Vector3, {None, 0.5, 3}), 96, 0.5},
        {DataWithStep(SchemaType::Quaternion, {None, 0, 1}), 7, 90},
        {DataWithStep(SchemaType::Color, {None, 0, 8}), 32, 1.0 / 255},
        {DataWithStep(SchemaType::Int, {None, 0, 0}, INT32_MIN, INT32_MAX), 32, 0},
        {DataWithStep(SchemaType::Int, {None, 0, 0}, 0, 1000), 10, 0},
        {DataWithStep(SchemaType::Int, {None, 0, 0}, 1, 1 << 29), 30, 0},
        {DataWithStep(SchemaType::UInt, {None, 0, 9}, 7, 7), 0, 0},
        {DataWithStep(SchemaType::Int, {None, 0, 0}, INT64_MIN, INT64_MAX), 63, 0},
    };
    // The cases are const, so each is copied before ResetValuesToDefault changes it. Fixed point
    // derives the bits from range and precision: 10 / 0.003 is about 3334 steps, which takes 12
    // bits. A truncated float is raised to at least 10 bits, and its precision is a percentage:
    // one fraction bit gives 100 / (2 + 1). Vectors and colors count each component, 3 * 32 = 96
    // and 4 * 8 = 32.
    for (auto [data, totalBits, precision] : cases) {
        data.ResetValuesToDefault(nullptr, false, false);
        EXPECT_EQ(data.GetTotalBitsOfLOD(0), totalBits);
        EXPECT_DOUBLE_EQ(data.fields[0].precision, precision) << totalBits;
    }
}

TEST(LodData, StepsFollowTheLevels) {
    BindingArchetypeData data(SchemaType::Float, &valueType<float>, false);
    EXPECT_EQ(std::pair(data.minRange, data.maxRange), std::pair(INT64_MIN, INT64_MAX));
    EXPECT_EQ(data.GetLODstep(0), nullptr);
    EXPECT_TRUE(data.AddLODStep(1));
    EXPECT_FALSE(data.fields[0].IsOverriding());
    data.fields[0].bits = 8;
    data.fields[0].precision = 1;
    EXPECT_TRUE(data.Update(SchemaType::Float, &valueType<float>, 3));
    EXPECT_FALSE(data.AddLODStep(3));
    // A level past the last step gets the last step, so 5 finds level 2.
    EXPECT_EQ(data.GetLODstep(5)->level, 2);
    EXPECT_TRUE(data.GetLODstep(5)->IsOverriding());
    // Eight bits at precision 1 make 255 steps, and the odd one goes above zero.
    EXPECT_EQ(data.GetRangeByLODs(), (ArchetypeMath::Range{-127, 128}));
    data.RemoveLODLevel(0, 1);
    EXPECT_EQ(data.fields.size(), 1u);
    EXPECT_EQ(data.fields[0].level, 1);

    // The remaining step still says level 1. The repair renumbers it to 0 and turns 0 bits into
    // 32.
    data.fields[0].bits = 0;
    EXPECT_TRUE(data.FixSerializedDataInFields());
    EXPECT_EQ(std::pair(data.fields[0].bits, data.fields[0].level), std::pair(32, 0));
    data.floatCompression = FixedPoint;
    data.ResetRanges(&valueType<float>);
    EXPECT_EQ(std::pair(data.minRange, data.maxRange), (std::pair<int64_t, int64_t>(-2147483, 2147484)));
}

TEST(LodData, LimitsAreKnownForFourTypes) {
    bool clamped = false;
    EXPECT_EQ(ArchetypeMath::ClampWithinTypeLimits(1e10, &valueType<uint32_t>, clamped), UINT32_MAX);
    EXPECT_TRUE(clamped);
    // The flag is written on this outcome too, so the true of the call before does not linger.
    EXPECT_EQ(ArchetypeMath::ClampWithinTypeLimits(2.5, &valueType<int32_t>, clamped), 2);
    EXPECT_FALSE(clamped);
    EXPECT_THROW(ArchetypeMath::ClampWithinTypeLimits(1, &valueType<int16_t>, clamped), ArgumentOutOfRangeException);
    EXPECT_THROW(ArchetypeMath::ClampWithinTypeLimits(NAN, &valueType<float>, clamped), ArgumentOutOfRangeException);
    // Sign and exponent of a float take nine bits, which leaves none for the fraction.
    EXPECT_THROW(ArchetypeMath::GetTruncatedFloatErrorPercentageByBits(9), ArgumentOutOfRangeException);
    EXPECT_EQ(ArchetypeMath::GetSimpleTypeAlias(&valueType<int8_t>), "sbyte");
    EXPECT_THROW(ArchetypeMath::GetSimpleTypeAlias(&valueType<bool>), ArgumentOutOfRangeException);
}

TEST(ValueRules, ComparisonsClampsAndKeys) {
    EXPECT_FALSE(rules::DiffersFrom(Color{}, Color{0.000005f}));
    EXPECT_TRUE(rules::DiffersFrom(Color{}, Color{0.00001f}));
    // Both stand for the same rotation, but the comparison goes by components.
    EXPECT_TRUE(rules::DiffersFrom(Quaternion(1, 0, 0, 0), Quaternion(-1, 0, 0, 0)));
    EXPECT_EQ(rules::ClampToRange(Vector3(12.5f, -0.5f, 3), 0, 10), Vector3(10, 0, 3));
    EXPECT_EQ(rules::ClampToRange(UINT32_MAX, -1, UINT32_MAX), UINT32_MAX);
    EXPECT_TRUE(std::isnan(rules::ClampToRange(NAN, 0, 10)));

    const auto halves = DataWithStep(SchemaType::Vector3, {FixedPoint, 0.5, 0}, 0, 10);
    // In steps of 0.5, 2.2 is 4.4 steps and becomes 4, while 2.25 is 4.5 steps and goes up to 5.
    // The 12 is held at the maximum.
    EXPECT_EQ(rules::GetCompressedValue(Vector3(2.2f, 2.25f, 12), halves), Vector3(2, 2.5f, 10));
    const auto hundredths = DataWithStep(SchemaType::Color, {None, 0.01, 0});
    EXPECT_EQ(rules::GetCompressedValue(Color{0.004f, 0.006f, 1.7f, -0.2f}, hundredths), (Color{0, 0.01f, 1, 0}));
    // A double has 1 sign and 11 exponent bits, so 13 bits leave one for the fraction and 1.001
    // falls to 1.0. With 12 there is none left, which throws.
    const auto coarse = DataWithStep(SchemaType::Float64, {Truncated, 0, 13});
    EXPECT_EQ(rules::GetCompressedValue(1.001, coarse), 1.0);
    EXPECT_THROW(rules::GetCompressedValue(1.0, DataWithStep(SchemaType::Float64, {Truncated, 0, 12})),
                 ArgumentOutOfRangeException);
}

}  // namespace
}  // namespace tessary
