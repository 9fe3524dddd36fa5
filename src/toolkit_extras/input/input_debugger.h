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

/// The CMake option of that name defines it.
#ifdef TESSARY_INPUT_DEBUG
inline constexpr bool debugsInputs = true;
#else
inline constexpr bool debugsInputs = false;
#endif

TESSARY_ENUM(InputDebugEvent, int32_t, Error, ClientJoined, ClientLeft, Rollback, Pause, UnPause, InputSent,
             InputReceived)

/// A simulation state that is one has its hash in the dump, so that the dumps of two peers can be compared.
class IHashable {
public:
    using Hash128 = std::array<uint64_t, 2>;
    virtual Hash128 ComputeHash() const = 0;

protected:
    ~IHashable() = default;
};

/// A state or the data of an event, as it was when it was recorded. A record needs DescribeJson to be more than null.
struct DebugValue {
    DebugValue() = default;
    template <class T>
    DebugValue(const T& value) {  // NOLINT: a value is written as it is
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
    ExceptionRef failure;  ///< the dump tells of it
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

    /// Without a callback, dumps go to SaveToFile. Only the dump works once the manager is gone.
    explicit TessaryInputDebugger(const TessaryInputManager& inputManager,
                                  std::function<void(const std::string&)> onDump = {});
    TessaryInputDebugger(const TessaryInputDebugger&) = delete;
    ~TessaryInputDebugger();

    std::optional<int32_t> FramesToKeep;  ///< none: all
    std::function<void(const std::string&)> OnDump;

    void AddInput(TessaryInput& input, std::string id);
    void RemoveInput(TessaryInput& input);
    std::span<const DebugInput> Inputs() const { return inputs_; }

    /// Begins the sample of the current fixed frame. One that it has from before a jump of the clock is replaced.
    void PushSample();
    void SetInputBufferStates();
    void AddEvent(Event event, DebugValue data = {}) { AddEvent(EnumName(event), std::move(data)); }
    void AddEvent(std::string_view text, DebugValue data = {});
    // The first of a frame is kept as the initial one, the last of the later ones as the updated one.
    void AddState(int64_t frame, DebugValue state);
    void AddInputs(int64_t frame, std::span<const DebugInput> inputs, bool simulationEnabled);
    void AcknowledgeFrame(int64_t frame);
    void HandleInputReceived(const TessaryInput& input, int64_t frame, const InputRecord& value) override;
    void HandleInputSent(const TessaryInput& input, int64_t frame, const InputRecord& value) override;

    /// What fails is logged.
    void Dump() const;
    /// A new file "inputDbg_….json" in the working directory.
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
