#pragma once

#include <cstdint>

#include "wire/streams/bit_streams.h"

/// A variable-length code for small numbers. Entity indices, message ids and frames are sent as deltas in this code.
namespace tessary {

/// A value above 65534 is written as the end mark, which reads as 65535.
constexpr uint32_t runLengthEndMark = 65535;

void WriteRle(OutBitStream& stream, uint32_t value);
uint32_t ReadRle(InBitStream& stream);

/// Writes the sign first, 1 for negative, then the magnitude. Used for frames.
void WriteRleSigned(OutBitStream& stream, int32_t value);
int32_t ReadRleSigned(InBitStream& stream);

/// Writes the magnitude first, then 1 for zero or positive, so that an end mark can replace the magnitude. Used for
/// entity indices and message ids.
void WriteDelta(OutBitStream& stream, int32_t delta);

}  // namespace tessary
