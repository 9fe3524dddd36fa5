#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "foundation/clock.h"
#include "local/replication/client_link.h"
#include "local/replication/congestion_control.h"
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
    /// With the headers of TCP and IPv6, a packet still fits through a link with an MTU of 1280, such as a VPN.
    static constexpr uint16_t PacketSize = 1200;

    struct Options {
        tessary::ClientID clientId;
        uint8_t sendFrequency, maxExtraFrequency, receiveFrequency;
        TimeSpan disconnectTimeout;
        bool debugStreams;
    };
    ClientConnection(std::unique_ptr<IClientLink> link, const Options& options, SimulationClock frames,
                     std::shared_ptr<const IDateTimeProvider> clock, const Logger& logger);

    /// Called with the result of each reliable payload packet, in the order of sending.
    std::function<void(const DeliveryInfo&)> onDelivery;

    /// Answers the connect request. Repeated requests are answered automatically.
    void Accept();
    /// Asks the client to disconnect, unless it has already done so.
    void Refuse(ConnectionCloseReason reason);
    /// Reads the headers of a received packet and handles control messages. Appends the packet if it is a payload. A
    /// bad packet ends only this connection.
    void HandlePacket(PooledInStream packet, std::vector<PooledInStream>& payloads);
    /// Logs a fault of the client or its connection, unless there are too many.
    void WarnThrottled(Warning warning, std::string_view text, Logger::Args args);
    /// Logs that a packet cannot be read, and ends the connection.
    void Fail(const InOctetStream& packet, const Exception& exception);
    /// Marks the connection as ended, so that the client is removed. Only the first reason counts.
    void End(ConnectionCloseReason reason) {
        if (!ended_) ended_ = reason;
    }
    /// Sends a packet if the send slot is still free, so that acknowledgements do not stop.
    void Update();

    bool CanSend() const override {
        return isEstablished_ && ombry_.CanSend() && IsSlotFree() && !congestion_.IsPausing();
    }
    bool UseDebugStreams() const override { return options_.debugStreams; }
    OutPacket CreatePacket(bool reliable) override { return outgoing_.Create(*pool_, link_->HeaderSize(), reliable); }
    void Send(OutPacket packet) override;

    /// Whether the client's first reliable packet has arrived, which shows that it has received the connect response.
    bool IsEstablished() const { return isEstablished_; }
    /// Whether the client has acknowledged a packet within the last second.
    bool IsAcknowledging() const;
    /// Returns why the connection has ended, or none if it has not.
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
    CongestionControl congestion_;
    std::shared_ptr<Pool<OutOctetStream>> pool_;
    DateTime lastSent_, lastHeard_, lastAcknowledged_;
    RateLimiter packetLimiter_, warningLimiter_;
    bool isEstablished_ = false;
    std::optional<ConnectionCloseReason> ended_;
};

/// Refuses a client that has no connection.
void SendRefusal(IClientLink& link, ConnectionCloseReason reason);

}  // namespace tessary::local
