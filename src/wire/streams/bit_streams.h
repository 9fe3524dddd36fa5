#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "foundation/errors.h"
#include "wire/streams/octet_streams.h"

/// Bit streams on top of octet streams, most significant bit first. Packets carry thousands of small fields, so both
/// classes are final and inline. In a tagged stream, each typed value is preceded by its type and width, so that the
/// reader detects a layout mismatch immediately. Raw bits have no tag.
namespace tessary {

TESSARY_ENUM(DebugSerializeType, uint8_t, SignedBits = 0, UnsignedBits = 1, Int64 = 2, Uint64 = 3)
constexpr uint32_t debugTypeBitCount = 3, debugBitCountBitCount = 7;
/// Returns the size in bits of the tags of this number of writes.
constexpr uint32_t DebugBitsSize(uint32_t writes) { return writes * (debugTypeBitCount + debugBitCountBitCount); }

/// One of several values that are written or read together.
template <class T>
struct BitField {
    T& value;
    uint32_t count;
};
template <class T>
BitField(T&, uint32_t) -> BitField<T>;  // Clang 16, which runs the lint, cannot deduce it

class InBitStream;

/// Writes bits, starting at the current position of an octet stream. A full packet never makes it throw: it counts the
/// bits that did not fit, and the caller rolls back with Seek.
class OutBitStream final {
public:
    explicit OutBitStream(OutOctetStream& octets, bool isTagged = false)
        : octets_(octets),
          start_(octets.Memory().data() + octets.Position()),
          capacity_(octets.RemainingOctetCount() * 8),
          fastEnd_(isTagged || capacity_ < 64 ? 0 : capacity_ - 56),
          isTagged_(isTagged) {}
    OutBitStream(const OutBitStream&) = delete;
    OutBitStream& operator=(const OutBitStream&) = delete;

    /// Appends a value that must fit into 0 to 32 bits.
    void WriteBits(uint32_t value, uint32_t count) {
        CheckValue(value, count);
        if (position_ >= fastEnd_) [[unlikely]]
            return WriteSlowly(value, count);
        Append(value, count);
    }
    void WriteRawBits(uint32_t value, uint32_t count) {
        CheckValue(value, count);
        Append(value, count);
    }
    /// Writes each value like WriteBits, but mostly all at once. Together they have at most 32 bits.
    template <class... T>
    void Transfer(BitField<T>... fields) {
        if (position_ >= fastEnd_) [[unlikely]] {
            (WriteBits(static_cast<uint32_t>(fields.value), fields.count), ...);
            return;
        }
        (CheckValue(static_cast<uint32_t>(fields.value), fields.count), ...);
        uint64_t values = 0;
        ((values = values << fields.count | static_cast<uint32_t>(fields.value)), ...);
        Append(static_cast<uint32_t>(values), (fields.count + ...));
    }
    void WriteUint8(uint8_t value) { WriteBits(value, 8); }
    void WriteUint16(uint16_t value) { WriteBits(value, 16); }
    void WriteInt16(int16_t value) { WriteSignedBits(value, 16); }
    void WriteUint32(uint32_t value) { WriteBits(value, 32); }
    /// Writes the high half first.
    void WriteUint64(uint64_t value) {
        if (isTagged_) [[unlikely]]
            WriteTag(DebugSerializeType::Uint64, 64);
        Append(static_cast<uint32_t>(value >> 32), 32);
        Append(static_cast<uint32_t>(value), 32);
    }
    /// Writes a sign bit, 1 for a negative value, then the magnitude in the other bits.
    void WriteSignedBits(int32_t value, uint32_t count);
    /// Writes whole octets, then the high bits of the next one, without tags.
    void WriteBytesUnaligned(Octets octets, uint32_t bitCount);
    /// Copies the next bits of a reader, without tags.
    void WriteFromStream(InBitStream& in, uint32_t bitCount);

    /// Moves the octet stream past the last octet, which is padded with zero bits. Must be called after the last field.
    void Flush() { octets_.Seek(static_cast<uint32_t>(start_ - octets_.Memory().data()) + (position_ + 7) / 8); }
    /// Returns to an earlier position. Discards everything that was written after it, and the overflow. Seeking to the
    /// current position changes nothing.
    void Seek(uint32_t position);

