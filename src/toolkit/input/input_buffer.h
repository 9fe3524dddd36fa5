#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "foundation/event.h"
#include "foundation/vectors.h"

namespace tessary {

using InputValue = std::variant<bool, float, Vector2, Vector3, Quaternion, int32_t, std::string>;
using InputRecord = std::vector<InputValue>;  ///< of one frame, in the order of TessaryInput::Fields

/// Stores the inputs of one object by simulation frame, either set by this peer or received. The object's InputCode
/// owns it. It is a ring buffer around the current frame, so received data never makes it grow.
///
/// On all peers, a frame without a value repeats the previous one. A frame that was consumed with a wrong prediction
/// before its value arrived counts as mispredicted until it is consumed again, so a simulation must consume every input
/// in every frame.
class InputBuffer {
public:
    static constexpr int32_t DefaultDelay = 3;
    static constexpr int32_t MaxFrames = 4096;  ///< of the size, and of the delay

    /// The defaults apply before the first value. If subsequent frames are required, the buffer waits for a missing
    /// one. A simulation pauses before the ring moves past that frame, so a frame that never arrives stops all peers.
    InputBuffer(InputRecord defaults, int32_t size, int32_t delay = DefaultDelay, bool requiresSubsequentFrames = true);

    Event<const InputRecord&, int64_t> OnStaleInput;  ///< it came again, or too late to count for its frame

    int32_t Size() const { return size_; }
    int32_t Delay() const { return delay_; }
    void SetDelay(int32_t delay);

    // -1 for none yet. Own inputs are never received or acknowledged, or they would hold the others back.
    int64_t LastFrame() const { return lastFrame_; }
    int64_t LastSentFrame() const { return lastSentFrame_; }
    int64_t LastReceivedFrame() const { return lastReceivedFrame_; }  ///< all up to it are known
    int64_t LastAcknowledgedFrame() const { return lastReceivedFrame_; }
    int64_t LastConsumedFrame() const { return lastConsumedFrame_; }
    std::optional<int64_t> MispredictionFrame() const { return mispredictionFrame_; }
    bool ShouldPause(int64_t currentFrame, int64_t commonReceivedFrame) const;

    /// An own value, which counts from Delay frames after the current one; when that frame is sent, from the next.
    void Set(size_t field, const InputValue& value, int64_t currentFrame);
    /// The oldest own record that is still to be sent, which is then that of LastSentFrame; null when there is none.
    const InputRecord* TakeUnsent();
    /// Drops what is far ahead, and what does not have the kinds of the defaults.
    void Receive(const InputRecord& input, int64_t frame, int64_t currentFrame);
    /// The frame's record if it is known, or else the prediction. Valid until the buffer changes.
    const InputRecord& Peek(int64_t frame) const;
    /// Like Peek, for the simulation of that frame: it ends the frame's misprediction, and the result is compared with
    /// the record that arrives later.
    const InputRecord& Consume(int64_t frame, int64_t currentFrame);
    /// The frames up to this one can no longer be resimulated, so late inputs for them are not mispredictions.
    void Settle(int64_t frame) { settledFrame_ = frame; }
    void ForgetMisprediction() { mispredictionFrame_.reset(); }
    void Reset();

    const InputRecord* TryPeekInput(int64_t frame) const;  ///< null when it is not known
    int32_t QueueCount() const;                            ///< known records after the last one that was read

private:
    struct Slot {
        int64_t frame = -1;
        bool isKnown = false, wasRead = false, isMispredicted = false;
        InputRecord known, read;
    };

    bool IsInReach(int64_t frame, int64_t currentFrame) const;
    size_t IndexOf(int64_t frame) const { return static_cast<size_t>(frame) % slots_.size(); }
    Slot& Claim(int64_t frame);
    void Store(const InputRecord& input, int64_t frame);
    void ForgetFuture(int64_t currentFrame);
    void AdvanceReceived(int64_t currentFrame);
    void Confirm(Slot& slot);
    std::optional<int64_t> FindMispredictionAfter(int64_t frame) const;

    const InputRecord defaults_;
    const int32_t size_;
    const bool requiresSubsequentFrames_;
    int32_t delay_ = 0;
    int64_t reach_ = 0;  ///< frames that are held before the current one, and after it
    std::vector<Slot> slots_;
    InputRecord latest_;  ///< that of the last frame of the unbroken row, which later frames repeat
    InputRecord wanted_;  ///< own values as they were set last
    int64_t firstFrame_ = -1, lastFrame_ = -1, lastSentFrame_ = -1, lastReceivedFrame_ = -1, lastConsumedFrame_ = -1;
    int64_t settledFrame_ = -1;
    std::optional<int64_t> mispredictionFrame_;
};

}  // namespace tessary
