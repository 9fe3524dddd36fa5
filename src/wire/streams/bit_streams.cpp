/*
 * Holds the less frequent paths of the bit streams: signed values, bulk copies, seeking, tags,
 * errors and access close to the end of the buffer. The inline functions in the header handle a
 * position before the fast end and come here otherwise. The writer drops and counts what does not
 * fit, while the reader throws. Both sides must use the same widths and order, which tagged
 * streams verify on each typed read.
 */
#include "wire/streams/bit_streams.h"

#include "foundation/log/log.h"

namespace tessary {

void OutBitStream::WriteSignedBits(int32_t value, uint32_t count) {
    const bool isNegative = value < 0;
    // Negating as unsigned is defined even for the smallest int32_t. Its magnitude, 2 to the power
    // of 31, needs 32 bits, so the check below rejects it at any width.
    const uint32_t magnitude = isNegative ? 0 - static_cast<uint32_t>(value) : static_cast<uint32_t>(value);
    // A count of 0 wraps around and fails here too. The 33 selects the message about the width in
    // FailValue. A valid example is -5 in 4 bits, written as 1 and then 101.
    if (count - 1 > 31) FailValue(magnitude, 33);
    CheckValue(magnitude, count - 1);
    if (isTagged_) WriteTag(DebugSerializeType::SignedBits, count);
    Append(isNegative, 1);
    Append(magnitude, count - 1);
}

void OutBitStream::WriteBytesUnaligned(Octets octets, uint32_t bitCount) {
    if (bitCount > octets.size() * 8) throw ArgumentOutOfRangeException("bitCount", "The buffer is too small.");
    const uint8_t* next = octets.data();
    for (; bitCount >= 8; bitCount -= 8) WriteRawBits(*next++, 8);
    // Takes the high bits of the last octet: of 11 bits, 8 come from the first octet and 3 from
    // the second, shifted right by 5.
    if (bitCount > 0) WriteRawBits(*next >> (8 - bitCount), bitCount);
}

void OutBitStream::WriteFromStream(InBitStream& in, uint32_t bitCount) {
    for (; bitCount >= 32; bitCount -= 32) WriteRawBits(in.ReadRawBits(32), 32);
    if (bitCount > 0) WriteRawBits(in.ReadRawBits(bitCount), bitCount);
}

void OutBitStream::Seek(uint32_t position) {
    if (position > position_) throw ArgumentOutOfRangeException("position", "Can't seek forwards.");
    if (position == position_) return;
    // Reloads the bits of the unfinished octet, which the next Append stores again. At position
    // 13, octet 1 is shifted right by 3 to keep its 5 written bits; at a multiple of 8 the result
    // is 0.
    accumulator_ = start_[position / 8] >> (8 - position % 8);
    position_ = position;
    overflow_ = 0;
    Append(0, 0);  // clears the rest of the last octet
}

void OutBitStream::WriteSlowly(uint32_t value, uint32_t count) {
    if (isTagged_) WriteTag(DebugSerializeType::UnsignedBits, count);
    Append(value, count);
}

void OutBitStream::AppendNearEnd(uint32_t value, uint32_t count) {
    // A value is never stored in part. With 10 bits left, a 16-bit write adds 6 to the overflow,
    // and an 8-bit write after it adds all 8, giving 14.
    if (overflow_ > 0 || count > RemainingBitCount()) {
        overflow_ += overflow_ > 0 ? count : count - RemainingBitCount();
        return;
    }
    const uint64_t bits = Accumulate(value, count);
    // Storing 8 octets could run past the end here. With 5 bits used in the current octet, a 6-bit
    // value touches 2 octets.
    std::memcpy(start_ + position_ / 8, &bits, (position_ % 8 + count + 7) / 8);
    position_ += count;
}

void OutBitStream::WriteTag(DebugSerializeType type, uint32_t count) {
    // The type occupies the upper 3 bits and the width the lower 7, so an unsigned value of 8 bits
    // has the tag 1 * 128 + 8 = 136.
    Append(static_cast<uint32_t>(type) << debugBitCountBitCount | count, DebugBitsSize(1));
}

void OutBitStream::FailValue(uint32_t value, uint32_t count) {
    if (count < 32)
        throw Exception(Format("insufficient bits ({0}) for value ({1}), max value is {2}", count, value,
                               (uint64_t{1} << count) - 1));
    throw Exception(Format("Max {0} bits to write ", 32));
}

uint32_t InBitStream::ReadNearEnd(Octets data, uint32_t bitSize, uint32_t position, uint32_t count) {
    const uint64_t end = uint64_t{position} + count, octetBits = uint64_t{data.size()} * 8;
    if (count > 32) throw Exception("Max 32 bits to read");
    if (end > octetBits) throw EndOfStreamException(count, static_cast<int64_t>(octetBits - position));
    // The bit size may end before the octets do, so it is a separate limit.
    if (end > bitSize) {
        Log::GetLogger<InBitStream>().Warning(Warning::InBitStreamEOS,
                                              {{"position", position}, {"bitsToRead", count}, {"bitSize", bitSize}});
        throw EndOfStreamException(Format("Position:{0} bitsToRead:{1} bitSize:{2}", position, count, bitSize));
    }
    uint64_t word = 0;
    // Loads only the octets that contain requested bits, at most 5. For 5 bits at position 6, the
    // end is 11: octets 0 and 1 are loaded, shifted right by 5 and masked with 31.
    for (uint64_t octet = position / 8; octet * 8 < end; ++octet) word = word << 8 | data[octet];
    return static_cast<uint32_t>(word >> ((8 - end % 8) % 8) & ((uint64_t{1} << count) - 1));
}

int32_t InBitStream::ReadSignedBits(uint32_t count) {
    if (count - 1 > 31) throw Exception("Max 32 bits to read");
    if (isTagged_) SkipTag(DebugSerializeType::SignedBits, count);
    const bool isNegative = ReadRawBits(1) != 0;
    // At most 31 bits, so neither the cast nor the negation can overflow.
    const auto magnitude = static_cast<int32_t>(ReadRawBits(count - 1));
    return isNegative ? -magnitude : magnitude;
}

void InBitStream::ReadBytesUnaligned(std::span<uint8_t> buffer, uint32_t bitCount) {
    if (bitCount > buffer.size() * 8) throw ArgumentOutOfRangeException("bitCount", "The buffer is too small.");
    uint8_t* next = buffer.data();
    for (; bitCount >= 8; bitCount -= 8) *next++ = static_cast<uint8_t>(ReadRawBits(8));
    // Aligns the last bits to the top of the octet, as WriteBytesUnaligned expects them. The low
    // bits become zero.
    if (bitCount > 0) *next = static_cast<uint8_t>(ReadRawBits(bitCount) << (8 - bitCount));
}

// Leaves the position alone; SkipTag advances it only after this check has passed.
void InBitStream::CheckTag(Octets data, uint32_t bitSize, uint32_t position, DebugSerializeType type, uint32_t count) {
    const uint32_t tag = ReadNearEnd(data, bitSize, position, DebugBitsSize(1));
    const auto receivedType = static_cast<DebugSerializeType>(tag >> debugBitCountBitCount);
    const uint32_t receivedCount = tag & ((1 << debugBitCountBitCount) - 1);
    if (receivedCount != count)
        throw Exception(Format("Expected type {0} bitcount {1} received type {2} {3} at pos: {4}", type, count,
                               receivedType, receivedCount, position));
    if (receivedType != type)
        throw Exception(Format("Expected type {0} received {1} at pos: {2}", type, receivedType, position));
}

}  // namespace tessary
