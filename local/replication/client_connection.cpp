/*
 * Runs the server's side of one client's connection. A received packet passes the rate limiter and
 * ReadHeaders, which passes on the delivery reports and then either handles a control message or
 * leaves the payload to the caller. Payloads, control messages and repeats all leave through Send,
 * which keeps the timing of the slots. Faults only set ended_, so the owner has to ask Ended,
 * which also detects timeouts.
 */
#include "local/replication/client_connection.h"

namespace tessary::local {
namespace {

// A client sends one packet at each slot and a keep-alive every second, and more for a moment after a pause. One that
// sends several times as much for seconds harms the others.
constexpr double allowedExcess = 4, allowedBurstSeconds = 3;

}  // namespace

// Members are initialised in the order of their declaration, so options_ and clock_ must stay
// declared before those that read them. With a receiveFrequency of 20, the packet limiter gets a
// rate of 80 and a burst of 240.
ClientConnection::ClientConnection(std::unique_ptr<IClientLink> link, const Options& options, SimulationClock frames,
                                   std::shared_ptr<const IDateTimeProvider> clock, const Logger& logger)
    : link_(std::move(link)),
      options_(options),
      frames_(std::move(frames)),
      clock_(std::move(clock)),
      logger_(logger.With<ClientConnection>().WithArg("client", options_.clientId)),
      ombry_(Logger()),  // a logger would receive every invalid packet
      cadence_(options.sendFrequency),
      congestion_(options.sendFrequency, options.maxExtraFrequency),
      pool_(Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(PacketSize); })
                .WithReturnAction(&OutOctetStream::Reset)
                .Prefill(2)
                .Build()),
      lastSent_(clock_->UtcNow()),
      lastHeard_(lastSent_),
      packetLimiter_(options.receiveFrequency * allowedExcess,
                     options.receiveFrequency * allowedExcess * allowedBurstSeconds, lastSent_),
      warningLimiter_(1, 20, lastSent_) {
    ombry_.Connected = true;
}

void ClientConnection::Accept() {
    // Read anew for each answer, so a repeated request gets the current frame.
    const auto frame = static_cast<uint64_t>(frames_.Now().Frame);
    SendControl(ConnectResponse{options_.clientId, options_.receiveFrequency, frame, PacketSize});
}

void ClientConnection::Refuse(ConnectionCloseReason reason) {
    // A client that has disconnected has closed its port, and the request would reach the next client with that port.
    if (ended_ != ConnectionCloseReason::GracefulClose) SendControl(DisconnectRequest{reason});
}

void ClientConnection::Send(OutPacket packet) {
    const DateTime now = clock_->UtcNow();
    // Needs the time of the previous packet, so it comes before lastSent_ is changed.
    cadence_.Advance(now - lastSent_);
    if (packet.IsReliable && packet.SequenceId == ombry_.OutgoingSequenceId()) {
        // With 1200 octets, a packet counts as full from position 1050.
        const bool isFull = packet.Stream->Position() >= PacketSize * 7 / 8;  // so some changes did not fit
        cadence_.Hurry(congestion_.OnSent(packet.SequenceId, isFull, ombry_.NumberOfPacketsPending(), now));
    }
    outgoing_.OnPacketSent(packet);
    lastSent_ = now;
    // Moves the stream away, so whatever reads the packet must come before.
    link_->Send(std::move(packet.Stream));
}

void ClientConnection::Update() {
    // Nothing is sent here before the client's first reliable packet. If the connect response is
    // lost, the client's next request brings another.
    if (!isEstablished_ || !IsSlotFree()) return;
    if (ombry_.CanSend()) {
        SendControl(Ack{});
    } else {
        Send(outgoing_.RepeatLast(*pool_));
    }
}

