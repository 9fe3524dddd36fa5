/*
 * Checks how numbers lose precision on their way into few bits: floats and doubles by cutting low
 * bits, fixed-point values by counting steps from a minimum, and quaternions by leaving out one
 * component. The expected codes are exact, since both ends of a connection have to agree on them.
 * Values at or beyond the limits, NaN included, have to give a defined code, while impossible
 * settings are refused with a message.
 */
#include "wire/streams/quantisation.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "foundation/errors.h"

namespace tessary {
namespace {

using testing::ThrowsMessage;

constexpr double NotANumber = std::numeric_limits<double>::quiet_NaN();

TEST(QuantisationTest, TruncatedFloatsKeepTheUpperBits) {
    const FloatMeta meta = FloatMeta::ForTruncated(16);
    // 1.0f is 0x3F800000, and the code is its upper half moved down.
    EXPECT_EQ(meta.Encode(1.0f), 0x3F80u);
    EXPECT_EQ(meta.Decode(meta.Encode(1.0000001f)), 1.0f);
    EXPECT_EQ(FloatMeta::ForTruncated(32).Encode(0.1f), 0x3DCCCCCDu);
    // TruncateDouble leaves the kept bits in place and clears the others: 0.1 starts with 0x3FB9,
    // of which 13 bits leave 0x3FB8.
    EXPECT_EQ(TruncateDouble(0.1, 13), 0x3FB8000000000000u);
    EXPECT_EQ(GetTruncatedDoubleValue(0.1, 32), GetTruncatedDoubleValue(std::nextafter(0.1, 1), 32));
    EXPECT_NE(GetTruncatedFloatValue(1.0f, 16), GetTruncatedFloatValue(1.01f, 16));

    // 10 bits are the sign, the 8 exponent bits and one bit of mantissa. For a double the same sum
    // is 1 + 11 + 1 = 13.
    EXPECT_THAT([] { FloatMeta::ForTruncated(9); },
                ThrowsMessage<ArgumentException>("Number of bits must be greater than or equal to 10, was 9"));
    EXPECT_THAT([] { FloatMeta::ForTruncated(33); },
                ThrowsMessage<ArgumentException>("Number of bits must be less than or equal to 32, was 33"));
    EXPECT_THAT([] { GetTruncatedFloatValue(1, 9); },
                ThrowsMessage<ArgumentException>("Truncating float is possible with bit range [10, 32]."));
    EXPECT_THAT([] { GetTruncatedDoubleValue(1, 65); },
                ThrowsMessage<ArgumentException>("Truncating double is possible with bit range [13, 64]."));
}

TEST(QuantisationTest, FixedPointCodesAreSpreadOverTheRange) {
    const FixedPointCodec codec(-10, 10, 0.01);
    // 20 / 0.01 = 2000 steps; 11 bits reach up to 2047.
    EXPECT_EQ(codec.MaxCursor(), 2000u);
    EXPECT_EQ(codec.BitCount(), 11);
    struct {
        double value;
        uint32_t code;
        double decoded;
    } const cases[] = {{0, 1000, 0}, {-11, 0, -10}, {10.005, 2000, 10}, {1e300, 2000, 10}, {NotANumber, 0, -10}};
    for (const auto& [value, code, decoded] : cases) {
        // Values outside the range get the code of the nearer end. 1e300 has to be limited before
        // it becomes an integer, because uint32_t cannot hold it. NaN compares false with
        // everything and still must end at code 0.
        EXPECT_EQ(codec.Encode(value), code) << value;
        EXPECT_EQ(codec.Decode(code), decoded);
        EXPECT_EQ(CompressFixedPoint(value, -10, 10, 0.01), decoded);
    }
    // The largest code rounds halves to even, the code of a value away from zero.
    EXPECT_EQ(FixedPointCodec(0, 5, 2).MaxCursor(), 2u);
    // 0.5 goes up to 1 here, while the 5 / 2 = 2.5 steps above went down to 2.
    EXPECT_EQ(FixedPointCodec(0, 2, 1).Encode(0.5), 1u);
    EXPECT_EQ(GetNumberOfBitsForFixedPointCompression(0, 1, 1.0 / 255), 8);
    EXPECT_EQ(GetNumberOfBitsForFixedPointCompression(0, UINT32_MAX, 1), 32);
}

TEST(QuantisationTest, RefusesImpossibleRanges) {
    struct {
        int64_t minimum, maximum;
        double precision;
        const char* message;
    } const cases[] = {
        {3, 3, 0.1, "Range must be greater than 0, was 0"},
        {INT64_MAX, INT64_MIN, 0.1, "Range must be greater than 0, was -9223372036854775808"},
        {0, 1, 1e-10, "Too high precision (1e-10) or too high (1) to be represented within 32 bits"},
        {0, 1, -1, "Too high precision (-1) or too high (1) to be represented within 32 bits"},
        {0, 1, 2, "Too high precision (2) or too high (1) to be represented within 32 bits"},
        {0, 1, NotANumber, "Too high precision (NaN) or too high (1) to be represented within 32 bits"},
    };
    // In the second row the difference would wrap around to 1 and pass as a range, so it is held
    // at the smallest int64_t. 1 / 1e-10 needs more than 2^32 codes, and a precision of 2 leaves
    // only half a step in a range of 1.
    for (const auto& row : cases)
        EXPECT_THAT([&] { FixedPointCodec(row.minimum, row.maximum, row.precision); },
                    ThrowsMessage<ArgumentOutOfRangeException>(row.message));
}

TEST(QuantisationTest, QuaternionsAreSentAsThreeComponentsAndASign) {
    // 10 bits with a sign run from -511 to 511, and 0.5 * 511 = 255.5.
    const QuaternionCode half = QuaternionCode::Encode({0.5f, 0.5f, 0.5f, 0.5f}, 10);
    EXPECT_EQ(half.x, 256u);  // 255.5 to the even neighbour
    EXPECT_EQ(half.y, 256u);
    EXPECT_EQ(half.z, 256u);
    EXPECT_EQ(half.isNegativeW, 0u);
    EXPECT_EQ(QuaternionCode::Encode({1, 0, 0, -1.0f}, 10).z, 0x201u);  // -511 in 10 bits
    // The first component is rebuilt from the other three and the sign bit, which works only for
    // quaternions of length 1.
    EXPECT_EQ(CompressQuaternion({-1, 0, 0, 0}, 10), Quaternion(-1, 0, 0, 0));
    EXPECT_EQ(CompressQuaternion({1, 0, 0, 0}, 32), Quaternion(1, 0, 0, 0));

    const Quaternion rotation = normalize(Quaternion(-0.1f, 0.7f, -0.3f, 0.5f));
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(CompressQuaternion(rotation, 32)[i], rotation[i], 1e-6);

    // Rounding may leave a component slightly above 1. Its sign must hold.
    const float aboveOne = std::nextafter(1.0f, 2.0f);
    // Scaled by 2^31 - 1, a value above 1 would leave the range of int32_t and could come back
    // negative. The limit also keeps the rebuilt component at 0 instead of the root of a negative
    // number.
    EXPECT_EQ(CompressQuaternion({0, aboveOne, 0, 0}, 32), Quaternion(0, 1, 0, 0));
    EXPECT_EQ(CompressQuaternion({0, 0, -aboveOne, 0}, 32), Quaternion(0, 0, -1, 0));
    EXPECT_EQ(QuaternionCode::Encode({0, std::numeric_limits<float>::quiet_NaN(), 0, 0}, 32).x, 0u);

    EXPECT_THAT(
        [] {
            // One bit would leave 2^0 - 1 = 0 as the largest value, with nothing to scale by.
            CompressQuaternion({1, 0, 0, 0}, 1);
        },
        ThrowsMessage<ArgumentOutOfRangeException>("Must have at least 2 bits"));
}

}  // namespace
}  // namespace tessary
