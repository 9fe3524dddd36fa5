/*
 * Lets game clients in over UDP and TCP, takes them through a handshake and hands them to a room,
 * next to an HTTP API. `Update` drives it all: it takes input from the API, the streams and the
 * datagrams, then updates the rooms, and then drops what has ended. A new client is held here with
 * an `entering` connection. Once that is established it moves into the room, and from then on the
 * client is found there by its id. Both receiving methods fill the same scratch list `received_`,
 * so they must not run inside each other.
 */
#include "local/replication/replication_server.h"

#include "foundation/hash.h"
#include "foundation/net/local_token.h"

namespace tessary::local {
namespace {

constexpr uint32_t protocolVersion = 4;
constexpr ptrdiff_t maxEnteringClients = 1024, maxEnteringStreams = 256;  // whose handshake has only begun
// Counts only where the system chooses the port. A configured port is tried once.
constexpr int maxPortAttempts = 20;

/// The connect request in the packet, none when it holds anything else.
std::optional<ConnectInfo> ReadConnectRequest(InOctetStream& packet) {
    // Malformed or truncated packets make the deserializers throw, and then count as no request.
    try {
        // The two headers lie one after the other in the stream, so they must be read in this
        // order. A connect request comes unreliable and out of band.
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

// The initializers read `clock_`, not the parameter, which has been moved from by then. `clock_`
// must therefore be declared before the members that use it. The limiter allows 20 refusals in the
// log at once and then one per second.
ReplicationServer::ReplicationServer(const ServerSettings& settings, const Logger& logger,
                                     std::shared_ptr<IDateTimeProvider> clock)
    : settings_(settings),
      clock_(std::move(clock)),
      logger_(logger.With<ReplicationServer>()),
      frames_(clock_),
      refusalsToLog_(1, 20, clock_->UtcNow()),
      lastOccupied_(clock_->UtcNow()) {
    OpenPorts();
    // A server that does not serve rooms has this one from the start, with defaults for the other
    // settings.
    if (!settings_.ServesRooms)
        AddRoom({.DisconnectTimeout = settings_.DisconnectTimeout, .DebugStreams = settings_.DebugStreams});
    logger_.Info(settings_.ServesRooms ? "serving rooms" : "serving a world",
                 {{"address", settings_.Bind}, {"port", udpPort_}, {"apiPort", ApiPort()}});
}

// Clients find UDP and TCP under the same port number. UDP is opened first, and its actual port is
// then tried for TCP. The loop ends when the stream listener is open.
void ReplicationServer::OpenPorts() {
    const auto address = IPEndpoint::Parse(settings_.Bind, 0);
    if (!address) throw ArgumentException(Format("{0} is not an address", settings_.Bind), "Bind");
    const auto at = [&](uint16_t port) {
        IPEndpoint endpoint = *address;
        endpoint.port = port;
        return endpoint;
    };
    for (int attempt = 1; !streamListener_.IsOpen(); ++attempt) {
        datagrams_ =
            std::make_shared<UdpListenTransport>(nullptr, Logger(), clock_);  // it would log every stray packet
        // The transport reports a failure through the event, not by throwing. The subscription
        // writes to `failure` and is declared after it, so it is destroyed first.
        ExceptionRef failure;
        const Subscription onError = datagrams_->OnError.Subscribe(
            [&](const ConnectionException& exception) { failure = std::make_shared<Exception>(exception); });
        EndpointData endpoint;
        endpoint.host = settings_.Bind;
        endpoint.port = settings_.UdpPort;
        datagrams_->ListenToAllRooms(endpoint, {});
        if (failure) throw IOException(Format("UDP port {0} cannot be opened", settings_.UdpPort), failure);
        // Read back from the socket, because a configured port of 0 lets the system choose.
        udpPort_ = datagrams_->LocalEndpoint().port;
        try {
            Socket listener(Socket::Kind::Stream, *address);
            listener.Bind(at(udpPort_));
            listener.Listen();
            // Assigned only after bind and listen have succeeded, because an open listener ends
            // the loop.
            streamListener_ = std::move(listener);
        } catch (const SocketException&) {
            // Where the system chose the port for UDP, another program may have it for TCP.
            if (settings_.UdpPort != 0 || attempt == maxPortAttempts) throw;
        }
    }
    api_ = std::make_unique<HttpServer>(at(settings_.ApiPort), clock_,
                                        [this](const HttpServer::Request& request) { return HandleApi(request); });
}

ReplicationServer::~ReplicationServer() {
    for (const auto& [id, room] : rooms_) room->DisconnectAll(ConnectionCloseReason::GracefulClose);
}

// Input is handled before the rooms update, so that they can pass it on in the same call. The
// clean-up comes last, because clients leave during the room updates and `IsGone` looks for them
// in the rooms.
void ReplicationServer::Update() {
    api_->Update();
    AcceptStreams();
    // The predicate does the receiving. It runs exactly once per stream.
    std::erase_if(streams_, [this](const std::unique_ptr<Stream>& stream) { return !ReceiveStream(*stream); });
    ReceiveDatagrams();

    const AbsoluteSimulationFrame frame = frames_.Now();
    for (const auto& [id, room] : rooms_) {
        room->Update(frame);
        if (room->ClientCount() > 0) lastOccupied_ = clock_->UtcNow();
    }
    std::erase_if(rooms_, [](const auto& entry) { return entry.second->IsAbandoned(); });
    std::erase_if(datagramClients_, [this](const auto& entry) { return IsGone(entry.second); });
}

// `lastOccupied_` starts at construction, so a server that nobody joins ends after the timeout,
// too. Without a timeout it keeps running.
bool ReplicationServer::HasEnded() const {
    return settings_.AutoShutdownTimeout && clock_->UtcNow() - lastOccupied_ >= *settings_.AutoShutdownTimeout;
}

// Clients.

void ReplicationServer::ReceiveDatagrams() {
    received_.clear();
    datagrams_->Receive(received_);
    for (ReceivedPacket& packet : received_) {
        const uint16_t roomId = UdpListenTransport::RoomOf(packet);
        // This takes the session id off the front of the stream. What is passed on begins behind
        // it.
        const SessionID session{packet.stream->ReadUint16()};
        const auto known = datagramClients_.find(packet.from);
        if (known == datagramClients_.end()) {
            // An unknown address can only begin a handshake, and for that it must not name a
            // session.
            if (session == SessionID::None) EnterByDatagram(packet, roomId);
            continue;
        }
        Client& client = known->second;
        if (roomId != client.roomId) continue;
        // A client cannot know its session until it has been answered, so packets without one are
        // accepted at first. Once it has sent, say, its session 7, only packets with 7 count.
        client.knowsSession |= session == client.session;
        if (session == client.session || (session == SessionID::None && !client.knowsSession))
            HandlePacket(client, std::move(packet.stream));
    }
    received_.clear();
}

void ReplicationServer::EnterByDatagram(const ReceivedPacket& packet, uint16_t roomId) {
    // Runs from 1 to 65535 and skips 0: after 65535 the remainder is 0, and the next session is 1.
    const SessionID session{static_cast<uint16_t>(lastSession_ % UINT16_MAX + 1)};
    auto client = Enter(*packet.stream, FindRoom(roomId), session,
                        std::make_unique<UdpLink>(datagrams_, packet.from, session, roomId));
    if (!client) return;
    // Stored only now, so refused requests use up no session.
    lastSession_ = session.Value;
    // Whoever begins many handshakes and ends none keeps nobody else out.
    const auto isEntering = [](const auto& entry) { return entry.second.entering != nullptr; };
    // False sorts before true, so a client still in its handshake comes first, and among those the
    // one with the lowest id. The new client is added afterwards and cannot be the one removed.
    if (std::ranges::count_if(datagramClients_, isEntering) >= maxEnteringClients)
        datagramClients_.erase(std::ranges::min_element(
            datagramClients_, {}, [&](const auto& entry) { return std::pair(!isEntering(entry), entry.second.id); }));
    datagramClients_.emplace(packet.from, std::move(*client));
}

void ReplicationServer::AcceptStreams() {
    IPEndpoint from;
    for (Socket accepted; (accepted = streamListener_.Accept(from)).IsOpen();) {
        const auto isEntering = [](const std::unique_ptr<Stream>& stream) { return stream->IsEntering(); };
        // Streams are appended as they arrive and removal keeps their order, so the first match is
        // the oldest one still entering.
        if (std::ranges::count_if(streams_, isEntering) >= maxEnteringStreams)
            streams_.erase(std::ranges::find_if(streams_, isEntering));
        auto connection = std::make_shared<TcpConnection>();
        connection->StartServer(std::move(accepted), from);
        streams_.push_back(std::make_unique<Stream>(Stream{std::move(connection), from, clock_->UtcNow(), {}}));
    }
}

/// False once the stream is done with.
bool ReplicationServer::ReceiveStream(Stream& stream) {
    received_.clear();
    const StreamFailure failure = stream.connection->Receive(received_);
    for (ReceivedPacket& packet : received_) {
        if (stream.client) {
            HandlePacket(*stream.client, std::move(packet.stream));
            continue;
        }
        // The first packet of a stream must be a connect request. If it is not, or if the client
        // is refused, the stream is dropped with whatever else it has sent.
        stream.client = Enter(*packet.stream, FindRoomByUniqueId(*stream.connection->UniqueRoomId()), {},
                              std::make_unique<TcpLink>(stream.connection, stream.from));
        if (!stream.client) return false;
    }
    // Checked after the packets, so that what arrived before the end is still handled.
    const bool hasEnded = failure || stream.connection->HasPeerEnded();
    // Without a client, the time since the accept is limited, or silent connections would stay
    // open.
    if (!stream.client) return !hasEnded && clock_->UtcNow() - stream.since < settings_.DisconnectTimeout;
    // This only marks the connection. The stream of a participant stays until the room has let it
    // leave.
    if (ClientConnection* connection = ConnectionOf(*stream.client); connection && hasEnded)
        connection->End(ConnectionCloseReason::SocketClosedByPeer);
    return !IsGone(*stream.client);
}

// Returns the first reason to refuse, or none. The token must be issued for the type that the
// request claims, so a client's token does not admit a simulator.
std::optional<ConnectionCloseReason> ReplicationServer::Examine(const ConnectInfo& info, const Room* room) const {
    if (info.ProtocolVersion != protocolVersion) return ConnectionCloseReason::VersionIncompatible;
    if (!room) return ConnectionCloseReason::RoomNotFound;
    if (info.SchemaId != settings_.SchemaId) return ConnectionCloseReason::VersionIncompatible;
    const auto token = AuthToken::Verify(info.AuthToken, settings_.Secret);
    const auto type = info.IsSimulator ? ConnectionType::Simulator : ConnectionType::Client;
    const bool isSecretRight =
        info.RoomSecret.empty() || EqualsInConstantTime(info.RoomSecret, room->Settings().Secret);
    if (!token || token->connectionType != type || !isSecretRight) return ConnectionCloseReason::InvalidChallenge;
    if (room->IsFull()) return ConnectionCloseReason::RoomFull;
    return {};
}

// Returns nothing for an unreadable packet and for a refused client, but only the refused one gets
// an answer.
std::optional<ReplicationServer::Client> ReplicationServer::Enter(InOctetStream& packet, const Room* room,
                                                                  SessionID session,
                                                                  std::unique_ptr<IClientLink> link) {
    const auto info = ReadConnectRequest(packet);
    if (!info) return {};
    // The room was found by what the transport says. If the request names another one, it counts
    // as not found.
    if (room && room->Settings().UniqueId != info->RoomUid) room = nullptr;
    if (const auto refusal = Examine(*info, room)) {
        // Limits only the log. The refusal is sent in any case.
        if (refusalsToLog_.Take(clock_->UtcNow()))
            logger_.Info("client refused", {{"from", link->ToString()}, {"reason", *refusal}});
        SendRefusal(*link, *refusal);
        return {};
    }
    // Ids run from 1 to INT32_MAX and then begin again at 1. From here on `room` is not null,
    // because `Examine` refuses a missing one.
    lastClientId_ = lastClientId_ % INT32_MAX + 1;
    Client client{.id = ClientID(lastClientId_),
                  .type = info->IsSimulator ? ConnectionType::Simulator : ConnectionType::Client,
                  .scene = info->Scene,
                  .roomId = room->Settings().Id,
                  .session = session};
    const ClientConnection::Options options{client.id, settings_.SendFrequency, settings_.ReceiveFrequency,
                                            room->Settings().DisconnectTimeout, room->Settings().DebugStreams};
    client.entering = std::make_unique<ClientConnection>(std::move(link), options, frames_, clock_, logger_);
    client.entering->Accept();
    return client;
}

// While the client is entering, its own connection reads the packets. After that its participant
// does, and packets for one who has left are dropped.
void ReplicationServer::HandlePacket(Client& client, PooledInStream packet) {
    Room* room = FindRoom(client.roomId);
    if (!client.entering) {
        if (Participant* participant = room ? room->Find(client.id) : nullptr)
            participant->HandlePacket(std::move(packet));
        return;
    }
    // The packet that completes the handshake may already carry payloads. They are handed to the
    // new participant.
    std::vector<PooledInStream> payloads;
    client.entering->HandlePacket(std::move(packet), payloads);
    if (!client.entering->IsEstablished()) return;
    // Asked again, because others may have joined, or the room may have been removed, since the
    // request was examined.
    if (room && !room->IsFull()) {
        room->Join(std::move(client.entering), client.type, client.scene).HandlePayloads(payloads);
        return;
    }
    const auto reason = room ? ConnectionCloseReason::RoomFull : ConnectionCloseReason::RoomNotFound;
    client.entering->Refuse(reason);
    client.entering->End(reason);
}

ClientConnection* ReplicationServer::ConnectionOf(const Client& client) {
    if (client.entering) return client.entering.get();
    Room* room = FindRoom(client.roomId);
    Participant* participant = room ? room->Find(client.id) : nullptr;
    return participant ? &participant->Connection() : nullptr;
}

// An ended participant still counts as present until its room has let it leave. Nobody else
// watches an entering client, so there the end is enough.
bool ReplicationServer::IsGone(const Client& client) {
    const ClientConnection* connection = ConnectionOf(client);
    return !connection || (client.entering && connection->Ended());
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

// Rooms are held by pointer, so the reference stays valid while others are added or removed.
Room& ReplicationServer::AddRoom(RoomSettings settings) {
    const uint16_t id = settings.Id;
    return *(rooms_[id] = std::make_unique<Room>(settings, clock_, logger_));
}

// Returns false if there is no such room. The entries of its datagram clients go with the next
// `Update`, which no longer finds their participants.
bool ReplicationServer::RemoveRoom(uint16_t id) {
    if (Room* room = FindRoom(id)) room->DisconnectAll(ConnectionCloseReason::GracefulClose);
    return rooms_.erase(id) > 0;
}

}  // namespace tessary::local
