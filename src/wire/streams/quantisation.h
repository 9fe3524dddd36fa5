#pragma once

#include <bit>
#include <cstdint>

#include "foundation/enums.h"
#include "foundation/vectors.h"

/// Quantises floats and rotations to small integers for the wire, and decodes them again. Change detection compares the
/// values as a receiver would decode them, so it ignores a change that is too small to be transmitted.
namespace tessary {

TESSARY_ENUM(FloatCompression, uint8_t, None = 0, Truncated = 1, FixedPoint = 2)

/// Describes the encoding of one float field. Create it with one of the factory functions, which validate the
/// parameters.
struct FloatMeta {
    FloatCompression Compression = FloatCompression::None;
    int32_t BitCount = 32;
    int32_t Minimum = 0, Maximum = 0;  ///< the range of a fixed-point value
    double Precision = 0;              ///< its step

    static constexpr FloatMeta NoCompression() { return {}; }
    /// The upper bits of the float's pattern, 10 to 32.
    static FloatMeta ForTruncated(int32_t bits);
    static FloatMeta ForFixedPoint(int32_t minRange, int32_t maxRange, double precision);
    static void EnsureValidTruncatedBitCount(int32_t bits);

    /// The number that travels, in BitCount bits, and the value that a receiver makes of it.
    uint32_t Encode(float value) const {
        return Compression == FloatCompression::None ? std::bit_cast<uint32_t>(value) : EncodeCompressed(value);
    }
    float Decode(uint32_t code) const {
        return Compression == FloatCompression::None ? std::bit_cast<float>(code) : DecodeCompressed(code);
    }

private:
    uint32_t EncodeCompressed(float value) const;
    float DecodeCompressed(uint32_t code) const;
};

/// The upper bits of the pattern, 10 to 32, moved down to the low end.
uint32_t TruncateFloat(float value, int32_t bits);
/// The pattern with only its upper bits, 13 to 64, in their places.
uint64_t TruncateDouble(double value, int32_t bits);
/// These codes taken as patterns: equal for two values exactly when their codes are.
float GetTruncatedFloatValue(float value, int32_t bits);
double GetTruncatedDoubleValue(double value, int32_t bits);

/// Fixed point: the codes 0 to MaxCursor, spread evenly over a range of whole numbers.
class FixedPointCodec {
public:
    /// Fails for an empty range, and when the precision asks for more codes than 32 bits hold.
    FixedPointCodec(int64_t minRange, int64_t maxRange, double precision);
    uint32_t MaxCursor() const { return maxCursor_; }
    int32_t BitCount() const { return static_cast<int32_t>(std::bit_width(maxCursor_)); }
    /// A value outside the range takes its nearest end, not-a-number the lower one.
    uint32_t Encode(double value) const;
    double Decode(uint32_t cursor) const;

private:
    double minimum_, range_;
    uint32_t maxCursor_ = 0;
};
int32_t GetNumberOfBitsForFixedPointCompression(int64_t minRange, int64_t maxRange, double precision);
/// The value that a receiver makes of this one.
double CompressFixedPoint(double value, int64_t minRange, int64_t maxRange, double precision);

/// A unit quaternion: three components as two's-complement numbers of 2 to 32 bits, and the sign of the fourth.
struct QuaternionCode {
    uint32_t x = 0, y = 0, z = 0;
    uint32_t isNegativeW = 0;

    static QuaternionCode Encode(const Quaternion& q, int32_t bitsPerComponent);
    Quaternion Decode(int32_t bitsPerComponent) const;
};
/// The rotation that a receiver makes of this one.
Quaternion CompressQuaternion(const Quaternion& q, int32_t bitsPerComponent);

}  // namespace tessary
