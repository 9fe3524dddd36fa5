/*
 * Tracks the consecutive frames in a store by their oldest and newest number. Acknowledging trims
 * the old end and a rollback the new end, both by turning frames into indexes for Keep.
 */
#include "toolkit_extras/input/state_store.h"

#include <algorithm>

#include "foundation/errors.h"
#include "foundation/text.h"

namespace tessary {

void SimulationStateStoreBase::CheckIsNext(int64_t frame) const {
    if (frame >= 0 && (Count() == 0 || frame - 1 == newestFrame_)) return;
    throw ArgumentOutOfRangeException(
        "state", Format("Tried to store invalid frame. Expected: {0}, Was: {1}", newestFrame_ + 1, frame));
}

void SimulationStateStoreBase::NoteAdded(int64_t frame) {
    if (Count() == 0) oldestFrame_ = frame;
    newestFrame_ = frame;
}

void SimulationStateStoreBase::KeepFrames(int64_t oldest, int64_t newest) {
    // Needs the previous oldestFrame_: with frames 10 to 15, acknowledging 13 gives Keep(3, 3).
    Keep(oldest - oldestFrame_, newest - oldest + 1);
    oldestFrame_ = oldest;
    newestFrame_ = newest;
}

void SimulationStateStoreBase::Acknowledge(int64_t frame) {
    if (Count() > 0 && frame > oldestFrame_) KeepFrames(std::min(frame, newestFrame_), newestFrame_);
}

bool SimulationStateStoreBase::TryRollback(int64_t mispredictionFrame) {
    // Rolling back to the oldest frame fails, because no earlier snapshot would remain to restore.
    if (Count() == 0 || mispredictionFrame <= oldestFrame_ || mispredictionFrame - 1 > newestFrame_) return false;
    KeepFrames(oldestFrame_, mispredictionFrame - 1);
    return true;
}

void SimulationStateStoreBase::Clear() {
    Keep(0, 0);
    newestFrame_ = oldestFrame_ = -1;
}

}  // namespace tessary
