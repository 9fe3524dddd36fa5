#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "foundation/event.h"
#include "foundation/numbers.h"
#include "foundation/vectors.h"

namespace tessary {

using InputValue = std::variant<bool, float, Vector2, Vector3, Quaternion, int32_t, std::string>;
using InputRecord = std::vector<InputValue>;  ///< the inputs of one frame, in the order of TessaryInput::Fields

/// Stores the inputs of one object by simulation frame, either set by this peer or received. The object's InputCode
/// owns it. It is a ring buffer around the current frame, so received data never makes it grow.
///
/// The inputs form rows of consecutive frames. A peer begins a row when it joins and when its clock jumps; one that
/// takes the object over continues the row. On all peers, the frames before a row repeat the last input. So only frames
/// within a row can be missing.
///
/// A frame that was consumed with a wrong prediction before its value arrived is mispredicted. The simulation must
/// return to it, and consume every input in every frame from there on.
class InputBuffer {
public:
    static constexpr int32_t DefaultDelay = 3;
    static constexpr int32_t MaxFrames = 256;  ///< the maximum of both the size and the delay
    /// How many frames are stored before the current one, and after it. Clocks can be 256 client frames apart.
    static constexpr int64_t Reach = 512;

    /// The defaults apply before the first value. If subsequent frames are required, the buffer waits for the missing
    /// frames of a row. Otherwise, these repeat the last input, too.
    InputBuffer(InputRecord defaults, int32_t size, int32_t delay = DefaultDelay, bool requiresSubsequentFrames = true);
    /// Forgets all inputs. Keeps the settings and the listeners.
    void Clear(InputRecord defaults);

    Event<const InputRecord&, int64_t> OnStaleInput;  ///< the received input is a duplicate or too late

    int32_t Size() const { return size_; }
    int32_t Delay() const { return delay_; }
    void SetDelay(int32_t delay);

    // These return -1 if there is no such frame yet. This peer's own inputs are never received or acknowledged.
    int64_t LastFrame() const { return lastFrame_; }
    int64_t LastSentFrame() const { return lastSentFrame_; }
    int64_t LastReceivedFrame() const { return IsOwn() ? -1 : lastFrame_; }  ///< all inputs up to it are known
    int64_t LastAcknowledgedFrame() const { return LastReceivedFrame(); }
    int64_t LastConsumedFrame() const { return lastConsumedFrame_; }
    std::optional<int64_t> MispredictionFrame() const { return mispredictionFrame_; }
    bool ShouldPause(int64_t currentFrame, int64_t commonReceivedFrame) const;

    /// Sets a value of this peer. It applies from the first unsent frame that is at least Delay frames after the
    /// current one.
    void Set(size_t field, const InputValue& value, int64_t currentFrame);
    /// Repeats the last own input up to Delay frames after the current one.
    void Repeat(int64_t currentFrame) { ExtendOwnRow(SaturateAdd<int64_t>(currentFrame, delay_)); }
    /// Returns this peer's oldest unsent record and advances LastSentFrame to its frame. Returns null if there is none.
    const InputRecord* TakeUnsent();
    /// Begins a new row of this peer after a jump of the clock.
    void RestartOwnRow(int64_t currentFrame);
    /// Lets another peer continue the row after the last record that was sent.
    void HandOver();

    /// Stores a received input. Drops it if it is far ahead, or if its types differ from those of the defaults.
    void Receive(const InputRecord& input, int64_t frame, int64_t currentFrame);
    /// Announces the frames of the sender's latest inputs. They begin a new row unless they continue the current one.
    void ContinueRow(int64_t firstFrame, int64_t lastFrame, int64_t currentFrame);
    /// Ends the row. Up to that frame, missing inputs repeat the last one. Known inputs of later frames are dropped.
    void BeginRowAfter(int64_t frame);

    /// Returns the frame's record if it is known, or else the prediction. It is valid until the buffer changes.
    const InputRecord& Peek(int64_t frame) const;
    /// Like Peek, for the simulation of that frame: the result is compared with the record that arrives later.
    const InputRecord& Consume(int64_t frame, int64_t currentFrame);
    /// The frames up to this one can no longer be resimulated, so late inputs for them are not mispredictions.
    void Settle(int64_t frame) { settledFrame_ = frame; }
    void ForgetMisprediction() { mispredictionFrame_.reset(); }

    const InputRecord* TryPeekInput(int64_t frame) const;  ///< null if it is not known
    int32_t QueueCount() const;                            ///< known records after the last consumed one

private:
    struct Slot {
        int64_t frame = -1;
        bool isKnown = false;  ///< otherwise the input repeats an earlier one
        InputRecord input;
    };

    bool IsOwn() const { return lastSentFrame_ >= 0; }
    bool IsInReach(int64_t frame, int64_t currentFrame) const;
    int64_t LongestGap() const;
    size_t IndexOf(int64_t frame) const { return static_cast<size_t>(frame) % slots_.size(); }
    bool Store(const InputRecord& input, int64_t frame);
    const InputRecord& StoreRepetition(int64_t frame);
    void ExtendOwnRow(int64_t frame);

    const int32_t size_;
    const bool requiresSubsequentFrames_;
    int32_t delay_ = 0;
    std::vector<Slot> slots_;
    InputRecord latest_;  ///< repeated by the frames after the last one
    int64_t lastFrame_ = -1, lastSentFrame_ = -1, lastConsumedFrame_ = -1, settledFrame_ = -1;
    std::optional<int64_t> mispredictionFrame_;
};

}  // namespace tessary
