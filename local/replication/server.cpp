/*
 * Accepts clients over UDP and TCP, takes them through a handshake and hands them to rooms, all
 * driven by Update. A first packet goes to Enter, which parses it, has Examine judge it and
 * returns a Client that owns its connection in `entering`. HandlePacket feeds that connection
 * until it is established, then moves it into the room. From then on the Client only holds the ids
 * that lead to its participant. UDP clients are kept by address, TCP clients inside their Stream.
 */
#include "local/replication/server.h"

#include "foundation/hash.h"
#include "foundation/net/local_token.h"

namespace tessary::local {
namespace {

constexpr ptrdiff_t maxEnteringClients = 1024, maxEnteringStreams = 256;  // with an unfinished handshake
constexpr int maxPortAttempts = 20;

/// Returns the connect request in the packet, or none if it contains anything else.
std::optional<ConnectInfo> ReadConnectRequest(InOctetStream& packet) {
    // Both headers and the message come from one stream, so they must be read in this order. A
    // packet of the wrong kind is given up before its message is parsed.
    try {
        if (OmbryHeader::Deserialize(packet).isReliable || KestinHeader::Deserialize(packet).Mode != Mode::OobMode)
            return {};
        OobMessage message = DeserializeOobMessage(packet);
        if (auto* request = std::get_if<ConnectRequest>(&message)) return std::move(request->Info);
    } catch (const Exception&) {
        // Not logged, because an open port can receive anything.
    }
    return {};
}

}  // namespace

// Members are initialized in the order of their declaration. `clock` has been moved into clock_ by
// the second one, so the later ones must read clock_.
Server::Server(const ServerSettings& settings, const Logger& logger, std::shared_ptr<IDateTimeProvider> clock)
    : settings_(settings),
      clock_(std::move(clock)),
      logger_(logger.With<Server>()),
      frames_(clock_),
      refusalsToLog_(1, 20, clock_->UtcNow()),
      lastOccupied_(clock_->UtcNow()) {
    OpenPorts();
    if (!settings_.servesRooms)
        AddRoom({.disconnectTimeout = settings_.disconnectTimeout, .debugStreams = settings_.debugStreams});
    logger_.Info(settings_.servesRooms ? "serving rooms" : "serving a world",
                 {{"address", settings_.bind}, {"port", udpPort_}, {"apiPort", ApiPort()}});
}

void Server::OpenPorts() {
    const auto address = IPEndpoint::Parse(settings_.bind, 0);
    if (!address) throw ArgumentException(Format("{0} is not an IP address", settings_.bind), "Bind");
    const auto at = [&](uint16_t port) {
        IPEndpoint endpoint = *address;
        endpoint.port = port;
        return endpoint;
    };
    // Each attempt opens UDP first, then TCP on the number that UDP got. streamListener_ is
    // assigned only after Bind and Listen have succeeded, so the loop ends only when both ports
    // are ready.
    for (int attempt = 1; !streamListener_.IsOpen(); ++attempt) {
        datagrams_ =
            std::make_shared<UdpListenTransport>(nullptr, Logger(), clock_);  // a logger would get every stray packet
        ExceptionRef failure;
        const Subscription onError = datagrams_->OnError.Subscribe(
            [&](const ConnectionException& exception) { failure = std::make_shared<Exception>(exception); });
        EndpointData endpoint;
        endpoint.host = settings_.bind;
        endpoint.port = settings_.udpPort;
        datagrams_->ListenToAllRooms(endpoint, {});
        if (failure) throw IOException(Format("UDP port {0} cannot be opened", settings_.udpPort), failure);
        udpPort_ = datagrams_->LocalEndpoint().port;
        try {
            Socket listener(Socket::Kind::Stream, *address);
            listener.Bind(at(udpPort_));
            listener.Listen();
            streamListener_ = std::move(listener);
        } catch (const SocketException&) {
            // If the system has chosen the UDP port, another program may use the same TCP port.
            if (settings_.udpPort != 0 || attempt == maxPortAttempts) throw;
        }
    }
    api_ = std::make_unique<WebServer>(
        WebServer::Options{.bind = settings_.bind, .port = settings_.apiPort, .clock = clock_},
        [this](const std::shared_ptr<HttpExchange>& exchange) { exchange->Respond(HandleApi(exchange->Request())); });
}

Server::~Server() {
    for (const auto& [id, room] : rooms_) room->DisconnectAll(ConnectionCloseReason::GracefulClose);
}

void Server::Update() {
    api_->Update();
    // The flag starts as true, so the first update already accepts streams and registers the
    // callback that sets it again.
    if (std::exchange(mayHaveNewStreams_, false)) {
        AcceptStreams();
        api_->WhenReadable(streamListener_.Handle(), [this] { mayHaveNewStreams_ = true; });
    }
    std::erase_if(streams_, [this](const std::unique_ptr<Stream>& stream) { return !ReceiveStream(*stream); });
    ReceiveDatagrams();

    const AbsoluteSimulationFrame frame = frames_.Now();
    for (const auto& [id, room] : rooms_) {
        room->Update(frame);
        if (room->ClientCount() > 0) lastOccupied_ = clock_->UtcNow();
    }
    // Abandoned rooms go before the UDP clients are checked, so their joined clients are forgotten
    // in the same update. TCP clients follow in the next one, when ReceiveStream no longer finds
    // the participant.
    std::erase_if(rooms_, [](const auto& entry) { return entry.second->IsAbandoned(); });
    std::erase_if(datagramClients_, [this](const auto& entry) { return IsGone(entry.second); });
}

// lastOccupied_ starts at the time of construction, so a server that nobody joins ends as well.
// Without a timeout the server runs on.
bool Server::HasEnded() const {
    return settings_.autoShutdownTimeout && clock_->UtcNow() - lastOccupied_ >= *settings_.autoShutdownTimeout;
}

// Clients.

void Server::ReceiveDatagrams() {
    received_.clear();
    datagrams_->Receive(received_);
    for (ReceivedPacket& packet : received_) {
        const uint16_t roomId = UdpListenTransport::RoomOf(packet);
        const SessionID session{packet.stream->ReadUint16()};
        const auto known = datagramClients_.find(packet.from);
        // An unknown address can only start a handshake, and only with a packet that names no
        // session.
        if (known == datagramClients_.end()) {
            if (session == SessionID::None) EnterByDatagram(packet, roomId);
            continue;
        }
        Client& client = known->second;
        if (roomId != client.roomId) continue;
        // A client cannot name its session before it has the response, so packets without one are
        // accepted at first. Once it has sent the right one, they are ignored. For session 7, the
        // sequence none, 7, none, 8 gets only the first two packets handled.
        client.knowsSession |= session == client.session;
        if (session == client.session || (session == SessionID::None && !client.knowsSession))
            HandlePacket(client, std::move(packet.stream));
    }
    received_.clear();
}

void Server::EnterByDatagram(const ReceivedPacket& packet, uint16_t roomId) {
    // The numbers run from 1 to 65535 and start again: 65535 % 65535 + 1 = 1. lastSession_
    // advances only after Enter has succeeded, so a refused request uses up no number.
    const SessionID session{static_cast<uint16_t>(lastSession_ % UINT16_MAX + 1)};
    auto client = Enter(*packet.stream, FindRoom(roomId), session,
                        std::make_unique<UdpLink>(datagrams_, packet.from, session, roomId));
    if (!client) return;
    lastSession_ = session.Value;
    // A client that starts many handshakes and finishes none must not lock others out.
    const auto isEntering = [](const auto& entry) { return entry.second.entering != nullptr; };
    // The pair sorts unfinished handshakes first, because false is less than true, and then by
    // client id. The smallest entry is thus the unfinished handshake with the lowest id, and the
    // count ensures that there is one.
    if (std::ranges::count_if(datagramClients_, isEntering) >= maxEnteringClients)
        datagramClients_.erase(std::ranges::min_element(
            datagramClients_, {}, [&](const auto& entry) { return std::pair(!isEntering(entry), entry.second.id); }));
    datagramClients_.emplace(packet.from, std::move(*client));
}

void Server::AcceptStreams() {
    IPEndpoint from;
    for (Socket accepted; (accepted = streamListener_.Accept(from)).IsOpen();) {
        const auto isEntering = [](const std::unique_ptr<Stream>& stream) { return stream->IsEntering(); };
        if (std::ranges::count_if(streams_, isEntering) >= maxEnteringStreams)
            streams_.erase(std::ranges::find_if(streams_, isEntering));
        auto connection = std::make_shared<TcpConnection>();
        connection->StartServer(std::move(accepted), from);
        streams_.push_back(std::make_unique<Stream>(Stream{std::move(connection), from, clock_->UtcNow(), {}}));
    }
}

/// Returns false if the stream is no longer needed.
bool Server::ReceiveStream(Stream& stream) {
    received_.clear();
    const StreamFailure failure = stream.connection->Receive(received_);
    for (ReceivedPacket& packet : received_) {
        if (stream.client) {
            HandlePacket(*stream.client, std::move(packet.stream));
            continue;
        }
        // The first packet must be a valid connect request, or the stream is dropped. Further
        // packets of the same batch already go to the new client.
        stream.client = Enter(*packet.stream, FindRoomByUniqueId(*stream.connection->UniqueRoomId()), {},
                              std::make_unique<TcpLink>(stream.connection, stream.from));
        if (!stream.client) return false;
    }
    const bool hasEnded = failure || stream.connection->HasPeerEnded();
    // A peer that connects but sends no request is kept for the disconnect timeout only, 6 seconds
    // by default, counted from the accept.
    if (!stream.client) return !hasEnded && clock_->UtcNow() - stream.since < settings_.disconnectTimeout;
    if (ClientConnection* connection = ConnectionOf(*stream.client); connection && hasEnded)
        connection->End(ConnectionCloseReason::SocketClosedByPeer);
    // The stream of a joined client stays until the room has dropped its participant, even after
    // the socket has ended.
    return !IsGone(*stream.client);
}

// The first failed check decides the reason. The token must be for the type that the request
// claims, so a client's token does not admit a simulator. An empty room secret is accepted and
// makes an ordinary client; any other must match the room's. That a room is full is told only to
// those who pass everything else.
std::optional<ConnectionCloseReason> Server::Examine(const ConnectInfo& info, const Room* room) const {
    if (info.ProtocolVersion != Version::CurrentVersion) return ConnectionCloseReason::VersionIncompatible;
    if (!room) return ConnectionCloseReason::RoomNotFound;
    if (info.SchemaId != settings_.definition.schemaId) return ConnectionCloseReason::VersionIncompatible;
    const auto token = AuthToken::Verify(info.AuthToken, settings_.secret);
    const auto type = info.IsSimulator ? ConnectionType::Simulator : ConnectionType::Client;
    const bool isSecretRight =
        info.RoomSecret.empty() || EqualsInConstantTime(info.RoomSecret, room->Settings().secret);
    if (!token || token->connectionType != type || !isSecretRight) return ConnectionCloseReason::InvalidChallenge;
    if (room->IsFull()) return ConnectionCloseReason::RoomFull;
    return {};
}

std::optional<Server::Client> Server::Enter(InOctetStream& packet, const Room* room, SessionID session,
                                            std::unique_ptr<IClientLink> link) {
    const auto info = ReadConnectRequest(packet);
    if (!info) return {};
    // The room was found by an id outside the request. If the request names a different unique id,
    // this counts as no room.
    if (room && room->Settings().uniqueId != info->RoomUid) room = nullptr;
    if (const auto refusal = Examine(*info, room)) {
        if (refusalsToLog_.Take(clock_->UtcNow()))
            logger_.Info("client refused", {{"from", link->ToString()}, {"reason", *refusal}});
        SendRefusal(*link, *refusal);
        return {};
    }
    // Ids run from 1 to 2147483647 and then start at 1 again, so they stay positive as signed
    // 32-bit numbers.
    lastClientId_ = lastClientId_ % INT32_MAX + 1;
    Client client{.id = ClientID(lastClientId_),
                  .type = info->IsSimulator ? ConnectionType::Simulator : ConnectionType::Client,
                  .isHost = !info->RoomSecret.empty(),
                  .scene = info->Scene,
                  .roomId = room->Settings().id,
                  .session = session};
    // With the default settings a simulator may send max(60, 20) = 60 packets per second and a
    // client 20. The timeout comes from the room, since one created over HTTP may have its own.
    const ClientConnection::Options options{
        .clientId = client.id,
        .sendFrequency = settings_.sendFrequency,
        .maxExtraFrequency = settings_.maxExtraFrequency,
        .receiveFrequency = info->IsSimulator ? std::max(settings_.simulatorFrequency, settings_.receiveFrequency)
                                              : settings_.receiveFrequency,
        .disconnectTimeout = room->Settings().disconnectTimeout,
        .debugStreams = room->Settings().debugStreams};
    client.entering = std::make_unique<ClientConnection>(std::move(link), options, frames_, clock_, logger_);
    client.entering->Accept();
    return client;
}

void Server::HandlePacket(Client& client, PooledInStream packet) {
    Room* room = FindRoom(client.roomId);
    // Joining moves `entering` away and leaves it null, which marks the client as joined. Packets
    // for a participant that is gone are dropped.
    if (!client.entering) {
        if (Participant* participant = room ? room->Find(client.id) : nullptr)
            participant->HandlePacket(std::move(packet));
        return;
    }
    std::vector<PooledInStream> payloads;
    client.entering->HandlePacket(std::move(packet), payloads);
    if (!client.entering->IsEstablished()) return;
    // A handshake reserves no place, so the room may have filled up or been removed since Examine.
    // Payloads from the packet that completes the handshake are handed over right after the join,
    // or they would be lost.
    if (room && !room->IsFull()) {
        room->Join(std::move(client.entering), client.type, client.isHost, client.scene).HandlePayloads(payloads);
        return;
    }
    const auto reason = room ? ConnectionCloseReason::RoomFull : ConnectionCloseReason::RoomNotFound;
    client.entering->Refuse(reason);
    client.entering->End(reason);
}

ClientConnection* Server::ConnectionOf(const Client& client) {
    if (client.entering) return client.entering.get();
    Room* room = FindRoom(client.roomId);
    Participant* participant = room ? room->Find(client.id) : nullptr;
    return participant ? &participant->Connection() : nullptr;
}

// A joined client is gone only when its room no longer finds it. An unfinished handshake belongs
// to no room yet, so its own connection decides.
bool Server::IsGone(const Client& client) {
    const ClientConnection* connection = ConnectionOf(client);
    return !connection || (client.entering && connection->Ended());
}

// Rooms.

Room* Server::FindRoom(uint16_t id) {
    const auto found = rooms_.find(id);
    return found == rooms_.end() ? nullptr : found->second.get();
}

Room* Server::FindRoomByUniqueId(uint64_t uniqueId) {
    for (const auto& [id, room] : rooms_)
        if (room->Settings().uniqueId == uniqueId) return room.get();
    return nullptr;
}

// The id must be unused, because an existing room with it would be replaced without DisconnectAll.
Room& Server::AddRoom(const RoomSettings& settings) {
    return *(rooms_[settings.id] = std::make_unique<Room>(settings, settings_.definition, clock_, logger_));
}

Room* Server::OpenRoom(RoomSettings settings) {
    // Ids 1 to 65535 can be given out, so with fewer rooms than that the loop below finds a free
    // one. Id 0 is left to the single world.
    if (rooms_.size() == UINT16_MAX) return nullptr;
    // An id stays unused for a long time before another room gets it, so that no client enters the wrong room.
    do lastRoomId_ = lastRoomId_ % UINT16_MAX + 1;
    while (rooms_.contains(lastRoomId_));
    settings.id = lastRoomId_;
    return &AddRoom(settings);
}

bool Server::RemoveRoom(uint16_t id) {
    // The clients must be disconnected while the room still exists, because the erase destroys it.
    if (Room* room = FindRoom(id)) room->DisconnectAll(ConnectionCloseReason::GracefulClose);
    return rooms_.erase(id) > 0;
}

}  // namespace tessary::local
