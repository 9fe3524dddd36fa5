#pragma once

#include <memory>
#include <optional>
#include <string>

#include "engine/scene_object.h"
#include "engine/stored_event.h"
#include "engine/walked_list.h"
#include "foundation/epoch.h"
#include "foundation/log/log.h"
#include "foundation/net/connection_errors.h"
#include "foundation/net/connection_settings.h"
#include "foundation/net/endpoint.h"
#include "foundation/net/transport_type.h"
#include "foundation/tasks/task.h"
#include "toolkit/bridge/floating_origin.h"
#include "toolkit/bridge/interpolation_loop.h"
#include "toolkit/entities/network_entity_state.h"

namespace tessary {

namespace engine {
struct Rectangle;
}
class AuthorityManager;
class CloudService;
class CommandRecord;
class FixedUpdateInput;
class IRelay;
class ITransportFactory;
class NetworkTime;
class Stats;
class TessaryClientConnectionManager;
class TessaryInputManager;
class TessaryRelayManager;
class TessarySceneManager;
class TessarySyncConfig;
class UniquenessManager;
struct CheckedEndpoint;
struct RoomData;
struct WorldData;

/// Connects the objects of a scene to a replication server. It owns the client and the entity, authority and uniqueness
/// managers, and TessaryLoop drives it. A main bridge outlives its scene, and the bridges of later scenes hand their
/// scenes over to it.
///
/// It has no client before it wakes or after it has handed its scene over. It then cannot connect, and its methods
/// return false, 0 or null. Listeners may do anything, including disconnecting, reconnecting and destroying the bridge.
class TessaryBridge final : public engine::Component {
public:
    static constexpr float WorldPositionMaxRange = tessary::FloatingOriginManager::WorldPositionMaxRange;
    using Self = engine::Ref<TessaryBridge>;

    static const engine::ClassInfo& Class();
    TessaryBridge();
    ~TessaryBridge() override;

    // Settings.

    std::string networkPrefix = "[network] ";  ///< prepended to the names of objects that other peers simulate
    bool adjustSimulationFrameByPing = false;
    bool enableClientConnections = true;  ///< list the other clients, and report the scene to the server
    engine::Ref<TessarySyncConfig> ClientConnectionEntry, SimulatorConnectionEntry;
    bool mainBridge = false;
    bool useBuildIndexAsId = false;  ///< the scene's id is its build index instead of sceneIdentifier
    uint32_t sceneIdentifier = 0;
    bool controlTimeScale = true;  ///< the engine's time follows the server's; for only one bridge per engine
    std::string uniqueId;          ///< identifies the player to the cloud service
    bool autoLoginAsGuest = true;

    // Events. Exceptions from listeners are logged.

    engine::StoredEvent<Self> onConnected;  ///< raised once the objects of the scene have their entities
    engine::StoredEvent<Self, ConnectionCloseReason> onDisconnected;
    engine::StoredEvent<Self, const ConnectionException&> onConnectionError;
    engine::StoredEvent<Self> onLiveQuerySynced;
    // The entity has its object during both events, but a child of a group may get its own only after
    // onNetworkEntityCreated.
    engine::StoredEvent<Self, const NetworkEntityState&> onNetworkEntityCreated;
    engine::StoredEvent<Self, const NetworkEntityState&, DestroyReason> onNetworkEntityDestroyed;
    /// Raised for the toolkit, before onConnected. An exception from a listener aborts the handling of the connect.
    Event<TessaryBridge&> OnConnectedInternal;

    // Events of the client's clock and of the floating origin. Without a client they are never raised.

    Event<>& OnFixedNetworkUpdate();
    Event<>& OnLateFixedNetworkUpdate();
    Event<>& OnTimeReset();
    tessary::FloatingOriginManager::ShiftEvent& OnFloatingOriginShifted();
    tessary::FloatingOriginManager::ShiftEvent& OnAfterFloatingOriginShifted();

    // The connection.

