#pragma once

#include <array>

#include "wire/ombry.h"

namespace tessary::local {

/// Decides how fast packets may follow each other to one client. While its changes fit into the regular packets, it
/// gets no others. Otherwise more are sent, evenly spaced, as long as the acknowledgements show that the client's link
/// carries them. They never take so much of the acknowledgement window that a regular packet has to wait.
class CongestionControl {
public:
    /// Both in packets per second. Without extra packets, the regular frequency never changes.
    CongestionControl(uint8_t regular, uint8_t maxExtra);

    /// Records a new reliable packet, which `unacknowledged` includes. Returns the time after which the next one may
    /// follow, even before its regular slot.
    TimeSpan OnSent(SequenceId packet, bool isFull, size_t unacknowledged, DateTime now);
    /// Whether the next packet must be empty, so that a queue on the link gets shorter. Never true for two in a row.
    bool IsPausing() const;
    /// Call it for each header that acknowledges new packets.
    void OnAcknowledged(const DeliveryReports& reports, DateTime now);

private:
    bool IsCongested(const DeliveryReports& reports, DateTime now);
    double Window() const;

    const uint8_t regular_;
    const double highest_;
    double frequency_;  ///< what the link carries, as far as it has been tried
    bool isMoreNeeded_ = false, hasPaused_ = false;
    int pausesLeft_ = 0;  ///< packets that may still be empty
    int restLeft_ = 0;    ///< acknowledgements until more extra packets are tried
    std::array<DateTime, SequenceId::MaxRange> sentAt_{};
    TimeSpan shortestRoundTrip_ = TimeSpan::max(), lastRoundTrip_{};
    uint64_t lost_ = 0;  ///< one bit for each of the last 64 packets
};

}  // namespace tessary::local
