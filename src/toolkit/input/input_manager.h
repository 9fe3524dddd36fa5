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
/// must roll back, and whether it must wait. It waits only for inputs that other peers produce. The bridge owns it. It
/// is idle until a simulation enables processing, and it counts in fixed frames.
class TessaryInputManager {
public:
    explicit TessaryInputManager(TessaryBridge& bridge);

    Event<bool> OnPauseChange;  ///< what a listener throws reaches the clock or the stage

    int64_t CurrentFixedSimulationFrame() const;
    int64_t CommonReceivedFrame() const { return commonReceivedFrame_; }
    int64_t AcknowledgedFrame() const { return acknowledgedFrame_; }
    /// The earliest, in the one fixed step in which all inputs have become known up to it.
    std::optional<int64_t> MispredictionFrame() const { return mispredictionFrame_; }
    bool ShouldPause() const { return shouldPause_; }
    bool ProcessingEnabled() const { return processingEnabled_; }
    void SetProcessingEnabled(bool enabled);  ///< switching it off ends a pause
    /// For a simulation without a snapshot: no rollback is asked for to the current frame or an earlier one.
    void SettleCurrentFrame();

    // For the bridge and its entities manager.

    void AddInput(TessaryInput& input);  ///< one that is added twice counts twice
    void RemoveInput(const TessaryInput& input);
    void Update();
    void Reset();  ///< ends a pause without the event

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
