#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>

#include "foundation/clock.h"
#include "foundation/random.h"
#include "wire/transports/transport.h"

namespace tessary {

/// Describes the simulated network conditions. If all values are 0, packets are not affected. Rates range from 0 to 1.
struct Condition {
    float sendDelaySec = 0;
    float sendDropRate = 0;
    float receiveDelaySec = 0;
    float receiveDropRate = 0;
    float sendDuplicateRateSec = 0;  ///< interval at which the last packet is sent again
    float packetTamperRate = 0;      ///< fraction of packets that are damaged
    float tamperRate = 0;            ///< fraction of bits that are flipped in the damaged part
    float tamperStart = 0;           ///< mean start of the damaged part, from 0 to 1 of the packet
    float tamperStartDeviation = 0;
};

/// Wraps a transport and simulates a bad network, for tests and for the client's debug operations. By default it passes
/// all packets through unchanged.
class TransportConditioner : public ITransport, public std::enable_shared_from_this<TransportConditioner> {
public:
    struct Settings {
        bool HoldOutgoingPackets = false;
        bool CanSend = true;  ///< returned by CanSend, whatever the transport would return
        bool DropNextOutPacket = false;
        std::function<void()> OnNextOutPacketDropped;
        std::function<void()> OnNextPacketSentOneShot;  ///< called once, on the thread that sends
        Condition Conditions;
        std::shared_ptr<IRandom> Random = std::make_shared<SystemRandom>();
    };

    /// The settings of all conditioners that a client creates. Any thread may change them. Until the first change, the
    /// conditioners forward all packets without a lock.
    class Configuration {
    public:
        template <class Edit>
        void Change(Edit edit) {
            const std::lock_guard guard(lock_);
            hasChanged_ = true;
            edit(settings_);
        }

    private:
        friend class TransportConditioner;
        std::atomic<bool> hasChanged_{false};
        std::mutex lock_;  ///< also guards the queues of the conditioners
        Settings settings_;
    };

    explicit TransportConditioner(std::shared_ptr<ITransport> transport,
                                  std::shared_ptr<Configuration> configuration = std::make_shared<Configuration>(),
                                  std::shared_ptr<const IDateTimeProvider> clock = SystemDateTimeProvider::Instance());

    TransportState State() const override { return transport_->State(); }
    bool IsReliable() const override { return transport_->IsReliable(); }
    bool CanSend() const override;
    uint32_t HeaderSize() const override { return transport_->HeaderSize(); }
    std::string Description() const override { return transport_->Description() + " (Conditioned)"; }

    void Open(const EndpointData& endpoint, const ConnectionSettings& settings) override {
        transport_->Open(endpoint, settings);
    }
    /// Sends the delayed packets first, because the last one reports the disconnect to the server.
    void Close() override;
    void Send(PooledOutStream packet) override { Pass({std::move(packet), std::nullopt}); }
    void Receive(std::vector<ReceivedPacket>& buffer) override;
    void PrepareDisconnect() override { transport_->PrepareDisconnect(); }

    /// Sends the held packets, the oldest first, even if HoldOutgoingPackets is still set.
    void ReleaseAllHeldOutgoingPackets();

protected:
    struct Destination {
        IPEndpoint endpoint;
        SessionID session;
    };
    struct OutgoingPacket {
        PooledOutStream stream;
        std::optional<Destination> to;  ///< set only for packets from SendTo
    };
    void Pass(OutgoingPacket packet);
    virtual void Forward(OutgoingPacket packet) { transport_->Send(std::move(packet.stream)); }

private:
    template <class Packet>
    struct DelayedPacket {
        Packet Data;
        DateTime DeliveryTime;
    };
    std::function<void()> Route(OutgoingPacket packet);
    void ProcessDelayedOutgoingPackets(DateTime now);
    void Tamper(OutOctetStream& packet);
    void SendDuplicate(DateTime now);
    bool Happens(float rate);

    const std::shared_ptr<ITransport> transport_;
    const std::shared_ptr<Configuration> configuration_;
    const std::shared_ptr<const IDateTimeProvider> clock_;
    Subscription onOpen_, onError_;

    std::deque<OutgoingPacket> heldOutgoing_;
    std::deque<DelayedPacket<OutgoingPacket>> delayedOutgoing_;
    std::deque<DelayedPacket<ReceivedPacket>> delayedIncoming_;
    std::vector<uint8_t> lastSent_;  ///< stored only while packets are duplicated
    DateTime lastDuplicateSendTime_;
    std::shared_ptr<Pool<OutOctetStream>> duplicates_;
};

/// Does the same for a server's transport, but neither damages nor duplicates packets from SendTo.
class ListenTransportConditioner final : public TransportConditioner, public IListenTransport {
public:
    template <class Transport, class... Args>
    explicit ListenTransportConditioner(const std::shared_ptr<Transport>& transport, Args&&... args)
        : TransportConditioner(transport, std::forward<Args>(args)...), listener_(transport) {}

    void Listen(const EndpointData& endpoint, const ConnectionSettings& settings) override {
        listener_->Listen(endpoint, settings);
    }
    void SendTo(PooledOutStream packet, const IPEndpoint& to, SessionID session) override {
        Pass({std::move(packet), Destination{to, session}});
    }

private:
    void Forward(OutgoingPacket packet) override;
    const std::shared_ptr<IListenTransport> listener_;
};

}  // namespace tessary
