#include "cloud/services/endpoint_records.h"
#include "core/client_core.h"
#include "engine/engine.h"
#include "foundation/settings/runtime_settings.h"
#include "foundation/settings/simulator.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/connections/relay.h"
#include "toolkit/entities/entities_manager.h"
#include "toolkit/impl.h"
#include "toolkit/input/fixed_update_input.h"
#include "toolkit/input/input_manager.h"
#include "toolkit/scenes/scene_manager.h"
#include "toolkit/sync/tessary_sync.h"

// How a bridge connects, handles the events of its client, and takes part in a frame.
namespace tessary {
namespace {

auto LogFailureOfCallback(const Logger& logger, std::string_view callback) {
    return [&logger, callback](const Exception& exception) {
        logger.Error(Error::ToolkitBridgeCallbackHandlerException, {{"callback", callback}, {"exception", exception}});
    };
}

}  // namespace

void TessaryBridge::Connect(const EndpointData& endpoint, const std::optional<ConnectionSettings>& settings) {
    Connect(endpoint, SimulatorUtility::IsSimulator() ? ConnectionType::Simulator : ConnectionType::Client, settings);
}

void TessaryBridge::Connect(const EndpointData& endpoint, tessary::ConnectionType type,
                            const std::optional<ConnectionSettings>& settings) {
    StartConnecting(endpoint, type, false, settings);
}

void TessaryBridge::ConnectAsHost(const EndpointData& endpoint, const std::optional<ConnectionSettings>& settings) {
    if (endpoint.roomSecret.empty())
        throw ArgumentException(
            "Client cannot become a host because a room secret is missing from the EndpointData. Make sure to pass a "
            "room secret returned after room creation (RoomData.Secret).",
            "endpoint");
    StartConnecting(endpoint, ConnectionType::Client, true, settings);
}

void TessaryBridge::JoinWorld(const WorldData& world) { Join(WorldData::GetWorldEndpoint(world)); }
void TessaryBridge::JoinRoom(const RoomData& room) { Join(RoomData::GetRoomEndpointData(room)); }

void TessaryBridge::Join(const CheckedEndpoint& checked) {
    if (checked.isValid) return Connect(checked.endpoint);
    logger_.Error(Error::ToolkitBridgeInvalidEndpoint, "Invalid EndpointData: " + checked.validationMessage);
}

void TessaryBridge::Reconnect() {
    if (CanConnect()) client_->Reconnect();
}

void TessaryBridge::Disconnect() {
    if (isDisposed_ || !CanConnect()) return;
    client_->Disconnect();
}

bool TessaryBridge::CanConnect() const {
    if (IsReady()) return true;
    Log::GetLogger<TessaryBridge>(AsLogContext()).Warning(Warning::ToolkitBridgeNotInitialized);
    return false;
}

void TessaryBridge::StartConnecting(EndpointData endpoint, tessary::ConnectionType type, bool asHost,
                                    std::optional<ConnectionSettings> settings) {
    if (!CanConnect()) return;
    const RuntimeSettings& runtime = RuntimeSettings::Instance();
    const VersionInfo version = runtime.versionInfo.value_or(VersionInfo());
    if (SimulatorUtility::IsSimulator())
        logger_.Info(Format("Connecting as simulator to endpoint {0}", endpoint),
                     {{"slug", runtime.simulatorSlug},
                      {"sdkVersion", version.SdkRevisionOrVersion()},
                      {"rsVersion", version.engine}});
    if (endpoint.rsVersion.empty()) endpoint.rsVersion = version.engine;
    if (!settings) settings.emplace().UseDebugStreams = runtime.useDebugStreams;
    // A client that is connected, or about to be, refuses this connect. A host then remains one.
    const bool isInUse = client_->IsConnected() || client_->IsAttemptingToConnect();
    clientAsHost_ = asHost || (clientAsHost_ && isInUse);
    client_->Connect(std::move(endpoint), settings, type);
}

void TessaryBridge::HandleConnected() {
    const Epoch::Watch connection(connection_);
    objects.Walk([](TessarySync& sync) {
        // A callback may have destroyed the object's parent, and so have bound the object already.
        if (!sync.IsSynchronizedWithNetwork()) sync.HandleConnected();
    });
    if (connection.HasEnded()) return;
    OnConnectedInternal.Raise(*this);
    if (connection.HasEnded()) return;
    entities_->InitializeGlobalQuery();
    relayManager_->Open(client_->LastEndpointData());
    if (connection.HasEnded()) return;
    onConnected.RaiseGuarded(LogFailureOf("HandleConnected"), *this);
}

void TessaryBridge::HandleDisconnected(ConnectionCloseReason reason) {
    connection_.End();
    RestoreTimeScale();
    if (const auto query = std::exchange(GlobalQueryGameObject, {}))
        if (const auto sync = query->Get<TessarySync>()) sync->HandleNetworkedDestruction(false);
    const bool wasPaused = inputManager_->ShouldPause();
    inputManager_->Reset();
    // Before the OnDisconnected of the simulations, because a game may show both states in the same place.
    if (wasPaused) inputManager_->OnPauseChange.RaiseGuarded(LogFailureOf("HandleDisconnected"), false);
    try {
        clientConnections_->CleanUp();
    } catch (...) {
        HandleException("HandleDisconnected", *CurrentException());
    }
    relayManager_->Close();
    onDisconnected.RaiseGuarded(LogFailureOf("HandleDisconnected"), *this, reason);
}

void TessaryBridge::OnCommand(const CommandRecord& command, MessageTarget target, Entity receiver) {
    const bool isForConnection = receiver.IsValid() && receiver == entities_->ConnectionEntityID();
    if (const auto synced = isForConnection ? Impl::ReceiveInternalCommand(command) : std::nullopt) {
        if (synced->liveQuerySynced) onLiveQuerySynced.RaiseGuarded(LogFailureOf("OnQuerySynced"), *this);
        if (synced->globalQuerySynced && IsConnected()) clientConnections_->HandleGlobalQuerySynced();
    } else if (entities_->AddDelayedCommand(command, target, receiver)) {
        return;  // it runs later
    } else if (const engine::Ref<TessarySync> sync = entities_->GetTessarySyncForEntity(receiver)) {
        sync->ReceiveCommand(command, target);
    } else {
        logger_.Error(Error::ToolkitBridgeCanNotHandleCommand,
                      {{"entity", receiver}, {"commandType", command.Type().name}});
    }
}

void TessaryBridge::OnNetworkEntityCreatedInvoke(const NetworkEntityState& state) {
    onNetworkEntityCreated.RaiseGuarded(LogFailureOfCallback(logger_, "onNetworkEntityCreated"), *this, state);
}

void TessaryBridge::OnNetworkEntityDestroyedInvoke(const NetworkEntityState& state, DestroyReason reason) {
    onNetworkEntityDestroyed.RaiseGuarded(LogFailureOfCallback(logger_, "onNetworkEntityDestroyed"), *this, state,
                                          reason);
}

void TessaryBridge::HandleException(std::string_view function, const Exception& exception) const {
    logger_.Error(Error::ToolkitBridgeException, {{"function", function}, {"exception", exception}});
}

void TessaryBridge::ReceiveFromNetwork() {
    if (client_->IsDisconnected()) return RestoreTimeScale();  // because a failed connect raises no OnDisconnected
    StepNetworkTime();
    if (fixedUpdateInput_) fixedUpdateInput_->Update();
    entities_->ApplyLateCommands();
    client_->UpdateReceiving();
    entities_->Update();
    sceneManager_->SendPendingScene();
    inputManager_->Update();
    relayManager_->Update();
    client_->NetworkTime().AccountForPing = adjustSimulationFrameByPing;
}

void TessaryBridge::StepNetworkTime() {
    engine::Clock& clock = GetEngine().clock;
    tessary::NetworkTime& time = client_->NetworkTime();
    time.MultiClientMode = !controlTimeScale;
    time.Step(controlTimeScale ? clock.Time() : clock.UnscaledTime());
    if (!controlTimeScale || client_->IsDisconnected()) return;
    clock.SetTimeScale(time.NetworkTimeScale());
    hasSetTimeScale_ = true;
}

void TessaryBridge::RestoreTimeScale() {
    if (std::exchange(hasSetTimeScale_, false)) GetEngine().clock.SetTimeScale(1);
}

void TessaryBridge::Interpolate(InterpolationLoop loop) { entities_->InterpolateBindings(loop); }
void TessaryBridge::InvokeCallbacks(InterpolationLoop loop) { entities_->InvokeCallbacks(loop); }
void TessaryBridge::Sample(InterpolationLoop loop) { entities_->SampleBindings(loop); }

void TessaryBridge::SyncAndSend() {
    entities_->SyncAndSend();
    client_->UpdateSending();
    const engine::Clock& clock = GetEngine().clock;
    client_->Stats().Flush(static_cast<int32_t>(clock.FrameCount()), clock.DeltaTime());
}

}  // namespace tessary
