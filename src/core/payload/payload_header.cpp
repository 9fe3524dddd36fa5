/*
 * Writes and reads the octets before the bit-packed part: a flags octet and the frame, 9 octets in
 * all. Only Read deals with the server's command, whose octet and optional factor come first and
 * must be consumed before the flags.
 */
#include "core/payload/payload_header.h"

#include "foundation/errors.h"

namespace tessary {
namespace {

constexpr uint8_t specialCommandFlag = 0x80;
constexpr uint8_t bitstreamedPacket = 1;  // the packet type in bits 5 and 6; no other is in use
constexpr uint8_t debugFlag = 0x08;

}  // namespace

void PayloadHeader::Write(OutOctetStream& stream) const {
    stream.WriteUint8(bitstreamedPacket << 5 | (isDebugStream ? debugFlag : 0));
    stream.WriteUint64(static_cast<uint64_t>(SimulationFrame.Frame));
}

PayloadHeader PayloadHeader::Read(InOctetStream& stream) {
    PayloadHeader header;
    uint8_t flags = stream.ReadUint8();
    // The highest bit tells a command from flags. 0x83 is Synced, followed by a 16-bit factor and
    // then the flags; 0x82 is Syncing, which has no factor and sets it to 0 instead of the default
    // 1000.
    if (flags & specialCommandFlag) {
        header.SpecialCommand = static_cast<tessary::SpecialCommand>(flags & ~specialCommandFlag);
        const bool hasFactor =
            header.SpecialCommand == SpecialCommand::Reset || header.SpecialCommand == SpecialCommand::Synced;
        header.clockFactorTimesThousand = hasFactor ? stream.ReadUint16() : 0;
        flags = stream.ReadUint8();
    }
    const int packetType = flags >> 5 & 3;
    if (packetType != bitstreamedPacket)
        throw Exception(Format("Only bitstream packet type is supported got {0}", packetType));
    header.isDebugStream = (flags & debugFlag) != 0;
    header.SimulationFrame = static_cast<int64_t>(stream.ReadUint64());
    return header;
}

std::string PayloadHeader::ToString() const {
    return Format("[basic {0} {1} Factor:[timefactor {2}]]", SimulationFrame, SpecialCommand,
                  clockFactorTimesThousand / 1000.0);
}

}  // namespace tessary
