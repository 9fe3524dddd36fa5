#pragma once

#include <optional>
#include <vector>

#include "tests/local/replication/world.h"
#include "wire/ombry.h"

namespace tessary::local {

/// One who speaks the protocol and keeps no rule of it: packets made by hand over a plain UDP socket. `Out` writes
/// payloads like a client's, without asking what this client may do.
class Stranger final : public IOutConnection {
public:
    explicit Stranger(World& world)
        : world_(world),
          server_(*IPEndpoint::Parse("127.0.0.1", world.server->UdpPort())),
          socket_(Socket::Kind::Datagram, server_),
          Out(
              *this, [](EntityMeta&) {}, nullptr, Logger()) {
        socket_.Bind(*IPEndpoint::Parse("127.0.0.1", 0));
        ombry_.Connected = true;
    }

    ConnectInfo Credentials() const {
        return {.SchemaId = std::string(Definition::schemaId),
                .AuthToken = AuthToken::ForLocalDevelopment(ConnectionType::Client, secret)};
    }
    /// False when the server does not answer.
    bool Connect() {
        SendControl(ConnectRequest{Credentials()});
        world_.Run(0.02);
        if (!Receive() || !id_) return false;
        SendControl(Ack{});
        isAckPending_ = true;
        world_.Run(0.02);
        return true;
    }
    /// Sends what Out has to say, in a packet.
    void Speak() {
        Receive();
        Out.Update(AbsoluteSimulationFrame(5000));
    }
    void SendControl(const OobMessage& message) {
        OutPacket packet = Create(IsReliable(message), Mode::OobMode);
        SerializeOobMessage(*packet.Stream, message);
        Send(std::move(packet));
    }
    void SendOctets(Octets datagram) { socket_.SendTo(server_, datagram); }

    /// Why the server sent this one away.
    std::optional<ConnectionCloseReason> Denied() {
        Receive();
        return denied_;
    }
    ClientID Id() const { return *id_; }
    SessionID session;
    uint16_t room = 0;
    std::vector<uint8_t> lastSent;

    // IOutConnection
    bool CanSend() const override { return ombry_.CanSend(); }
    bool UseDebugStreams() const override { return false; }
    OutPacket CreatePacket(bool reliable) override { return Create(reliable, Mode::NormalMode); }
    void Send(OutPacket packet) override {
        ombry_.OnPacketSent(packet.SequenceId, packet.IsReliable);
        const Octets written = packet.Stream->Written();
        lastSent.assign(written.begin(), written.end());
        SendOctets(lastSent);
    }

private:
    OutPacket Create(bool reliable, Mode mode) {
        PooledOutStream stream = pool_->Rent();
        stream->WriteUint16(room);
        stream->WriteUint16(session.Value);
        const OmbryHeader header = ombry_.WriteHeader(*stream, reliable);
        KestinHeader{mode}.Serialize(*stream);
        return {std::move(stream), header.packetId, reliable, mode == Mode::OobMode};
    }
    /// Takes in acknowledgements and control messages; false when nothing has come.
    bool Receive() {
        std::array<uint8_t, 2000> datagram;
        IPEndpoint from;
        bool hasReceived = false;
        for (Socket::Transfer received; (received = socket_.ReceiveFrom(datagram, from)).count > 0;
             hasReceived = true) {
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

    World& world_;
    IPEndpoint server_;
    Socket socket_;
    Ombry ombry_{Logger()};
    std::shared_ptr<Pool<OutOctetStream>> pool_ =
        Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(1280); })
            .WithReturnAction(&OutOctetStream::Reset)
            .Build();
    std::optional<ClientID> id_;
    bool isAckPending_ = false;  // the first reliable packet, of which Out knows nothing
    std::optional<ConnectionCloseReason> denied_;

public:
    OutConnection Out;
};

}  // namespace tessary::local
