/*
 * Combines the state of the listed inputs into one received frame, one acknowledged frame, one
 * misprediction and one pause flag. Update refreshes the two frames, settles the buffers and can
 * end a pause. In a fixed step, OnFixedNetworkUpdate publishes a misprediction, and
 * OnLateFixedNetworkUpdate can begin a pause. While processing is disabled, Update just removes
 * destroyed inputs, and these two listeners do nothing.
 */
#include "toolkit/input/input_manager.h"

#include <algorithm>
#include <ranges>

#include "foundation/numbers.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/input/tessary_input.h"

namespace tessary {
namespace {

void KeepEarlierFrame(std::optional<int64_t>& earliest, std::optional<int64_t> frame) {
    if (frame) earliest = std::min(earliest.value_or(*frame), *frame);
}

/// Whether another peer may send this input. An orphan has no sender.
bool IsRemote(const engine::Ref<TessaryInput>& input) {
    return input && input->Buffer() && !input->IsProducer() && !input->IsOrphaned() && !input->IsServerSimulated();
}

}  // namespace

TessaryInputManager::TessaryInputManager(TessaryBridge& bridge) : bridge_(bridge) {
    subscriptions_.Listen(bridge.OnFixedNetworkUpdate(), [this] {
        if (processingEnabled_) UpdateMispredictionFrame();
    });
    subscriptions_.Listen(bridge.OnLateFixedNetworkUpdate(), [this] {
        // The flag is set before the listeners run, so they already see the new state in
        // ShouldPause.
        if (processingEnabled_ && !shouldPause_ && MustAnyInputWait()) OnPauseChange.Raise(shouldPause_ = true);
    });
    subscriptions_.Listen(bridge.OnTimeReset(), [this] { RestartFrames(); });
    RestartFrames();
}

int64_t TessaryInputManager::CurrentFixedSimulationFrame() const { return bridge_.ClientFixedSimulationFrame(); }

void TessaryInputManager::RestartFrames() {
    // This may move the frames backwards, which the maxima in UpdateLastReceivedFrame do not
    // allow. After a jump from 900 to 300, both become 299.
    commonReceivedFrame_ = acknowledgedFrame_ = SaturateSubtract<int64_t>(CurrentFixedSimulationFrame(), 1);
}

void TessaryInputManager::SetProcessingEnabled(bool enabled) {
    if (std::exchange(processingEnabled_, enabled) != enabled && enabled) RestartFrames();
    // Update returns early while processing is disabled, so it could not end the pause later.
    if (!enabled && shouldPause_) OnPauseChange.Raise(shouldPause_ = false);
}

void TessaryInputManager::SettleCurrentFrame() {
    acknowledgedFrame_ = std::max(acknowledgedFrame_, CurrentFixedSimulationFrame());
    mispredictionFrame_ = pendingMisprediction_ = std::nullopt;
    for (const auto& input : allInputs_) {
        InputBuffer* const buffer = input ? input->Buffer() : nullptr;
        if (!buffer) continue;
        // Settling prevents new mispredictions up to that frame. Forgetting drops one that is
        // already noted, which the next fixed step would otherwise collect again.
        buffer->Settle(acknowledgedFrame_);
        buffer->ForgetMisprediction();
    }
}

void TessaryInputManager::AddInput(TessaryInput& input) { allInputs_.emplace_back(input); }

void TessaryInputManager::RemoveInput(const TessaryInput& input) {
    const auto found = std::ranges::find_if(allInputs_, [&](const auto& listed) { return listed.OrNull() == &input; });
    if (found != allInputs_.end()) allInputs_.erase(found);
}

void TessaryInputManager::Reset() {
    mispredictionFrame_ = pendingMisprediction_ = std::nullopt;
    commonReceivedFrame_ = acknowledgedFrame_ = 0;
    shouldPause_ = false;
    allInputs_.clear();
}

void TessaryInputManager::Update() {
    // This must come first, because the loop below uses the remaining references without a null
    // check.
    std::erase_if(allInputs_, [](const auto& input) { return !input; });  // destroyed before their entities
    if (!processingEnabled_) return;
    UpdateLastReceivedFrame();
    // Snapshots before that frame are dropped, so late inputs of a silent peer must not cause a rollback to them.
    for (const auto& input : allInputs_)
        if (InputBuffer* const buffer = input->Buffer()) buffer->Settle(acknowledgedFrame_);
    if (shouldPause_ && !MustAnyInputWait()) OnPauseChange.Raise(shouldPause_ = false);
}

void TessaryInputManager::UpdateLastReceivedFrame() {
    const int64_t current = CurrentFixedSimulationFrame();
    std::optional<int64_t> received, acknowledged;
    for (const auto& input : allInputs_ | std::views::filter(IsRemote)) {
        if (input->LastReceivedFrame() >= 0) {
            KeepEarlierFrame(received, input->LastReceivedFrame());
            KeepEarlierFrame(acknowledged, input->LastAcknowledgedFrame());
        } else {
            // A client that only watches never sends an input, so nobody waits for the first one. It may be this late.
            KeepEarlierFrame(acknowledged, current - InputBuffer::MaxFrames);
        }
    }
    // With remote inputs received up to 40 and 37 at frame 45, the common frame is 37; with no
    // remote input, it is 45. The maximum keeps a newcomer from pulling the frames back.
    commonReceivedFrame_ = std::max(commonReceivedFrame_, received.value_or(current));
    acknowledgedFrame_ = std::max(acknowledgedFrame_, acknowledged.value_or(current));
}

void TessaryInputManager::UpdateMispredictionFrame() {
    mispredictionFrame_.reset();
    for (const auto& input : allInputs_)
        if (input) KeepEarlierFrame(pendingMisprediction_, input->MispredictionFrame());
    // With a common frame of 28, a misprediction at 30 stays pending; at 33, it is published. The
    // swap also empties the pending one, because mispredictionFrame_ was reset above.
    if (pendingMisprediction_ && *pendingMisprediction_ <= commonReceivedFrame_)
        mispredictionFrame_.swap(pendingMisprediction_);
}

bool TessaryInputManager::MustAnyInputWait() const {
    return std::ranges::any_of(
        allInputs_, [&](const auto& input) { return IsRemote(input) && input->ShouldPause(commonReceivedFrame_); });
}

}  // namespace tessary
