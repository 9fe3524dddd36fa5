#pragma once

#include <optional>
#include <vector>

#include "wire/control_messages.h"
#include "wire/ombry.h"

namespace tessary {

/// The sending logic that client and server share. It writes the headers of each packet, keeps a copy of the last
/// reliable packet and tracks the reliable control messages in flight. Each end of a connection owns one next to its
/// Ombry, and passes the packets to its transport. Main thread only, except that any thread may create unreliable
/// packets.
class OutgoingPackets {
public:
    explicit OutgoingPackets(Ombry& ombry) : ombry_(ombry) {}

    /// Creates a packet: space for the transport's header, then the connection's headers. The payload follows.
    OutPacket Create(Pool<OutOctetStream>& pool, uint32_t transportHeaderSize, bool reliable,
                     Mode mode = Mode::NormalMode) const;
    /// Creates a complete packet. A reliable message is kept until TakeMessage.
    OutPacket Create(Pool<OutOctetStream>& pool, uint32_t transportHeaderSize, const OobMessage& message);
    /// Returns a copy of the last reliable packet. While the window is full, no new one may be sent, but the peer must
    /// be made to answer.
    OutPacket RepeatLast(Pool<OutOctetStream>& pool) const;

    /// Must be called for every packet before the transport gets it.
    void OnPacketSent(const OutPacket& packet);
    /// Returns the control message in a packet whose delivery or loss was just reported, or none for a payload packet.
    std::optional<OobMessage> TakeMessage(SequenceId packetId);

private:
    struct InFlight {
        OobMessage message;
        SequenceId packetId;
    };
    Ombry& ombry_;
    std::vector<InFlight> messages_;  ///< in the order of their packets
    std::vector<uint8_t> lastOctets_;
    SequenceId lastId_;
    bool isLastOob_ = false;
};

}  // namespace tessary
