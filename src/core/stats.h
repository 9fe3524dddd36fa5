#pragma once

#include <cstdint>
#include <mutex>

#include "foundation/net/ids.h"
#include "foundation/text.h"
#include "wire/transports/transport.h"

namespace tessary {

/// The traffic of one direction during one frame.
struct SimpleStats {
    int32_t PacketCount = 0;
    int64_t OctetTotalSize = 0;
    int32_t MessageCount = 0;  ///< of any kind
    int32_t ChangeCount = 0;   ///< entity updates
    int32_t CommandCount = 0;
    int32_t InputCount = 0;
    TimeSpan Duration{};  ///< length of the frame
    int32_t Stamp = 0;    ///< the frame count of the flush
    friend bool operator==(const SimpleStats&, const SimpleStats&) = default;
};

/// Counts traffic and publishes one snapshot per frame. Packets are counted on two threads, because the keep-alive
/// sends on the network thread.
class Stats final : public ITrafficCounter {
public:
    /// These return the snapshots of the last flush.
    const SimpleStats& FetchSimpleInStats() const { return inSnapshot_; }
    const SimpleStats& FetchSimpleOutStats() const { return outSnapshot_; }

    void TrackIncomingPacket(uint32_t octetCount) override { in_.TrackPacket(octetCount); }
    void TrackOutgoingPacket(uint32_t octetCount) override { out_.TrackPacket(octetCount); }
    void TrackIncomingMessages(MessageType type, int32_t count) { in_.TrackMessages(type, count); }
    void TrackOutgoingMessages(MessageType type, int32_t count) { out_.TrackMessages(type, count); }

    /// Publishes what was counted since the last flush; a second flush with the same stamp does nothing.
    void Flush(int32_t stamp, double deltaSeconds);

private:
    class Collector {
    public:
        void TrackPacket(uint32_t octetCount);
        void TrackMessages(MessageType type, int32_t count);  // main thread only, as TakeAndClear
        SimpleStats TakeAndClear(int32_t stamp, TimeSpan duration);

    private:
        std::mutex lock_;  // guards the counts of packets
        SimpleStats current_;
    };
    Collector in_, out_;
    SimpleStats inSnapshot_, outSnapshot_;
    int32_t lastStamp_ = 0;
};

}  // namespace tessary
