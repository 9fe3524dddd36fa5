#pragma once

#include <optional>
#include <vector>

#include "core/outgoing/out_connection.h"
#include "tests/support/world.h"
#include "wire/ombry.h"
#include "wire/transports/socket.h"

namespace tessary::local {

/// A client that speaks the protocol but ignores its rules, by sending hand-made packets over a plain UDP socket. `Out`
/// writes payloads as a client does, without checking what this client is allowed to do.
class Stranger final : public IOutConnection {
public:
    explicit Stranger(World& world);

    ConnectInfo Credentials() const;
    /// Returns false if the server does not respond.
    bool Connect();
    /// Sends the pending changes and commands of Out in a packet.
    void Speak();
    void SendControl(const OobMessage& message);
    void SendOctets(Octets datagram) { socket_.SendTo(server_, datagram); }

    /// Returns why the server has refused or disconnected this client, or none.
    std::optional<ConnectionCloseReason> Denied();
    ClientID Id() const { return *id_; }
    SessionID session;
    uint16_t room = 0;
    std::vector<uint8_t> lastSent;
    size_t longestReceived = 0;  ///< the octets of a datagram

    // IOutConnection
    bool CanSend() const override { return ombry_.CanSend(); }
    bool UseDebugStreams() const override { return false; }
    OutPacket CreatePacket(bool reliable) override;
    void Send(OutPacket packet) override;

private:
    OutPacket Create(bool reliable, Mode mode);
    /// Receives acknowledgements and control messages. Returns false if there was no packet.
    bool Receive();

    World& world_;
    IPEndpoint server_;
    Socket socket_;
    Ombry ombry_{Logger()};
    std::shared_ptr<Pool<OutOctetStream>> pool_;
    std::optional<ClientID> id_;
    bool isAckPending_ = false;  // for the first reliable packet, which Out has not sent
    std::optional<ConnectionCloseReason> denied_;

public:
    OutConnection Out;
};

}  // namespace tessary::local
