#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/object.h"
#include "foundation/event.h"

namespace tessary {

class TessaryBridge;
class TessaryInput;

/// Tracks the state shared by all inputs of one bridge: up to which frame they are known, from which frame a simulation
/// must roll back, and whether it must wait. It waits only for peers that have sent inputs before. The bridge owns it.
/// It is idle until a simulation enables processing, and it counts in fixed frames.
class TessaryInputManager {
public:
    explicit TessaryInputManager(TessaryBridge& bridge);

    Event<bool> OnPauseChange;  ///< exceptions from listeners propagate to the clock, the stage or the bridge

    int64_t CurrentFixedSimulationFrame() const;
    int64_t CommonReceivedFrame() const { return commonReceivedFrame_; }
    int64_t AcknowledgedFrame() const { return acknowledgedFrame_; }
    /// Returns the earliest mispredicted frame, but only during the one fixed step that follows the arrival of all
    /// inputs up to that frame.
    std::optional<int64_t> MispredictionFrame() const { return mispredictionFrame_; }
    bool ShouldPause() const { return shouldPause_; }
    bool ProcessingEnabled() const { return processingEnabled_; }
    void SetProcessingEnabled(bool enabled);  ///< disabling it ends a pause
    /// Prevents rollbacks to the current frame or an earlier one, for a simulation without a snapshot.
    void SettleCurrentFrame();

    // For the bridge and its entities manager.

    void AddInput(TessaryInput& input);  ///< an input that is added twice must be removed twice
    void RemoveInput(const TessaryInput& input);
    void Update();
    void Reset();  ///< ends a pause without raising OnPauseChange

private:
    void RestartFrames();
    void UpdateLastReceivedFrame();
    void UpdateMispredictionFrame();
    bool MustAnyInputWait() const;

    TessaryBridge& bridge_;
    std::vector<engine::Ref<TessaryInput>> allInputs_;
    int64_t commonReceivedFrame_ = 0, acknowledgedFrame_ = 0;
    std::optional<int64_t> mispredictionFrame_, pendingMisprediction_;
    bool shouldPause_ = false;
    bool processingEnabled_ = false;
    Subscriptions subscriptions_;
};

}  // namespace tessary
