/*
 * Lets game code set and read named inputs, and passes them to the InputCode on the same object.
 * Initialize binds the component to a TessarySync, its bridge and that code; until then, reads
 * return defaults and values that are set are dropped. The roles follow from sync_: the producer
 * sets inputs, and the simulation type decides whether a late input can pause the simulation. For
 * objects that the server simulates, OnUpdate detects the simulator and requests the state
 * authority. An optional guard, armed at the start, disconnects after an unexpected time reset.
 */
#include "toolkit/input/tessary_input.h"

#include "bindings/marks.h"
#include "core/client_core.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {
namespace {

// Links a field type to an alternative of InputValue: values of the field must hold the same
// alternative as byDefault. Where logsMissingCode is false, Get returns the default without
// logging an error when there is no code.
struct InputKind {
    InputValue byDefault;
    bool logsMissingCode;
};

const InputKind& KindOfInput(InputFieldType type) {
    // In the order of InputFieldType.
    static const std::array<InputKind, 7> kinds{{{Vector2(0), true},
                                                 {false, true},
                                                 {0.0f, true},
                                                 {std::string(), true},
                                                 {Vector3(0), false},
                                                 {Quaternion(1, 0, 0, 0), false},
                                                 {0, false}}};
    return kinds.at(static_cast<size_t>(type));
}

}  // namespace

const engine::ClassInfo& InputField::Class() {
    static const engine::ClassInfo info = engine::Describe<InputField>("Tessary.Toolkit.Field")
                                              .Field<&InputField::name>("name")
                                              .Field<&InputField::type>("type");
    return info;
}

const engine::ClassInfo& TessaryInput::Class() {
    static const engine::ClassInfo info =
        engine::Describe<TessaryInput, Component>("Tessary.Toolkit.TessaryInput")
            .Mark(NonBindableAttribute{})
            .ExecutionOrder(-800)
            .OnePerObject()
            .Requires<TessarySync>()
            .Field<&TessaryInput::InitialBufferSize>("InitialBufferSize")
            .Field<&TessaryInput::InitialInputDelay>("InitialInputDelay")
            .Field<&TessaryInput::DisconnectOnTimeReset>("DisconnectOnTimeReset")
            .Field<&TessaryInput::DestroyOnInputAuthorityDisconnected>("DestroyOnInputAuthorityDisconnected")
            .Field<&TessaryInput::UseFixedSimulationFrames>("UseFixedSimulationFrames")
            .Field<&TessaryInput::Fields>("fields");
    return info;
}

TessaryInput::TessaryInput() = default;
TessaryInput::~TessaryInput() = default;

// Roles.

bool TessaryInput::IsServerSimulated() const {
    return sync_ && sync_->simulationType == SimulationType::ServerSideWithClientInput;
}

bool TessaryInput::IsProducer() const { return sync_ && sync_->HasInputAuthority(); }

bool TessaryInput::IsOrphaned() const { return sync_ && sync_->IsOrphaned(); }

bool TessaryInput::IsOfWatcher() const {
    // LastFrame is negative until there is a first input, so the object of a connection counts as
    // a watcher's up to then.
    return sync_ && sync_->EntityState() && sync_->EntityState()->ClientConnection && LastFrame() < 0;
}

bool TessaryInput::ShouldDestroyOnInputAuthorityGained() const {
    return DestroyOnInputAuthorityDisconnected && IsServerSimulated() && bridge_ && bridge_->IsSimulatorOrHost();
}

bool TessaryInput::IsReadyToProcessInputs() const {
    // For a server-simulated object, this also waits until DetectSimulatorOrHost has succeeded, so
    // that inputs do not start before there is a simulator.
    return ProcessingEnabled && bridge_ && bridge_->IsConnected() && bridge_->NetworkTime()->IsTimeSynced() &&
           IsInputOwner() && sync_->IsSynchronizedWithNetwork() &&
           (!IsServerSimulated() || isSimulatorOrHostConnected_);
}

int64_t TessaryInput::CurrentSimulationFrame() const {
    const NetworkTime* const clock = bridge_ ? bridge_->NetworkTime() : nullptr;
    if (!clock) return 0;
    // The buffer stores records under this frame, so a change of UseFixedSimulationFrames while it
    // holds inputs would mix the counts of two clocks.
    return (UseFixedSimulationFrames ? clock->ClientFixedSimulationFrame() : clock->ClientSimulationFrame()).Frame;
}

