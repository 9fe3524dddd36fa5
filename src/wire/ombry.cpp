/*
 * Numbers reliable packets and turns the acknowledgements in incoming headers into delivery
 * reports. WriteHeader stamps a packet with the next id and the current receive state, and
 * OnPacketSent then advances the id. In the other direction, ReadHeader checks a header, records
 * the packet in the receive mask and reports the fate of each packet that is newly acknowledged.
 * Unreliable packets pass through without touching this state.
 */
#include "wire/ombry.h"

#include <bitset>

namespace tessary {

std::string ReceiveMask::ToString() const { return "[Mask:" + std::bitset<Range>(Bits).to_string() + "]"; }

std::string OmbryHeader::ToString() const {
    return Format("isReliable: {0}, packetId: {1}, receivedId: {2}, receiveMask: {3}", isReliable, packetId, receivedId,
                  receiveMask);
}

void OmbryHeader::Serialize(OutOctetStream& stream) const {
    stream.WriteUint8(isReliable);
    // An unreliable header is a single octet, a reliable one has seven. Deserialize must read the
    // same order.
    if (!isReliable) return;
    stream.WriteUint8(packetId.Value());
    stream.WriteUint8(receivedId.Value());
    stream.WriteUint32(receiveMask.Bits);
}

OmbryHeader OmbryHeader::Deserialize(InOctetStream& stream) {
    OmbryHeader header;
    header.isReliable = stream.ReadUint8() != 0;
    if (!header.isReliable) return header;
    header.packetId = SequenceId(stream.ReadUint8());
    header.receivedId = SequenceId(stream.ReadUint8());
    header.receiveMask.Bits = stream.ReadUint32();
    return header;
}

// Does not advance the id, so a second call before OnPacketSent writes the same one.
OmbryHeader Ombry::WriteHeader(OutOctetStream& stream, bool isReliable) const {
    OmbryHeader header;
    if (isReliable) {
        if (!CanSend())
            throw Exception(Format("Can't increment ombry, outgoing: {0} last received: {1} number of pending {2} ",
                                   outgoing_, lastReceivedByRemote_, NumberOfPacketsPending()));
        header = {true, outgoing_, lastReceivedToUs_, receiveMask_};
    }
    header.Serialize(stream);
    return header;
}

void Ombry::OnPacketSent(SequenceId sequenceId, bool isReliable) {
    // A repeated packet carries an older id than outgoing_, so it does not use up a new one.
    if (!isReliable || sequenceId != outgoing_) return;
    if (!CanSend())
        throw Exception(Format("Can not increase sequence ID. outgoing: {0} last received: {1} number of pending {2} ",
                               outgoing_, lastReceivedByRemote_, NumberOfPacketsPending()));
    outgoing_ = outgoing_.Next();
}

bool Ombry::ReadHeader(InOctetStream& stream, OmbryHeader& header, DeliveryReports& reports) {
    header = {};
    reports = {};
    if (stream.RemainingOctetCount() < 1) {
        logger_.Warning(Warning::OmbryLessThan1Byte);
        return false;
    }
    uint8_t acknowledged = 0;
    try {
        header = OmbryHeader::Deserialize(stream);
        acknowledged = lastReceivedByRemote_.Distance(header.receivedId);
        // The pending number is one more than the unacknowledged packets. With 10 acknowledged
        // last and 14 next, 13 is at distance 3 and valid, but 14 is at distance 4 and was never
        // sent. Distances above 32 are left to the stale check below.
        if (header.isReliable && acknowledged >= NumberOfPacketsPending() && acknowledged <= ReceiveMask::Range)
            throw Exception(Format("{0} is acknowledged but was never sent.", header.receivedId));
    } catch (const Exception& exception) {
        logger_.Warning(Warning::OmbryInvalidPacket, {{"exception", exception}});
        header = {};
        return false;
    }
    if (!header.isReliable) return true;
    // A packet dropped here changes no state, and its acknowledgements are ignored too.
    if (!Connected || !lastReceivedToUs_.IsValidSuccessor(header.packetId)) return false;

    // A gap of 32 shifts out the whole mask.
    const uint8_t gap = lastReceivedToUs_.Distance(header.packetId);
    // Skipped ids become zero bits, and bit 0 is the new packet. For example, mask 101 with a gap
    // of 2 becomes 10101. The shift needs 64 bits because shifting a 32-bit value by 32 is
    // undefined.
    receiveMask_.Bits = static_cast<uint32_t>(uint64_t{receiveMask_.Bits} << gap) | 1;
    lastReceivedToUs_ = header.packetId;

    // Thrown outside the try block, so it reaches the caller. The limit also keeps the loop below
    // within the capacity of the reports.
    if (acknowledged > ReceiveMask::Range)
        throw UnorderedPacketException("Stale packet detected", lastReceivedByRemote_, header.receivedId);
    // Goes from the oldest id to the newest. If 10 was acknowledged last and 13 is received, 11 is
    // taken from bit 2, 12 from bit 1 and 13 from bit 0. A zero bit is reported as a loss, which
    // is final because the id is now passed.
    while (acknowledged-- > 0) {
        lastReceivedByRemote_ = lastReceivedByRemote_.Next();
        reports.Add({(header.receiveMask.Bits >> acknowledged & 1) != 0, lastReceivedByRemote_});
    }
    return true;
}

}  // namespace tessary