void ClientConnection::HandlePacket(PooledInStream packet, std::vector<PooledInStream>& payloads) {
    if (ended_) return;
    // Set before the headers are read, because ReadHeaders uses it as the time of the
    // acknowledgements.
    lastHeard_ = clock_->UtcNow();
    if (!packetLimiter_.Take(lastHeard_)) return End(ConnectionCloseReason::ReceiveFrequencyExceeded);
    try {
        // The packet is moved only after ReadHeaders has returned, so Fail can still describe it
        // if reading throws.
        if (ReadHeaders(*packet)) payloads.push_back(std::move(packet));
    } catch (...) {
        Fail(*packet, *CurrentException());
    }
}

/// Returns true if a payload follows.
bool ClientConnection::ReadHeaders(InOctetStream& packet) {
    OmbryHeader header;
    DeliveryReports reports;
    if (!ombry_.ReadHeader(packet, header, reports)) return false;
    if (!reports.IsEmpty()) congestion_.OnAcknowledged(reports, lastHeard_);
    // From here on, Ended measures the timeout from lastAcknowledged_, so the first reliable
    // packet has to give it a start, even without any report.
    if (header.isReliable && !std::exchange(isEstablished_, true)) lastAcknowledged_ = lastHeard_;
    for (const DeliveryInfo& info : reports) {
        if (info.WasDelivered) lastAcknowledged_ = lastHeard_;
        // TakeMessage comes first so that it runs for each report, even if onDelivery is not set.
        // Packets that it recognises as control messages are not passed on.
        if (!outgoing_.TakeMessage(info.PacketSequenceId) && onDelivery) onDelivery(info);
    }
    // A payload that arrives before the first reliable packet is dropped.
    if (KestinHeader::Deserialize(packet).Mode != Mode::OobMode) return isEstablished_;
    HandleControl(DeserializeOobMessage(packet));
    return false;
}

void ClientConnection::WarnThrottled(Warning warning, std::string_view text, Logger::Args args) {
    if (warningLimiter_.Take(clock_->UtcNow())) logger_.Warning(warning, text, args);
}

void ClientConnection::Fail(const InOctetStream& packet, const Exception& exception) {
    // HandlePacket ignores packets once ended_ is set, so a client that keeps sending bad ones
    // causes only one such entry there.
    logger_.Error(Error::ServerTransportIncomingPacket, "A packet cannot be read. The client is disconnected.",
                  {{"headers", packet.HeadersToString()},
                   {"position", packet.Position()},
                   {"length", packet.Length()},
                   {"exception", exception}});
    End(ConnectionCloseReason::InvalidData);
}

void ClientConnection::HandleControl(const OobMessage& message) {
    // Once the connection is established, a late copy of the request needs no answer.
    if (std::holds_alternative<ConnectRequest>(message) && !isEstablished_) Accept();
    if (std::holds_alternative<DisconnectRequest>(message)) End(ConnectionCloseReason::GracefulClose);
}

bool ClientConnection::IsAcknowledging() const {
    return clock_->UtcNow() - lastAcknowledged_ < std::chrono::seconds(1);
}

std::optional<ConnectionCloseReason> ClientConnection::Ended() const {
    // Sending is not enough: data would pile up for a client that sends but never acknowledges.
    const DateTime lastSign = isEstablished_ ? lastAcknowledged_ : lastHeard_;
    // The timeout is not stored in ended_. Until the owner acts on it, packets are still handled,
    // and a new acknowledgement can revoke it.
    if (!ended_ && clock_->UtcNow() - lastSign >= options_.disconnectTimeout) return ConnectionCloseReason::Timeout;
    return ended_;
}

void SendRefusal(IClientLink& link, ConnectionCloseReason reason) {
    static const auto pool = Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(64); })
                                 .WithReturnAction(&OutOctetStream::Reset)
                                 .Prefill(1)
                                 .Build();
    // A client without a connection has no sequence to continue, so a temporary Ombry is enough,
    // and nothing is kept for sending the refusal again.
    Ombry ombry{Logger()};
    link.Send(OutgoingPackets(ombry).Create(*pool, link.HeaderSize(), DisconnectRequest{reason}).Stream);
}

}  // namespace tessary::local