// Values.

InputRecord TessaryInput::DefaultRecord() const {
    InputRecord record;
    // The order of Fields becomes the order of the values. Fields must not be reordered once a
    // buffer exists, since BufferedInputCode looks up positions in the current list.
    for (const Field& field : Fields) record.push_back(KindOfInput(field.type).byDefault);
    return record;
}

void TessaryInput::CheckKind(std::string_view name, Field::Type type, const InputValue& value) const {
    // Values are not converted: an Axis field holds a float, so an int32_t throws even if its
    // number would fit.
    if (value.index() != KindOfInput(type).byDefault.index())
        throw ArgumentException(Format("The input '{0}' of {1} is used as the wrong type.", name, Name()), "name");
}

void TessaryInput::Set(Field::Type type, std::string_view name, const InputValue& value) {
    // The warning does not end the call. BufferedInputCode still checks the name and the type, and
    // then drops the value.
    if (!IsProducer()) WarnNotProducer(type);
    if (code_) code_->Set(name, value);
}

void TessaryInput::WarnNotProducer(Field::Type type) const {
    const bool isSimulated = sync_ && sync_->HasStateAuthority(), onServer = IsServerSimulated();
    if (onServer && isSimulated)
        return GetLogger().Warning(
            Warning::ToolkitInputServerNoAuth,
            Format("Trying to call the Set{0} function on a server-simulated input buffer before the server has "
                   "authority, input will be lost. Wait for the TessarySync behavior's isSimulated property to be "
                   "false before setting inputs.",
                   type));
    GetLogger().Warning(
        Warning::ToolkitInputNotProducer,
        Format("Trying to call the Set{0} function on a {1}simulated object with `IsServerSimulated` turned {2}. "
               "Inputs should be set only on a {3}simulated entities. Those inputs are then sent to the other side "
               "that applies them using the Get{0} function.",
               type, isSimulated ? "" : "non-", onServer ? "on" : "off", onServer ? "non-" : ""));
}

InputValue TessaryInput::Get(Field::Type type, std::string_view name, Frame frame) {
    // The error is logged for just four of the seven types, but the next line returns the default
    // for each of them.
    if (!code_ && KindOfInput(type).logsMissingCode) LogMissingCode(type);
    if (!code_) return KindOfInput(type).byDefault;
    InputValue value = code_->Get(name, frame);
    // An InputCode may return another alternative. This check lets the typed getters below use
    // std::get without a test of their own.
    CheckKind(name, type, value);
    return value;
}

void TessaryInput::LogMissingCode(Field::Type type) const {
    if (sync_ && sync_->BakedScript())
        return GetLogger().Error(Error::ToolkitInputBridgeDisconnected,
                                 Format("Cannot use TessaryInput when TessaryBridge is disconnected. Make sure "
                                        "TessaryBridge is connected before calling TessaryInput.Get{0}.",
                                        type));
    GetLogger().Error(Error::ToolkitInputBakedMethodMissing,
                      Format("No baked callback found for TessaryInput.Get{0}. TessaryInput requires baked code, you "
                             "can bake manually from tessary/Bake menu item.",
                             type));
}

bool TessaryInput::GetButton(std::string_view buttonName, Frame frame) {
    return std::get<bool>(Get(Field::Type::Button, buttonName, frame));
}
float TessaryInput::GetAxis(std::string_view axisName, Frame frame) {
    return std::get<float>(Get(Field::Type::Axis, axisName, frame));
}
Vector2 TessaryInput::GetAxis2D(std::string_view axis2DName, Frame frame) {
    return std::get<Vector2>(Get(Field::Type::Axis2D, axis2DName, frame));
}
Vector3 TessaryInput::GetAxis3D(std::string_view axis3DName, Frame frame) {
    return std::get<Vector3>(Get(Field::Type::Axis3D, axis3DName, frame));
}
Quaternion TessaryInput::GetRotation(std::string_view rotationName, Frame frame) {
    return std::get<Quaternion>(Get(Field::Type::Rotation, rotationName, frame));
}
int32_t TessaryInput::GetInteger(std::string_view integerName, Frame frame) {
    return std::get<int32_t>(Get(Field::Type::Integer, integerName, frame));
}
std::string TessaryInput::GetString(std::string_view stringName, Frame frame) {
    return std::get<std::string>(Get(Field::Type::String, stringName, frame));
}

