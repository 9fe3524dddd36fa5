#pragma once

#include <functional>
#include <map>
#include <span>

#include "foundation/json.h"
#include "toolkit/input/tessary_input.h"

/// TESSARY_RECORD_INPUT(debugger, AddEvent("Jump")) calls the method on the debugger, if there is one, in a build with
/// TESSARY_INPUT_DEBUG. In other builds it does nothing and does not evaluate its arguments.
#define TESSARY_RECORD_INPUT(debugger, ...)                                 \
    do {                                                                    \
        if (::tessary::debugsInputs && (debugger)) (debugger)->__VA_ARGS__; \
    } while (false)

namespace tessary {

class TessaryInputManager;

/// Defined by the CMake option of the same name.
#ifdef TESSARY_INPUT_DEBUG
inline constexpr bool debugsInputs = true;
#else
inline constexpr bool debugsInputs = false;
#endif

TESSARY_ENUM(InputDebugEvent, int32_t, Error, ClientJoined, ClientLeft, Rollback, Pause, UnPause, InputSent,
             InputReceived)

/// Implemented by a simulation state to add its hash to the dump, so that the dumps of two peers can be compared.
class IHashable {
public:
    using Hash128 = std::array<uint64_t, 2>;
    virtual Hash128 ComputeHash() const = 0;

protected:
    ~IHashable() = default;
};

/// A state or the data of an event, serialised when it is recorded. A struct without DescribeJson becomes null.
struct DebugValue {
    DebugValue() = default;
    template <class T>
    DebugValue(const T& value) {  // NOLINT: any value converts implicitly
        if constexpr (std::derived_from<T, IHashable>) hash = value.ComputeHash();
        constexpr bool isRecord = requires(T & record, JsonRecord & members) { record.DescribeJson(members); };
        try {
            if constexpr (isRecord || std::is_arithmetic_v<T> || std::convertible_to<T, std::string_view>)
                json = TessaryJson::SerializeObject(value);
        } catch (...) {
            failure = CurrentException();
        }
    }

    std::string json = "null";
    std::optional<IHashable::Hash128> hash;
    ExceptionRef failure;  ///< makes the dump fail with this cause
};

struct DebugInput {
    engine::Ref<TessaryInput> Input;
    std::string Id;
};

/// Records what a rollback simulation received and did in each fixed frame, and dumps it as JSON. A simulation creates
/// one on each connect. Anything recorded for a frame without a sample is dropped.
class TessaryInputDebugger final : public InputRecorder {
public:
    using Event = InputDebugEvent;
    static constexpr std::string_view DEBUG_CONDITIONAL = "TESSARY_INPUT_DEBUG";

    /// Without a callback, dumps are passed to SaveToFile. Once the manager is destroyed, only Dump may be called.
    explicit TessaryInputDebugger(const TessaryInputManager& inputManager,
                                  std::function<void(const std::string&)> onDump = {});
    TessaryInputDebugger(const TessaryInputDebugger&) = delete;
    ~TessaryInputDebugger();

    std::optional<int32_t> FramesToKeep;  ///< none to keep all
    std::function<void(const std::string&)> OnDump;

    void AddInput(TessaryInput& input, std::string id);
    void RemoveInput(TessaryInput& input);
    std::span<const DebugInput> Inputs() const { return inputs_; }

    /// Begins the sample of the current fixed frame. Replaces an older one from before a jump of the clock.
    void PushSample();
    void SetInputBufferStates();
    void AddEvent(Event event, DebugValue data = {}) { AddEvent(EnumName(event), std::move(data)); }
    void AddEvent(std::string_view text, DebugValue data = {});
    // The first value for a frame is kept as the initial one, and the latest of the others as the updated one.
    void AddState(int64_t frame, DebugValue state);
    void AddInputs(int64_t frame, std::span<const DebugInput> inputs, bool simulationEnabled);
    void AcknowledgeFrame(int64_t frame);
    void HandleInputReceived(const TessaryInput& input, int64_t frame, const InputRecord& value) override;
    void HandleInputSent(const TessaryInput& input, int64_t frame, const InputRecord& value) override;

    /// Serialises all samples for OnDump. Logs a failure.
    void Dump() const;
    /// Writes a new file "inputDbg_….json" in the working directory.
    static void SaveToFile(const std::string& text);

private:
    struct FrameSample;
    FrameSample* SampleOf(std::optional<int64_t> frame) const;
    void AddInputEvent(Event event, const TessaryInput& input, int64_t frame, const InputRecord& value);

    const TessaryInputManager& inputManager_;
    std::unique_ptr<std::map<int64_t, FrameSample>> allSamples_;
    std::optional<int64_t> currentFrame_;
    int64_t lastAcknowledgedFrame_ = -1;
    std::vector<DebugInput> inputs_;
};

}  // namespace tessary
