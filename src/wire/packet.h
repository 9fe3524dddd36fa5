#pragma once

#include <cstdint>
#include <string>

#include "foundation/errors.h"
#include "wire/streams/octet_streams.h"
#include "wire/transports/ip_endpoint.h"

/// The packets of a connection, their sequence numbers and their delivery reports.
namespace tessary {

/// The sequence number of a reliable packet. It has 7 bits and wraps around.
class SequenceId {
public:
    static constexpr uint8_t MaxRange = 128, MaxValue = 127;
    static constexpr uint8_t Window = 32;  ///< the maximum distance of a successor
    static const SequenceId Max;

    constexpr SequenceId() = default;
    explicit SequenceId(uint8_t value) : value_(value) {
        if (!IsValid(value)) throw Exception(Format("Illegal SequenceID:{0}", value));
    }
    static constexpr bool IsValid(uint8_t value) { return value <= MaxValue; }

    constexpr uint8_t Value() const { return value_; }
    constexpr SequenceId Next() const { return Wrapped(value_ + 1); }
    /// Returns how far the other id is ahead, 0 to 127.
    constexpr uint8_t Distance(SequenceId other) const { return (other.value_ - value_) & MaxValue; }
    constexpr bool IsValidSuccessor(SequenceId next) const { return Distance(next) >= 1 && Distance(next) <= Window; }
    friend constexpr bool operator==(SequenceId, SequenceId) = default;
    std::string ToString() const { return Format("[SequenceId {0}]", value_); }

private:
    static constexpr SequenceId Wrapped(int value) {
        SequenceId id;
        id.value_ = static_cast<uint8_t>(value & MaxValue);
        return id;
    }
    uint8_t value_ = 0;
};
inline constexpr SequenceId SequenceId::Max = SequenceId::Wrapped(SequenceId::MaxValue);

/// The sequence number of a command on the ordered channel. It has 15 bits and wraps around.
class MessageID {
public:
    static constexpr uint32_t MaxRange = 32768;
    static constexpr uint16_t MaxValue = 32767;

    constexpr MessageID() = default;
    explicit MessageID(uint16_t value) : value_(value) {
        if (value > MaxValue) throw ArgumentException(Format("Invalid MessageID: {0}", value));
    }

    constexpr uint16_t Value() const { return value_; }
    constexpr MessageID Next() const { return Advance(1); }
    constexpr MessageID Advance(uint32_t count) const {
        MessageID id;
        id.value_ = static_cast<uint16_t>((value_ + count) & MaxValue);
        return id;
    }
    /// Returns how far the other id is ahead, 0 to 32767.
    constexpr uint16_t Distance(MessageID other) const { return (other.value_ - value_) & MaxValue; }
    friend constexpr bool operator==(MessageID, MessageID) = default;
    std::string ToString() const { return ToText(value_); }

private:
    uint16_t value_ = 0;
};

/// A packet being written.
struct OutPacket {
    PooledOutStream Stream;
    tessary::SequenceId SequenceId;
    bool IsReliable = false;  ///< whether its delivery or loss is reported
    bool IsOob = false;       ///< whether it is a control packet of the connection
};

/// A received packet. Its stream is positioned after the headers that have been read.
struct InPacket {
    PooledInStream Stream;
    tessary::SequenceId SequenceId;
    bool IsReliable = false;
    bool IsOob = false;
    IPEndpoint From;
};

/// Reports whether a reliable packet has arrived. There is one report for each, in the order of their ids.
struct DeliveryInfo {
    bool WasDelivered = false;
    SequenceId PacketSequenceId;
    std::string ToString() const { return Format("[Delivery {0} wasDelivered:{1}]", PacketSequenceId, WasDelivered); }
};

}  // namespace tessary
