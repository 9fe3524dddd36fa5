#include "local/replication/congestion_control.h"

#include <algorithm>
#include <bit>

namespace tessary::local {
namespace {

constexpr double increase = 0.15;         // with each full packet: from 20 to 120 a second in twelve seconds
constexpr double decrease = 0.8;          // with each acknowledgement
constexpr size_t maxUnacknowledged = 24;  // of 32; the regular packets need the others
constexpr int maxLost = 6;                // of 64
// In acknowledgements, of which there are about 20 a second.
constexpr int shortQueueAge = 4, longQueueAge = 60, maxQueueAge = 100;
constexpr TimeSpan longQueue = std::chrono::milliseconds(250);

}  // namespace

CongestionControl::CongestionControl(uint8_t regular, uint8_t maxExtra)
    : regular_(regular), highest_(std::min(regular + maxExtra, UINT8_MAX)), frequency_(regular) {}

TimeSpan CongestionControl::OnSent(SequenceId packet, bool isFull, size_t unacknowledged, DateTime now) {
    sentAt_[packet.Value()] = now;
    wasFull_ = isFull;
    if (!isFull || unacknowledged >= maxUnacknowledged) return TimeSpan::max();
    frequency_ = std::min(frequency_ + increase, highest_);
    return Interval();
}

/// An empty packet helps only if our own packets fill the link. If a queue outlasts its start, others probably fill it.
/// But a long queue must get shorter nevertheless, and so must one whose delay will soon count as normal.
bool CongestionControl::IsPausing() const {
    const bool isNewOrOld = queueAge_ <= shortQueueAge || queueAge_ >= longQueueAge;
    return wasFull_ && queueAge_ > 0 && (isNewOrOld || delay_ - shortestRoundTrip_ > longQueue);
}

void CongestionControl::OnAcknowledged(const DeliveryReports& reports, DateTime now) {
    DateTime sent;
    for (const DeliveryInfo& report : reports) {
        sent = sentAt_[report.PacketSequenceId.Value()];
        lost_ = lost_ << 1 | !report.WasDelivered;
    }
    const bool isLossy = std::popcount(lost_) > maxLost;
    if (isLossy) lost_ = 0;
    if (HasQueue(now - sent) || isLossy) frequency_ = std::max(frequency_ * decrease, regular_);
}

/// Returns whether packets queue on the link. A queue delays successive packets alike, while jitter delays each one
/// differently.
bool CongestionControl::HasQueue(TimeSpan roundTrip) {
    const TimeSpan delay = std::min(roundTrip, std::exchange(lastRoundTrip_, roundTrip));
    variation_ += (std::chrono::abs(delay - std::exchange(delay_, delay)) - variation_) / 16;
    shortestRoundTrip_ = std::min(roundTrip, shortestRoundTrip_);

    // The newest packet may have waited for its acknowledgement almost until the next one was sent. Counting that time
    // also gives clients behind one link equal shares, because the one with the most packets notices a queue first.
    if (delay - shortestRoundTrip_ <= Interval() + 5 * variation_) {
        shortestRoundTrip_ += (roundTrip - shortestRoundTrip_) / 300;  // so that one quick packet soon no longer counts
        queueAge_ = 0;
        return false;
    }
    // If the empty packets do not help, the route has become longer, or others fill the link.
    if (++queueAge_ >= maxQueueAge) shortestRoundTrip_ = delay;
    return true;
}

}  // namespace tessary::local
