/*
 * Keeps one object's input records in a ring indexed by frame, and fills gaps with predictions.
 * Own values enter through Set or Repeat and leave through TakeUnsent, while those of another peer
 * enter through ContinueRow and Receive. Both paths move lastFrame_, the end of the row, and
 * latest_, the record that later frames repeat. Consume stores the predictions that the simulation
 * used, so that Store can detect a misprediction when the real record differs.
 */
#include "toolkit/input/input_buffer.h"

#include <algorithm>

#include "foundation/numbers.h"

namespace tessary {

InputBuffer::InputBuffer(InputRecord defaults, int32_t size, int32_t delay, bool requiresSubsequentFrames)
    : size_(std::clamp(size, 1, MaxFrames)), requiresSubsequentFrames_(requiresSubsequentFrames) {
    SetDelay(delay);
    Clear(std::move(defaults));
}

void InputBuffer::Clear(InputRecord defaults) {
    // The count 2 * 512 + 1 = 1025 gives every frame within reach of the current one a slot of its
    // own. Frames 3 and 1028 share a slot, which is why readers compare slot.frame.
    slots_.assign(2 * Reach + 1, {.input = defaults});
    latest_ = std::move(defaults);
    lastFrame_ = lastSentFrame_ = lastConsumedFrame_ = settledFrame_ = -1;
    mispredictionFrame_.reset();
}

void InputBuffer::SetDelay(int32_t delay) { delay_ = std::clamp(delay, 0, MaxFrames); }

bool InputBuffer::ShouldPause(int64_t currentFrame, int64_t commonReceivedFrame) const {
    return SaturateSubtract(currentFrame, commonReceivedFrame) >= size_;
}

int64_t InputBuffer::LongestGap() const {
    // During an outage, one peer runs Size frames past the last input that it received, and the others run as far past
    // the last input of that peer. Both finish the steps of their frame before they pause.
    constexpr int64_t framesPastPause = 16;
    return 2 * (size_ + delay_ + framesPastPause);
}

bool InputBuffer::IsInReach(int64_t frame, int64_t currentFrame) const {
    const int64_t ahead = SaturateSubtract(frame, currentFrame);
    return frame >= 0 && frame < INT64_MAX && ahead >= -Reach && ahead <= Reach;
}

// Rows.

void InputBuffer::BeginRowAfter(int64_t frame) {
    // The slots keep their frame and value, so Store still notes a misprediction if a different
    // record arrives for such a frame.
    for (Slot& slot : slots_)
        if (slot.frame > frame) slot.isKnown = false;
    for (int64_t skipped = std::max(lastFrame_, frame - Reach) + 1; skipped <= frame; ++skipped)
        StoreRepetition(skipped);
    lastFrame_ = std::max<int64_t>(frame, -1);
    lastConsumedFrame_ = std::min(lastConsumedFrame_, lastFrame_);
    if (IsOwn()) lastSentFrame_ = lastFrame_;
}

/// Stores a known input. Returns false if the frame was already read with another value.
bool InputBuffer::Store(const InputRecord& input, int64_t frame) {
    Slot& slot = slots_[IndexOf(frame)];
    const bool wasReadOtherwise = slot.frame == frame && !slot.isKnown && slot.input != input;
    if (wasReadOtherwise && frame > settledFrame_)
        mispredictionFrame_ = std::min(mispredictionFrame_.value_or(frame), frame);
    slot.frame = frame;
    slot.isKnown = true;
    slot.input = input;
    return !wasReadOtherwise;
}

const InputRecord& InputBuffer::StoreRepetition(int64_t frame) {
    Slot& slot = slots_[IndexOf(frame)];
    slot.frame = frame;
    slot.isKnown = false;
    return slot.input = latest_;
}

const InputRecord* InputBuffer::TryPeekInput(int64_t frame) const {
    const Slot& slot = slots_[IndexOf(frame)];
    return frame >= 0 && slot.frame == frame && slot.isKnown ? &slot.input : nullptr;
}

int32_t InputBuffer::QueueCount() const {
    return static_cast<int32_t>(std::ranges::count_if(
        slots_, [&](const Slot& slot) { return slot.isKnown && slot.frame > lastConsumedFrame_; }));
}

// Inputs of this peer.

void InputBuffer::Set(size_t field, const InputValue& value, int64_t currentFrame) {
    const int64_t frame = SaturateAdd<int64_t>(currentFrame, delay_);
    // The frames before the change are filled while latest_ still holds the old value. At frame
    // 100 with delay 3, frames up to 102 repeat it and 103 gets the new one.
    ExtendOwnRow(frame - 1);
    latest_.at(field) = value;
    lastFrame_ = std::max(lastFrame_, frame);
    // Sent records stay as they are. If the delay drops from 5 to 3 at frame 100, with 104 sent
    // and 105 stored, the change begins at 105 instead of 103.
    for (int64_t later = std::max(frame, lastSentFrame_ + 1); later <= lastFrame_; ++later) Store(latest_, later);
}

void InputBuffer::ExtendOwnRow(int64_t frame) {
    if (lastFrame_ < 0 || SaturateSubtract(frame, lastFrame_) > LongestGap()) BeginRowAfter(frame);
    if (!IsOwn()) lastSentFrame_ = lastFrame_;  // this peer continues the row of another one
    while (lastFrame_ < frame) Store(latest_, ++lastFrame_);
}

const InputRecord* InputBuffer::TakeUnsent() {
    return IsOwn() && lastSentFrame_ < lastFrame_ ? TryPeekInput(++lastSentFrame_) : nullptr;
}

void InputBuffer::RestartOwnRow(int64_t currentFrame) {
    if (IsOwn()) BeginRowAfter(SaturateAdd<int64_t>(currentFrame, delay_) - 1);
}

void InputBuffer::HandOver() {
    if (!IsOwn()) return;
    // This drops the unsent records, and latest_ then returns to the last sent one, so that unsent
    // values do not enter predictions. Both steps need lastSentFrame_, so it is cleared last.
    BeginRowAfter(lastSentFrame_);
    latest_ = Peek(lastSentFrame_);
    lastSentFrame_ = -1;
}

// Inputs of another peer.

void InputBuffer::ContinueRow(int64_t firstFrame, int64_t lastFrame, int64_t currentFrame) {
    // With the row at 20, frames 18 to 22 continue it, while 25 to 27 or 10 to 12 begin a new one.
    const bool isContinued = firstFrame <= lastFrame_ + 1 && lastFrame >= lastFrame_;
    if (!isContinued && SaturateSubtract(firstFrame, currentFrame) <= Reach) BeginRowAfter(firstFrame - 1);
}

void InputBuffer::Receive(const InputRecord& input, int64_t frame, int64_t currentFrame) {
    if (!std::ranges::equal(input, latest_, {}, &InputValue::index, &InputValue::index)) return;
    if (SaturateSubtract(frame, currentFrame) > Reach) return;
    if (!IsInReach(frame, currentFrame)) return OnStaleInput.Raise(input, frame);
    const bool hasJumped = frame > lastFrame_ + 1 || frame < lastFrame_ - LongestGap();
    if (lastFrame_ < 0 || (hasJumped && !requiresSubsequentFrames_)) BeginRowAfter(frame - 1);
    if (frame <= lastFrame_) return OnStaleInput.Raise(input, frame);

    const bool isTooLate = !Store(input, frame) && frame <= settledFrame_;
    // If 12 arrived before 11, the row waits at 10. Once 11 is stored, this moves it to 12.
    while (const InputRecord* const next = TryPeekInput(lastFrame_ + 1)) {
        latest_ = *next;
        ++lastFrame_;
    }
    if (isTooLate) OnStaleInput.Raise(input, frame);
}

// Reading.

const InputRecord& InputBuffer::Peek(int64_t frame) const {
    const Slot& slot = slots_[IndexOf(frame)];
    // A stored prediction past the end of the row is skipped, since latest_ may have advanced
    // after it was made.
    return slot.frame == frame && (slot.isKnown || frame <= lastFrame_) ? slot.input : latest_;
}

const InputRecord& InputBuffer::Consume(int64_t frame, int64_t currentFrame) {
    if (mispredictionFrame_ && frame <= *mispredictionFrame_) mispredictionFrame_.reset();
    const InputRecord& input = Peek(frame);
    if (!IsInReach(frame, currentFrame)) return input;
    lastConsumedFrame_ = std::max(lastConsumedFrame_, frame);
    // The address tells a prediction from a stored record. The prediction must be stored, or Store
    // would have nothing to compare with the real input.
    return &input == &latest_ ? StoreRepetition(frame) : input;
}

}  // namespace tessary