    /// Whether nothing more fits. Once a write did not fit, all later ones are dropped too, until a Seek.
    bool IsFull() const { return position_ == capacity_ || overflow_ > 0; }
    uint32_t Position() const { return position_; }  ///< bits written
    uint32_t RemainingBitCount() const { return capacity_ - position_; }
    uint32_t OverflowBitCount() const { return overflow_; }  ///< bits that did not fit
    bool IsTagged() const { return isTagged_; }

private:
    static void CheckValue(uint32_t value, uint32_t count) {
        if (count > 32 || uint64_t{value} >> count != 0) [[unlikely]]
            FailValue(value, count);
    }
    /// Everything up to the position is always in memory, and the remaining bits of the last octet are zero.
    void Append(uint32_t value, uint32_t count) {
        if (position_ >= fastEnd_) [[unlikely]]
            return AppendNearEnd(value, count);
        const uint64_t bits = Accumulate(value, count);
        std::memcpy(start_ + position_ / 8, &bits, 8);
        position_ += count;
    }
    /// Returns the octets to store at the position, including the bits that are already there.
    uint64_t Accumulate(uint32_t value, uint32_t count) {
        accumulator_ = accumulator_ << count | value;
        return __builtin_bswap64(accumulator_ << 1 << (63 - (position_ % 8 + count)));
    }
    // These are rarely called. They are not inline, so that the functions above are small enough to be inlined.
    /// Writes a value near the end or in a tagged stream.
    void WriteSlowly(uint32_t value, uint32_t count);
    /// Stores only the octets that the value touches. If it does not fit, adds its size to the overflow.
    void AppendNearEnd(uint32_t value, uint32_t count);
    void WriteTag(DebugSerializeType type, uint32_t count);
    [[noreturn]] static void FailValue(uint32_t value, uint32_t count);

    OutOctetStream& octets_;
    uint8_t* start_;
    uint64_t accumulator_ = 0;  // its low bits are the last ones written, at least those of an unfinished octet
    uint32_t position_ = 0;
    uint32_t capacity_;
    uint32_t fastEnd_;  // before it, any value fits, and 8 octets can be stored at once; 0 for a tagged stream
    uint32_t overflow_ = 0;
    bool isTagged_;
};

/// Reads bits from the current position of an octet stream to its end. Reading past the end throws.
class InBitStream final {
public:
    explicit InBitStream(const InOctetStream& octets, bool isTagged = false)
        : InBitStream(octets.GetOffsetBuffer(), static_cast<uint32_t>(octets.RemainingOctetCount() * 8), isTagged) {}
    InBitStream(Octets octets, uint32_t bitSize, bool isTagged = false)
        : data_(octets.data()),
          octetCount_(static_cast<uint32_t>(octets.size())),
          bitSize_(bitSize),
          fastEnd_(isTagged ? 0 : FastEnd(octets.size(), bitSize)),
          isTagged_(isTagged) {}

    /// Reads the next 0 to 32 bits. The first one is the most significant.
    uint32_t ReadBits(uint32_t count) {
        if (position_ >= fastEnd_ && isTagged_) [[unlikely]]
            SkipTag(DebugSerializeType::UnsignedBits, count);
        return ReadRawBits(count);
    }
    uint32_t ReadRawBits(uint32_t count) {
        const uint32_t position = position_;
        if (count > 32 || position >= fastEnd_) [[unlikely]] {
            const uint32_t value = ReadNearEnd(Data(), bitSize_, position, count);
            position_ += count;
            return value;
        }
        position_ += count;
        uint64_t word;
        std::memcpy(&word, data_ + position / 8, 8);
        word = __builtin_bswap64(word) << (position % 8);
        return static_cast<uint32_t>(word >> 32 >> (32 - count));
    }
    /// Reads what OutBitStream::Transfer has written.
    template <class... T>
    void Transfer(BitField<T>... fields) {
        if (position_ >= fastEnd_) [[unlikely]] {
            ((fields.value = static_cast<T>(ReadBits(fields.count))), ...);
            return;
        }
        uint32_t rest = (fields.count + ...);
        const uint64_t values = ReadRawBits(rest);
        ((rest -= fields.count, fields.value = static_cast<T>(values >> rest & ((uint64_t{1} << fields.count) - 1))),
         ...);
    }
    uint8_t ReadUint8() { return static_cast<uint8_t>(ReadBits(8)); }
    uint16_t ReadUint16() { return static_cast<uint16_t>(ReadBits(16)); }
    int16_t ReadInt16() { return static_cast<int16_t>(ReadSignedBits(16)); }
    uint32_t ReadUint32() { return ReadBits(32); }
    uint64_t ReadUint64() {
        if (isTagged_) [[unlikely]]
            SkipTag(DebugSerializeType::Uint64, 64);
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
    /// Returns the position before which 32 bits are available, and 8 octets can be loaded at once.
    static uint32_t FastEnd(size_t octetCount, uint32_t bitSize) {
        return octetCount < 8 || bitSize < 32 ? 0 : std::min(static_cast<uint32_t>(octetCount - 7) * 8, bitSize - 31);
    }
    Octets Data() const { return {data_, octetCount_}; }
    void SkipTag(DebugSerializeType type, uint32_t count) {
        CheckTag(Data(), bitSize_, position_, type, count);
        position_ += DebugBitsSize(1);
    }
    // These are static, so that the compiler can keep a stream on the stack in registers.
    /// Reads near the end, where 8 octets cannot be loaded at once. Throws if the read is invalid.
    static uint32_t ReadNearEnd(Octets data, uint32_t bitSize, uint32_t position, uint32_t count);
    static void CheckTag(Octets data, uint32_t bitSize, uint32_t position, DebugSerializeType type, uint32_t count);

    const uint8_t* data_;
    uint32_t octetCount_;
    uint32_t bitSize_;
    uint32_t fastEnd_;
    uint32_t position_ = 0;
    bool isTagged_;
};

}  // namespace tessary
