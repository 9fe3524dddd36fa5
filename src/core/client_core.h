#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "core/entity_update.h"
#include "core/network_time.h"
#include "core/stats.h"
#include "foundation/epoch.h"
#include "schema/definition.h"
#include "wire/kestin.h"

namespace tessary {

class ClientEntities;
class IDomainNameResolver;
struct Condition;
struct PacketSentDebugInfo;

struct AuthorityChange {
    Entity EntityID;
    AuthorityType NewAuthorityType;
};
struct AuthorityRequest {
    Entity EntityID;
    ClientID RequesterID;
    tessary::AuthorityType AuthorityType;
};
struct AuthorityRequestRejection {
    Entity EntityID;
    tessary::AuthorityType AuthorityType;
};
struct SceneIndexChanged {
    Entity EntityID;
    int32_t SceneIndex;
};

/// The options for creating a client. All have defaults except the token for local servers, which needs their secret.
struct ClientOptions {
    Definition definition;                                ///< of the game
    std::shared_ptr<ITransportFactory> transportFactory;  ///< if null, UDP with TCP as fallback
    std::shared_ptr<IDomainNameResolver> resolver;
    std::optional<KestinServices> services;  ///< if none, the shared default services
    std::function<std::string(tessary::ConnectionType)> makeLocalToken;
};

/// The client of a replication server. Through it a game connects, shares its entities and receives those of other
/// peers. Main thread only. Each frame needs these calls:
///
///     MainThreadQueue::Instance().Drain();  // otherwise a host name is never resolved; an Engine calls it itself
///     client->NetworkTime().Step(seconds);  // otherwise the shared simulation frame stands still
///     client->UpdateReceiving();
///     // ... the game's changes
///     client->UpdateSending();
///
/// A handler of any event may disconnect, reconnect, destroy entities or release the client; nothing from the old
/// connection is delivered afterwards. If a handler throws, the exception is logged and the client continues; only the
/// events in the last group propagate it.
class ClientCore final : public std::enable_shared_from_this<ClientCore> {
public:
    /// Creates a client. Releasing the last reference disconnects it.
    static std::shared_ptr<ClientCore> Create(const Logger& logger, ClientOptions options = {});
    ~ClientCore();

    Event<tessary::ClientID> OnConnected;
    Event<ConnectionCloseReason> OnDisconnected;  ///< raised only after OnConnected
    Event<const ConnectionException&> OnConnectionError;
    Event<const EndpointData&> OnConnectedEndpoint;  ///< raised when a connection attempt has begun
    Event<Entity, IncomingEntityUpdate&> OnEntityCreated;
    Event<Entity, IncomingEntityUpdate&> OnEntityUpdated;
    Event<Entity, DestroyReason> OnEntityDestroyed;
    Event<const CommandRecord&, MessageTarget, Entity> OnCommand;
    Event<const AuthorityRequest&> OnAuthorityRequested;
    Event<const AuthorityRequestRejection&> OnAuthorityRequestRejected;
    Event<const AuthorityChange&> OnAuthorityChange;
    Event<const SceneIndexChanged&> OnSceneIndexChanged;

    Event<Entity> OnAuthorityTransferred;  ///< raised when all changes that this client made to the entity have arrived
    Event<Entity> DebugOnEntityAcked;
    Event<const PacketSentDebugInfo&> DebugOnPacketSent;
    Event<int32_t> DebugOnPacketReceived;  ///< the size in octets

    // Connection.

    /// Connects to a server. An endpoint without a schema id gets that of the definition. Only logs a warning if the
    /// endpoint is invalid or the client is in use. Throws if the attempt fails during the call. Later failures and
    /// failed host look-ups raise OnConnectionError.
    void Connect(EndpointData data, std::optional<tessary::ConnectionSettings> settings = {},
                 tessary::ConnectionType type = ConnectionType::Client);
    void Reconnect();
    /// Drops all changes and commands that have not arrived yet.
    void Disconnect() { Disconnect(ConnectionCloseReason::GracefulClose, false); }
    void Disconnect(ConnectionCloseReason reason, bool serverInitiated);

    /// Processes all packets that have arrived and raises their events.
    void UpdateReceiving();
    /// Sends at most one packet of changes. If a change cannot be written, drops it and throws a SerializerException
    /// that names it. The next call continues with the other changes.
    void UpdateSending();

    tessary::ConnectionState ConnectionState() const { return connection_.State(); }
    bool IsConnected() const { return ConnectionState() == ConnectionState::Connected; }
    bool IsConnecting() const { return ConnectionState() == ConnectionState::Connecting; }
    bool IsDisconnected() const { return ConnectionState() == ConnectionState::Disconnected; }
    /// Whether the client is looking up the host, opening the transport or waiting for the server's response.
    /// IsConnecting covers only the last.
    bool IsAttemptingToConnect() const { return pendingLookup_ || (!IsDisconnected() && !IsConnected()); }
    tessary::ClientID ClientID() const { return connection_.ClientID(); }
    tessary::ConnectionType ConnectionType() const { return lastConnectionType_; }
    const std::string& Hostname() const { return hostname_; }
    tessary::Ping Ping() const { return connection_.Ping(); }
    uint8_t SendFrequency() const { return connection_.SendFrequency(); }
    const EndpointData& LastEndpointData() const { return lastConnectData_; }
    const std::optional<tessary::ConnectionSettings>& ConnectionSettings() const { return lastConnectionSettings_; }
    uint32_t InitialScene() const { return connection_.InitialScene; }
    void SetInitialScene(uint32_t scene) { connection_.InitialScene = scene; }
    tessary::NetworkTime& NetworkTime() { return *networkTime_; }
    tessary::Stats& Stats() { return *stats_; }

