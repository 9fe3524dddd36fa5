/*
 * Takes a bridge from waking to disposal and answers questions about it in between. On waking, it
 * either hands its scene over to an existing main bridge and destroys itself, or builds its
 * managers, cloud service and client and joins the frame loop. Quitting, destruction and explicit
 * disposal all go through LeaveNetwork, which does its work once. The remaining methods mostly
 * forward to the client or a manager, and fall back to a neutral value while that part does not
 * exist.
 */
#include "toolkit/bridge/tessary_bridge.h"

#include "cloud/cloud_service.h"
#include "cloud/services/cloud_rooms.h"
#include "cloud/services/lobbies/lobbies_service.h"
#include "core/client_core.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/screen/rectangle.h"
#include "foundation/settings/development_settings.h"
#include "foundation/settings/runtime_settings.h"
#include "foundation/settings/simulator.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/bridge/frame_stages.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/connections/relay.h"
#include "toolkit/entities/authority_manager.h"
#include "toolkit/entities/entities_manager.h"
#include "toolkit/entities/uniqueness_manager.h"
#include "toolkit/input/fixed_update_input.h"
#include "toolkit/input/input_manager.h"
#include "toolkit/scenes/scene_manager.h"
#include "toolkit/shared_instances.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"

// The lifecycle and the queries of a bridge. Its connection and its part in a frame are in
// tessary_bridge_connection.cpp.
namespace tessary {
namespace {

std::shared_ptr<ClientCore> InstantiateClient(const Definition& definition, const Logger& logger) {
    const RuntimeSettings& settings = RuntimeSettings::Instance();
    TransportType transport = settings.transportType;
    if (SimulatorUtility::IsCloudSimulator())
        transport = SimulatorUtility::EnsureCorrectCloudSimulatorTransport(logger, transport);
    KestinServices services = KestinServices::Default();
    // Reads the settings anew at each call, so a later change to disableKeepAlive counts. Without
    // settings, keep-alive stays on.
    services.KeepAliveProvider = [] {
        const RuntimeSettings* const current = RuntimeSettings::InstanceUnsafe();
        return !current || !current->disableKeepAlive;
    };
    auto client =
        ClientCore::Create(logger, {.definition = definition, .services = services, .makeLocalToken = MakeLocalToken});
    client->SetTransportType(transport, settings.transportConfiguration);
    return client;
}

}  // namespace

const engine::ClassInfo& TessaryBridge::Class() {
    using Bridge = TessaryBridge;
    static const engine::ClassInfo info =
        engine::Describe<Bridge, Component>("Tessary.Toolkit.TessaryBridge")
            .ExecutionOrder(-1000)
            .Field<&Bridge::networkPrefix>("networkPrefix")
            .Field<&Bridge::adjustSimulationFrameByPing>("adjustSimulationFrameByPing")
            .Field<&Bridge::enableClientConnections>("enableClientConnections")
            .FormerName("globalQueryOn")
            .Field<&Bridge::ClientConnectionEntry>("ClientConnectionEntry")
            .Field<&Bridge::SimulatorConnectionEntry>("SimulatorConnectionEntry")
            .Field<&Bridge::mainBridge>("mainBridge")
            .Field<&Bridge::useBuildIndexAsId>("useBuildIndexAsId")
            .Field<&Bridge::sceneIdentifier>("sceneIdentifier")
            .Field<&Bridge::controlTimeScale>("controlTimeScale")
            .Field<&Bridge::uniqueId>("uniqueId")
            .Field<&Bridge::autoLoginAsGuest>("autoLoginAsGuest")
            .Field<&Bridge::onConnected>("onConnected")
            .Field<&Bridge::onDisconnected>("onDisconnected")
            .Field<&Bridge::onConnectionError>("onConnectionError")
            .Field<&Bridge::onLiveQuerySynced>("onLiveQuerySynced")
            .Field<&Bridge::onNetworkEntityCreated>("onNetworkEntityCreated")
            .Field<&Bridge::onNetworkEntityDestroyed>("onNetworkEntityDestroyed");
    return info;
}

// Defined here because the header only forward-declares most of the managers, and their unique
// pointers need the complete types to destroy them.
TessaryBridge::TessaryBridge() = default;
TessaryBridge::~TessaryBridge() = default;

void TessaryBridge::OnWake() {
    TessaryBridgeStore& store = GetEngine().Get<TessaryBridgeStore>();
    if (store.MasterBridge()) return LinkToMasterBridge(*store.MasterBridge());

    logger_ = Log::GetLogger<TessaryBridge>(Scene().AsLogContext()).WithArg("context", AsLogContext());
    clientConnections_ = std::make_unique<TessaryClientConnectionManager>(*this);
    relayManager_ = std::make_shared<TessaryRelayManager>(logger_);
    uniqueness_ = std::make_unique<tessary::UniquenessManager>(logger_);
    InitializeCloudService();
    store.RegisterBridge(*this, Scene(), mainBridge);
    // Only a main bridge with enableClientConnections outlives its scene. It must be a root
    // object; with a parent, it logs an error and stays with its scene.
    if (mainBridge && enableClientConnections) {
        if (GetTransform().Parent()) {
            logger_.Error(Error::ToolkitBridgeMasterNotRoot);
        } else {
            KeepAcrossLoads();
        }
    }
    // Runs after KeepAcrossLoads, which records the scene that ResolveSceneId needs for the
    // initial scene id.
    InitializeClient();
    sceneManager_ = std::make_unique<TessarySceneManager>(*this);
}

// Hands this bridge's scene to the main one, then destroys this bridge. The id comes from this
// bridge's own settings and overrides those of the main bridge: with useBuildIndexAsId and build
// index 3 here, the main bridge resolves to 3 from now on.
void TessaryBridge::LinkToMasterBridge(TessaryBridge& master) {
    const uint32_t sceneId = ResolveSceneId();
    // Assigned directly instead of through SetInstantiationScene, so the store is not told; it
    // gives the main bridge to scenes without their own anyway.
    master.instantiationScene_ = Scene();
    master.overrideSceneId_ = sceneId;
    if (!master.IsConnected()) master.SetInitialScene(sceneId);
    // The initial scene is not enough if the server has already received another one, or if another index was set.
    TessarySceneManager* const scenes = master.SceneManager();
    if (scenes && (!master.client_->IsDisconnected() || scenes->GetClientScene() != sceneId))
        scenes->SetClientScene(sceneId);
    engine::Destroy(*this);
}

void TessaryBridge::InitializeCloudService() {
    // Dispose ends only a service made by ForClient; the flag records which kind this is.
    shouldDisposeCloudService_ = !SimulatorUtility::UseSharedCloudCredentials();
    cloud_ = shouldDisposeCloudService_ ? CloudService::ForClient(nullptr, uniqueId, autoLoginAsGuest)
                                        : CloudService::ForSimulator();
    // Kept apart from subscriptions_, so that LeaveNetwork can end it on its own: a lobby must not
    // make a disposed bridge join a room.
    onPlaySessionStarted_ = cloud_->Rooms().LobbyService().OnPlaySessionStartedInternal.Subscribe(
        [this](const RoomData& room) { JoinRoom(room); });
}

void TessaryBridge::InitializeClient() {
    client_ = InstantiateClient(GetEngine().Get<SharedInstances>().definition, logger_);
    subscriptions_.Listen(client_->OnConnected, [this](tessary::ClientID) { HandleConnected(); });
    subscriptions_.Listen(client_->OnConnectionError, [this](const ConnectionException& exception) {
        onConnectionError.RaiseGuarded(LogFailureOf("HandleConnectionError"), *this, exception);
    });
    subscriptions_.Listen(client_->OnCommand, std::bind_front(&TessaryBridge::OnCommand, this));
    client_->NetworkTime().FixedTimeStep = GetEngine().clock.FixedTimeStep();
    client_->NetworkTime().MaximumDeltaTime = GetEngine().clock.MaximumDeltaTime();
    // Forced, because network steps also run between the engine's fixed steps, and only one may see each press.
    subscriptions_.Listen(OnFixedNetworkUpdate(), [this] {
        // The input is created on first use, so it is looked up at each step; one that is created
        // later is served, too.
        if (fixedUpdateInput_) fixedUpdateInput_->FixedUpdate(/*force*/ true);
    });

    inputManager_ = std::make_unique<TessaryInputManager>(*this);
    authority_ = std::make_unique<tessary::AuthorityManager>(*this);
    entities_ = std::make_unique<tessary::EntitiesManager>(*this);
    // Takes references to the client and the entities manager, so both must exist by now.
    floatingOrigin_ = std::make_unique<tessary::FloatingOriginManager>(*client_, *entities_, logger_);
    // Subscribed after the entities manager, which must handle the disconnect before listeners of onDisconnected run.
    subscriptions_.Listen(client_->OnDisconnected, std::bind_front(&TessaryBridge::HandleDisconnected, this));

    SetInitialScene(enableClientConnections ? ResolveSceneId() : 0);
    // This only queues the bridge. The stages take it up at the start of a later step, when OnWake
    // has also created the scene manager.
    GetEngine().Get<TessaryLoop>().AddBridge(*this);
}

void TessaryBridge::OnStart() { GetEngine().Get<TessarySyncConfigRegistry>().WarmUp(*this); }

// Uses the synchronous disposal. If OnDestroyed follows, it finds the bridge disposed and cloud_
// empty, and has nothing left to do.
void TessaryBridge::OnQuit() {
    Dispose();
    GetEngine().Get<TessarySyncConfigRegistry>().CleanUp();
}

void TessaryBridge::OnDestroyed() { (void)DisposeAsync(/*waitForOngoingCloudOperationsToFinish*/ true); }

void TessaryBridge::Dispose() {
    LeaveNetwork();
    if (const auto cloud = std::exchange(cloud_, {}); cloud && shouldDisposeCloudService_) cloud->Dispose();
}

Task<> TessaryBridge::DisposeAsync(bool waitForOngoingCloudOperationsToFinish) {
    LeaveNetwork();
    // The task holds the service in its own local pointer, so it can finish after the bridge is
    // gone.
    if (const auto cloud = std::exchange(cloud_, {}))
        co_await cloud->DisposeAsync(waitForOngoingCloudOperationsToFinish);
}

void TessaryBridge::LeaveNetwork() {
    // Set before anything else, because disconnecting can run listeners that dispose the bridge
    // again. From here on IsReady is false, so they cannot install a new relay either.
    if (std::exchange(isDisposed_, true)) return;
    onPlaySessionStarted_.Reset();
    GetEngine().Get<TessaryLoop>().RemoveBridge(*this);
    // A bridge that handed its scene over has neither a client nor a relay manager.
    if (client_) client_->Disconnect();
    if (relayManager_) relayManager_->Close();  // still open if there never was a connection
    RestoreTimeScale();
    objects.Walk([](TessarySync& sync) { sync.LeaveBridge(); });
    TessaryBridgeStore& store = GetEngine().Get<TessaryBridgeStore>();
    // Another living bridge may have registered for this scene in the meantime; its entry must
    // survive.
    if (!store.IsReplaced(*this, Scene())) store.DeregisterBridge(Scene());
}

// The old registrations go first, because DeregisterBridge removes the bridge from all its scenes
// and would take the new one with them. An empty scene leaves the bridge unregistered, and
// InstantiationScene falls back to its own scene.
void TessaryBridge::SetInstantiationScene(std::optional<engine::Scene> scene) {
    TessaryBridgeStore& store = GetEngine().Get<TessaryBridgeStore>();
    store.DeregisterBridge(*this);
    instantiationScene_ = std::move(scene);
    if (instantiationScene_) store.RegisterBridge(*this, *instantiationScene_, mainBridge);
}

void TessaryBridge::KeepAcrossLoads() {
    // Records the scene before the object leaves it; afterwards Scene() would no longer return it.
    SetInstantiationScene(Scene());
    GetEngine().scenes.KeepAcrossLoads(GetObject());
}

// A handed-over id wins, then the build index if wanted, then sceneIdentifier. With
// useBuildIndexAsId, index 2 gives 2 and index -1 gives sceneIdentifier, so the cast never sees a
// negative number.
uint32_t TessaryBridge::ResolveSceneId() const {
    if (overrideSceneId_) return *overrideSceneId_;
    const int32_t buildIndex = InstantiationScene().BuildIndex();  // a main bridge has left its scene by now
    return useBuildIndexAsId && buildIndex >= 0 ? static_cast<uint32_t>(buildIndex) : sceneIdentifier;
}

NetworkTime* TessaryBridge::NetworkTime() const { return client_ ? &client_->NetworkTime() : nullptr; }
Stats* TessaryBridge::NetStats() const { return client_ ? &client_->Stats() : nullptr; }
bool TessaryBridge::IsConnected() const { return client_ && client_->IsConnected(); }
bool TessaryBridge::IsConnecting() const { return client_ && client_->IsConnecting(); }
// Inside the class, ClientID and Ping name the methods, so the types need the tessary prefix.
ClientID TessaryBridge::ClientID() const { return client_ ? client_->ClientID() : tessary::ClientID(); }
Ping TessaryBridge::Ping() const { return client_ ? client_->Ping() : tessary::Ping(); }
double TessaryBridge::NetworkTimeAsDouble() const { return client_ ? NetworkTime()->TimeAsDouble() : 0; }

FixedUpdateInput& TessaryBridge::FixedUpdateInput() {
    if (!fixedUpdateInput_) fixedUpdateInput_ = std::make_unique<tessary::FixedUpdateInput>(GetEngine());
    return *fixedUpdateInput_;
}

ConnectionType TessaryBridge::ConnectionType() const {
    return client_ ? client_->ConnectionType() : ConnectionType::Client;
}

// Without a client ConnectionType() is Client, so the result then rests on clientAsHost_ alone.
// The flag has no effect on a connection of another type.
bool TessaryBridge::IsSimulatorOrHost() const {
    return ConnectionType() == ConnectionType::Simulator ||
           (ConnectionType() == ConnectionType::Client && clientAsHost_);
}

int64_t TessaryBridge::ClientFixedSimulationFrame() const {
    return client_ ? NetworkTime()->ClientFixedSimulationFrame().Frame : 0;
}

// Returns a real event in both cases, so callers can subscribe without a test. A listener that
// subscribes before the client exists stays on the silent event and is not moved over later.
Event<>& TessaryBridge::OnFixedNetworkUpdate() {
    return client_ ? NetworkTime()->OnFixedNetworkUpdate : silentClockEvent_;
}

Event<>& TessaryBridge::OnLateFixedNetworkUpdate() {
    return client_ ? NetworkTime()->OnLateFixedNetworkUpdate : silentClockEvent_;
}

Event<>& TessaryBridge::OnTimeReset() { return client_ ? NetworkTime()->OnTimeReset : silentClockEvent_; }

FloatingOriginManager::ShiftEvent& TessaryBridge::OnFloatingOriginShifted() {
    return floatingOrigin_ ? floatingOrigin_->OnFloatingOriginShifted : silentShiftEvent_;
}

FloatingOriginManager::ShiftEvent& TessaryBridge::OnAfterFloatingOriginShifted() {
    return floatingOrigin_ ? floatingOrigin_->OnAfterFloatingOriginShifted : silentShiftEvent_;
}

void TessaryBridge::SetInitialScene(uint32_t initialScene) {
    if (client_) client_->SetInitialScene(initialScene);
}

void TessaryBridge::SetTransportType(TransportType type, TransportConfiguration configuration) {
    if (client_) client_->SetTransportType(type, configuration);
}

void TessaryBridge::SetTransportFactory(std::shared_ptr<ITransportFactory> factory) {
    if (client_) client_->SetTransportFactory(std::move(factory));
}

// Tests IsReady rather than client_, because LeaveNetwork closes the relay manager once, and a
// relay set afterwards would not be closed by it.
void TessaryBridge::SetRelay(std::shared_ptr<IRelay> newRelay) {
    if (IsReady()) relayManager_->SetRelay(std::move(newRelay));
}

bool TessaryBridge::SetFloatingOrigin(const Vector3d& newOrigin) {
    return floatingOrigin_ && floatingOrigin_->SetFloatingOrigin(newOrigin);
}

// Adds to the present origin: 100 moved by 50 gives 150. The range limits apply to the sum, not to
// the translation.
bool TessaryBridge::TranslateFloatingOrigin(const Vector3d& translation) {
    return SetFloatingOrigin(GetFloatingOrigin() + translation);
}

Vector3d TessaryBridge::GetFloatingOrigin() const { return client_ ? client_->GetFloatingOrigin() : Vector3d(); }

size_t TessaryBridge::EntityCount() const { return entities_ ? entities_->EntityCount() : 0; }

std::shared_ptr<NetworkEntityState> TessaryBridge::GetNetworkEntityStateForEntity(Entity id) const {
    return entities_ ? entities_->GetNetworkEntityStateForEntity(id) : nullptr;
}

engine::Ref<TessarySync> TessaryBridge::EntityIdToTessarySync(Entity id) const {
    return entities_ ? entities_->GetTessarySyncForEntity(id) : nullptr;
}

engine::Ref<engine::SceneObject> TessaryBridge::EntityIdToGameObject(Entity id) const {
    const engine::Ref<TessarySync> sync = EntityIdToTessarySync(id);
    return sync ? &sync->GetObject() : nullptr;
}

engine::Ref<engine::Transform> TessaryBridge::EntityIdToTransform(Entity id) const {
    const engine::Ref<TessarySync> sync = EntityIdToTessarySync(id);
    return sync ? &sync->GetTransform() : nullptr;
}

engine::Ref<engine::Rectangle> TessaryBridge::EntityIdToRectTransform(Entity id) const {
    const engine::Ref<engine::SceneObject> object = EntityIdToGameObject(id);
    return object ? object->Get<engine::Rectangle>() : nullptr;
}

// Being static, it does not check which bridge the object belongs to.
Entity TessaryBridge::OrvelObjectToEntityId(const engine::Ref<engine::SceneObject>& from) {
    const engine::Ref<TessarySync> sync = from ? from->Get<TessarySync>() : nullptr;
    return sync ? sync->EntityID() : Entity::InvalidRelative;
}

Entity TessaryBridge::OrvelObjectToEntityId(const engine::Ref<engine::Component>& from) {
    // Wrapping the object in a Ref selects the overload for scene objects.
    return from ? OrvelObjectToEntityId(engine::Ref(from->GetObject())) : Entity::InvalidRelative;
}

}  // namespace tessary
