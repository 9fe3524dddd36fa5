#pragma once

#include <algorithm>
#include <cstdint>

#include "foundation/text.h"

namespace tessary {

/// Schedules the send slots of a connection at a fixed number of packets per second. The caller passes in the time
/// since the last packet. If a packet is sent slightly late, the next slot comes that much sooner, so the rate does not
/// drift.
class SendCadence {
public:
    explicit SendCadence(uint8_t frequency) : frequency_(frequency) {}

    uint8_t Frequency() const { return frequency_; }
    void SetFrequency(uint8_t packetsPerSecond) { frequency_ = std::max<uint8_t>(packetsPerSecond, 1); }

    bool IsDue(TimeSpan sinceLastPacket) const { return sinceLastPacket >= next_; }
    /// Allows the next packet to be sent at once.
    void Reset() { next_ = TimeSpan::zero(); }
    /// Schedules the next slot when a packet is sent. After a gap of two slots, the schedule starts again.
    void Advance(TimeSpan sinceLastPacket) {
        const TimeSpan interval = TimeSpan(std::chrono::seconds(1)) / frequency_;
        next_ = sinceLastPacket < 2 * interval ? interval - (sinceLastPacket - next_) % interval : TimeSpan::zero();
    }
    /// Brings the next slot forward, so that it comes no later than this time after the last packet.
    void Hurry(TimeSpan sinceLastPacket) { next_ = std::min(next_, sinceLastPacket); }

private:
    uint8_t frequency_;
    TimeSpan next_{};  // time from the last packet to the next slot
};

}  // namespace tessary
