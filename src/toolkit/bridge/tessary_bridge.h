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

    std::string networkPrefix = "[network] ";  ///< in front of the names of objects that others simulate
    bool adjustSimulationFrameByPing = false;
    bool enableClientConnections = true;  ///< hear of the other clients, and name the scene to the server
    engine::Ref<TessarySyncConfig> ClientConnectionEntry, SimulatorConnectionEntry;
    bool mainBridge = false;
    bool useBuildIndexAsId = false;  ///< the scene's id; otherwise it is sceneIdentifier
    uint32_t sceneIdentifier = 0;
    bool controlTimeScale = true;  ///< the engine's time follows the server's; for one bridge of an engine
    std::string uniqueId;          ///< of the player, for the cloud
    bool autoLoginAsGuest = true;

    // Events. What a listener throws is logged.

    engine::StoredEvent<Self> onConnected;  ///< the objects of the scene have their entities
    engine::StoredEvent<Self, ConnectionCloseReason> onDisconnected;
    engine::StoredEvent<Self, const ConnectionException&> onConnectionError;
    engine::StoredEvent<Self> onLiveQuerySynced;
    engine::StoredEvent<Self, const NetworkEntityState&> onNetworkEntityCreated;  ///< it has got its object
    engine::StoredEvent<Self, const NetworkEntityState&, DestroyReason> onNetworkEntityDestroyed;  ///< it still has it
    /// For the toolkit, before onConnected. What a listener throws ends the handling of the connect.
    Event<TessaryBridge&> OnConnectedInternal;

    // Events of the client's clock and of the floating origin. Without a client they are never raised.

    Event<>& OnFixedNetworkUpdate();
    Event<>& OnLateFixedNetworkUpdate();
    Event<>& OnTimeReset();
    tessary::FloatingOriginManager::ShiftEvent& OnFloatingOriginShifted();
    tessary::FloatingOriginManager::ShiftEvent& OnAfterFloatingOriginShifted();

    // The connection.

    /// As a simulator when the process is one, else as a client.
    void Connect(const EndpointData& endpoint, const std::optional<ConnectionSettings>& settings = {});
    void Connect(const EndpointData& endpoint, tessary::ConnectionType type,
                 const std::optional<ConnectionSettings>& settings = {});
    /// As a client that also simulates the server's objects. Fails without the secret of the room.
    void ConnectAsHost(const EndpointData& endpoint, const std::optional<ConnectionSettings>& settings = {});
    // These log an error when the record makes no valid endpoint.
    void JoinWorld(const WorldData& world);
    void JoinRoom(const RoomData& room);
    void Reconnect();
    void Disconnect();

    /// It has a client and has not been disposed.
    bool IsReady() const { return entities_ && !isDisposed_; }
    bool IsConnected() const;
    bool IsConnecting() const;
    bool IsSimulatorOrHost() const;
    tessary::ClientID ClientID() const;
    tessary::ConnectionType ConnectionType() const;
    tessary::Ping Ping() const;
    double NetworkTimeAsDouble() const;
    int64_t ClientFixedSimulationFrame() const;

    // These count from the next connect on.
    void SetInitialScene(uint32_t initialScene);
    void SetTransportType(TransportType type, TransportConfiguration configuration);
    void SetTransportFactory(std::shared_ptr<ITransportFactory> factory);
    void SetRelay(std::shared_ptr<IRelay> newRelay);  ///< for that one connection; the earlier relay is closed at once

    // False while not connected; see FloatingOriginManager.
    bool SetFloatingOrigin(const Vector3d& newOrigin);
    bool TranslateFloatingOrigin(const Vector3d& translation);
    bool TranslateFloatingOrigin(const Vector3& translation) {
        return TranslateFloatingOrigin(ToVector3d(translation));
    }
    Vector3d GetFloatingOrigin() const;

    // Scenes.

    const engine::Scene& Scene() const { return GetObject().GetScene(); }
    /// Where the objects of other peers appear: the bridge's own scene, unless another was set.
    const engine::Scene& InstantiationScene() const { return instantiationScene_ ? *instantiationScene_ : Scene(); }
    /// The bridge serves this scene from now on, and no other.
    void SetInstantiationScene(std::optional<engine::Scene> scene);
    /// The bridge outlives its scene, and goes on serving it.
    void KeepAcrossLoads();
    /// What the server is told to be the scene of this client.
    uint32_t ResolveSceneId() const;

    // Entities and their objects. None, or the invalid id, for those that are not bound.

    size_t EntityCount() const;
    std::shared_ptr<NetworkEntityState> GetNetworkEntityStateForEntity(Entity id) const;
    engine::Ref<TessarySync> EntityIdToTessarySync(Entity id) const;
    engine::Ref<engine::SceneObject> EntityIdToGameObject(Entity id) const;
    engine::Ref<engine::Transform> EntityIdToTransform(Entity id) const;
    engine::Ref<engine::Rectangle> EntityIdToRectTransform(Entity id) const;  ///< also none for an object without one
    static Entity OrvelObjectToEntityId(const engine::Ref<engine::SceneObject>& from);
    static Entity OrvelObjectToEntityId(const engine::Ref<engine::Component>& from);  ///< that of its object

    // Its parts. Null without a client.

    ClientCore* Client() const { return client_.get(); }
    tessary::NetworkTime* NetworkTime() const;
    Stats* NetStats() const;
    tessary::EntitiesManager* EntitiesManager() const { return entities_.get(); }
    tessary::AuthorityManager* AuthorityManager() const { return authority_.get(); }
    tessary::UniquenessManager* UniquenessManager() const { return uniqueness_.get(); }
    tessary::FloatingOriginManager* FloatingOriginManager() const { return floatingOrigin_.get(); }
    TessaryInputManager* InputManager() const { return inputManager_.get(); }
    tessary::FixedUpdateInput& FixedUpdateInput();  ///< also without a client
    /// Null once the bridge is disposed. With an empty project id it opens nothing.
    const std::shared_ptr<tessary::CloudService>& CloudService() const { return cloud_; }
    TessaryClientConnectionManager* ClientConnections() const { return clientConnections_.get(); }
    TessarySceneManager* SceneManager() const { return sceneManager_.get(); }
    const tessary::Logger& Logger() const { return logger_; }
    engine::Ref<engine::SceneObject> GlobalQueryGameObject;  ///< while connected, with enableClientConnections

    // For the engine.

    void OnWake() override;
    void OnStart() override;
    void OnDestroyed() override;
    void OnQuit() override;
    /// Disconnects for good, and leaves the stages and the store.
    void Dispose();
    /// The same, but the cloud service may first finish what it is storing. The task needs the bridge no more.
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
    /// Those that belong to this bridge, bound or not: each connect gives them entities. They join and leave
    /// themselves.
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
    /// For RaiseGuarded.
    auto LogFailureOf(std::string_view function) const {
        return [this, function](const Exception& exception) { HandleException(function, exception); };
    }

    tessary::Logger logger_;
    std::shared_ptr<tessary::CloudService> cloud_;
    std::shared_ptr<ClientCore> client_;
    std::unique_ptr<tessary::UniquenessManager> uniqueness_;
    std::unique_ptr<tessary::FixedUpdateInput> fixedUpdateInput_;  ///< made when it is first asked for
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

    Event<> silentClockEvent_;  // what listeners get without a client
    tessary::FloatingOriginManager::ShiftEvent silentShiftEvent_;

    std::optional<engine::Scene> instantiationScene_;
    std::optional<uint32_t> overrideSceneId_;  ///< that of the scene that was handed over last
    bool clientAsHost_ = false;
    bool shouldDisposeCloudService_ = false;
    bool hasSetTimeScale_ = false;
    bool isDisposed_ = false;
};

}  // namespace tessary
