#include "core/client_core.h"

#include "schema/definition.h"
#include "wire/control_messages.h"
#include "wire/transports/transport_factory.h"

namespace tessary {
namespace {

constexpr uint16_t transportPacketLimit = 32767;

}  // namespace

std::shared_ptr<ClientCore> ClientCore::Create(const Logger& logger, ClientOptions options) {
    // Two counts: the owner's, whose end disconnects at once, and that of running calls, which keep the memory.
    std::shared_ptr<ClientCore> core(new ClientCore(logger, std::move(options)));
    return {core.get(), [core](ClientCore*) mutable { std::exchange(core, nullptr)->Disconnect(); }};
}

ClientCore::ClientCore(const Logger& logger, ClientOptions options)
    : logger_(logger.With<ClientCore>()),
      networkTime_(std::make_shared<tessary::NetworkTime>(logger)),
      clock_(options.clock ? options.clock : SystemDateTimeProvider::Instance()),
      transportFactory_(options.transportFactory),
      resolver_(options.resolver ? options.resolver : std::make_shared<DomainNameResolver>()),
      makeLocalToken_(std::move(options.makeLocalToken)),
      connection_(logger, MakeServices(std::move(options.services))),
      inConnection_(knownEntities_, *this, stats_, clock_, logger_),
      outConnection_(
          connection_, [](EntityMeta& meta) { meta.HasStateAuthority = true; }, stats_, logger_) {
    if (!transportFactory_) SetTransportType(TransportType::UDPWithTCPFallback, TransportConfiguration::Default);

    const auto listen = [this](auto& event, auto handler) {
        subscriptions_.push_back(event.Subscribe(std::move(handler)));
    };
    listen(connection_.OnConnect, [this](const ConnectResponse& response) { HandleConnectResponse(response); });
    listen(connection_.OnDisconnect,
           [this](ConnectionCloseReason reason) { Raise(OnDisconnected, "OnDisconnect", reason); });
    listen(connection_.OnError, [this](const ConnectionException& exception) { HandleConnectionError(exception); });
    listen(connection_.OnDeliveryInfo, [this](const DeliveryInfo& info) { outConnection_.OnDeliveryInfo(info); });
    listen(outConnection_.OnPacketSent, [this](const PacketSentDebugInfo& info) { DebugOnPacketSent.Raise(info); });
    listen(outConnection_.OnEntityAcked, [this](Entity entity) { DebugOnEntityAcked.Raise(entity); });
    listen(outConnection_.OnAuthorityTransferred, [this](Entity entity) { OnAuthorityTransferred.Raise(entity); });
}

ClientCore::~ClientCore() = default;

KestinServices ClientCore::MakeServices(std::optional<KestinServices> services) {
    // A copy of its own: the shared services must not refer to one client.
    KestinServices own = services ? std::move(*services) : KestinServices::Default();
    own.TransportFactory = [this](const Logger& logger) {
        const auto conditioner = std::make_shared<TransportConditioner>(
            transportFactory_->Create(transportPacketLimit, stats_, logger), conditions_, clock_);
        conditioner_ = conditioner;
        return conditioner;
    };
    return own;
}

void ClientCore::Connect(EndpointData data, std::optional<tessary::ConnectionSettings> settings,
                         tessary::ConnectionType type) {
    const auto self = shared_from_this();
    const auto refuse = [&](std::string_view message) {
        logger_.Warning(Warning::CoreClientConnectFailed, {{"message", message}});
    };
    if (data.region == EndpointData::LocalRegion && !data.customLocalToken && makeLocalToken_)
        data.authToken = makeLocalToken_(type);
    if (const auto [isValid, message] = data.Validate(true); !isValid) return refuse(message);
    if (!IsDisconnected() || pendingLookup_) return refuse("already connected");

    inConnection_.Clear();
    inConnection_.SetMaximumTransmissionUnit(settings ? settings->Mtu : tessary::ConnectionSettings::DEFAULT_MTU);
    hostname_ = data.GetHostAndPort();
    lastConnectData_ = std::move(data);
    lastConnectionType_ = type;
    lastConnectionSettings_ = std::move(settings);

    pendingLookup_.emplace();
    const std::weak_ptr<ClientCore> weak = self;
    resolver_->Resolve(
        lastConnectData_.host, pendingLookup_->get_token(), logger_,
        [weak](const IPEndpoint& address) {
            if (const auto client = weak.lock()) client->StartConnection(address);
        },
        [weak] {
            if (const auto client = weak.lock()) client->Disconnect();
        });
}

void ClientCore::StartConnection(const IPEndpoint& address) {
    pendingLookup_.reset();
    const uint32_t resetCount = resetCount_;
    EndpointData resolved = lastConnectData_;
    resolved.host = address.AddressText();
    try {
        connection_.Connect(resolved, lastConnectionType_,
                            lastConnectionSettings_.value_or(tessary::ConnectionSettings()));
    } catch (...) {
        if (resetCount == resetCount_) Disconnect();  // else the half-open attempt would refuse the next one
        throw;
    }
    if (resetCount == resetCount_) Raise(OnConnectedEndpoint, "OnConnectedEndpoint", EndpointData(lastConnectData_));
}

void ClientCore::Reconnect() { Connect(lastConnectData_, lastConnectionSettings_, lastConnectionType_); }

void ClientCore::HandleConnectResponse(const ConnectResponse& response) {
    const uint32_t resetCount = resetCount_;
    networkTime_->SetServerSimulationFrame(static_cast<int64_t>(response.SimulationFrame), Ping());
    if (resetCount != resetCount_) return;
    if (lastConnectionSettings_) lastConnectionSettings_->Mtu = connection_.ConnectionMTU();
    outConnection_.OnConnected();
    Raise(OnConnected, "OnConnect", ClientID());
}

void ClientCore::HandleConnectionError(const ConnectionException& exception) {
    const auto self = shared_from_this();
    const uint32_t resetCount = resetCount_;
    Raise(OnConnectionError, "HandleError", exception);
    if (resetCount != resetCount_) return;  // a handler has dealt with it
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
    Reset();
    try {
        connection_.Disconnect(reason, serverInitiated);
    } catch (...) {
        LogHandlerException("Disconnect", *CurrentException());
    }
}

void ClientCore::Reset() {
    ++resetCount_;
    inConnection_.Clear();
    if (pendingLookup_) pendingLookup_->request_stop();
    pendingLookup_.reset();
    networkTime_->Reset(0, false);
    outConnection_.Reset();
    entityIds_.Reset();
    authorityByEntity_.Clear();
    knownEntities_.Clear();
}

void ClientCore::UpdateReceiving() {
    const auto self = shared_from_this();
    std::vector<InPacket> packets = std::move(receiveBuffer_);
    packets.clear();
    const uint32_t resetCount = resetCount_;
    connection_.Receive(packets);
    for (size_t i = 0; i < packets.size() && resetCount == resetCount_; ++i) ProcessPacket(packets[i]);
    packets.clear();
    receiveBuffer_ = std::move(packets);
}

void ClientCore::ProcessPacket(const InPacket& packet) {
    const uint32_t resetCount = resetCount_;
    try {
        inConnection_.ProcessIncomingPacket(*packet.Stream);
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
        if (resetCount == resetCount_) Disconnect(ConnectionCloseReason::InvalidData, false);
    }
}

void ClientCore::UpdateSending() {
    const auto self = shared_from_this();
    // The connection's own update carries the acknowledgements, also when a change cannot be written.
    std::exception_ptr failure;
    try {
        outConnection_.Update(networkTime_->ClientSimulationFrame());
    } catch (...) {
        failure = std::current_exception();
    }
    connection_.Update();
    if (failure) std::rethrow_exception(failure);
}

void ClientCore::SetFloatingOrigin(const Vector3d& origin) {
    floatingOrigin_ = origin;
    outConnection_.SetFloatingOrigin(origin);
    inConnection_.SetFloatingOrigin(origin);
}

void ClientCore::SetTransportType(TransportType type, TransportConfiguration configuration) {
    transportFactory_ = std::make_shared<DefaultTransportFactory>(type, configuration);
}

void ClientCore::SetTransportFactory(std::shared_ptr<ITransportFactory> factory) {
    if (!factory) throw ArgumentNullException("transportFactory");
    transportFactory_ = std::move(factory);
}

void ClientCore::DebugReleaseAllHeldPackets() {
    if (const auto conditioner = conditioner_.lock()) conditioner->ReleaseAllHeldOutgoingPackets();
}

void ClientCore::DebugHoldAllPackets(bool hold) {
    conditions_->Change([&](auto& settings) { settings.HoldOutgoingPackets = hold; });
}

void ClientCore::DebugSetNetworkCondition(const Condition& condition) {
    conditions_->Change([&](auto& settings) { settings.Conditions = condition; });
}

void ClientCore::DebugStopSerializingUpdates(bool stop) {
    conditions_->Change([&](auto& settings) { settings.CanSend = !stop; });
}

void ClientCore::DebugDropNextOutPacket(std::function<void()> onDropped) {
    conditions_->Change([&](auto& settings) {
        settings.DropNextOutPacket = true;
        settings.OnNextOutPacketDropped = std::move(onDropped);
    });
}

void ClientCore::DebugOnNextPacketSentOneShot(std::function<void()> onSent) {
    conditions_->Change([&](auto& settings) {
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