void TessaryInput::SetDelay(int32_t delay) {
    // Once the code is bound, its buffer takes the delay and clamps it to the range from 0 to 256.
    // Before that, the value is kept for the buffer that BufferedInputCode creates in Initialize.
    if (code_) return Buffer()->SetDelay(delay);
    InitialInputDelay = delay;
}

bool TessaryInput::ShouldPause(int64_t commonReceivedFrame) const {
    // Server-simulated objects do not pause anyone. For others with a buffer size of 5 and a
    // common frame of 10, the pause is due from frame 15 on.
    return !IsServerSimulated() && code_ && Buffer()->ShouldPause(CurrentSimulationFrame(), commonReceivedFrame);
}

void TessaryInput::HandleInputReceived(const InputRecord& input, int64_t inputFrame) {
    if (code_) code_->Receive(input, inputFrame);
}

void TessaryInput::SendInputState() {
    // BufferedInputCode sends inputs on fixed frames itself after each fixed step, so this stage
    // skips them.
    if (code_ && !UseFixedSimulationFrames) code_->SendState();
}

void TessaryInput::DebugOnInputReceived(int64_t frame, const InputRecord& input) const {
    if (Debugger) Debugger->HandleInputReceived(*this, frame, input);
}

void TessaryInput::DebugOnInputSent(int64_t frame, const InputRecord& input) const {
    if (Debugger) Debugger->HandleInputSent(*this, frame, input);
}

// Lifecycle.

void TessaryInput::Initialize(TessarySync& sync) {
    // sync_ and bridge_ must be set before the code is initialized below, because it asks for the
    // role and listens to the bridge.
    sync_ = sync;
    bridge_ = sync.TessaryBridge();
    // Cleared at each binding, so that the simulator is detected and announced again for the new
    // entity.
    isSimulatorOrHostConnected_ = false;
    autoRequestingAuthority_ = IsServerSimulated() && !sync.HasStateAuthority();
    if (sync.usingReflection) return;
    // The host gains the input authority of a client that has left, at the latest with the new entity that the object
    // gets after a reconnect. Of an object that has always been its own, it does not gain it. An object of the scene
    // was there before its first player, and stays for the next one.
    inputLost_ = sync.OnInputRemote.Subscribe([this] {
        inputRegained_ = sync_->OnInputAuthority.Subscribe([this] {
            const bool isOfScene = !sync_->scenePrefabInstanceUUID.empty();
            if (!isOfScene && ShouldDestroyOnInputAuthorityGained()) engine::Destroy(GetObject());
        });
    });
    const engine::Ref<InputCode> code = GetObject().Get<InputCode>();
    if (code) code->Initialize(*this);
    // On the first binding, code_ is set after the code has been initialized, because other
    // methods take it as a sign that the buffer exists.
    code_ = code;
}

void TessaryInput::OnWake() {
    sync_ = GetObject().Get<TessarySync>();
    if (!bridge_) bridge_ = GetEngine().Get<TessaryBridgeStore>().TryGetBridge(GetObject().GetScene());
    if (!bridge_) {
        GetLogger().Warning(Warning::ToolkitInputNoBridge,
                            Format("Can't find a TessaryBridge instance for '{0}'. Disabling TessaryInput.", Name()));
        return SetEnabled(false);
    }
    // This just warns: the surplus fields stay in Fields and in the records.
    if (Fields.size() > MaxInputs)
        GetLogger().Warning(Warning::ToolkitInputTooManyInputs,
                            Format("Too many inputs defined for {0}. The max allowed is {1}", Name(), MaxInputs));
}

void TessaryInput::OnStart() {
    if (!VerifySync()) return SetEnabled(false);
    // The roles are checked once, at the start. A later change of authority neither arms nor
    // disarms the guard.
    if (DisconnectOnTimeReset && sync_->HasStateAuthority() && !IsServerSimulated()) ArmTimeResetGuard();
}

