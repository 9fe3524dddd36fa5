#include "local/replication/congestion_control.h"

#include <algorithm>
#include <bit>

namespace tessary::local {
namespace {

constexpr double increase = 1.01, decrease = 0.7;  // from 20 to 120 packets per second in nine seconds
constexpr int maxLost = 6;                         // of 64
constexpr TimeSpan maxQueueing = std::chrono::milliseconds(50);

// A client that shows ten frames a second acknowledges only that often.
constexpr std::chrono::duration<double> longestAcknowledgementInterval = std::chrono::milliseconds(100);
constexpr double maxWindow = 24;             // of 32 places; the regular packets need the others
constexpr int maxPauses = 12;                // about as many extra packets can wait on a link that has become slower
constexpr int acknowledgementsAtRest = 200;  // about ten seconds

}  // namespace

CongestionControl::CongestionControl(uint8_t regular, uint8_t maxExtra)
    : regular_(regular), highest_(std::min(regular + maxExtra, UINT8_MAX)), frequency_(regular) {}

TimeSpan CongestionControl::OnSent(SequenceId packet, bool isFull, size_t unacknowledged, DateTime now) {
    sentAt_[packet.Value()] = now;
    isMoreNeeded_ = isFull;
    hasPaused_ = IsPausing();
    pausesLeft_ -= hasPaused_;
    if (!isFull || static_cast<double>(unacknowledged) >= Window()) return TimeSpan::max();
    return TimeSpan(std::chrono::seconds(1)) / static_cast<int>(frequency_);
}

/// The regular packets alone can fill a link that has become slower. They would keep the queue of the extra ones.
bool CongestionControl::IsPausing() const {
    return !hasPaused_ && pausesLeft_ > 0 && lastRoundTrip_ - shortestRoundTrip_ > maxQueueing;
}

/// Returns how many packets may be in flight before the next extra one. If a link becomes slower, no more than these
/// wait in its queue.
double CongestionControl::Window() const {
    const std::chrono::duration<double> roundTrip = shortestRoundTrip_;
    return std::min(frequency_ * (roundTrip + longestAcknowledgementInterval).count(), maxWindow);
}

void CongestionControl::OnAcknowledged(const DeliveryReports& reports, DateTime now) {
    if (IsCongested(reports, now)) {
        if (frequency_ > 1.5 * regular_) {
            pausesLeft_ = maxPauses;
        } else if (frequency_ >= regular_ + 1) {
            // The link hardly carries the regular packets. They would be slow to clear the queue of another attempt.
            restLeft_ = acknowledgementsAtRest;
        }
        frequency_ = std::max<double>(frequency_ * decrease, regular_);
    } else if (restLeft_ > 0) {
        --restLeft_;
    } else if (isMoreNeeded_) {
        frequency_ = std::min(frequency_ * increase, highest_);
    }
}

bool CongestionControl::IsCongested(const DeliveryReports& reports, DateTime now) {
    DateTime sent;
    for (const DeliveryInfo& report : reports) {
        sent = sentAt_[report.PacketSequenceId.Value()];
        lost_ = lost_ << 1 | !report.WasDelivered;
    }
    // The shortest round trip follows slowly if a new route is longer.
    const TimeSpan roundTrip = std::max(now - sent, TimeSpan::zero());
    shortestRoundTrip_ = std::min(roundTrip, shortestRoundTrip_ + (roundTrip - shortestRoundTrip_) / 1000);
    // A single late acknowledgement is common in wireless networks. A queue delays them all.
    const TimeSpan queueing = std::min(roundTrip, std::exchange(lastRoundTrip_, roundTrip)) - shortestRoundTrip_;
    if (std::popcount(lost_) > maxLost) {
        lost_ = 0;
        return true;
    }
    return queueing > maxQueueing;
}

}  // namespace tessary::local
