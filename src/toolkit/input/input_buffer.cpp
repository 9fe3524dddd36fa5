#include "toolkit/input/input_buffer.h"

#include <algorithm>

#include "foundation/numbers.h"

namespace tessary {
namespace {

/// The clock finishes all its steps of a frame, so a simulation runs a little past its pause.
constexpr int64_t framesPastPause = 16;

}  // namespace

InputBuffer::InputBuffer(InputRecord defaults, int32_t size, int32_t delay, bool requiresSubsequentFrames)
    : defaults_(std::move(defaults)),
      size_(std::clamp(size, 1, MaxFrames)),
      requiresSubsequentFrames_(requiresSubsequentFrames),
      latest_(defaults_),
      wanted_(defaults_) {
    SetDelay(delay);
}

void InputBuffer::SetDelay(int32_t delay) {
    delay_ = std::clamp(delay, 0, MaxFrames);
    // In an outage one peer runs Size + Delay frames past the last input it received, and the others as far past it.
    const int64_t reach = 2 * (size_ + delay_) + framesPastPause;
    if (reach <= reach_) return;
    reach_ = reach;
    std::vector<Slot> old(static_cast<size_t>(2 * reach + 1), {.known = defaults_, .read = defaults_});
    slots_.swap(old);
    for (Slot& slot : old)
        if (slot.frame >= 0 && slot.frame > slots_[IndexOf(slot.frame)].frame)
            slots_[IndexOf(slot.frame)] = std::move(slot);
}

void InputBuffer::Reset() {
    for (Slot& slot : slots_) slot.frame = -1;
    latest_ = wanted_ = defaults_;
    firstFrame_ = lastFrame_ = lastSentFrame_ = lastReceivedFrame_ = lastConsumedFrame_ = settledFrame_ = -1;
    mispredictionFrame_.reset();
}

bool InputBuffer::ShouldPause(int64_t currentFrame, int64_t commonReceivedFrame) const {
    return SaturateSubtract(currentFrame, commonReceivedFrame) >= size_;
}

// The ring.

bool InputBuffer::IsInReach(int64_t frame, int64_t currentFrame) const {
    const int64_t ahead = SaturateSubtract(frame, currentFrame);
    return frame >= 0 && frame < INT64_MAX && ahead >= -reach_ && ahead <= reach_;
}

InputBuffer::Slot& InputBuffer::Claim(int64_t frame) {
    Slot& slot = slots_[IndexOf(frame)];
    if (std::exchange(slot.frame, frame) != frame) slot.isKnown = slot.wasRead = slot.isMispredicted = false;
    return slot;
}

void InputBuffer::Store(const InputRecord& input, int64_t frame) {
    Slot& slot = Claim(frame);
    slot.known = input;
    slot.isKnown = true;
    lastFrame_ = std::max(lastFrame_, frame);
}

/// After the clock has jumped back, what is held would keep all new values out.
void InputBuffer::ForgetFuture(int64_t currentFrame) {
    if (lastFrame_ > currentFrame && !IsInReach(lastFrame_, currentFrame)) Reset();
}

const InputRecord* InputBuffer::TryPeekInput(int64_t frame) const {
    const Slot& slot = slots_[IndexOf(frame)];
    return frame >= 0 && slot.frame == frame && slot.isKnown ? &slot.known : nullptr;
}

int32_t InputBuffer::QueueCount() const {
    return static_cast<int32_t>(std::ranges::count_if(
        slots_, [&](const Slot& slot) { return slot.isKnown && slot.frame > lastConsumedFrame_; }));
}

// Own inputs.

void InputBuffer::Set(size_t field, const InputValue& value, int64_t currentFrame) {
    if (lastReceivedFrame_ >= 0) Reset();  // the input authority has come here
    ForgetFuture(currentFrame);
    wanted_.at(field) = value;
    const int64_t frame = SaturateAdd<int64_t>(currentFrame, delay_);
    if (frame <= lastSentFrame_ || frame < lastFrame_ || !IsInReach(frame, currentFrame)) return;

    if (firstFrame_ < 0) firstFrame_ = lastFrame_ = frame;
    for (int64_t skipped = std::max(lastFrame_ + 1, currentFrame - reach_); skipped < frame; ++skipped)
        Store(latest_, skipped);
    Store(latest_ = wanted_, frame);
}

const InputRecord* InputBuffer::TakeUnsent() {
    if (lastReceivedFrame_ >= 0) return nullptr;
    for (int64_t frame = std::max(lastSentFrame_ + 1, lastFrame_ - 2 * reach_); frame <= lastFrame_; ++frame)
        if (const InputRecord* const input = TryPeekInput(frame)) {
            lastSentFrame_ = frame;
            return input;
        }
    return nullptr;
}

// Those of another peer.

void InputBuffer::Receive(const InputRecord& input, int64_t frame, int64_t currentFrame) {
    if (!std::ranges::equal(input, defaults_, {}, &InputValue::index, &InputValue::index)) return;
    ForgetFuture(currentFrame);
    const bool isInReach = IsInReach(frame, currentFrame);
    if (!isInReach && frame > currentFrame) return;
    if (!isInReach || frame <= lastReceivedFrame_ || TryPeekInput(frame)) return OnStaleInput.Raise(input, frame);

    if (firstFrame_ < 0) {
        firstFrame_ = frame;
        lastReceivedFrame_ = frame - 1;
    }
    Store(input, frame);
    const Slot& slot = slots_[IndexOf(frame)];
    const bool isTooLate = frame <= settledFrame_ && slot.wasRead && slot.read != input;
    AdvanceReceived(currentFrame);
    if (isTooLate) OnStaleInput.Raise(input, frame);
}

void InputBuffer::AdvanceReceived(int64_t currentFrame) {
    lastReceivedFrame_ = std::max(lastReceivedFrame_, currentFrame - reach_ - 1);  // these cannot come any more
    while (lastReceivedFrame_ < lastFrame_) {
        const int64_t frame = lastReceivedFrame_ + 1;
        if (!TryPeekInput(frame)) {
            if (requiresSubsequentFrames_) return;
            Store(latest_, frame);
        }
        Confirm(slots_[IndexOf(frame)]);
    }
}

void InputBuffer::Confirm(Slot& slot) {
    lastReceivedFrame_ = slot.frame;
    latest_ = slot.known;
    slot.isMispredicted = slot.wasRead && slot.frame > settledFrame_ && slot.read != slot.known;
    if (slot.isMispredicted && !mispredictionFrame_) mispredictionFrame_ = slot.frame;
}

// Reading.

const InputRecord& InputBuffer::Peek(int64_t frame) const {
    if (const InputRecord* const known = TryPeekInput(frame)) return *known;
    return frame < firstFrame_ ? defaults_ : latest_;
}

const InputRecord& InputBuffer::Consume(int64_t frame, int64_t currentFrame) {
    if (frame == mispredictionFrame_) mispredictionFrame_ = FindMispredictionAfter(frame);
    const InputRecord& input = Peek(frame);
    if (!IsInReach(frame, currentFrame)) return input;

    lastConsumedFrame_ = std::max(lastConsumedFrame_, frame);
    Slot& slot = Claim(frame);
    slot.isMispredicted = false;
    slot.wasRead = true;
    return slot.read = input;
}

std::optional<int64_t> InputBuffer::FindMispredictionAfter(int64_t frame) const {
    for (int64_t next = std::max(frame + 1, lastReceivedFrame_ - 2 * reach_); next <= lastReceivedFrame_; ++next)
        if (const Slot& slot = slots_[IndexOf(next)]; slot.frame == next && slot.isMispredicted) return next;
    return {};
}

}  // namespace tessary
