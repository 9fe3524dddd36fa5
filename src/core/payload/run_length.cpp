/*
 * Encodes numbers with a prefix of up to three bits that selects the length, so that small ones
 * stay short; the signed and delta forms add one bit before or after the code.
 */
#include "core/payload/run_length.h"

#include <cstdlib>

namespace tessary {

// Costs 4 bits up to 7, 10 up to 255 and 19 up to 65534. Above that, three 1 bits stand alone and
// the value itself is lost.
void WriteRle(OutBitStream& stream, uint32_t value) {
    constexpr bool more = true, end = false;
    if (value <= 7) return stream.Transfer(BitField{end, 1}, BitField{value, 3});
    if (value <= 255) return stream.Transfer(BitField{more, 1}, BitField{end, 1}, BitField{value, 8});
    if (value <= 65534)
        return stream.Transfer(BitField{more, 1}, BitField{more, 1}, BitField{end, 1}, BitField{value, 16});
    stream.Transfer(BitField{more, 1}, BitField{more, 1}, BitField{more, 1});
}

uint32_t ReadRle(InBitStream& stream) {
    if (stream.ReadBits(1) == 0) return stream.ReadBits(3);
    if (stream.ReadBits(1) == 0) return stream.ReadBits(8);
    if (stream.ReadBits(1) == 0) return stream.ReadBits(16);
    return runLengthEndMark;
}

void WriteRleSigned(OutBitStream& stream, int32_t value) {
    stream.WriteBits(value < 0, 1);
    WriteRle(stream, static_cast<uint32_t>(std::abs(value)));
}

int32_t ReadRleSigned(InBitStream& stream) {
    const bool isNegative = stream.ReadBits(1) != 0;
    const auto magnitude = static_cast<int32_t>(ReadRle(stream));
    return isNegative ? -magnitude : magnitude;
}

void WriteDelta(OutBitStream& stream, int32_t delta) {
    WriteRle(stream, static_cast<uint32_t>(std::abs(delta)));
    stream.WriteBits(delta >= 0, 1);
}

}  // namespace tessary
