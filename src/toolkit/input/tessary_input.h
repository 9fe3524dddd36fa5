#pragma once

#include "bindings/value_types.h"
#include "engine/component.h"
#include "foundation/log/log.h"
#include "toolkit/input/input_code.h"

namespace tessary {

class TessaryBridge;
class TessarySync;

struct InputField {
    using Type = InputFieldType;
    static const engine::ClassInfo& Class();

    std::string name;
    Type type = Type::Axis2D;
};

/// The interface through which an input reports to its debugger.
class InputRecorder {
public:
    virtual void HandleInputReceived(const TessaryInput& input, int64_t frame, const InputRecord& value) = 0;
    virtual void HandleInputSent(const TessaryInput& input, int64_t frame, const InputRecord& value) = 0;

protected:
    ~InputRecorder() = default;
};

/// Gives a networked object named inputs for each simulation frame. The peer with input authority (the producer) sets
/// them, and any peer that simulates the object reads them. The InputCode on the same object stores the values, and the
/// object's TessarySync needs a script.
class TessaryInput final : public engine::Component {
public:
    using Field = InputField;
    using Frame = std::optional<int64_t>;
    static constexpr size_t MaxInputs = 32;

    static const engine::ClassInfo& Class();
    TessaryInput();
    ~TessaryInput() override;

    // Settings.

    int32_t InitialBufferSize = 32;                         ///< frames to simulate at most past the last known input
    int32_t InitialInputDelay = InputBuffer::DefaultDelay;  ///< frames until a value of this peer applies
    bool DisconnectOnTimeReset = false;                     ///< if the clock jumps; client-side simulation only
    /// By the host; server-side simulation only. Spares objects of the scene that have a scenePrefabInstanceUUID.
    bool DestroyOnInputAuthorityDisconnected = true;
    bool UseFixedSimulationFrames = false;  ///< required for a rollback simulation
    std::vector<Field> Fields;
    bool ProcessingEnabled = true;

    // Roles.

    bool IsServerSimulated() const;
    bool IsProducer() const;  ///< also true without an entity
    bool IsOrphaned() const;  ///< whether it has no producer
    /// Whether it belongs to a client's connection, and the game has never set an input. Nobody waits for that client.
    bool IsOfWatcher() const;
    bool IsInputOwner() const { return bridge_ && IsProducer(); }
    bool ShouldDestroyOnInputAuthorityGained() const;
    bool IsReadyToProcessInputs() const;
    int64_t CurrentSimulationFrame() const;

    // For the producer. On other peers, these log a warning.

    void SetButton(std::string_view buttonName, bool value) { Set(Field::Type::Button, buttonName, value); }
    void SetAxis(std::string_view axisName, float value) { Set(Field::Type::Axis, axisName, value); }
    void SetAxis2D(std::string_view axis2DName, const Vector2& value) { Set(Field::Type::Axis2D, axis2DName, value); }
    void SetAxis3D(std::string_view axis3DName, const Vector3& value) { Set(Field::Type::Axis3D, axis3DName, value); }
    void SetRotation(std::string_view name, const Quaternion& value) { Set(Field::Type::Rotation, name, value); }
    void SetInteger(std::string_view integerName, int32_t value) { Set(Field::Type::Integer, integerName, value); }
    void SetString(std::string_view name, std::string value) { Set(Field::Type::String, name, std::move(value)); }

    // For all peers. Only the simulation passes a frame; other code omits it to get the current value.

    bool GetButton(std::string_view buttonName, Frame frame = {});
    float GetAxis(std::string_view axisName, Frame frame = {});
    Vector2 GetAxis2D(std::string_view axis2DName, Frame frame = {});
    Vector3 GetAxis3D(std::string_view axis3DName, Frame frame = {});
    Quaternion GetRotation(std::string_view rotationName, Frame frame = {});
    int32_t GetInteger(std::string_view integerName, Frame frame = {});
    std::string GetString(std::string_view stringName, Frame frame = {});

    // The buffer. Until it exists, these return the settings, -1 or none, and an event that is never raised, even
    // later.

    InputBuffer* Buffer() const { return code_ ? &code_->Buffer() : nullptr; }
    int32_t BufferSize() const { return code_ ? Buffer()->Size() : InitialBufferSize; }
    int32_t Delay() const { return code_ ? Buffer()->Delay() : InitialInputDelay; }
    void SetDelay(int32_t delay);
    int64_t LastFrame() const { return code_ ? Buffer()->LastFrame() : -1; }
    int64_t LastSentFrame() const { return code_ ? Buffer()->LastSentFrame() : -1; }
    int64_t LastReceivedFrame() const { return code_ ? Buffer()->LastReceivedFrame() : -1; }
    int64_t LastAcknowledgedFrame() const { return code_ ? Buffer()->LastAcknowledgedFrame() : -1; }
    int64_t LastConsumedFrame() const { return code_ ? Buffer()->LastConsumedFrame() : -1; }
    Frame MispredictionFrame() const { return code_ ? Buffer()->MispredictionFrame() : std::nullopt; }
    Event<const InputRecord&, int64_t>& OnStaleInput() { return code_ ? Buffer()->OnStaleInput : silentEvent_; }
    bool ShouldPause(int64_t commonReceivedFrame) const;

    // For the input code.

    const engine::Ref<TessaryBridge>& Bridge() const { return bridge_; }
    InputRecord DefaultRecord() const;
    /// Throws an ArgumentException if the value does not have this type.
    void CheckKind(std::string_view name, Field::Type type, const InputValue& value) const;
    void HandleInputReceived(const InputRecord& input, int64_t inputFrame);
    void DebugOnInputReceived(int64_t frame, const InputRecord& input) const;
    void DebugOnInputSent(int64_t frame, const InputRecord& input) const;
    InputRecorder* Debugger = nullptr;  ///< set and cleared by the debugger

    // For the TessarySync.

    /// Called when the object binds to an entity, perhaps before this component wakes.
    void Initialize(TessarySync& sync);
    void SendInputState();

    // For the engine.

    void OnWake() override;
    void OnStart() override;
    void OnUpdate() override;
    void OnDisabled() override;

private:
    void Set(Field::Type type, std::string_view name, const InputValue& value);
    InputValue Get(Field::Type type, std::string_view name, Frame frame);
    void WarnNotProducer(Field::Type type) const;
    void LogMissingCode(Field::Type type) const;
    bool VerifySync();
    void ArmTimeResetGuard();
    void HandleTimeReset();
    void DetectSimulatorOrHost();
    void RequestAuthorityOnce();
    Logger GetLogger() const { return Log::GetLogger<TessaryInput>(AsLogContext()); }

    engine::Ref<TessarySync> sync_;
    engine::Ref<TessaryBridge> bridge_;
    engine::Ref<InputCode> code_;
    Event<const InputRecord&, int64_t> silentEvent_;
    int32_t timeResetsAllowed_ = 0;
    bool autoRequestingAuthority_ = false;
    bool isSimulatorOrHostConnected_ = false;
    Subscription inputLost_, inputRegained_;
};

}  // namespace tessary
