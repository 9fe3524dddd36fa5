#include "local/replication/client_connection.h"

#include <algorithm>

namespace tessary::local {
namespace {

// A client sends one packet at each slot and a keep-alive every second, and more for a moment after a pause. One that
// sends several times as much for seconds harms the others.
constexpr double allowedExcess = 4, allowedBurstSeconds = 3;

}  // namespace

ClientConnection::ClientConnection(std::unique_ptr<IClientLink> link, const Options& options, SimulationClock frames,
                                   std::shared_ptr<const IDateTimeProvider> clock, const Logger& logger)
    : link_(std::move(link)),
      options_(options),
      frames_(std::move(frames)),
      clock_(std::move(clock)),
      logger_(logger.With<ClientConnection>()),
      ombry_(logger),
      cadence_(options.SendFrequency),
      pool_(Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(PacketSize); })
                .WithReturnAction(&OutOctetStream::Reset)
                .Prefill(2)
                .Build()),
      lastSent_(clock_->UtcNow()),
      lastHeard_(lastSent_),
      allowance_(options.ReceiveFrequency * allowedExcess * allowedBurstSeconds),
      lastAllowance_(lastSent_) {
    ombry_.Connected = true;
}

void ClientConnection::Accept() {
    const auto frame = static_cast<uint64_t>(frames_.Now().Frame);
    SendControl(ConnectResponse{options_.ClientID, options_.ReceiveFrequency, frame, PacketSize});
}

void ClientConnection::Refuse(ConnectionCloseReason reason) {
    SendControl(DisconnectRequest{reason});
}

OutPacket ClientConnection::CreatePacket(bool reliable, Mode mode) {
    PooledOutStream stream = pool_->Rent();
    stream->Seek(link_->HeaderSize());
    const OmbryHeader header = ombry_.WriteHeader(*stream, reliable);
    KestinHeader{mode}.Serialize(*stream);
    return {std::move(stream), header.packetId, reliable, mode == Mode::OobMode};
}

void ClientConnection::Send(OutPacket packet) {
    if (packet.IsReliable) {
        const Octets octets = packet.Stream->Written();
        lastReliable_.assign(octets.begin(), octets.end());
        ombry_.OnPacketSent(packet.SequenceId, true);
    }
    const DateTime now = clock_->UtcNow();
    cadence_.Advance(now - lastSent_);
    lastSent_ = now;
    link_->Send(std::move(packet.Stream));
}

void ClientConnection::SendControl(const OobMessage& message) {
    OutPacket packet = CreatePacket(IsReliable(message), Mode::OobMode);
    SerializeOobMessage(*packet.Stream, message);
    if (packet.IsReliable) controlIds_.push_back(packet.SequenceId);
    Send(std::move(packet));
}

void ClientConnection::Update() {
    if (!isEstablished_ || !IsSlotFree()) return;
    if (ombry_.CanSend()) {
        SendControl(Ack{});
        return;
    }
    // The client's acknowledgements may all have been lost; something must make it answer again.
    PooledOutStream again = pool_->Rent();
    again->WriteOctets(lastReliable_);
    Send({std::move(again), {}, false, false});
}

bool ClientConnection::CountPacket() {
    const DateTime now = clock_->UtcNow();
    const double seconds = std::chrono::duration<double>(now - lastAllowance_).count();
    const double rate = options_.ReceiveFrequency * allowedExcess;
    allowance_ = std::min(allowance_ + seconds * rate, rate * allowedBurstSeconds) - 1;
    lastAllowance_ = now;
    return allowance_ >= 0;
}

void ClientConnection::HandlePacket(PooledInStream packet, std::vector<PooledInStream>& payloads) {
    if (ended_) return;
    if (!CountPacket()) {
        ended_ = ConnectionCloseReason::ReceiveFrequencyExceeded;
        return;
    }
    OmbryHeader header;
    DeliveryReports reports;
    if (!ombry_.ReadHeader(*packet, header, reports)) return;
    lastHeard_ = clock_->UtcNow();
    isEstablished_ |= header.isReliable;
    for (const DeliveryInfo& info : reports) {
        if (!controlIds_.empty() && controlIds_.front() == info.PacketSequenceId) {
            controlIds_.erase(controlIds_.begin());
        } else if (OnDelivery) {
            OnDelivery(info);
        }
    }
    if (KestinHeader::Deserialize(*packet).Mode == Mode::OobMode) {
        HandleControl(DeserializeOobMessage(*packet));
    } else {
        payloads.push_back(std::move(packet));
    }
}

void ClientConnection::HandleControl(const OobMessage& message) {
    if (std::holds_alternative<ConnectRequest>(message) && !isEstablished_) Accept();
    if (std::holds_alternative<DisconnectRequest>(message)) ended_ = ConnectionCloseReason::GracefulClose;
}

std::optional<ConnectionCloseReason> ClientConnection::Ended() const {
    if (!ended_ && clock_->UtcNow() - lastHeard_ >= options_.DisconnectTimeout) return ConnectionCloseReason::Timeout;
    return ended_;
}

void SendRefusal(IClientLink& link, ConnectionCloseReason reason) {
    static const auto pool = Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(64); })
                                 .WithReturnAction(&OutOctetStream::Reset)
                                 .Prefill(1)
                                 .Build();
    PooledOutStream stream = pool->Rent();
    stream->Seek(link.HeaderSize());
    OmbryHeader().Serialize(*stream);
    KestinHeader{Mode::OobMode}.Serialize(*stream);
    SerializeOobMessage(*stream, DisconnectRequest{reason});
    link.Send(std::move(stream));
}

}  // namespace tessary::local
