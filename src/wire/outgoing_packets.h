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

    /// Leaves room for the transport's header and writes those of the connection. The payload follows.
    OutPacket Create(Pool<OutOctetStream>& pool, uint32_t transportHeaderSize, bool reliable,
                     Mode mode = Mode::NormalMode) const;
    /// A whole packet. Its message is kept until TakeMessage when it is a reliable one.
    OutPacket Create(Pool<OutOctetStream>& pool, uint32_t transportHeaderSize, const OobMessage& message);
    /// The last reliable packet, unchanged. Nothing else may leave while the window is full, and something must make
    /// the peer answer.
    OutPacket RepeatLast(Pool<OutOctetStream>& pool) const;

    /// For every packet on its way to the transport.
    void OnPacketSent(const OutPacket& packet);
    /// The control message in a packet whose delivery was just reported; none when it was a payload packet.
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
