/*
 * Connects a TessaryInput to its buffer: fields are set and read by name, and whole records go out
 * through Send and come in through Receive. On the producer, Set stores values, and received data
 * is ignored; on other peers it is the reverse. After a fixed step, the producer's row is extended
 * if needed and its new records are sent. Initialize must run first, since it creates the buffer
 * and sets input_.
 */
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
    // Keep an existing buffer: a host continues with its inputs, and peers in lockstep must all have the same inputs.
    if (!buffer_)
        buffer_.emplace(input.DefaultRecord(), input.InitialBufferSize, input.InitialInputDelay,
                        /*requiresSubsequentFrames*/ !input.IsServerSimulated());
    // Initialize runs again at each binding, so the old subscriptions go first. Otherwise, one
    // step would be handled twice.
    clock_.Reset();
    clock_.Listen(input.Bridge()->OnLateFixedNetworkUpdate(), [this] { EndFixedStep(); });
    clock_.Listen(input.Bridge()->OnTimeReset(), [this] {
        if (input_) buffer_->RestartOwnRow(input_->CurrentSimulationFrame());
    });
}

/// Sends the inputs of the step. The other peers wait for those of each frame, even if the game sets none.
void BufferedInputCode::EndFixedStep() {
    if (!IsAlive() || !GetObject().IsActive() || !input_) return;
    if (!input_->UseFixedSimulationFrames || !input_->IsProducer()) return;
    // A watcher that has set nothing begins no row here, so the other peers do not start to wait
    // for it.
    if (!input_->IsServerSimulated() && !input_->IsOfWatcher()) buffer_->Repeat(input_->CurrentSimulationFrame());
    SendState();
}

size_t BufferedInputCode::FieldOf(std::string_view name) const {
    // The position in Fields is also the index of the value in a record.
    const auto found = std::ranges::find(input_->Fields, name, &InputField::name);
    if (found == input_->Fields.end()) throw ArgumentException(Format("{0} has no input '{1}'.", Name(), name), "name");
    return static_cast<size_t>(found - input_->Fields.begin());
}

void BufferedInputCode::Set(std::string_view name, const InputValue& value) {
    const size_t field = FieldOf(name);
    // The check comes before the producer test, so a wrong name or type throws on the other peers
    // too.
    input_->CheckKind(name, input_->Fields[field].type, value);
    if (input_->IsProducer()) buffer_->Set(field, value, input_->CurrentSimulationFrame());
}

InputValue BufferedInputCode::Get(std::string_view name, std::optional<int64_t> frame) {
    const size_t field = FieldOf(name);
    const int64_t current = input_->CurrentSimulationFrame();
    // Peek stores nothing, so a read without a frame cannot lead to a misprediction.
    return (frame ? buffer_->Consume(*frame, current) : buffer_->Peek(current)).at(field);
}

void BufferedInputCode::Receive(const InputRecord& input, int64_t frame) {
    if (input_->IsProducer()) return;
    input_->DebugOnInputReceived(frame, input);
    buffer_->Receive(input, frame, input_->CurrentSimulationFrame());
}

void BufferedInputCode::ContinueRow(int64_t firstFrame, int64_t lastFrame) {
    if (input_->IsProducer()) return;
    buffer_->ContinueRow(firstFrame, lastFrame, input_->CurrentSimulationFrame());
}

void BufferedInputCode::SendState() {
    while (const InputRecord* const input = buffer_->TakeUnsent()) {
        if (input_) input_->DebugOnInputSent(buffer_->LastSentFrame(), *input);
        Send(*input, buffer_->LastSentFrame());
    }
}

}  // namespace tessary
