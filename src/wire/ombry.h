#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "foundation/log/log.h"
#include "wire/packet.h"

namespace tessary {

/// Records which of the last 32 reliable packets were received. Bit k stands for the newest packet's id minus k.
struct ReceiveMask {
    static constexpr uint32_t Range = 32;
    uint32_t Bits = 0;
    friend constexpr bool operator==(ReceiveMask, ReceiveMask) = default;
    std::string ToString() const;  ///< "[Mask:00000000000000000000000000000101]"
};

/// The reliable-delivery header, which follows the transport's header in every packet of a connection. Only reliable
/// packets carry an id and acknowledge the packets received from the peer.
struct OmbryHeader {
    bool isReliable = false;
    SequenceId packetId;
    SequenceId receivedId;  ///< the newest packet that the sender has accepted from its peer
    ReceiveMask receiveMask;

    void Serialize(OutOctetStream& stream) const;
    static OmbryHeader Deserialize(InOctetStream& stream);
    friend constexpr bool operator==(const OmbryHeader&, const OmbryHeader&) = default;
    std::string ToString() const;
};

/// The delivery reports from one header, in the order of their ids. It has space for a whole window.
class DeliveryReports {
public:
    void Add(DeliveryInfo info) { items_[count_++] = info; }
    bool IsEmpty() const { return count_ == 0; }
    const DeliveryInfo* begin() const { return items_.data(); }
    const DeliveryInfo* end() const { return items_.data() + count_; }

private:
    std::array<DeliveryInfo, ReceiveMask::Range> items_;
    uint32_t count_ = 0;
};

/// Thrown if the peer acknowledges an id outside the window.
class UnorderedPacketException : public Exception {
public:
    using Exception::Exception;
    UnorderedPacketException(std::string_view message, SequenceId last, SequenceId received)
        : Exception(Format("last: {0} received:{1} msg:{2}", last, received, message)) {}
};

/// Tracks reliable delivery for one connection. It numbers outgoing packets and rejects duplicate and late incoming
/// ones. For each reliable packet sent, it reports once, in order, whether the packet arrived. It never resends
/// anything. The connection owns it and creates a new one for every attempt. It has no callbacks, so the code that
/// handles a report may end the connection. Main thread only, except that any thread may write unreliable headers.
class Ombry {
public:
    explicit Ombry(const Logger& logger) : logger_(logger.With<Ombry>()) {}

    /// Whether the handshake is complete. Until then, incoming reliable packets are rejected.
    bool Connected = false;

    /// Whether a reliable packet may be sent: fewer than 32 are unacknowledged.
    bool CanSend() const { return NumberOfPacketsPending() <= ReceiveMask::Range; }
    SequenceId OutgoingSequenceId() const { return outgoing_; }  ///< the id of the next reliable packet
    /// Whether a new reliable packet may have this id.
    bool IsValidSeqToSend(SequenceId id) const { return id == outgoing_ && lastReceivedByRemote_.IsValidSuccessor(id); }
    SequenceId LastReceivedByRemote() const { return lastReceivedByRemote_; }
    /// Returns the number of unacknowledged reliable packets plus one.
    uint8_t NumberOfPacketsPending() const { return lastReceivedByRemote_.Distance(outgoing_); }

    /// Writes the header of the next packet and returns it. It contains the packet's id.
    OmbryHeader WriteHeader(OutOctetStream& stream, bool isReliable) const;
    /// Must be called once for each packet that is sent. A packet that is sent again changes nothing.
    void OnPacketSent(SequenceId sequenceId, bool isReliable);

    /// Reads the header of a received packet. Returns false if the packet must be dropped. There are reports if and
    /// only if the header acknowledges new packets.
    bool ReadHeader(InOctetStream& stream, OmbryHeader& header, DeliveryReports& reports);

private:
    Logger logger_;
    SequenceId outgoing_;
    SequenceId lastReceivedByRemote_ = SequenceId::Max;
    SequenceId lastReceivedToUs_ = SequenceId::Max;
    ReceiveMask receiveMask_;
};

}  // namespace tessary
