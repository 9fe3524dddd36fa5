#include "toolkit/input/input_code.h"

#include <algorithm>

#include "engine/describe.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/input/tessary_input.h"

namespace tessary {

const engine::ClassInfo& BufferedInputCode::Class() {
    static const engine::ClassInfo info =
        engine::Describe<BufferedInputCode, Component>("Tessary.Toolkit.BufferedInputCode").OnePerObject();
    return info;
}

void BufferedInputCode::Initialize(TessaryInput& input) {
    input_ = input;
    // A host goes on with what it has; peers in step must all have the same.
    if (!buffer_)
        buffer_.emplace(input.DefaultRecord(), input.InitialBufferSize, input.InitialInputDelay,
                        /*requiresSubsequentFrames*/ !input.IsServerSimulated());
    lateFixedStep_ = input.Bridge()->OnLateFixedNetworkUpdate().Subscribe([this] {
        if (IsAlive() && input_ && input_->UseFixedSimulationFrames && input_->IsProducer()) SendState();
    });
}

size_t BufferedInputCode::FieldOf(std::string_view name) const {
    const auto found = std::ranges::find(input_->Fields, name, &InputField::name);
    if (found == input_->Fields.end()) throw ArgumentException(Format("{0} has no input '{1}'.", Name(), name), "name");
    return static_cast<size_t>(found - input_->Fields.begin());
}

void BufferedInputCode::Set(std::string_view name, const InputValue& value) {
    const size_t field = FieldOf(name);
    input_->CheckKind(name, input_->Fields[field].type, value);
    if (input_->IsProducer()) buffer_->Set(field, value, input_->CurrentSimulationFrame());
}

InputValue BufferedInputCode::Get(std::string_view name, std::optional<int64_t> frame) {
    const size_t field = FieldOf(name);
    const int64_t current = input_->CurrentSimulationFrame();
    return (frame ? buffer_->Consume(*frame, current) : buffer_->Peek(current)).at(field);
}

void BufferedInputCode::Receive(const InputRecord& input, int64_t frame) {
    if (input_->IsProducer()) return;
    input_->DebugOnInputReceived(frame, input);
    buffer_->Receive(input, frame, input_->CurrentSimulationFrame());
}

void BufferedInputCode::SendState() {
    while (const InputRecord* const input = buffer_->TakeUnsent()) {
        if (input_) input_->DebugOnInputSent(buffer_->LastSentFrame(), *input);
        Send(*input, buffer_->LastSentFrame());
    }
}

}  // namespace tessary
