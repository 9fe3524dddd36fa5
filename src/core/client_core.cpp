/*
 * Takes a client from host look-up to disconnect and passes traffic between its connection and its
 * entities. Connect stores the request and starts the look-up, whose answer opens the transport;
 * the server's response then prepares the entities and raises OnConnected. In a frame,
 * UpdateReceiving hands packets to the incoming side, and UpdateSending lets the outgoing side
 * write before the connection's own update. Handlers may call back into the client, so methods
 * that raise events watch an epoch, which Connect and Reset end, and stop working for a connection
 * that is over.
 */
#include "core/client_core.h"

#include "core/client_entities.h"
#include "core/host_resolver.h"
#include "wire/control_messages.h"
#include "wire/transports/transport_conditioner.h"
#include "wire/transports/transport_factory.h"

namespace tessary {
namespace {

constexpr uint16_t transportPacketLimit = 32767;

}  // namespace

struct ClientCore::TestHooks {
    std::shared_ptr<TransportConditioner::Configuration> conditions =
        std::make_shared<TransportConditioner::Configuration>();
    // Weak, so the hooks do not keep a discarded transport alive; DebugReleaseAllHeldPackets does
    // nothing once it is gone.
    std::weak_ptr<TransportConditioner> conditioner;  // wraps the current transport
};

std::shared_ptr<ClientCore> ClientCore::Create(const Logger& logger, ClientOptions options) {
    // There are two reference counts. When the owner's reaches 0, the client disconnects at once; the other keeps the
    // object alive during running calls.
    std::shared_ptr<ClientCore> core(new ClientCore(logger, std::move(options)));
    // The inner pointer exists first, so shared_from_this joins its count and still works while
    // this deleter runs. The temporary from std::exchange holds that reference until Disconnect
    // returns, then deletes the client unless a running call holds another.
    return {core.get(), [core](ClientCore*) mutable { std::exchange(core, nullptr)->Disconnect(); }};
}

// Members are initialised in order of declaration: clock_ reads options.services before
// MakeServices moves them away, and entities_ follows connection_, to whose events it subscribes.
ClientCore::ClientCore(const Logger& logger, ClientOptions options)
    : logger_(logger.With<ClientCore>()),
      definition_(options.definition),
      stats_(std::make_shared<tessary::Stats>()),
      networkTime_(std::make_shared<tessary::NetworkTime>(logger)),
      clock_(options.services ? options.services->Clock : KestinServices::Default().Clock),
      transportFactory_(options.transportFactory),
      resolver_(options.resolver ? options.resolver : std::make_shared<DomainNameResolver>()),
      makeLocalToken_(std::move(options.makeLocalToken)),
      hooks_(std::make_unique<TestHooks>()),
      connection_(logger, MakeServices(std::move(options.services))),
      entities_(std::make_unique<ClientEntities>(*this)) {
    if (!transportFactory_) SetTransportType(TransportType::UDPWithTCPFallback, TransportConfiguration::Default);

    subscriptions_.Listen(connection_.OnConnect,
                          [this](const ConnectResponse& response) { HandleConnectResponse(response); });
    subscriptions_.Listen(connection_.OnDisconnect,
                          [this](ConnectionCloseReason reason) { Raise(OnDisconnected, "OnDisconnect", reason); });
    subscriptions_.Listen(connection_.OnError,
                          [this](const ConnectionException& exception) { HandleConnectionError(exception); });
}

ClientCore::~ClientCore() = default;

KestinServices ClientCore::MakeServices(std::optional<KestinServices> services) {
    // This is a copy, because the shared services must not refer to a single client.
    KestinServices own = services ? std::move(*services) : KestinServices::Default();
    // Reads transportFactory_ when a transport is requested, so a factory that was set in the
    // meantime is used.
    own.TransportFactory = [this](const Logger& logger) {
        const auto conditioner = std::make_shared<TransportConditioner>(
            transportFactory_->Create(transportPacketLimit, stats_, logger), hooks_->conditions, clock_);
        hooks_->conditioner = conditioner;
        return conditioner;
    };
    return own;
}

// The checks come before the first change of a member, so a refused request leaves the current
// connection and its stored data as they are.
void ClientCore::Connect(EndpointData data, std::optional<tessary::ConnectionSettings> settings,
                         tessary::ConnectionType type) {
    // A handler that runs during this call may release the owner's reference; this one keeps the
    // members valid until the end.
    const auto self = shared_from_this();
    const auto refuse = [&](std::string_view message) {
        logger_.Warning(Warning::CoreClientConnectFailed, {{"message", message}});
    };
    if (data.schemaId.empty()) data.schemaId = definition_.schemaId;
    if (data.region == EndpointData::LocalRegion && !data.customLocalToken && makeLocalToken_)
        data.authToken = makeLocalToken_(type);
    if (const auto [isValid, message] = data.Validate(true); !isValid) return refuse(message);
    if (IsConnected() || IsAttemptingToConnect()) return refuse("already connected");

    epoch_.End();  // an error handler may connect again, and the handling of that error must not end the new attempt
    entities_->In().Clear();
    entities_->In().SetMaximumTransmissionUnit(settings ? settings->Mtu : tessary::ConnectionSettings::DEFAULT_MTU);
    hostname_ = data.GetHostAndPort();
    lastConnectData_ = std::move(data);
    lastConnectionType_ = type;
    lastConnectionSettings_ = settings;

    LookUpHost();
}

void ClientCore::LookUpHost() {
    pendingLookup_.emplace();
    const std::weak_ptr<ClientCore> weak = weak_from_this();
    const auto call = std::make_shared<bool>();  // expires with this call, during which an address literal is answered
    resolver_->Resolve(
        lastConnectData_.host, pendingLookup_->get_token(), logger_,
        [weak, call = std::weak_ptr(call)](const IPEndpoint& address) {
            // For an address literal, call still exists and a failure can be thrown to the caller
            // of Connect. After a real look-up it has expired, so StartConnection must report the
            // failure itself.
            if (const auto client = weak.lock()) client->StartConnection(address, !call.expired());
        },
        [weak] {
            const auto client = weak.lock();
            if (!client) return;
            // Cleared before the error is raised, because Connect would otherwise refuse an
            // attempt from an error handler.
            client->pendingLookup_.reset();
            client->HandleConnectionError(
                ConnectionException(Format("The host {0} was not found.", client->lastConnectData_.host)));
        });
}

void ClientCore::StartConnection(const IPEndpoint& address, bool hasCaller) {
    pendingLookup_.reset();
    const Epoch::Watch watch(epoch_);
    // The address goes into a copy; lastConnectData_ keeps the host name, so Reconnect looks it up
    // afresh.
    EndpointData resolved = lastConnectData_;
    resolved.host = address.AddressText();
    try {
        connection_.Connect(resolved, lastConnectionType_,
                            lastConnectionSettings_.value_or(tessary::ConnectionSettings()));
    } catch (...) {
        if (!hasCaller && !watch.HasEnded())
            return HandleConnectionError(
                ConnectionException("The connect request cannot be sent.", CurrentException()));
        if (!watch.HasEnded()) Disconnect();  // because a half-open attempt would block the next one
        throw;
    }
    // The event gets a copy, because a handler may disconnect and connect again, which overwrites
    // lastConnectData_ while later handlers still read the argument.
    if (!watch.HasEnded()) Raise(OnConnectedEndpoint, "OnConnectedEndpoint", EndpointData(lastConnectData_));
}

// Connect takes its arguments by value, so it can overwrite the members they come from. If
// settings were given, they hold the MTU that HandleConnectResponse stored.
void ClientCore::Reconnect() { Connect(lastConnectData_, lastConnectionSettings_, lastConnectionType_); }

void ClientCore::HandleConnectResponse(const ConnectResponse& response) {
    const Epoch::Watch watch(epoch_);
    // Runs before OnConnected is raised, so commands that waited for the connection are passed on
    // ahead of those that its handlers send.
    entities_->OnConnected();
    networkTime_->SetServerSimulationFrame(static_cast<int64_t>(response.SimulationFrame), Ping());
    if (watch.HasEnded()) return;
    if (lastConnectionSettings_) lastConnectionSettings_->Mtu = connection_.ConnectionMTU();
    Raise(OnConnected, "OnConnect", ClientID());
}

// Tells the handlers first, then ends the connection with a reason that depends on the exception's
// type. Only a denial counts as initiated by the server.
void ClientCore::HandleConnectionError(const ConnectionException& exception) {
    const auto self = shared_from_this();
    const Epoch::Watch watch(epoch_);
    Raise(OnConnectionError, "HandleError", exception);
    if (watch.HasEnded()) return;  // a handler has disconnected or reconnected
    if (const auto* denied = dynamic_cast<const ConnectionDeniedException*>(&exception)) {
        Disconnect(denied->CloseReason(), true);
    } else if (dynamic_cast<const ConnectionTimeoutException*>(&exception)) {
        Disconnect(ConnectionCloseReason::Timeout, false);
    } else if (dynamic_cast<const ConnectionClosedException*>(&exception)) {
        Disconnect(ConnectionCloseReason::SocketClosedByPeer, false);
    } else {
        Disconnect(ConnectionCloseReason::InvalidData, false);
    }
}

void ClientCore::Disconnect(ConnectionCloseReason reason, bool serverInitiated) {
    const auto self = shared_from_this();
    // Must come before the connection's Disconnect: a handler of OnDisconnected may connect again,
    // and a later Reset would wipe out that attempt.
    Reset();
    try {
        connection_.Disconnect(reason, serverInitiated);
    } catch (...) {
        // Logged instead of thrown, because the deleter in Create calls this method and a
        // shared_ptr deleter must not throw.
        LogHandlerException("Disconnect", *CurrentException());
    }
}

void ClientCore::Reset() {
    // Ended first, so that methods further up the call stack, such as the packet loop in
    // UpdateReceiving, see on return that their connection is over.
    epoch_.End();
    if (pendingLookup_) pendingLookup_->request_stop();
    pendingLookup_.reset();
    networkTime_->HandleDisconnected();
    entities_->Reset();
}

void ClientCore::UpdateReceiving() {
    const auto self = shared_from_this();
    // Takes the buffer out of the member, so that a nested call from a handler fills a different
    // vector and leaves the packets of this loop alone.
    std::vector<InPacket> packets = std::move(receiveBuffer_);
    packets.clear();
    // Starts before Receive, so packets are also dropped if the connection ends while they are
    // being received.
    const Epoch::Watch watch(epoch_);
    connection_.Receive(packets);
    for (size_t i = 0; i < packets.size() && !watch.HasEnded(); ++i) ProcessPacket(packets[i]);
    // Commands that wait behind an expired one must be released even if no packet arrives.
    if (packets.empty() && !watch.HasEnded() && entities_->In().WaitingCount() > 0) entities_->In().Flush();
    packets.clear();
    receiveBuffer_ = std::move(packets);
}

void ClientCore::ProcessPacket(const InPacket& packet) {
    const Epoch::Watch watch(epoch_);
    try {
        entities_->In().ProcessIncomingPacket(*packet.Stream);
    } catch (...) {
        logger_.Error(
            Error::CoreClientHandlerException,
            {{"caller", "ProcessIncomingPacket"},
             {"from", packet.From},
             {"position", packet.Stream->Position()},
             {"header", Format("Seq: {0} Reliable: {1} OOB: {2}", packet.SequenceId, packet.IsReliable, packet.IsOob)},
             {"octets", packet.Stream->HeadersToString()},
             {"length", packet.Stream->Length()},
             {"exception", *CurrentException()}});
        // The incoming side may have stopped in the middle of the packet, so the connection cannot
        // go on. The check spares a new attempt that a handler has begun.
        if (!watch.HasEnded()) Disconnect(ConnectionCloseReason::InvalidData, false);
    }
}

void ClientCore::UpdateSending() {
    const auto self = shared_from_this();
    // The connection's own update sends the acknowledgements, so it must run even if a change cannot be written.
    std::exception_ptr failure;
    try {
        entities_->Out().Update(networkTime_->ClientSimulationFrame());
    } catch (...) {
        failure = std::current_exception();
    }
    connection_.Update();
    if (failure) std::rethrow_exception(failure);
}

Entity ClientCore::CreateEntity(std::span<ComponentRecord> data, bool orphan) {
    const Entity entity = entities_->Create(data);
    // The transfer needs the full authority that creation has just given. It leaves this client
    // with None, so OnAuthorityChange is raised before the caller knows the entity's id.
    if (orphan) SendAuthorityTransfer(entity, ClientID::Server, true, AuthorityType::Full);
    return entity;
}

void ClientCore::UpdateComponents(Entity entity, std::span<ComponentRecord> data) { entities_->Update(entity, data); }

void ClientCore::RemoveComponents(Entity entity, std::span<const uint32_t> components) {
    entities_->RemoveComponents(entity, components);
}

void ClientCore::DestroyEntity(Entity entity) { entities_->Destroy(entity); }

bool ClientCore::EntityExists(Entity entity) const { return entities_->Exists(entity); }

bool ClientCore::HasAuthorityOverEntity(Entity entity, AuthorityType type) const {
    return type != AuthorityType::None && Contains(entities_->AuthorityOver(entity), type);
}

bool ClientCore::CanSendUpdates(Entity entity) const {
    // State authority alone is not enough. A client that gives away Input but keeps State still
    // gets false while the outgoing side reports a transfer.
    return ControlsState(entities_->AuthorityOver(entity)) && !IsEntityInAuthTransfer(entity);
}

bool ClientCore::IsPersistent(Entity entity) const {
    return entities_->Out().Changes().WillPeerHave(entity, FindComponent("Persistence").id);
}

bool ClientCore::IsEntityInAuthTransfer(Entity entity) const { return entities_->Out().IsEntityInAuthTransfer(entity); }

void ClientCore::SendCommand(CommandRecord command, MessageTarget target, Entity entity, ChannelID channel) {
    entities_->SendCommand(std::move(command), target, entity, channel);
}

size_t ClientCore::WaitingCommandBits() const { return entities_->Out().WaitingCommandBits(); }

void ClientCore::SendInput(const InputData& input) {
    logger_.Error(Error::DefinitionMissingInputImplementation, {{"input", input.GetComponentType()}});
}

void ClientCore::SendAuthorityRequest(Entity entity, AuthorityType type) {
    SendCommand(Definition::CreateAuthorityRequest(entity, ClientID(), type), MessageTarget::AuthorityOnly, entity);
}

void ClientCore::SendAdoptOrphanRequest(Entity entity) {
    SendCommand(Definition::CreateAdoptOrphanCommand(), MessageTarget::AuthorityOnly, entity);
}

bool ClientCore::SendAuthorityTransfer(Entity entity, tessary::ClientID newAuthority, bool authorized,
                                       AuthorityType type) {
    const auto self = shared_from_this();
    // A rejection skips LetGo and changes no authority. For a transfer, LetGo comes first, so
    // authority is reduced and the entity's changes are held before the command is sent.
    if (type == AuthorityType::None || (authorized && !entities_->LetGo(entity, newAuthority, type))) return false;
    // The target cannot be AuthorityOnly: a client that still controls the state, because it
    // rejects a request or gives away just Input, would have its command dropped by SendCommand.
    SendCommand(Definition::CreateAuthorityTransfer(entity, newAuthority, authorized, type), MessageTarget::Other,
                entity);
    return true;
}

void ClientCore::SetFloatingOrigin(const Vector3d& origin) {
    // The game may never send these positions again, for example those of entities that it has given away.
    ChangeStore& changes = entities_->Out().Changes();
    // Needs the old origin, so it must run before the member is overwritten. On one axis, moving
    // the origin from 100 to 150 gives a shift of -50: a stored 20, which is 120 in the world,
    // becomes -30.
    changes.ShiftPositions(floatingOrigin_ - origin, [&](Entity entity) {
        return !changes.WillPeerHave(entity, FindComponent("ConnectedEntity").id);
    });
    floatingOrigin_ = origin;
    entities_->Out().SetFloatingOrigin(origin);
    entities_->In().SetFloatingOrigin(origin);
}

void ClientCore::SetTransportType(TransportType type, TransportConfiguration configuration) {
    transportFactory_ = std::make_shared<DefaultTransportFactory>(type, configuration, clock_);
}

void ClientCore::SetTransportFactory(std::shared_ptr<ITransportFactory> factory) {
    if (!factory) throw ArgumentNullException("transportFactory");
    transportFactory_ = std::move(factory);
}

void ClientCore::DebugReleaseAllHeldPackets() {
    if (const auto conditioner = hooks_->conditioner.lock()) conditioner->ReleaseAllHeldOutgoingPackets();
}

void ClientCore::DebugHoldAllPackets(bool hold) {
    hooks_->conditions->Change([&](auto& settings) { settings.HoldOutgoingPackets = hold; });
}

void ClientCore::DebugSetNetworkCondition(const Condition& condition) {
    hooks_->conditions->Change([&](auto& settings) { settings.Conditions = condition; });
}

void ClientCore::DebugStopSerializingUpdates(bool stop) {
    hooks_->conditions->Change([&](auto& settings) { settings.CanSend = !stop; });
}

void ClientCore::DebugDropNextOutPacket(std::function<void()> onDropped) {
    hooks_->conditions->Change([&](auto& settings) {
        settings.DropNextOutPacket = true;
        settings.OnNextOutPacketDropped = std::move(onDropped);
    });
}

void ClientCore::DebugOnNextPacketSentOneShot(std::function<void()> onSent) {
    hooks_->conditions->Change([&](auto& settings) {
        // Wraps the callback that is still waiting, so registering A and then B before a packet is
        // sent runs A first, then B.
        settings.OnNextPacketSentOneShot = [earlier = std::move(settings.OnNextPacketSentOneShot),
                                            onSent = std::move(onSent)] {
            if (earlier) earlier();
            onSent();
        };
    });
}

void ClientCore::LogHandlerException(std::string_view caller, const Exception& exception) const {
    logger_.Error(Error::CoreClientHandlerException, {{"caller", caller}, {"exception", exception}});
}

}  // namespace tessary
