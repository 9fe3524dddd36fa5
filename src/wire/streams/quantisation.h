#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "foundation/enums.h"
#include "foundation/errors.h"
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
    double Precision = 0;              ///< the step size of a fixed-point value

    static constexpr FloatMeta NoCompression() { return {}; }
    /// Keeps the upper bits of the float's bit pattern, 10 to 32.
    static FloatMeta ForTruncated(int32_t bits);
    static FloatMeta ForFixedPoint(int32_t minRange, int32_t maxRange, double precision);
    static void EnsureValidTruncatedBitCount(int32_t bits);

    /// These convert a value to the number that is sent, which has BitCount bits, and back.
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

/// Returns the upper 10 to 32 bits of the bit pattern, shifted to the low end.
uint32_t TruncateFloat(float value, int32_t bits);
/// Returns the bit pattern with only its upper 13 to 64 bits. The others are zero.
uint64_t TruncateDouble(double value, int32_t bits);
/// These return the truncated bits as floating-point values, so that two values can be compared as they are sent.
float GetTruncatedFloatValue(float value, int32_t bits);
double GetTruncatedDoubleValue(double value, int32_t bits);

/// Encodes fixed-point values: the codes 0 to MaxCursor are spread evenly over a range with integer limits.
class FixedPointCodec {
public:
    /// Throws if the range is empty, or if the precision requires more than 32 bits.
    FixedPointCodec(int64_t minRange, int64_t maxRange, double precision);
    uint32_t MaxCursor() const { return maxCursor_; }
    int32_t BitCount() const { return static_cast<int32_t>(std::bit_width(maxCursor_)); }
    /// Encodes a value outside the range as the nearest limit, and not-a-number as the lower one.
    uint32_t Encode(double value) const;
    double Decode(uint32_t cursor) const;

private:
    double minimum_, range_;
    uint32_t maxCursor_ = 0;
};
int32_t GetNumberOfBitsForFixedPointCompression(int64_t minRange, int64_t maxRange, double precision);
/// Returns the value as a receiver decodes it.
double CompressFixedPoint(double value, int64_t minRange, int64_t maxRange, double precision);

/// A unit quaternion: three components as two's-complement numbers of 2 to 32 bits, and the sign of the fourth.
struct QuaternionCode {
    uint32_t x = 0, y = 0, z = 0;
    uint32_t isNegativeW = 0;

    static QuaternionCode Encode(const Quaternion& q, int32_t bitsPerComponent);
    Quaternion Decode(int32_t bitsPerComponent) const;
};
/// Returns the rotation as a receiver decodes it.
Quaternion CompressQuaternion(const Quaternion& q, int32_t bitsPerComponent);

/// Returns the code of 1. The code of -1 is its negative, so the lowest code is unused.
inline double QuaternionScale(int32_t bitsPerComponent) {
    if (bitsPerComponent < 2) throw ArgumentOutOfRangeException("bitsPerComponent", "Must have at least 2 bits");
    if (bitsPerComponent > 32) throw ArgumentOutOfRangeException("bitsPerComponent", "Must have at most 32 bits");
    return static_cast<double>((uint64_t{1} << (bitsPerComponent - 1)) - 1);
}

inline QuaternionCode QuaternionCode::Encode(const Quaternion& q, int32_t bitsPerComponent) {
    // A double this large has no bits for a fraction. Adding it rounds, halves to even, and leaves the integer in the
    // low bits, in two's complement. This is much faster than a library call.
    constexpr double rounding = 0x1.8p52;
    const double scale = QuaternionScale(bitsPerComponent);
    const uint32_t mask = UINT32_MAX >> (32 - bitsPerComponent);
    auto encode = [&](float component) {
        // Rounding may have pushed a component slightly above 1, and its code must not reach the sign bit.
        const double code = scale * std::clamp(component, -1.0f, 1.0f);
        return static_cast<uint32_t>(std::bit_cast<uint64_t>(code + rounding)) & mask;
    };
    return {encode(q.x), encode(q.y), encode(q.z), q.w < 0};
}

inline Quaternion QuaternionCode::Decode(int32_t bitsPerComponent) const {
    const double scale = QuaternionScale(bitsPerComponent);
    const int32_t unused = 32 - bitsPerComponent;
    auto decode = [&](uint32_t code) { return (static_cast<int32_t>(code << unused) >> unused) / scale; };
    const double dx = decode(x), dy = decode(y), dz = decode(z);
    const double square = dx * dx + dy * dy + dz * dz;
    auto rotation = [&](double dw, double factor) {
        return Quaternion(static_cast<float>(dw), static_cast<float>(dx * factor), static_cast<float>(dy * factor),
                          static_cast<float>(dz * factor));
    };
    if (square >= 1) return rotation(0, 1 / std::sqrt(square));
    const double dw = std::sqrt(1 - square);
    return rotation(isNegativeW ? -dw : dw, 1);
}

}  // namespace tessary
