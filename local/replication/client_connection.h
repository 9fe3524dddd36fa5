#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "foundation/clock.h"
#include "local/replication/client_link.h"
#include "local/replication/rate_limiter.h"
#include "local/replication/simulation_clock.h"
#include "wire/kestin.h"
#include "wire/outgoing_packets.h"
#include "wire/send_cadence.h"

namespace tessary::local {

/// The server's end of one client's connection, once the connect request has been accepted. It handles
/// acknowledgements, send slots and control messages. It makes no decisions; the room asks it whether the client has
/// disconnected.
class ClientConnection final : public IOutConnection {
public:
    static constexpr uint16_t PacketSize = 1280;

    struct Options {
        tessary::ClientID clientId;
        uint8_t sendFrequency, receiveFrequency;
        TimeSpan disconnectTimeout;
        bool debugStreams;
    };
    ClientConnection(std::unique_ptr<IClientLink> link, const Options& options, SimulationClock frames,
                     std::shared_ptr<const IDateTimeProvider> clock, const Logger& logger);

    /// What became of a reliable payload packet, in the order of sending.
    std::function<void(const DeliveryInfo&)> onDelivery;

    /// Answers the connect request. A repeated one is answered by itself.
    void Accept();
    /// Tells the client to go.
    void Refuse(ConnectionCloseReason reason);
    /// Reads the headers of a received packet and handles control messages. Appends the packet when it is a payload. A
    /// bad packet ends only this connection.
    void HandlePacket(PooledInStream packet, std::vector<PooledInStream>& payloads);
    /// The packet cannot be read: logs that and ends the connection.
    void Fail(const InOctetStream& packet, const Exception& exception);
    /// The client is to be dropped. The first reason counts.
    void End(ConnectionCloseReason reason) {
        if (!ended_) ended_ = reason;
    }
    /// Uses a send slot that is still free, so that acknowledgements keep flowing.
    void Update();

    bool CanSend() const override { return isEstablished_ && ombry_.CanSend() && IsSlotFree(); }
    bool UseDebugStreams() const override { return options_.debugStreams; }
    OutPacket CreatePacket(bool reliable) override { return outgoing_.Create(*pool_, link_->HeaderSize(), reliable); }
    void Send(OutPacket packet) override;

    /// The client's first reliable packet has come, so it has read the answer to its request.
    bool IsEstablished() const { return isEstablished_; }
    /// A packet has lately been reported as delivered.
    bool IsAcknowledging() const;
    /// Why the client is to be dropped, none while all is well.
    std::optional<ConnectionCloseReason> Ended() const;
    tessary::ClientID ClientID() const { return options_.clientId; }
    std::string ToString() const { return link_->ToString(); }

private:
    bool IsSlotFree() const { return cadence_.IsDue(clock_->UtcNow() - lastSent_); }
    void SendControl(const OobMessage& message) { Send(outgoing_.Create(*pool_, link_->HeaderSize(), message)); }
    bool ReadHeaders(InOctetStream& packet);
    void HandleControl(const OobMessage& message);

    std::unique_ptr<IClientLink> link_;
    const Options options_;
    SimulationClock frames_;
    std::shared_ptr<const IDateTimeProvider> clock_;
    Logger logger_;
    Ombry ombry_;
    OutgoingPackets outgoing_{ombry_};
    SendCadence cadence_;
    std::shared_ptr<Pool<OutOctetStream>> pool_;
    DateTime lastSent_, lastHeard_, lastAcknowledged_;
    RateLimiter packetLimiter_;
    bool isEstablished_ = false;
    std::optional<ConnectionCloseReason> ended_;
};

/// Sends a client that has no connection away.
void SendRefusal(IClientLink& link, ConnectionCloseReason reason);

}  // namespace tessary::local
