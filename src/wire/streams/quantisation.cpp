/*
 * Packs floating-point values and quaternions into codes of few bits and unpacks them, with some
 * loss. FloatMeta selects the scheme for a float: truncation keeps the upper bits of its binary
 * form, while fixed point counts equal steps from a minimum through FixedPointCodec. A code
 * carries neither its scheme nor its parameters, so decoding needs the same settings as encoding.
 */
#include "wire/streams/quantisation.h"

#include <cmath>

#include "foundation/errors.h"
#include "foundation/numbers.h"

namespace tessary {

// Single precision: sign and exponent make up the upper 9 bits. Double precision: 12.
constexpr int32_t MinFloatBits = 10, MinDoubleBits = 13;

FloatMeta FloatMeta::ForTruncated(int32_t bits) {
    EnsureValidTruncatedBitCount(bits);
    return {.Compression = FloatCompression::Truncated, .BitCount = bits};
}

FloatMeta FloatMeta::ForFixedPoint(int32_t minRange, int32_t maxRange, double precision) {
    return {.Compression = FloatCompression::FixedPoint,
            .BitCount = GetNumberOfBitsForFixedPointCompression(minRange, maxRange, precision),
            .Minimum = minRange,
            .Maximum = maxRange,
            .Precision = precision};
}

// Ten bits keep the sign, the exponent and one bit of the fraction; 32 bits keep everything. The
// limits also hold the shift by 32 - bits between 0 and 22.
void FloatMeta::EnsureValidTruncatedBitCount(int32_t bits) {
    if (bits < MinFloatBits)
        throw ArgumentOutOfRangeException(
            "bits", Format("Number of bits must be greater than or equal to {0}, was {1}", MinFloatBits, bits));
    if (bits > 32)
        throw ArgumentOutOfRangeException(
            "bits", Format("Number of bits must be less than or equal to {0}, was {1}", 32, bits));
}

uint32_t FloatMeta::EncodeCompressed(float value) const {
    switch (Compression) {
        case FloatCompression::Truncated:
            return TruncateFloat(value, BitCount);
        case FloatCompression::FixedPoint:
            // The codec is built anew for each value, so its range checks run each time too.
            return FixedPointCodec(Minimum, Maximum, Precision).Encode(value);
        default:
            throw ArgumentOutOfRangeException("meta", "Unsupported compression type");
    }
}

float FloatMeta::DecodeCompressed(uint32_t code) const {
    switch (Compression) {
        case FloatCompression::Truncated:
            EnsureValidTruncatedBitCount(BitCount);
            // Puts the kept bits back at the top and fills the rest with zeros. With 10 bits, 1.75
            // is sent as 255 and comes back as 1.5.
            return std::bit_cast<float>(code << (32 - BitCount));
        case FloatCompression::FixedPoint:
            return static_cast<float>(FixedPointCodec(Minimum, Maximum, Precision).Decode(code));
        default:
            throw ArgumentOutOfRangeException("meta", "Unsupported compression type");
    }
}

uint32_t TruncateFloat(float value, int32_t bits) {
    if (bits < MinFloatBits || bits > 32)
        throw ArgumentOutOfRangeException("bits", "Truncating float is possible with bit range [10, 32].");
    // The kept bits end up at the bottom of the result, where they fit a field of that many bits.
    return std::bit_cast<uint32_t>(value) >> (32 - bits);
}

uint64_t TruncateDouble(double value, int32_t bits) {
    if (bits < MinDoubleBits || bits > 64)
        throw ArgumentOutOfRangeException("bits", "Truncating double is possible with bit range [13, 64].");
    // Shifting down and back clears the low bits but leaves the others in place, so the result is
    // still the bit pattern of a double.
    return std::bit_cast<uint64_t>(value) >> (64 - bits) << (64 - bits);
}

float GetTruncatedFloatValue(float value, int32_t bits) { return std::bit_cast<float>(TruncateFloat(value, bits)); }
double GetTruncatedDoubleValue(double value, int32_t bits) {
    return std::bit_cast<double>(TruncateDouble(value, bits));
}

FixedPointCodec::FixedPointCodec(int64_t minRange, int64_t maxRange, double precision)
    : minimum_(static_cast<double>(minRange)) {
    const int64_t range = SaturateSubtract(maxRange, minRange);
    if (range < 1) throw ArgumentOutOfRangeException("range", Format("Range must be greater than 0, was {0}", range));
    range_ = static_cast<double>(range);
    const double steps = range_ / precision;
    // A precision of 0 gives infinity and NaN fails both comparisons, so the cast only sees values
    // it can represent. Rounding adjusts the real step: a range of 1 with precision 0.3 gives 3
    // steps of a third each.
    if (steps >= 0 && steps <= UINT32_MAX) maxCursor_ = static_cast<uint32_t>(std::nearbyint(steps));  // halves to even
    if (maxCursor_ == 0)
        throw ArgumentOutOfRangeException(
            "range",
            Format("Too high precision ({0}) or too high ({1}) to be represented within 32 bits", precision, range));
}

uint32_t FixedPointCodec::Encode(double value) const {
    // Without this test a large value could exceed the field: in a range of 0 to 10 with 100
    // steps, 20 would become 200, but 7 bits end at 127.
    if (value > minimum_ + range_) return maxCursor_;
    return SaturateCast<uint32_t>(std::round((value - minimum_) / range_ * maxCursor_));  // halves away from zero
}

double FixedPointCodec::Decode(uint32_t cursor) const {
    // The cast forces a floating-point division; between integers, every cursor below maxCursor_
    // would give 0.
    return static_cast<double>(cursor) / maxCursor_ * range_ + minimum_;
}

int32_t GetNumberOfBitsForFixedPointCompression(int64_t minRange, int64_t maxRange, double precision) {
    return FixedPointCodec(minRange, maxRange, precision).BitCount();
}

double CompressFixedPoint(double value, int64_t minRange, int64_t maxRange, double precision) {
    const FixedPointCodec codec(minRange, maxRange, precision);
    return codec.Decode(codec.Encode(value));
}

// Both calls need the same bit count, because the code does not store it.
Quaternion CompressQuaternion(const Quaternion& q, int32_t bitsPerComponent) {
    return QuaternionCode::Encode(q, bitsPerComponent).Decode(bitsPerComponent);
}

}  // namespace tessary
