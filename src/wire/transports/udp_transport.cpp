/*
 * Carries each packet in one datagram that starts with a room id and a session id. Open and Listen
 * both run through Start and differ in the socket they make; Open sets server_ and Listen clears
 * it, which decides how strictly datagrams are checked and whether silence counts as a timeout.
 * Receive reads in batches, lets Accept filter them and moves the rest into pooled streams. A
 * client learns its session id from the datagrams it accepts and writes it into those it sends.
 */
#include "wire/transports/udp_transport.h"

#include <algorithm>

#include "foundation/command_line.h"

namespace tessary {
namespace {

/// If peers send faster than this, the rest stays in the socket until the next receive step.
constexpr int maxBatchesPerReceive = 128;

/// Returns the endpoint's address. Blocks to look up a host name, but the client core has already resolved it.
IPEndpoint Resolve(EndpointData endpoint) {
    // The parse with port 0 only tests whether the host is a literal. AddressOf then checks the
    // real port on both paths.
    if (IPEndpoint::Parse(endpoint.host, 0)) return AddressOf(endpoint);
    const HostLookup found = LookUpHost(endpoint.host);
    if (!found.address) throw Exception("Couldn't find the dns lookup for " + endpoint.host);
    endpoint.host = found.address->AddressText();
    return AddressOf(endpoint);
}

}  // namespace

constexpr UdpTransport::Variant UdpTransport::Standard{
    .description = "UDP",
    .openFailure = "Failed to open UDP transport",
    .listenFailure = "Failed to listen to UDP transport",
    .wrongSender = Warning::ParnelReceivedFromInvalidIP,
    .wrongRoom = Warning::ParnelWrongRoomID,
    .senderKey = "from",
    .roomKey = "room",
    .uncountedOctets = sizeof(EndpointData::roomId),
    .isConnected = false,
    .logsTimeout = false,
};

// The length field of UDP cannot express more than 65535 octets, so no datagram outgrows its slot.
UdpTransport::UdpTransport(std::shared_ptr<ITrafficCounter> stats, const Logger& logger,
                           std::shared_ptr<const IDateTimeProvider> clock)
    : UdpTransport(Standard, 65535, std::move(stats), logger.With<UdpTransport>(), std::move(clock)) {}

UdpTransport::UdpTransport(const Variant& variant, size_t maxDatagramSize, std::shared_ptr<ITrafficCounter> stats,
                           const Logger& logger, std::shared_ptr<const IDateTimeProvider> clock)
    : variant_(variant),
      stats_(std::move(stats)),
      logger_(logger),
      streamPool_(MakeReceivePool()),
      isBlocked_(std::ranges::count(CommandLine::Arguments(), "--dev-blockudp") > 0),
      silence_(std::move(clock)),
      memory_(std::make_unique_for_overwrite<uint8_t[]>(maxDatagramSize * received_.size())) {
    // All slots share one block, so slot 2 starts at twice the maximum size. The block must live
    // as long as the slots.
    for (size_t i = 0; i < received_.size(); ++i)
        received_[i].memory = {memory_.get() + i * maxDatagramSize, maxDatagramSize};
}

std::string UdpTransport::Description() const { return std::string(variant_.description); }

void UdpTransport::Open(const EndpointData& endpoint, const ConnectionSettings& settings) {
    Start(endpoint, settings, variant_.openFailure, [&] {
        const IPEndpoint server = variant_.isConnected ? AddressOf(endpoint) : Resolve(endpoint);
        Socket socket(Socket::Kind::Datagram, server);
        // The local address must be of the same family as the server's, or the bind fails.
        local_.isIPv6 = server.isIPv6;
        socket.Bind(local_);
        // A connected datagram socket gets datagrams only from its peer.
        if (variant_.isConnected)
            if (const int error = socket.Connect(server)) throw SocketException(error);
        // Set after all steps that can throw, so a failed attempt does not change it.
        server_ = server;
        return socket;
    });
}

void UdpTransport::Listen(const EndpointData& endpoint, const ConnectionSettings& settings) {
    Start(endpoint, settings, variant_.listenFailure, [&] {
        const IPEndpoint local = AddressOf(endpoint);
        Socket socket(Socket::Kind::Datagram, local);
        socket.Bind(local);
        server_.reset();
        return socket;
    });
}

// Makes the socket through the given function and turns whatever it throws into one OnError event,
// with the failure text as the message.
template <class MakeSocket>
void UdpTransport::Start(const EndpointData& endpoint, const ConnectionSettings& settings, std::string_view failure,
                         MakeSocket makeSocket) {
    try {
        // Thrown inside the try block, so a second opening is also reported through OnError, and
        // the open socket stays as it is.
        if (socket_.IsOpen()) throw InvalidOperationException("Can't open multiple times. Use 'Close' first.");
        // Made before the lock is taken, because a host lookup may block and would hold up
        // senders.
        Socket socket = makeSocket();
        const std::lock_guard guard(sendLock_);
        socket_ = std::move(socket);
        roomId_ = endpoint.roomId;
    } catch (...) {
        OnError.Raise(ConnectionException(std::string(failure), CurrentException()));
        return;
    }
    hasFailed_ = false;
    silence_.Start(settings.DisconnectTimeout());
    // The state is set before the event, so that a handler finds the transport open.
    state_ = TransportState::Open;
    OnOpen.Raise();
}

void UdpTransport::Close() {
    // Waits for a send in progress, so that the socket is not closed in the middle of it.
    const std::lock_guard guard(sendLock_);
    state_ = TransportState::Closed;
    socket_.Close();
}

void UdpTransport::Send(PooledOutStream packet) {
    SendDatagram(*packet, server_.value_or(IPEndpoint{}), roomId_, sessionId_);
}

void UdpTransport::SendTo(PooledOutStream packet, const IPEndpoint& to, SessionID session) {
    SendDatagram(*packet, to, roomId_, session);
}

void UdpTransport::SendDatagram(OutOctetStream& packet, const IPEndpoint& to, uint16_t roomId, SessionID session) {
    // The switch drops packets without an error, as a network that blocks UDP would.
    if (isBlocked_) return;
    const uint32_t end = packet.Position();
    packet.Seek(0);
    packet.WriteUint16(roomId);
    packet.WriteUint16(session.Value);
    // The ids fill the space that the sender left free at the start. The position must return to
    // the end, because it marks how much is sent.
    packet.Seek(end);

    const std::lock_guard guard(sendLock_);
    Socket::Transfer sent = socket_.SendTo(to, packet.Written());
    // This error belongs to an earlier datagram, and has prevented the sending of this one. Sending it again causes a
    // new error, which Receive reports.
    if (sent.error == ECONNREFUSED) sent = socket_.SendTo(to, packet.Written());
    // Unlike a lost datagram, sending on a closed socket is an error of the caller.
    if (!socket_.IsOpen()) throw SocketException(sent.error);
    // A full buffer, a firewall or a missing route can lose datagrams here as elsewhere. If that continues, the
    // connection times out, and TCP may still work.
    if (sent.error) return;
    if (stats_) stats_->TrackOutgoingPacket(end);
}

void UdpTransport::Receive(std::vector<ReceivedPacket>& buffer) {
    if (state_ == TransportState::Closed) return;
    const size_t countBefore = buffer.size();
    // Starts as if a full batch had been read, so that the loop runs at least once unless an
    // earlier error has stopped reading.
    Socket::Transfer received{received_.size()};
    // A batch that is not full is the last one.
    for (int i = 0; i < maxBatchesPerReceive && received.count == received_.size() && !hasFailed_; ++i) {
        received = socket_.ReceiveFrom(received_);
        for (const Socket::Datagram& datagram : std::span(received_).first(received.count)) {
            // A size beyond the slot's memory means that the datagram was cut off, so it is
            // skipped before Accept can count it.
            if (datagram.size > datagram.memory.size() || !Accept(datagram.Content(), datagram.from)) continue;
            PooledInStream stream = streamPool_->Rent();
            // The next batch overwrites the slot, so the content needs a stream of its own.
            stream->ResetAndWrite(datagram.Content());
            // A client has no more use for either id. A listener skips only the room id, so that
            // its user reads the session id next.
            stream->ReadOctets(server_ ? HeaderSizeBytes : HeaderSizeBytes - SessionID::Size);
            buffer.push_back({std::move(stream), datagram.from});
        }
    }

    if (variant_.isConnected && received.error && !received.WouldBlock()) {
        // Set before the event, because a handler may destroy the transport. It stops further
        // reading, so the error is raised once per opening.
        hasFailed_ = true;
        OnError.Raise(ConnectionException(
            Format("Receive error: {0}, From: {1}", SocketException::TextOf(received.error), server_)));
        return;
    }
    // Only accepted datagrams lengthen the buffer, so those from strangers, other rooms or earlier
    // sessions do not put off the timeout.
    if (server_ && silence_.HasExpired(buffer.size() > countBefore)) {
        if (variant_.logsTimeout) logger_.Error(Error::CoreNetworkTimeExceptionInHandler, "TIMEOUT");
        OnError.Raise(
            ConnectionTimeoutException(silence_.Limit(), "Connection timeout: no valid message received in time"));
    }
}

/// Returns false for datagrams from other senders, of other rooms and of earlier sessions.
bool UdpTransport::Accept(Octets datagram, const IPEndpoint& from) {
    if (server_ && from != *server_) {
        logger_.Warning(variant_.wrongSender, {{variant_.senderKey, from}, {"expected", *server_}});
        return false;
    }
    if (datagram.size() < HeaderSizeBytes) {
        logger_.Warning(Warning::ParnelInvalidRoomID);
        return false;
    }
    InOctetStream header(datagram);
    const uint16_t roomId = header.ReadUint16();
    if (roomId != roomId_ && !servesAllRooms_) {
        logger_.Warning(variant_.wrongRoom, {{variant_.roomKey, roomId}, {"expected", roomId_}});
        return false;
    }
    // Counted before the session is checked, so datagrams of an earlier session are included.
    if (stats_) stats_->TrackIncomingPacket(header.Length() - variant_.uncountedOctets);
    if (!server_) return true;
    const SessionID session{header.ReadUint16()};
    // The first session id other than 0 sticks. If 0x0102 arrives first, a later datagram with
    // 0x0103 is refused. Until then, datagrams with 0 are accepted.
    if (sessionId_.load() == SessionID::None) sessionId_ = session;
    return session == sessionId_.load();
}

void UdpListenTransport::ListenToAllRooms(const EndpointData& endpoint, const ConnectionSettings& settings) {
    // Set first, because Listen raises OnOpen before it returns.
    servesAllRooms_ = true;
    Listen(endpoint, settings);
}

uint16_t UdpListenTransport::RoomOf(const ReceivedPacket& packet) {
    // Reads through a second stream over the whole buffer, which still begins with the room id, so
    // the packet's own position does not move.
    return InOctetStream(packet.stream->GetBuffer()).ReadUint16();
}

}  // namespace tessary
