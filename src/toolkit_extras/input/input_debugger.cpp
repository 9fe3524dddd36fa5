/*
 * Collects one sample per fixed frame in a map ordered by frame, and turns the map into JSON on
 * demand. PushSample opens the sample of the current frame, so it has to run before the other
 * recording calls of a step, which look up their sample and do nothing if there is none. Values
 * become text when they are recorded, so a dump shows them as they were then. The debugger and the
 * inputs it watches refer to each other, and AddInput, RemoveInput and the destructor maintain
 * that link.
 */
#include "toolkit_extras/input/input_debugger.h"

#include <algorithm>
#include <cinttypes>

#include "foundation/files.h"
#include "foundation/log/log_format.h"
#include "foundation/random.h"
#include "toolkit/input/input_manager.h"

namespace tessary {

void WriteJson(std::string& out, const DebugValue& value) {
    // An error from the time of recording surfaces here, where Dump catches and logs it.
    if (value.failure) throw JsonException("A recorded value has no JSON form", value.failure);
    // The text is JSON already, so it is inserted as it is; serialising it again would wrap it in
    // a second pair of quotes.
    out += value.json;
}
// Restores the text alone; hash and failure keep their defaults.
void ReadJson(const Json& json, DebugValue& value) { value.json = TessaryJson::SerializeObject(json); }

namespace {

std::string LocalTimeOfSample() {
    std::string text;
    LogFormatter::AppendTimestamp(text);
    return text;
}

std::string TextOfHash(const IHashable::Hash128& hash) {
    // Two numbers of 16 hex digits and the terminating null make 33 characters. The zero padding
    // keeps the length fixed: {1, 2} gives fifteen zeros, 1, fifteen zeros, 2.
    char text[33];
    std::snprintf(text, sizeof text, "%016" PRIx64 "%016" PRIx64, hash[0], hash[1]);
    return text;
}

std::string TextOfInputs(const InputRecord& record) {
    std::vector<std::string> values;
    for (const InputValue& value : record) values.push_back(std::visit([](auto& held) { return ToText(held); }, value));
    return Join(values, ", ");
}

}  // namespace

struct TessaryInputDebugger::FrameSample {
    struct InputBufferState {
        int64_t LastFrame, LastSentFrame, LastReceivedFrame, LastAcknowledgedFrame;
        std::optional<int64_t> MispredictionFrame;
        int32_t QueueCount;
        bool ShouldPause;

        void DescribeJson(JsonRecord& json) {
            json("LastFrame", LastFrame)("LastSentFrame", LastSentFrame)("LastReceivedFrame", LastReceivedFrame);
            json("LastAcknowledgedFrame", LastAcknowledgedFrame)("MispredictionFrame", MispredictionFrame);
            json("QueueCount", QueueCount)("ShouldPause", ShouldPause);
        }
    };
    struct EventData {
        std::string Event, Time;
        std::optional<DebugValue> Data;

        void DescribeJson(JsonRecord& json) { json("Event", Event)("Time", Time)("Data", Data); }
    };

    // Some defaults mean "not yet": AckedAt 0 is a frame that is not acknowledged, UpdatedAt 0 one
    // without a second state, and MispredictionFrame -1 one without a misprediction.
    int64_t Frame = 0, AckFrame = 0, ReceiveFrame = 0, AckedAt = 0, MispredictionFrame = -1, UpdatedAt = 0;
    std::optional<std::string> Hash;
    std::string Time;
    bool ShouldPause = false;
    std::optional<DebugValue> InitialState, UpdatedState;
    std::optional<std::map<std::string, std::string>> InitialInputs, UpdatedInputs;
    std::optional<std::map<std::string, InputBufferState>> InputBufferStates;
    std::vector<EventData> Events;

