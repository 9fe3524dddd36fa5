/*
 * Holds the slower paths behind the inline bit access: signed values, octets at odd bit positions,
 * flushing, rolling back, overflow, the last octets of the input and tag checks. The writer
 * collects the present 32-bit word in accumulator_, so Flush has to store an unfinished word and
 * Seek has to load one back. The reader must ask for the same widths in the same order, with the
 * same tag setting.
 */
#include "wire/bit_streams.h"

#include "foundation/log.h"

namespace tessary {

void OutBitStream::WriteSignedBits(int32_t value, uint32_t count) {
    const bool isNegative = value < 0;
    // Negated as unsigned, because negating the smallest int32_t would overflow. Its magnitude of
    // 2147483648 needs 32 bits, so the check below refuses it at every width.
    const uint32_t magnitude = isNegative ? 0 - static_cast<uint32_t>(value) : static_cast<uint32_t>(value);
    // A count of 0 wraps around, so one test refuses both 0 and more than 32. Passing 33 selects
    // the message about the width.
    if (count - 1 > 31) FailValue(magnitude, 33);
    CheckValue(magnitude, count - 1);
    if (isTagged_) WriteTag(DebugSerializeType::SignedBits, count);
    // For example, -5 in 4 bits becomes 1, then 101.
    Append(isNegative, 1);
    Append(magnitude, count - 1);
}

void OutBitStream::WriteBytesUnaligned(Octets octets, uint32_t bitCount) {
    if (bitCount > octets.size() * 8) throw ArgumentOutOfRangeException("bitCount", "More bits than octets hold.");
    const uint8_t* next = octets.data();
    for (; bitCount >= 8; bitCount -= 8) WriteRawBits(*next++, 8);
    // Of 11 bits, the last 3 are the top of the second octet, hence a shift by 5.
    if (bitCount > 0) WriteRawBits(*next >> (8 - bitCount), bitCount);
}

void OutBitStream::Flush() {
    // At position 37 the second word holds 5 bits: they move to the top of the word, and one octet
    // is stored. Storing whole words could run past the capacity. The accumulator stays unchanged,
    // so writing can continue.
    uint8_t* const word = start_ + position_ / 32 * 4;
    const uint32_t octetCount = (position_ % 32 + 7) / 8;
    const auto bits = static_cast<uint32_t>(accumulator_ << (32 - position_ % 32));
    for (uint32_t i = 0; i < octetCount; ++i) word[i] = static_cast<uint8_t>(bits >> (24 - 8 * i));
    octets_.Seek(static_cast<uint32_t>(word + octetCount - octets_.Memory().data()));
}

void OutBitStream::Seek(uint32_t position) {
    if (position > position_) throw ArgumentOutOfRangeException("position", "Can't seek forwards.");
    if (position == position_) return;
    // The target word may exist only in the accumulator, so it is stored before its leading bits
    // are read back. The octet stream keeps the old end until the next Flush.
    Flush();
    const Octets word(start_ + position / 32 * 4, (position % 32 + 7) / 8);
    accumulator_ = InBitStream(word, 32).ReadRawBits(position % 32);
    position_ = position;
    limit_ = capacity_;
    overflow_ = 0;
}

void OutBitStream::CountOverflow(uint32_t count) {
    // The first write that fails counts only what was lacking, later ones count in full. With 5
    // bits left, writes of 8 and 4 bits give 3 + 4 = 7.
    overflow_ += limit_ == capacity_ ? count - RemainingBitCount() : count;
    limit_ = position_;
}

void OutBitStream::FailValue(uint32_t value, uint32_t count) {
    if (count < 32)
        throw Exception(Format("insufficient bits ({0}) for value ({1}), max value is {2}", count, value,
                               (uint64_t{1} << count) - 1));
    throw Exception(Format("Max {0} bits to write ", 32));
}

uint32_t InBitStream::ReadNearEnd(uint32_t count) {
    if (count > 32) throw Exception("Max 32 bits to read");
    const uint64_t octetBits = uint64_t{octetCount_} * 8;
    if (position_ + uint64_t{count} > octetBits) throw EndOfStreamException(count, octetBits - position_);
    if (position_ + uint64_t{count} > bitSize_) {
        Log::GetLogger<InBitStream>().Warning(Warning::InBitStreamEOS,
                                              {{"position", position_}, {"bitsToRead", count}, {"bitSize", bitSize_}});
        throw EndOfStreamException(Format("Position:{0} bitsToRead:{1} bitSize:{2}", position_, count, bitSize_));
    }
    // Collects the octets that cover the field, at most five. For 6 bits at position 13, these are
    // octets 1 and 2; the shift by 5 drops the bits from 19 on, and the mask drops those before
    // 13.
    uint64_t word = 0;
    const uint32_t end = position_ + count;
    for (uint32_t octet = position_ / 8; octet * 8 < end; ++octet) word = word << 8 | data_[octet];
    position_ = end;
    return static_cast<uint32_t>(word >> ((8 - end % 8) % 8) & ((uint64_t{1} << count) - 1));
}

int32_t InBitStream::ReadSignedBits(uint32_t count) {
    if (count - 1 > 31) throw Exception("Max 32 bits to read");
    if (isTagged_) CheckTag(DebugSerializeType::SignedBits, count);
    const bool isNegative = ReadRawBits(1) != 0;
    // At most 31 bits, so neither the cast nor the negation can overflow.
    const auto magnitude = static_cast<int32_t>(ReadRawBits(count - 1));
    return isNegative ? -magnitude : magnitude;
}

void InBitStream::ReadBytesUnaligned(std::span<uint8_t> buffer, uint32_t bitCount) {
    if (bitCount > buffer.size() * 8) throw ArgumentOutOfRangeException("bitCount", "More bits than octets hold.");
    uint8_t* next = buffer.data();
    for (; bitCount >= 8; bitCount -= 8) *next++ = static_cast<uint8_t>(ReadRawBits(8));
    // The remaining bits go to the top of the octet, and its low bits become zero.
    if (bitCount > 0) *next = static_cast<uint8_t>(ReadRawBits(bitCount) << (8 - bitCount));
}

void InBitStream::CheckTag(DebugSerializeType type, uint32_t count) {
    const uint32_t position = position_;
    // Read raw, because ReadBits would look for a tag in front of the tag.
    const auto receivedType = static_cast<DebugSerializeType>(ReadRawBits(DebugTypeBitCount));
    const uint32_t receivedCount = ReadRawBits(DebugBitCountBitCount);
    if (receivedCount != count)
        throw Exception(Format("Expected type {0} bitcount {1} received type {2} {3} at pos: {4}", type, count,
                               receivedType, receivedCount, position));
    if (receivedType != type)
        throw Exception(Format("Expected type {0} received {1} at pos: {2}", type, receivedType, position));
}

}  // namespace tessary