    /// Connects as a simulator if the process is one, else as a client.
    void Connect(const EndpointData& endpoint, const std::optional<ConnectionSettings>& settings = {});
    void Connect(const EndpointData& endpoint, tessary::ConnectionType type,
                 const std::optional<ConnectionSettings>& settings = {});
    /// Connects as a client that also simulates the server's objects. Fails without the secret of the room.
    void ConnectAsHost(const EndpointData& endpoint, const std::optional<ConnectionSettings>& settings = {});
    // These log an error if the data contains no valid endpoint.
    void JoinWorld(const WorldData& world);
    void JoinRoom(const RoomData& room);
    void Reconnect();
    void Disconnect();  ///< drops all changes and commands that have not arrived yet

    /// Whether it has a client and has not been disposed.
    bool IsReady() const { return entities_ && !isDisposed_; }
    bool IsConnected() const;
    bool IsConnecting() const;
    bool IsSimulatorOrHost() const;
    tessary::ClientID ClientID() const;
    tessary::ConnectionType ConnectionType() const;
    tessary::Ping Ping() const;
    double NetworkTimeAsDouble() const;
    int64_t ClientFixedSimulationFrame() const;

    // These take effect at the next connect.
    void SetInitialScene(uint32_t initialScene);
    void SetTransportType(TransportType type, TransportConfiguration configuration);
    void SetTransportFactory(std::shared_ptr<ITransportFactory> factory);
    /// Closes the previous relay at once. A disconnect releases the relay, so call this before each connect.
    void SetRelay(std::shared_ptr<IRelay> newRelay);

    // The setters return false if not connected; see FloatingOriginManager.
    bool SetFloatingOrigin(const Vector3d& newOrigin);
    bool TranslateFloatingOrigin(const Vector3d& translation);
    bool TranslateFloatingOrigin(const Vector3& translation) { return TranslateFloatingOrigin(Vector3d(translation)); }
    Vector3d GetFloatingOrigin() const;

    // Scenes.

    const engine::Scene& Scene() const { return GetObject().GetScene(); }
    /// Returns the scene for the objects of other peers: the bridge's own scene, unless another was set.
    const engine::Scene& InstantiationScene() const { return instantiationScene_ ? *instantiationScene_ : Scene(); }
    /// Makes the bridge serve this scene and no other.
    void SetInstantiationScene(std::optional<engine::Scene> scene);
    /// Lets the bridge outlive its scene, which it continues to serve.
    void KeepAcrossLoads();
    /// Returns the scene id from the settings. TessarySceneManager::GetClientScene returns the one that is reported.
    uint32_t ResolveSceneId() const;

    // Entities and their objects. These return null, or the invalid id, if the entity or object is not bound.

    size_t EntityCount() const;
    std::shared_ptr<NetworkEntityState> GetNetworkEntityStateForEntity(Entity id) const;
    engine::Ref<TessarySync> EntityIdToTessarySync(Entity id) const;
    engine::Ref<engine::SceneObject> EntityIdToGameObject(Entity id) const;
    engine::Ref<engine::Transform> EntityIdToTransform(Entity id) const;
    engine::Ref<engine::Rectangle> EntityIdToRectTransform(Entity id) const;  ///< also null if the object has none
    static Entity OrvelObjectToEntityId(const engine::Ref<engine::SceneObject>& from);
    static Entity OrvelObjectToEntityId(const engine::Ref<engine::Component>& from);  ///< the entity of its object

    // Its parts. These are null without a client.

    ClientCore* Client() const { return client_.get(); }
    tessary::NetworkTime* NetworkTime() const;
    Stats* NetStats() const;
    tessary::EntitiesManager* EntitiesManager() const { return entities_.get(); }
    tessary::AuthorityManager* AuthorityManager() const { return authority_.get(); }
    tessary::UniquenessManager* UniquenessManager() const { return uniqueness_.get(); }
    tessary::FloatingOriginManager* FloatingOriginManager() const { return floatingOrigin_.get(); }
    TessaryInputManager* InputManager() const { return inputManager_.get(); }
    tessary::FixedUpdateInput& FixedUpdateInput();  ///< exists even without a client
    /// Returns null once the bridge is disposed. With an empty project id, the service opens no connections.
    const std::shared_ptr<tessary::CloudService>& CloudService() const { return cloud_; }
    TessaryClientConnectionManager* ClientConnections() const { return clientConnections_.get(); }
    TessarySceneManager* SceneManager() const { return sceneManager_.get(); }
    const tessary::Logger& Logger() const { return logger_; }
    engine::Ref<engine::SceneObject> GlobalQueryGameObject;  ///< set while connected, with enableClientConnections

