#pragma once

#include <bit>
#include <cstdint>

#include "foundation/errors.h"
#include "wire/octet_streams.h"

/// Bit strings over octet streams, most significant bit first. Packets carry thousands of small fields, so both classes
/// are final and inline. With tags, each typed value is preceded by its kind and width, which makes a reader notice at
/// once that it has lost the layout; raw bits carry no tag.
namespace tessary {

TESSARY_ENUM(DebugSerializeType, uint8_t, SignedBits = 0, UnsignedBits = 1, Int64 = 2, Uint64 = 3)
constexpr uint32_t DebugTypeBitCount = 3, DebugBitCountBitCount = 7;
/// Bits that the tags of so many writes take.
constexpr uint32_t DebugBitsSize(uint32_t writes) {
    return writes * (DebugTypeBitCount + DebugBitCountBitCount);
}

/// Writes bits behind the present position of an octet stream. It never fails because a packet is full: it counts what
/// did not fit, and the writer above rolls back with Seek.
class OutBitStream final {
public:
    explicit OutBitStream(OutOctetStream& octets, bool isTagged = false)
        : octets_(octets),
          start_(octets.Memory().data() + octets.Position()),
          capacity_(octets.RemainingOctetCount() * 8),
          limit_(capacity_),
          isTagged_(isTagged) {}
    OutBitStream(const OutBitStream&) = delete;
    OutBitStream& operator=(const OutBitStream&) = delete;

    /// Appends a value that must fit into 0 to 32 bits.
    void WriteBits(uint32_t value, uint32_t count) {
        CheckValue(value, count);
        if (isTagged_) [[unlikely]]
            WriteTag(DebugSerializeType::UnsignedBits, count);
        Append(value, count);
    }
    void WriteRawBits(uint32_t value, uint32_t count) {
        CheckValue(value, count);
        Append(value, count);
    }
    void WriteUint8(uint8_t value) { WriteBits(value, 8); }
    void WriteUint16(uint16_t value) { WriteBits(value, 16); }
    void WriteUint32(uint32_t value) { WriteBits(value, 32); }
    /// The high half first.
    void WriteUint64(uint64_t value) {
        if (isTagged_) [[unlikely]]
            WriteTag(DebugSerializeType::Uint64, 64);
        Append(static_cast<uint32_t>(value >> 32), 32);
        Append(static_cast<uint32_t>(value), 32);
    }
    /// A sign bit, 1 for a negative value, then the magnitude in the other bits.
    void WriteSignedBits(int32_t value, uint32_t count);
    /// Whole octets, then the high bits of the next one. Untagged.
    void WriteBytesUnaligned(Octets octets, uint32_t bitCount);

    /// Brings everything to the octet stream, the last octet filled up with zero bits. Needed after the last field.
    void Flush();
    /// Back to an earlier position; what was written behind it is gone, and so is the overflow.
    void Seek(uint32_t position);

    /// Nothing more fits. Once a write did not fit, all later ones are dropped too, until a Seek.
    bool IsFull() const { return position_ == limit_; }
    uint32_t Position() const { return position_; }  ///< bits accepted
    uint32_t RemainingBitCount() const { return capacity_ - position_; }
    uint32_t OverflowBitCount() const { return overflow_; }  ///< bits asked for but not written
    bool IsTagged() const { return isTagged_; }

private:
    static void CheckValue(uint32_t value, uint32_t count) {
        if (count > 32 || uint64_t{value} >> count != 0) [[unlikely]]
            FailValue(value, count);
    }
    void Append(uint32_t value, uint32_t count) {
        if (count > limit_ - position_) [[unlikely]]
            return CountOverflow(count);
        const uint32_t occupied = position_ % 32 + count;
        accumulator_ = accumulator_ << count | value;
        if (occupied >= 32) {
            const uint32_t word = __builtin_bswap32(static_cast<uint32_t>(accumulator_ >> (occupied - 32)));
            std::memcpy(start_ + position_ / 32 * 4, &word, 4);
        }
        position_ += count;
    }
    void WriteTag(DebugSerializeType type, uint32_t count) {
        Append(static_cast<uint32_t>(type), DebugTypeBitCount);
        Append(count, DebugBitCountBitCount);
    }
    void CountOverflow(uint32_t count);
    [[noreturn]] static void FailValue(uint32_t value, uint32_t count);

    OutOctetStream& octets_;
    uint8_t* start_;
    uint64_t accumulator_ = 0;  // its low bits are those of the present 32-bit word, which is not stored yet
    uint32_t position_ = 0;
    uint32_t capacity_;
    uint32_t limit_;  // the capacity, or the position at which a write first did not fit
    uint32_t overflow_ = 0;
    bool isTagged_;
};

/// Reads bits from the present position of an octet stream to its end. Reading beyond the end throws.
class InBitStream final {
public:
    explicit InBitStream(const InOctetStream& octets, bool isTagged = false)
        : InBitStream(octets.GetOffsetBuffer(), static_cast<uint32_t>(octets.RemainingOctetCount() * 8), isTagged) {}
    InBitStream(Octets octets, uint32_t bitSize, bool isTagged = false)
        : data_(octets.data()),
          octetCount_(static_cast<uint32_t>(octets.size())),
          bitSize_(bitSize),
          isTagged_(isTagged) {}

    /// The next 0 to 32 bits, the first one most significant.
    uint32_t ReadBits(uint32_t count) {
        if (isTagged_) [[unlikely]]
            CheckTag(DebugSerializeType::UnsignedBits, count);
        return ReadRawBits(count);
    }
    uint32_t ReadRawBits(uint32_t count) {
        if (count > 32 || uint64_t{position_} + count > bitSize_ || position_ / 8 + 8 > octetCount_) [[unlikely]]
            return ReadNearEnd(count);
        uint64_t word;
        std::memcpy(&word, data_ + position_ / 8, 8);
        word = __builtin_bswap64(word) << (position_ % 8);
        position_ += count;
        return static_cast<uint32_t>(word >> 32 >> (32 - count));
    }
    uint8_t ReadUint8() { return static_cast<uint8_t>(ReadBits(8)); }
    uint16_t ReadUint16() { return static_cast<uint16_t>(ReadBits(16)); }
    uint32_t ReadUint32() { return ReadBits(32); }
    uint64_t ReadUint64() {
        if (isTagged_) [[unlikely]]
            CheckTag(DebugSerializeType::Uint64, 64);
        const uint64_t high = ReadRawBits(32);
        return high << 32 | ReadRawBits(32);
    }
    int32_t ReadSignedBits(uint32_t count);
    void ReadBytesUnaligned(std::span<uint8_t> buffer, uint32_t bitCount);

    uint32_t RemainingBits() const { return bitSize_ - position_; }
    bool IsEof() const { return position_ == bitSize_; }
    uint32_t Position() const { return position_; }
    bool IsTagged() const { return isTagged_; }

private:
    /// The last octets, where no eight can be fetched at once, and all failures.
    uint32_t ReadNearEnd(uint32_t count);
    void CheckTag(DebugSerializeType type, uint32_t count);

    const uint8_t* data_;
    uint32_t octetCount_;
    uint32_t bitSize_;
    uint32_t position_ = 0;
    bool isTagged_;
};

}  // namespace tessary
