#pragma once

#include <functional>
#include <mutex>
#include <utility>
#include <vector>

#include "tests/support/transport_support.h"
#include "wire/transports/transport.h"

namespace tessary {

/// A transport without a network. It stores the sent packets and delivers those that the test supplies.
class FakeTransport final : public ITransport {
public:
    bool opensAtOnce = true;
    std::function<void()> onOpen;  ///< called instead of opening
    std::function<void()> onSend;
    std::vector<OctetList> sent;      ///< without the space for the transport's header
    std::vector<OctetList> arriving;  ///< returned by the next Receive
    std::function<void()> onReceive;
    TransportState state = TransportState::Closed;

    TransportState State() const override { return state; }
    bool IsReliable() const override { return false; }
    bool CanSend() const override { return state == TransportState::Open; }
    uint32_t HeaderSize() const override { return 4; }
    std::string Description() const override { return "Fake"; }

    void Open(const EndpointData&, const ConnectionSettings&) override {
        if (onOpen) return onOpen();
        state = TransportState::Opening;
        if (opensAtOnce) FinishOpening();
    }
    void FinishOpening() {
        state = TransportState::Open;
        OnOpen.Raise();
    }
    void Close() override { state = TransportState::Closed; }
    void Send(PooledOutStream packet) override {
        EXPECT_EQ(state, TransportState::Open);
        if (onSend) onSend();
        const Octets octets = packet->Written().subspan(HeaderSize());
        const std::lock_guard guard(sendLock_);  // the keep-alive sends from its own thread
        sent.emplace_back(octets.begin(), octets.end());
    }
    void Receive(std::vector<ReceivedPacket>& buffer) override {
        if (onReceive) onReceive();
        for (const OctetList& octets : std::exchange(arriving, {})) {
            PooledInStream stream = pool_->Rent();
            stream->ResetAndWrite(octets);
            buffer.push_back({std::move(stream), loopback});
        }
    }

private:
    std::mutex sendLock_;
    const std::shared_ptr<Pool<InOctetStream>> pool_ =
        Pool<InOctetStream>::Builder([] { return std::make_unique<InOctetStream>(0); }).Prefill(1).Build();
};

/// A factory that gives each connection attempt the transport that the test creates.
struct MadeTransports final : ITransportFactory {
    explicit MadeTransports(std::function<std::shared_ptr<ITransport>()> make) : make(std::move(make)) {}
    std::shared_ptr<ITransport> Create(uint16_t, std::shared_ptr<ITrafficCounter>, const Logger&) override {
        return make();
    }
    std::function<std::shared_ptr<ITransport>()> make;
};

/// Returns a factory for transports that never open, as if the machine did not respond.
inline std::shared_ptr<ITransportFactory> MakeUnopenedTransports() {
    return std::make_shared<MadeTransports>([] {
        const auto transport = std::make_shared<FakeTransport>();
        transport->opensAtOnce = false;
        return transport;
    });
}

}  // namespace tessary
