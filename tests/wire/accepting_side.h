#pragma once

#include <optional>
#include <set>
#include <vector>

#include "tests/support/transport_support.h"
#include "wire/control_messages.h"
#include "wire/ombry.h"
#include "wire/transports/tcp_connection.h"
#include "wire/transports/udp_transport.h"

namespace tessary {

/// A minimal server for one client, on a loopback port. It answers the connect request, sends numbered packets and
/// records their delivery reports. It acts only when the test calls it. In TCP mode it also binds the UDP port of the
/// same number, and never answers there.
class AcceptingSide {
public:
    explicit AcceptingSide(bool isTcp) : isTcp_(isTcp) {
        do {
            udp_.Close();
            udp_.Listen({.host = "127.0.0.1", .roomId = 5}, {});
        } while (isTcp && !ListenToTcp());
    }

    EndpointData Endpoint() const { return EndpointAt(udp_.LocalEndpoint()); }

    std::optional<OobMessage> answer = ConnectResponse{ClientID(7), 20, 1, 1280};  ///< to a connect request
    bool isCutOff = false;                                                         ///< whether all packets are lost
    std::optional<ConnectInfo> asked;
    std::optional<ConnectionCloseReason> left;
    std::set<uint32_t> arrived;         ///< the numbers in the client's packets
    std::vector<SequenceId> sent;       ///< the packet id of each number
    std::vector<DeliveryInfo> reports;  ///< the delivery reports of these packets
    uint32_t packetsIn = 0, packetsOut = 0, preamblesIn = 0;

    void Receive() {
        std::vector<ReceivedPacket> received;
        if (!isTcp_) {
            udp_.Receive(received);
        } else if (connection_.UniqueRoomId() || Accept()) {
            connection_.Receive(received);
        }
        preamblesIn = connection_.UniqueRoomId().has_value();
        packetsIn += static_cast<uint32_t>(received.size());
        if (isCutOff) return;
        for (const ReceivedPacket& packet : received) {
            client_ = packet.from;
            if (!isTcp_) packet.stream->ReadUint16();  // the session id
            Read(*packet.stream);
        }
    }

    /// Sends a reliable packet with the next number. While 32 are unacknowledged, sends the last one again.
    void SendNumber() {
        if (!ombry_.Connected) return;
        if (ombry_.CanSend()) {
            OutOctetStream packet(64);
            sent.push_back(ombry_.WriteHeader(packet, true).packetId);
            KestinHeader{Mode::NormalMode}.Serialize(packet);
            packet.WriteUint32(static_cast<uint32_t>(sent.size() - 1));
            last_.assign(packet.Written().begin(), packet.Written().end());
            ombry_.OnPacketSent(sent.back(), true);
        }
        Send(last_);
    }
    void SendUnreliable(const OobMessage& message) {
        OutOctetStream packet(64);
        ombry_.WriteHeader(packet, false);
        KestinHeader{Mode::OobMode}.Serialize(packet);
        SerializeOobMessage(packet, message);
        Send(packet.Written());
    }

    /// Resets a TCP connection, by closing its socket while there are unread octets.
    void Reset() {
        IPEndpoint from;
        Socket socket;
        uint8_t first[1];
        EXPECT_TRUE(Eventually([&] { return (socket = listener_.Accept(from)).IsOpen(); }));
        EXPECT_TRUE(Eventually([&] { return socket.Receive(first).count > 0; }));
    }

private:
    bool ListenToTcp() {
        try {
            listener_ = Socket(Socket::Kind::Stream, loopback);
            listener_.Bind(udp_.LocalEndpoint());
            listener_.Listen();
            return true;
        } catch (const SocketException&) {
            return false;  // the port is in use
        }
    }
    bool Accept() {
        IPEndpoint from;
        if (Socket socket = listener_.Accept(from); socket.IsOpen()) connection_.StartServer(std::move(socket), from);
        return true;
    }

    void Read(InOctetStream& packet) {
        OmbryHeader header;
        DeliveryReports news;
        if (!ombry_.ReadHeader(packet, header, news)) return;
        reports.insert(reports.end(), news.begin(), news.end());
        if (KestinHeader::Deserialize(packet).Mode == Mode::NormalMode) {
            EXPECT_TRUE(arrived.insert(packet.ReadUint32()).second) << "a packet came twice";
            return;
        }
        const OobMessage message = DeserializeOobMessage(packet);
        if (const auto* request = std::get_if<ConnectRequest>(&message)) {
            asked = request->Info;
            ombry_.Connected = true;
            if (answer) SendUnreliable(*answer);
        }
        if (const auto* request = std::get_if<DisconnectRequest>(&message)) left = request->Reason;
    }

    void Send(Octets content) {
        if (isCutOff) return;
        ++packetsOut;
        PooledOutStream packet = pool_->Rent();
        packet->Seek(isTcp_ ? TcpConnection::HeaderSize : UdpTransport::HeaderSizeBytes);
        packet->WriteOctets(content);
        if (!isTcp_) return udp_.SendTo(std::move(packet), client_, SessionID{0x0102});
        connection_.Send(*packet);
    }

    const bool isTcp_;
    UdpListenTransport udp_{nullptr, Logger()};
    Socket listener_;
    TcpConnection connection_;
    IPEndpoint client_;
    Ombry ombry_{Logger()};
    OctetList last_;
    const std::shared_ptr<Pool<OutOctetStream>> pool_ =
        Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(64); }).Prefill(1).Build();
};

}  // namespace tessary
