#include "toolkit/input/input_manager.h"

#include <algorithm>

#include "foundation/numbers.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/input/tessary_input.h"

namespace tessary {
namespace {

/// Negative frames are none.
void KeepEarlierFrame(std::optional<int64_t>& earliest, int64_t frame) {
    if (frame >= 0) earliest = std::min(earliest.value_or(frame), frame);
}

}  // namespace

TessaryInputManager::TessaryInputManager(TessaryBridge& bridge) : bridge_(bridge) {
    subscriptions_.Listen(bridge.OnFixedNetworkUpdate(), [this] {
        if (processingEnabled_) UpdateMispredictionFrame();
    });
    subscriptions_.Listen(bridge.OnLateFixedNetworkUpdate(), [this] {
        if (processingEnabled_ && !shouldPause_ && MustAnyInputWait()) OnPauseChange.Raise(shouldPause_ = true);
    });
    subscriptions_.Listen(bridge.OnTimeReset(), [this] { RestartFrames(); });
    RestartFrames();
}

int64_t TessaryInputManager::CurrentFixedSimulationFrame() const { return bridge_.ClientFixedSimulationFrame(); }

void TessaryInputManager::RestartFrames() {
    commonReceivedFrame_ = acknowledgedFrame_ = SaturateSubtract<int64_t>(CurrentFixedSimulationFrame(), 1);
}

void TessaryInputManager::SetProcessingEnabled(bool enabled) {
    if (std::exchange(processingEnabled_, enabled) != enabled && enabled) RestartFrames();
    if (!enabled && shouldPause_) OnPauseChange.Raise(shouldPause_ = false);
}

void TessaryInputManager::SettleCurrentFrame() {
    acknowledgedFrame_ = std::max(acknowledgedFrame_, CurrentFixedSimulationFrame());
    mispredictionFrame_ = pendingMisprediction_ = std::nullopt;
    for (const auto& input : allInputs_) {
        InputBuffer* const buffer = input ? input->Buffer() : nullptr;
        if (!buffer) continue;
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
    std::erase_if(allInputs_, [](const auto& input) { return !input; });  // destroyed before its entity
    if (!processingEnabled_) return;
    UpdateLastReceivedFrame();
    // Snapshots before that frame are dropped. A peer that has been silent so far must not cause a rollback to them.
    for (const auto& input : allInputs_)
        if (InputBuffer* const buffer = input->Buffer()) buffer->Settle(acknowledgedFrame_);
    if (shouldPause_ && !MustAnyInputWait()) OnPauseChange.Raise(shouldPause_ = false);
}

void TessaryInputManager::UpdateLastReceivedFrame() {
    if (allInputs_.size() == 1 && allInputs_.front()->IsProducer()) {
        commonReceivedFrame_ = acknowledgedFrame_ = CurrentFixedSimulationFrame();
        return;
    }
    std::optional<int64_t> received, acknowledged;
    for (const auto& input : allInputs_) {
        KeepEarlierFrame(received, input->LastReceivedFrame());
        KeepEarlierFrame(acknowledged, input->LastAcknowledgedFrame());
    }
    if (received) commonReceivedFrame_ = std::max(commonReceivedFrame_, *received);
    if (acknowledged) acknowledgedFrame_ = std::max(acknowledgedFrame_, *acknowledged);
}

void TessaryInputManager::UpdateMispredictionFrame() {
    mispredictionFrame_.reset();
    for (const auto& input : allInputs_)
        if (input) KeepEarlierFrame(pendingMisprediction_, input->MispredictionFrame().value_or(-1));
    if (pendingMisprediction_ && *pendingMisprediction_ <= commonReceivedFrame_)
        mispredictionFrame_.swap(pendingMisprediction_);
}

bool TessaryInputManager::MustAnyInputWait() const {
    return std::ranges::any_of(allInputs_,
                               [&](const auto& input) { return input && input->ShouldPause(commonReceivedFrame_); });
}

}  // namespace tessary
