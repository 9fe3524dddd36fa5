/*
 * Counts traffic in one collector per direction and, when the stamp changes, moves the counts into
 * the snapshots that the getters return.
 */
#include "core/stats.h"

#include <cmath>

#include "foundation/numbers.h"

namespace tessary {

void Stats::Collector::TrackPacket(uint32_t octetCount) {
    const std::lock_guard guard(lock_);
    current_.PacketCount += 1;
    current_.OctetTotalSize += octetCount;
}

// Takes no lock, because the network thread changes only the packet and octet counts, and
// TakeAndClear runs on the same thread as this.
void Stats::Collector::TrackMessages(MessageType type, int32_t count) {
    current_.MessageCount += count;
    if (type == MessageType::EcsWorldUpdate) current_.ChangeCount += count;
    if (type == MessageType::Command) current_.CommandCount += count;
    if (type == MessageType::Input) current_.InputCount += count;
}

SimpleStats Stats::Collector::TakeAndClear(int32_t stamp, TimeSpan duration) {
    const std::lock_guard guard(lock_);
    // Copies and resets under one lock, so that no packet is lost in between.
    SimpleStats snapshot = std::exchange(current_, {});
    snapshot.Stamp = stamp;
    snapshot.Duration = duration;
    return snapshot;
}

void Stats::Flush(int32_t stamp, double deltaSeconds) {
    // lastStamp_ starts at 0, so a first flush with stamp 0 publishes nothing.
    if (stamp == lastStamp_) return;
    lastStamp_ = stamp;
    const TimeSpan duration = std::chrono::milliseconds(SaturateCast<int32_t>(std::round(deltaSeconds * 1000)));
    inSnapshot_ = in_.TakeAndClear(stamp, duration);
    outSnapshot_ = out_.TakeAndClear(stamp, duration);
}

}  // namespace tessary
