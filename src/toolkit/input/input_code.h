#pragma once

#include <string_view>

#include "engine/component.h"
#include "toolkit/input/input_buffer.h"

namespace tessary {

class TessaryInput;

/// Stores, sends and receives the inputs of a TessaryInput. It is a component on the same object, and takes effect when
/// the object binds to its entity.
class InputCode {
public:
    /// Called each time the object binds to an entity, perhaps before the component wakes.
    virtual void Initialize(TessaryInput&) {}
    virtual void Set(std::string_view name, const InputValue& value) = 0;
    virtual InputValue Get(std::string_view name, std::optional<int64_t> frame) = 0;
    virtual void Receive(const InputRecord& input, int64_t frame) = 0;
    virtual InputBuffer& Buffer() = 0;
    /// Called in the Send stage of the producer, unless the input uses fixed frames.
    virtual void SendState() {}

protected:
    ~InputCode() = default;
};

/// The standard input code, which keeps the values in its buffer. The schema has no records for inputs, so a derived
/// class must send them in a command or a synced member, and pass received inputs to HandleInputReceived. On an object
/// that clients simulate, it must call ContinueRow first.
class BufferedInputCode : public engine::Component, public InputCode {
public:
    static const engine::ClassInfo& Class();

    void Initialize(TessaryInput& input) override;
    /// Throws an ArgumentException if the input has no field with this name, or one of another type.
    void Set(std::string_view name, const InputValue& value) override;
    /// Consumes the value of the given frame, which only the simulation may do. Without a frame, only reads the current
    /// value.
    InputValue Get(std::string_view name, std::optional<int64_t> frame) override;
    void Receive(const InputRecord& input, int64_t frame) override;
    InputBuffer& Buffer() override { return buffer_.value(); }
    void SendState() override;

protected:
    /// Called once for each frame, in order. Inputs on fixed frames are sent after each fixed network step. A frame
    /// that does not follow the previous one begins a new row.
    virtual void Send(const InputRecord& input, int64_t frame) = 0;
    /// Announces received inputs: all from the first frame to the last, or a single one that arrived in order.
    void ContinueRow(int64_t firstFrame, int64_t lastFrame);
    const engine::Ref<TessaryInput>& Input() const { return input_; }  ///< null until the object binds

private:
    size_t FieldOf(std::string_view name) const;
    void EndFixedStep();

    engine::Ref<TessaryInput> input_;
    std::optional<InputBuffer> buffer_;
    Subscriptions clock_;
};

}  // namespace tessary
