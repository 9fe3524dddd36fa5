#include "tests/local/replication/stranger.h"

#include "foundation/net/local_token.h"
#include "local/replication/server.h"

namespace tessary::local {

Stranger::Stranger(World& world)
    : world_(world),
      server_(*IPEndpoint::Parse("127.0.0.1", world.server->UdpPort())),
      socket_(Socket::Kind::Datagram, server_),
      pool_(Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(1280); })
                .WithReturnAction(&OutOctetStream::Reset)
                .Build()),
      Out(
          *this, [](EntityMeta&) {}, nullptr, Logger()) {
    socket_.Bind(*IPEndpoint::Parse("127.0.0.1", 0));
    ombry_.Connected = true;
}

ConnectInfo Stranger::Credentials() const {
    return {.SchemaId = std::string(world_.settings.definition.schemaId),
            .AuthToken = AuthToken::ForLocalDevelopment(ConnectionType::Client, secret)};
}

bool Stranger::Connect() {
    SendControl(ConnectRequest{Credentials()});
    world_.Run(0.02);
    if (!Receive() || !id_) return false;
    SendControl(Ack{});
    isAckPending_ = true;
    world_.Run(0.02);
    return true;
}

void Stranger::Speak() {
    Receive();
    Out.Update(AbsoluteSimulationFrame(5000));
}

void Stranger::SendControl(const OobMessage& message) {
    OutPacket packet = Create(IsReliable(message), Mode::OobMode);
    SerializeOobMessage(*packet.Stream, message);
    Send(std::move(packet));
}

std::optional<ConnectionCloseReason> Stranger::Denied() {
    Receive();
    return denied_;
}

OutPacket Stranger::CreatePacket(bool reliable) { return Create(reliable, Mode::NormalMode); }

void Stranger::Send(OutPacket packet) {
    ombry_.OnPacketSent(packet.SequenceId, packet.IsReliable);
    const Octets written = packet.Stream->Written();
    lastSent.assign(written.begin(), written.end());
    SendOctets(lastSent);
}

OutPacket Stranger::Create(bool reliable, Mode mode) {
    PooledOutStream stream = pool_->Rent();
    stream->WriteUint16(room);
    stream->WriteUint16(session.Value);
    const OmbryHeader header = ombry_.WriteHeader(*stream, reliable);
    KestinHeader{mode}.Serialize(*stream);
    return {std::move(stream), header.packetId, reliable, mode == Mode::OobMode};
}

bool Stranger::Receive() {
    std::array<uint8_t, 2000> datagram;
    bool hasReceived = false;
    for (Socket::Transfer received; (received = socket_.Receive(datagram)).count > 0; hasReceived = true) {
        longestReceived = std::max(longestReceived, received.count);
        InOctetStream stream(Octets(datagram).first(received.count));
        stream.ReadUint16();
        session.Value = stream.ReadUint16();
        OmbryHeader header;
        DeliveryReports reports;
        if (!ombry_.ReadHeader(stream, header, reports)) continue;
        for (const DeliveryInfo& info : reports)
            if (std::exchange(isAckPending_, false) == false) Out.OnDeliveryInfo(info);
        if (KestinHeader::Deserialize(stream).Mode != Mode::OobMode) continue;
        const OobMessage message = DeserializeOobMessage(stream);
        if (const auto* response = std::get_if<ConnectResponse>(&message)) id_ = response->ClientID;
        if (const auto* disconnect = std::get_if<DisconnectRequest>(&message)) denied_ = disconnect->Reason;
    }
    return hasReceived;
}

}  // namespace tessary::local
