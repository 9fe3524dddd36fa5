#pragma once

#include <algorithm>
#include <cstdint>

#include "foundation/text.h"

namespace tessary {

/// The send slots of a connection: so many packets per second on a steady grid. It is told how long ago the last packet
/// left; one that leaves a little late makes the next slot come that much sooner.
class SendCadence {
public:
    explicit SendCadence(uint8_t frequency) : frequency_(frequency) {}

    uint8_t Frequency() const { return frequency_; }
    void SetFrequency(uint8_t packetsPerSecond) { frequency_ = std::max<uint8_t>(packetsPerSecond, 1); }

    bool IsDue(TimeSpan sinceLastPacket) const { return sinceLastPacket >= next_; }
    /// The next packet may leave at once.
    void Reset() { next_ = TimeSpan::zero(); }
    /// A packet leaves now. After a gap of two slots the grid starts anew.
    void Advance(TimeSpan sinceLastPacket) {
        const TimeSpan interval = TimeSpan(std::chrono::seconds(1)) / frequency_;
        next_ = sinceLastPacket < 2 * interval ? interval - (sinceLastPacket - next_) % interval : TimeSpan::zero();
    }

private:
    uint8_t frequency_;
    TimeSpan next_{};  // after the last packet
};

}  // namespace tessary
