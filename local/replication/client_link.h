#pragma once

#include "wire/transports/tcp_connection.h"
#include "wire/transports/udp_transport.h"

namespace tessary::local {

/// The interface for sending to one client, over the transport that the client connected with.
class IClientLink {
public:
    virtual ~IClientLink() = default;
    /// Returns how many octets a packet must leave free at its start.
    virtual uint32_t HeaderSize() const = 0;
    virtual void Send(PooledOutStream packet) = 0;
    virtual std::string ToString() const = 0;
};

class UdpLink final : public IClientLink {
public:
    UdpLink(std::shared_ptr<UdpListenTransport> transport, const IPEndpoint& client, SessionID session, uint16_t room)
        : transport_(std::move(transport)), client_(client), session_(session), room_(room) {}
    uint32_t HeaderSize() const override { return UdpTransport::HeaderSizeBytes; }
    void Send(PooledOutStream packet) override {
        try {
            transport_->SendTo(std::move(packet), client_, session_, room_);
        } catch (const SocketException&) {
            // The client cannot be reached, so the connection will time out.
        }
    }
    std::string ToString() const override { return "UDP " + client_.ToString(); }

private:
    std::shared_ptr<UdpListenTransport> transport_;
    IPEndpoint client_;
    SessionID session_;
    uint16_t room_;
};

class TcpLink final : public IClientLink {
public:
    TcpLink(std::shared_ptr<TcpConnection> connection, const IPEndpoint& client)
        : connection_(std::move(connection)), client_(client) {}
    ~TcpLink() override { connection_->Close(); }
    uint32_t HeaderSize() const override { return TcpConnection::HeaderSize; }
    void Send(PooledOutStream packet) override { connection_->Send(*packet); }
    std::string ToString() const override { return "TCP " + client_.ToString(); }

private:
    std::shared_ptr<TcpConnection> connection_;
    IPEndpoint client_;
};

}  // namespace tessary::local