    // Entities. The records are moved from.

    /// Creates an entity over which this client has full authority. The authority over an orphan goes to the server at
    /// once.
    Entity CreateEntity(std::span<ComponentRecord> data, bool orphan = false);
    /// Without state authority, this and RemoveComponents do nothing.
    void UpdateComponents(Entity entity, std::span<ComponentRecord> data);
    void RemoveComponents(Entity entity, std::span<const uint32_t> components);
    void DestroyEntity(Entity entity);
    bool EntityExists(Entity entity) const;
    bool HasAuthorityOverEntity(Entity entity, AuthorityType type) const;
    bool CanSendUpdates(Entity entity) const;
    bool IsPersistent(Entity entity) const;
    bool IsEntityInAuthTransfer(Entity entity) const;

    // Commands and authority.

    /// Sends a command. Does nothing if the entity is unknown, or if the command is for the authority and this client
    /// has it. In the latter case, the caller must run the command itself.
    void SendCommand(CommandRecord command, MessageTarget target, Entity entity,
                     ChannelID channel = ChannelID::Default);
    /// Returns the size of the commands that wait for a packet with room for them.
    size_t WaitingCommandBits() const;
    /// Logs an error and sends nothing, because the schema has no inputs.
    void SendInput(const InputData& input);
    void SendAuthorityRequest(Entity entity, AuthorityType type);
    void SendAdoptOrphanRequest(Entity entity);
    /// Transfers authority to another peer, or rejects its request if authorized is false. Returns false if this client
    /// may not transfer it.
    bool SendAuthorityTransfer(Entity entity, tessary::ClientID newAuthority, bool authorized, AuthorityType type);

    /// Sets the origin to which the positions of this client's entities are relative.
    void SetFloatingOrigin(const Vector3d& origin);
    const Vector3d& GetFloatingOrigin() const { return floatingOrigin_; }

    // Transport. Changes take effect with the next connection.

    void SetTransportType(TransportType type, TransportConfiguration configuration);
    void SetTransportFactory(std::shared_ptr<ITransportFactory> factory);

    // Test hooks. Their settings persist across connections.

    std::string DebugGetTransportDescription() const { return connection_.TransportDescription(); }
    void DebugHoldAllPackets(bool hold);
    void DebugReleaseAllHeldPackets();
    void DebugSetNetworkCondition(const Condition& condition);
    void DebugStopSerializingUpdates(bool stop);
    void DebugDropNextOutPacket(std::function<void()> onDropped);
    void DebugOnNextPacketSentOneShot(std::function<void()> onSent);

private:
    friend class ClientEntities;
    struct TestHooks;

    ClientCore(const Logger& logger, ClientOptions options);
    KestinServices MakeServices(std::optional<KestinServices> services);

    void LookUpHost();
    void StartConnection(const IPEndpoint& address, bool hasCaller);
    void HandleConnectResponse(const ConnectResponse& response);
    void HandleConnectionError(const ConnectionException& exception);
    void Reset();
    void ProcessPacket(const InPacket& packet);

    template <class... Args>
    void Raise(const Event<Args...>& event, std::string_view caller, std::type_identity_t<Args>... args) {
        event.RaiseGuarded([&](const Exception& exception) { LogHandlerException(caller, exception); },
                           std::forward<Args>(args)...);
    }
    void LogHandlerException(std::string_view caller, const Exception& exception) const;

    Logger logger_;
    const Definition definition_;
    std::shared_ptr<tessary::Stats> stats_;
    std::shared_ptr<tessary::NetworkTime> networkTime_;
    std::shared_ptr<IDateTimeProvider> clock_;
    std::shared_ptr<ITransportFactory> transportFactory_;
    std::shared_ptr<IDomainNameResolver> resolver_;
    std::function<std::string(tessary::ConnectionType)> makeLocalToken_;
    std::unique_ptr<TestHooks> hooks_;
    Vector3d floatingOrigin_;

    Kestin connection_;
    std::unique_ptr<ClientEntities> entities_;
    Subscriptions subscriptions_;
    std::vector<InPacket> receiveBuffer_;

    std::string hostname_;
    EndpointData lastConnectData_;
    tessary::ConnectionType lastConnectionType_ = ConnectionType::Client;
    std::optional<tessary::ConnectionSettings> lastConnectionSettings_;
    std::optional<std::stop_source> pendingLookup_;
    Epoch epoch_;  // ends with each connection
};

}  // namespace tessary
