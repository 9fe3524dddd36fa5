#include "core/payload/run_length.h"

#include <cstdlib>

namespace tessary {
namespace {

/// Values up to `max` are written with `bits` bits. A prefix selects the width: one 1 for each smaller width, then a 0.
struct Width {
    uint32_t max;
    uint32_t bits;
};
constexpr Width widths[] = {{7, 3}, {255, 8}, {65534, 16}};

}  // namespace

void WriteRle(OutBitStream& stream, uint32_t value) {
    constexpr uint32_t end = 0;
    for (const Width& width : widths) {
        if (value <= width.max) return stream.Transfer(BitField{end, 1}, BitField{value, width.bits});
        stream.WriteBits(1, 1);
    }
}

uint32_t ReadRle(InBitStream& stream) {
    for (const Width& width : widths)
        if (stream.ReadBits(1) == 0) return stream.ReadBits(width.bits);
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
