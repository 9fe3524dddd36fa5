/*
 * Builds outgoing packets and remembers what may be needed after they are sent. Create rents a
 * stream and writes the headers with the id that Ombry supplies, OnPacketSent keeps a copy of a
 * reliable packet and advances that id, and TakeMessage hands back a control message once its
 * packet is reported.
 */
#include "wire/outgoing_packets.h"

namespace tessary {

OutPacket OutgoingPackets::Create(Pool<OutOctetStream>& pool, uint32_t transportHeaderSize, bool reliable,
                                  Mode mode) const {
    PooledOutStream stream = pool.Rent();
    stream->Seek(transportHeaderSize);
    const OmbryHeader header = ombry_.WriteHeader(*stream, reliable);
    KestinHeader{mode}.Serialize(*stream);
    return {std::move(stream), header.packetId, reliable, mode == Mode::OobMode};
}

OutPacket OutgoingPackets::Create(Pool<OutOctetStream>& pool, uint32_t transportHeaderSize, const OobMessage& message) {
    OutPacket packet = Create(pool, transportHeaderSize, IsReliable(message), Mode::OobMode);
    SerializeOobMessage(*packet.Stream, message);
    if (packet.IsReliable) messages_.push_back({message, packet.SequenceId});
    return packet;
}

// The copy keeps its old id, so OnPacketSent does not advance the sequence, and a peer that
// already has the packet rejects it as a duplicate.
OutPacket OutgoingPackets::RepeatLast(Pool<OutOctetStream>& pool) const {
    PooledOutStream stream = pool.Rent();
    stream->Seek(0);
    stream->WriteOctets(lastOctets_);
    return {std::move(stream), lastId_, true, isLastOob_};
}

void OutgoingPackets::OnPacketSent(const OutPacket& packet) {
    if (packet.IsReliable) {
        const Octets octets = packet.Stream->Written();
        // Copies the octets because the stream belongs to the packet, not to this object.
        lastOctets_.assign(octets.begin(), octets.end());
        lastId_ = packet.SequenceId;
        isLastOob_ = packet.IsOob;
    }
    ombry_.OnPacketSent(packet.SequenceId, packet.IsReliable);
}

std::optional<OobMessage> OutgoingPackets::TakeMessage(SequenceId packetId) {
    // Compares only the oldest message, which relies on reports arriving in id order. If the
    // report for one message were never passed in, it would stay in front and block all later
    // ones.
    if (messages_.empty() || messages_.front().packetId != packetId) return std::nullopt;
    const OobMessage message = std::move(messages_.front().message);
    messages_.erase(messages_.begin());
    return message;
}

}  // namespace tessary
