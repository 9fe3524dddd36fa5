#include "local/replication/replication_server.h"

#include "foundation/hash.h"
#include "foundation/local_token.h"

namespace tessary::local {
namespace {

constexpr uint32_t protocolVersion = 4;
constexpr size_t maxClients = 4096, maxEntering = 1024;

/// The connect request in the packet, none when it holds anything else.
std::optional<ConnectInfo> ReadConnectRequest(InOctetStream& packet) {
    try {
        if (OmbryHeader::Deserialize(packet).isReliable || KestinHeader::Deserialize(packet).Mode != Mode::OobMode)
            return {};
        OobMessage message = DeserializeOobMessage(packet, protocolVersion);
        if (auto* request = std::get_if<ConnectRequest>(&message)) return std::move(request->Info);
    } catch (const Exception&) {
        // Anybody can send anything to an open port; it is not worth a line in the log.
    }
    return {};
}

}  // namespace

ReplicationServer::ReplicationServer(const ServerSettings& settings, const Logger& logger,
                                     std::shared_ptr<IDateTimeProvider> clock)
    : settings_(settings),
      clock_(std::move(clock)),
      logger_(logger.With<ReplicationServer>()),
      frames_(clock_),
      datagrams_(std::make_shared<UdpListenTransport>(nullptr, logger_, clock_)),
      lastOccupied_(clock_->UtcNow()) {
    const auto bind = [&](uint16_t port) {
        const auto endpoint = IPEndpoint::Parse(settings_.Bind, port);
        if (!endpoint) throw ArgumentException(Format("{0} is not an address", settings_.Bind), "Bind");
        return *endpoint;
    };
    ExceptionRef failure;
    const Subscription onError = datagrams_->OnError.Subscribe(
        [&](const ConnectionException& exception) { failure = std::make_shared<Exception>(exception); });
    EndpointData endpoint;
    endpoint.host = settings_.Bind;
    endpoint.port = settings_.UdpPort;
    datagrams_->ListenToAllRooms(endpoint, {});
    if (failure) throw IOException(Format("UDP port {0} cannot be opened", settings_.UdpPort), failure);
    udpPort_ = datagrams_->LocalEndpoint().port;

    streamListener_ = Socket(Socket::Kind::Stream, bind(udpPort_));
    streamListener_.Bind(bind(udpPort_));
    streamListener_.Listen();
    api_ = std::make_unique<HttpServer>(bind(settings_.ApiPort), clock_,
                                        [this](const HttpServer::Request& request) { return HandleApi(request); });
    if (!settings_.ServesRooms) {
        AddRoom({.DisconnectTimeout = settings_.DisconnectTimeout, .DebugStreams = settings_.DebugStreams});
    }
    logger_.Info(settings_.ServesRooms ? "serving rooms" : "serving a world",
                 {{"address", settings_.Bind}, {"port", udpPort_}, {"apiPort", ApiPort()}});
}

ReplicationServer::~ReplicationServer() {
    for (const auto& [id, room] : rooms_) room->DisconnectAll(ConnectionCloseReason::GracefulClose);
}

void ReplicationServer::Update() {
    api_->Update();
    AcceptStreams();
    std::erase_if(streams_, [this](const std::unique_ptr<Stream>& stream) { return !ReceiveStream(*stream); });
    ReceiveDatagrams();

    const AbsoluteSimulationFrame frame = frames_.Now();
    for (const auto& [id, room] : rooms_) room->Update(frame);
    std::erase_if(rooms_, [](const auto& entry) { return entry.second->IsAbandoned(); });
    std::erase_if(datagramClients_, [this](const auto& entry) { return IsGone(entry.second); });
    if (!datagramClients_.empty() || !streams_.empty()) lastOccupied_ = clock_->UtcNow();
}

bool ReplicationServer::HasEnded() const {
    return settings_.AutoShutdownTimeout && clock_->UtcNow() - lastOccupied_ >= *settings_.AutoShutdownTimeout;
}

// Clients.

void ReplicationServer::ReceiveDatagrams() {
    received_.clear();
    datagrams_->Receive(received_);
    for (ReceivedPacket& packet : received_) {
        if (packet.stream->RemainingOctetCount() < SessionID::Size) continue;
        const uint16_t roomId = UdpListenTransport::RoomOf(packet);
        const SessionID session{packet.stream->ReadUint16()};
        const auto known = datagramClients_.find(packet.from);
        if (known != datagramClients_.end()) {
            Client& client = known->second;
            if (session == client.session) client.knowsSession = true;
            if (session == client.session || (session == SessionID{} && !client.knowsSession))
                HandlePacket(client, std::move(packet.stream));
            continue;
        }
        if (session != SessionID{} || datagramClients_.size() >= maxClients) continue;
        const SessionID given{static_cast<uint16_t>(lastSession_ == UINT16_MAX ? 1 : lastSession_ + 1)};
        auto client =
            Enter(*packet.stream, roomId, given, std::make_unique<UdpLink>(datagrams_, packet.from, given, roomId));
        if (!client) continue;
        lastSession_ = given.Value;
        datagramClients_.emplace(packet.from, std::move(*client));
    }
    received_.clear();
}

void ReplicationServer::AcceptStreams() {
    IPEndpoint from;
    for (Socket accepted; (accepted = streamListener_.Accept(from)).IsOpen();) {
        if (streams_.size() >= maxClients) continue;
        auto connection = std::make_shared<TcpConnection>();
        connection->StartServer(std::move(accepted), from);
        streams_.push_back(std::make_unique<Stream>(Stream{std::move(connection), from, clock_->UtcNow(), {}}));
    }
}

/// False once the stream is done with.
bool ReplicationServer::ReceiveStream(Stream& stream) {
    std::vector<ReceivedPacket> packets;
    const StreamFailure failure = stream.connection->Receive(packets);
    for (ReceivedPacket& packet : packets) {
        if (stream.client) {
            HandlePacket(*stream.client, std::move(packet.stream));
        } else {
            stream.client = Enter(*packet.stream, {}, {}, std::make_unique<TcpLink>(stream.connection, stream.from));
            if (!stream.client) return false;
        }
    }
    if (stream.client) {
        if ((failure || stream.connection->HasPeerEnded()) && !IsGone(*stream.client)) {
            if (stream.client->entering) return false;
            FindRoom(stream.client->roomId)->Find(stream.client->id)->LoseConnection();
        }
        return !IsGone(*stream.client);
    }
    return !failure && !stream.connection->HasPeerEnded() &&
           clock_->UtcNow() - stream.since < settings_.DisconnectTimeout;
}

std::optional<ConnectionCloseReason> ReplicationServer::Examine(const ConnectInfo& info, const Room* room) const {
    if (info.ProtocolVersion != protocolVersion) return ConnectionCloseReason::VersionIncompatible;
    if (!room) return ConnectionCloseReason::RoomNotFound;
    if (info.SchemaId != settings_.SchemaId) return ConnectionCloseReason::VersionIncompatible;
    const auto token = AuthToken::Verify(info.AuthToken, settings_.Secret);
    const auto type = info.IsSimulator ? ConnectionType::Simulator : ConnectionType::Client;
    const bool isSecretRight = info.RoomSecret.empty() || info.RoomSecret == room->Settings().Secret;
    if (!token || token->connectionType != type || !isSecretRight) return ConnectionCloseReason::InvalidChallenge;
    if (room->IsFull()) return ConnectionCloseReason::RoomFull;
    return {};
}

std::optional<ReplicationServer::Client> ReplicationServer::Enter(InOctetStream& packet, std::optional<uint16_t> roomId,
                                                                  SessionID session,
                                                                  std::unique_ptr<IClientLink> link) {
    const auto info = ReadConnectRequest(packet);
    if (!info) return {};
    const Room* room = roomId ? FindRoom(*roomId) : FindRoomByUniqueId(info->RoomUid);
    if (room && room->Settings().UniqueId != info->RoomUid) room = nullptr;
    if (const auto refusal = Examine(*info, room)) {
        logger_.Info("client refused", {{"from", link->ToString()}, {"reason", *refusal}});
        SendRefusal(*link, *refusal);
        return {};
    }
    Client client{.id = ClientID(++lastClientId_ & INT32_MAX),
                  .type = info->IsSimulator ? ConnectionType::Simulator : ConnectionType::Client,
                  .roomId = room->Settings().Id,
                  .session = session};
    const ClientConnection::Options options{client.id, settings_.SendFrequency, settings_.ReceiveFrequency,
                                            room->Settings().DisconnectTimeout, room->Settings().DebugStreams};
    client.entering = std::make_unique<ClientConnection>(std::move(link), options, frames_, clock_, logger_);
    client.entering->Accept();
    return client;
}

void ReplicationServer::HandlePacket(Client& client, PooledInStream packet) {
    Room* room = FindRoom(client.roomId);
    if (!room) return;
    if (Participant* participant = client.entering ? nullptr : room->Find(client.id)) {
        participant->HandlePacket(std::move(packet));
        return;
    }
    if (!client.entering) return;
    std::vector<PooledInStream> payloads;
    client.entering->HandlePacket(std::move(packet), payloads);
    if (!client.entering->IsEstablished()) return;
    if (room->IsFull()) {
        client.entering->Refuse(ConnectionCloseReason::RoomFull);
        client.entering.reset();
        return;
    }
    room->Join(std::move(client.entering), client.type).HandlePayloads(payloads);
}

bool ReplicationServer::IsGone(const Client& client) {
    if (client.entering) return client.entering->Ended().has_value();
    Room* room = FindRoom(client.roomId);
    return !room || !room->Find(client.id);
}

// Rooms.

Room* ReplicationServer::FindRoom(uint16_t id) {
    const auto found = rooms_.find(id);
    return found == rooms_.end() ? nullptr : found->second.get();
}

Room* ReplicationServer::FindRoomByUniqueId(uint64_t uniqueId) {
    for (const auto& [id, room] : rooms_)
        if (room->Settings().UniqueId == uniqueId) return room.get();
    return nullptr;
}

Room& ReplicationServer::AddRoom(RoomSettings settings) {
    const uint16_t id = settings.Id;
    return *(rooms_[id] = std::make_unique<Room>(settings, clock_, logger_));
}

bool ReplicationServer::RemoveRoom(uint16_t id) {
    if (Room* room = FindRoom(id)) room->DisconnectAll(ConnectionCloseReason::GracefulClose);
    return rooms_.erase(id) > 0;
}

}  // namespace tessary::local