/// Forgets the player and the inputs, because a pool may give the object to another player. The object of a connection
/// keeps its entity while it is inactive, and the other peers wait for its next inputs.
void TessaryInput::OnDisabled() {
    if (GetObject().IsActive() || (sync_ && sync_->IsSynchronizedWithNetwork())) return;
    // A subscription left from the previous player could destroy the object when the input
    // authority is gained in its next use.
    inputRegained_.Reset();
    if (code_) Buffer()->Clear(DefaultRecord());
}

bool TessaryInput::VerifySync() {
    if (!sync_) {
        GetLogger().Error(Error::ToolkitInputMissingSync,
                          "Input requires a TessarySync component. Please make sure that one is attached and enabled. "
                          "Disabling input component.",
                          {{"context", AsLogContext()}});
    } else if (sync_->usingReflection) {
        GetLogger().Error(Error::ToolkitInputNoReflection,
                          "Input requires Baked mode. Please make sure to enable it in the TessarySync settings. "
                          "Disabling input component.",
                          {{"context", AsLogContext()}});
    }
    return sync_ && !sync_->usingReflection;
}

void TessaryInput::ArmTimeResetGuard() {
    ClientCore* const client = bridge_ ? bridge_->Client() : nullptr;
    if (!client) return;
    // The counter holds how many resets are still expected: 1 before the time is synced and 0
    // after it. At -1, resets are ignored.
    timeResetsAllowed_ = client->NetworkTime().IsTimeSynced() ? 0 : 1;
    Listen(client->NetworkTime().OnTimeReset, [this] { HandleTimeReset(); });
    Listen(client->OnConnected, [this](ClientID) { timeResetsAllowed_ = 1; });
    Listen(client->OnDisconnected, [this](auto) { timeResetsAllowed_ = -1; });  // the next connect begins with a reset
}

void TessaryInput::HandleTimeReset() {
    // After a connect, the first reset finds 1, lowers it to 0 and returns. The second finds 0,
    // lowers it to -1 and disconnects, so further ones are ignored until the next connect. While
    // the component is inactive, the counter does not change.
    if (!IsActive() || timeResetsAllowed_ < 0 || timeResetsAllowed_-- > 0) return;
    GetLogger().Warning(Warning::ToolkitInputUnexpectedReset,
                        "Detected unexpected time reset (client simulation frame drifted too far away from the "
                        "server's frame). Disconnecting.");
    if (bridge_) bridge_->Client()->Disconnect();
}

// Objects that the server simulates.

void TessaryInput::OnUpdate() {
    if (!IsServerSimulated()) return;
    DetectSimulatorOrHost();
    RequestAuthorityOnce();
}

void TessaryInput::DetectSimulatorOrHost() {
    if (isSimulatorOrHostConnected_ || !IsInputOwner() || !sync_->IsSynchronizedWithNetwork()) return;
    // A peer with the state authority must be a simulator or host itself. Without that authority,
    // being connected as a client is enough. A client that still holds the authority therefore
    // gets false, and tries again in the next update.
    isSimulatorOrHostConnected_ =
        sync_->HasStateAuthority() ? bridge_->IsSimulatorOrHost() : bridge_->ConnectionType() == ConnectionType::Client;
    if (!isSimulatorOrHostConnected_) return;
    // The flag is already set here, so the event is raised once for each binding, and later
    // updates return early.
    sync_->OnInputSimulatorConnected.RaiseGuarded([&](const Exception& exception) {
        GetLogger().Error(Error::ToolkitInputCallbackException,
                          {{"callback", "OnInputSimulatorConnected"}, {"exception", exception}});
    });
}

void TessaryInput::RequestAuthorityOnce() {
    if (!autoRequestingAuthority_ || !sync_ || sync_->HasStateAuthority()) return;
    if (!bridge_ || !bridge_->IsSimulatorOrHost()) return;
    // Cleared before the request, so one binding leads to at most one. Until this peer is a
    // simulator or host, the flag stays set and the next update tries again.
    autoRequestingAuthority_ = false;
    if (sync_->IsOrphaned())
        sync_->Adopt();
    else
        sync_->RequestAuthority(AuthorityType::State);
}

}  // namespace tessary