    // For the engine.

    void OnWake() override;
    void OnStart() override;
    void OnDestroyed() override;
    void OnQuit() override;
    /// Disconnects permanently, and removes the bridge from the frame stages and the store. Destroy a main bridge
    /// instead: it would stay in the store, and the bridges of later scenes would never connect.
    void Dispose();
    /// Does the same, but can let the cloud service finish storing data first. The task does not use the bridge.
    Task<> DisposeAsync(bool waitForOngoingCloudOperationsToFinish);

    // For the stages.

    void ReceiveFromNetwork();
    void Interpolate(InterpolationLoop loop);
    void InvokeCallbacks(InterpolationLoop loop);
    void Sample(InterpolationLoop loop);
    void SyncAndSend();

    // For the managers and the objects.

    void OnNetworkEntityCreatedInvoke(const NetworkEntityState& state);
    void OnNetworkEntityDestroyedInvoke(const NetworkEntityState& state, DestroyReason reason);
    void HandleException(std::string_view function, const Exception& exception) const;
    /// The objects that belong to this bridge, whether bound or not: each connect gives them entities. They add and
    /// remove themselves.
    engine::WalkedList<TessarySync> objects;

private:
    void LinkToMasterBridge(TessaryBridge& master);
    void InitializeCloudService();
    void InitializeClient();
    void LeaveNetwork();
    void Join(const CheckedEndpoint& checked);
    bool CanConnect() const;
    void StartConnecting(EndpointData endpoint, tessary::ConnectionType type, bool asHost,
                         std::optional<ConnectionSettings> settings);
    void HandleConnected();
    void HandleDisconnected(ConnectionCloseReason reason);
    void OnCommand(const CommandRecord& command, MessageTarget target, Entity receiver);
    void StepNetworkTime();
    void RestoreTimeScale();
    /// Returns the exception handler for RaiseGuarded.
    auto LogFailureOf(std::string_view function) const {
        return [this, function](const Exception& exception) { HandleException(function, exception); };
    }

    tessary::Logger logger_;
    std::shared_ptr<tessary::CloudService> cloud_;
    std::shared_ptr<ClientCore> client_;
    std::unique_ptr<tessary::UniquenessManager> uniqueness_;
    std::unique_ptr<tessary::FixedUpdateInput> fixedUpdateInput_;  ///< created on first use
    std::unique_ptr<TessaryInputManager> inputManager_;
    std::unique_ptr<tessary::AuthorityManager> authority_;
    std::unique_ptr<tessary::EntitiesManager> entities_;
    std::unique_ptr<tessary::FloatingOriginManager> floatingOrigin_;
    std::unique_ptr<TessaryClientConnectionManager> clientConnections_;
    std::unique_ptr<TessarySceneManager> sceneManager_;
    std::shared_ptr<TessaryRelayManager> relayManager_;
    Subscriptions subscriptions_;
    Subscription onPlaySessionStarted_;
    Epoch connection_;

    Event<> silentClockEvent_;  // returned to listeners if there is no client
    tessary::FloatingOriginManager::ShiftEvent silentShiftEvent_;

    std::optional<engine::Scene> instantiationScene_;
    std::optional<uint32_t> overrideSceneId_;  ///< the id of the last scene that was handed over
    bool clientAsHost_ = false;
    bool shouldDisposeCloudService_ = false;
    bool hasSetTimeScale_ = false;
    bool isDisposed_ = false;
};

}  // namespace tessary