    void DescribeJson(JsonRecord& json) {
        // For fields that usually stay unset, since a frame gets updated values only if it is
        // recorded more than once.
        constexpr JsonOptions unlessEmpty{.omitEmpty = true};
        json("Frame", Frame)("AckFrame", AckFrame)("ReceiveFrame", ReceiveFrame)("AckedAt", AckedAt);
        json("MispredictionFrame", MispredictionFrame)("Hash", Hash)("Time", Time);
        json("UpdatedAt", UpdatedAt, unlessEmpty)("ShouldPause", ShouldPause, unlessEmpty);
        json("UpdatedState", UpdatedState, unlessEmpty)("UpdatedInputs", UpdatedInputs, unlessEmpty);
        json("InitialState", InitialState)("InitialInputs", InitialInputs);
        json("InputBufferStates", InputBufferStates)("Events", Events);
    }
};

TessaryInputDebugger::TessaryInputDebugger(const TessaryInputManager& inputManager,
                                           std::function<void(const std::string&)> onDump)
    : OnDump(onDump ? std::move(onDump) : SaveToFile),
      inputManager_(inputManager),
      allSamples_(std::make_unique<std::map<int64_t, FrameSample>>()) {}

TessaryInputDebugger::~TessaryInputDebugger() {
    // An input may be gone by now or have been given another debugger, whose link must stay.
    for (const DebugInput& watched : inputs_)
        if (watched.Input && watched.Input->Debugger == this) watched.Input->Debugger = nullptr;
}

void TessaryInputDebugger::AddInput(TessaryInput& input, std::string id) {
    // Adding an input again thus replaces its id instead of listing it twice, which would record
    // its events twice.
    RemoveInput(input);
    input.Debugger = this;
    inputs_.push_back({input, std::move(id)});
}

void TessaryInputDebugger::RemoveInput(TessaryInput& input) {
    // Also clears out entries whose input no longer exists.
    std::erase_if(inputs_, [&](const DebugInput& each) { return !each.Input || each.Input.OrNull() == &input; });
    if (input.Debugger == this) input.Debugger = nullptr;
}

TessaryInputDebugger::FrameSample* TessaryInputDebugger::SampleOf(std::optional<int64_t> frame) const {
    // No frame and an unknown frame both give null. A pointer that is found stays valid until its
    // sample is erased, because map nodes do not move.
    const auto found = frame ? allSamples_->find(*frame) : allSamples_->end();
    return found == allSamples_->end() ? nullptr : &found->second;
}

// A frame that was acknowledged before its sample opened gets itself as AckedAt, because
// AcknowledgeFrame starts after the last acknowledged frame and would pass it by.
void TessaryInputDebugger::PushSample() {
    const int64_t frame = inputManager_.CurrentFixedSimulationFrame();
    // The exchange stores the new frame and returns the previous one. A second call in frame 7
    // finds 7 and leaves, so what the sample has recorded so far is kept.
    if (std::exchange(currentFrame_, frame) == frame) return;
    (*allSamples_)[frame] = {.Frame = frame,
                             .AckFrame = inputManager_.AcknowledgedFrame(),
                             .ReceiveFrame = inputManager_.CommonReceivedFrame(),
                             .AckedAt = lastAcknowledgedFrame_ >= frame ? frame : 0,
                             .MispredictionFrame = inputManager_.MispredictionFrame().value_or(-1),
                             .Time = LocalTimeOfSample(),
                             .ShouldPause = inputManager_.ShouldPause()};
    // The map is ordered by frame, so the lowest one goes: with a limit of 3, adding 8 to 5, 6 and
    // 7 drops 5.
    if (FramesToKeep && std::ssize(*allSamples_) > *FramesToKeep) allSamples_->erase(allSamples_->begin());
}

void TessaryInputDebugger::SetInputBufferStates() {
    FrameSample* const sample = SampleOf(currentFrame_);
    if (!sample) return;
    // Starts from an empty map, so a repeated call in the same frame replaces the earlier states.
    auto& states = sample->InputBufferStates.emplace();
    for (const auto& [input, id] : inputs_) {
        const InputBuffer* const buffer = input ? input->Buffer() : nullptr;
        if (!buffer) continue;
        // The values are matched by position, so they must follow the order of the fields in
        // InputBufferState. The first four share a type, and a swap among them would still
        // compile.
        states[id] = {
            buffer->LastFrame(),
            buffer->LastSentFrame(),
            buffer->LastReceivedFrame(),
            buffer->LastAcknowledgedFrame(),
            buffer->MispredictionFrame(),
            buffer->QueueCount(),
            buffer->ShouldPause(inputManager_.CurrentFixedSimulationFrame(), inputManager_.CommonReceivedFrame())};
    }
}

void TessaryInputDebugger::AddEvent(std::string_view text, DebugValue data) {
    // Events belong to the frame in which they are recorded, even if they concern an earlier one.
    // Before the first PushSample there is no current frame, and they are dropped.
    if (FrameSample* const sample = SampleOf(currentFrame_))
        sample->Events.push_back({std::string(text), LocalTimeOfSample(), std::move(data)});
}

void TessaryInputDebugger::AddState(int64_t frame, DebugValue state) {
    FrameSample* const sample = SampleOf(frame);
    if (!sample) return;
    // Must precede the assignment below, which may fill InitialState. If frame 10 is recorded at
    // 10 and again at 13, the first call leaves UpdatedAt at 0, and the second sets it to 13 and
    // fills UpdatedState.
    if (sample->InitialState) sample->UpdatedAt = inputManager_.CurrentFixedSimulationFrame();
    (sample->InitialState ? sample->UpdatedState : sample->InitialState) = std::move(state);
}

void TessaryInputDebugger::AddInputs(int64_t frame, std::span<const DebugInput> inputs, bool simulationEnabled) {
    FrameSample* const sample = SampleOf(frame);
    if (!simulationEnabled || !sample) return;
    // The first call for a frame fills InitialInputs; later ones fill UpdatedInputs, each
    // replacing the one before.
    auto& texts = (sample->InitialInputs ? sample->UpdatedInputs : sample->InitialInputs).emplace();
    for (const auto& [input, id] : inputs) {
        const InputRecord* const record = input && input->Buffer() ? input->Buffer()->TryPeekInput(frame) : nullptr;
        // An input without a record for this frame is listed with an empty text, so its id still
        // shows up in the dump.
        texts[id] = record ? TextOfInputs(*record) : "";
    }
    // The updated state comes last, so its hash wins over the initial one. The hash is read from
    // states already recorded, so AddState has to run before AddInputs for the same frame.
    for (const auto* state : {&sample->InitialState, &sample->UpdatedState})
        if (*state && (*state)->hash) sample->Hash = TextOfHash(*(*state)->hash);
}

void TessaryInputDebugger::AcknowledgeFrame(int64_t frame) {
    const int64_t now = inputManager_.CurrentFixedSimulationFrame();
    // Continues after the last acknowledged frame: if that was 4 and frame 7 is acknowledged at 9,
    // samples 5 to 7 get AckedAt 9. The first acknowledgement starts at the current frame, so
    // older samples keep their 0.
    auto sample =
        lastAcknowledgedFrame_ < 0 ? allSamples_->lower_bound(now) : allSamples_->upper_bound(lastAcknowledgedFrame_);
    for (; sample != allSamples_->end() && sample->first <= frame; ++sample) sample->second.AckedAt = now;
    lastAcknowledgedFrame_ = frame;
}

void TessaryInputDebugger::HandleInputReceived(const TessaryInput& input, int64_t frame, const InputRecord& value) {
    AddInputEvent(Event::InputReceived, input, frame, value);
}

void TessaryInputDebugger::HandleInputSent(const TessaryInput& input, int64_t frame, const InputRecord& value) {
    AddInputEvent(Event::InputSent, input, frame, value);
}

void TessaryInputDebugger::AddInputEvent(Event event, const TessaryInput& input, int64_t frame,
                                         const InputRecord& value) {
    if (!debugsInputs) return;  // an input calls its debugger in any build
    struct Data {
        std::string Id;
        int64_t Frame;
        std::string Input;
        void DescribeJson(JsonRecord& json) { json("Id", Id)("Frame", Frame)("Input", Input); }
    };
    // The event carries the id given to AddInput, and an input that is not watched leaves no
    // event.
    for (const DebugInput& watched : inputs_)
        if (watched.Input.OrNull() == &input) AddEvent(event, Data{watched.Id, frame, TextOfInputs(value)});
}

void TessaryInputDebugger::Dump() const {
    // Names the stage in progress, so the handler below can tell a serialisation error from one in
    // the callback.
    std::string_view failure = "Failed to serialize the debug data";
    try {
        const std::string text = TessaryJson::SerializeObject(*allSamples_, JsonFormatting::Indented);
        failure = "Failed to dump the debug data";
        // OnDump is public and may have been emptied, in which case the text is discarded.
        if (OnDump) OnDump(text);
    } catch (...) {
        Log::GetLogger<TessaryInputDebugger>().Error(Error::ToolkitInputDebuggerError, failure,
                                                     {{"Exception", *CurrentException()}});
    }
}

void TessaryInputDebugger::SaveToFile(const std::string& text) {
    // Part of a new GUID sets the name apart from those of earlier dumps.
    ReplaceFile(std::filesystem::current_path() / Format("inputDbg_{0}.json", NewGuid().substr(0, 10)), text);
}

}  // namespace tessary
