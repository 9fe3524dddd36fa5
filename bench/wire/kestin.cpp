/*
 * Times one round trip of a reliable packet through a Kestin client and, beside it, two plain
 * copies of the same size. The client's transport is a peer in the same process: its Send reads
 * the packet, lets its own Ombry note it and prepares an answer, and its Receive hands that answer
 * back. Send therefore has to come before Receive in each round. The delivery reports that reach
 * the client are counted, and the count decides at the end whether the run is valid.
 */
#include <cstring>

#include "bench/support.h"
#include "wire/kestin.h"
#include "wire/ombry.h"

/// What the connection adds to a packet: one that goes out and its acknowledgement, which brings a packet in. The
/// baseline only copies the same octets, out and in.
namespace tessary {
namespace {

constexpr size_t payloadSize = 1200;

/// A server without a network, which answers each packet with one of its own.
class AnsweringTransport final : public ITransport {
public:
    TransportState State() const override { return TransportState::Open; }
    bool IsReliable() const override { return false; }
    bool CanSend() const override { return true; }
    uint32_t HeaderSize() const override { return 4; }
    std::string Description() const override { return "Answering"; }
    void Open(const EndpointData&, const ConnectionSettings&) override { OnOpen.Raise(); }
    void Close() override {}

    void Send(PooledOutStream packet) override {
        // The first four octets are the room that HeaderSize reserves for a transport, so the
        // Ombry header begins behind them. The answer is written without such a gap.
        InOctetStream stream(packet->Written().subspan(HeaderSize()));
        OmbryHeader header;
        DeliveryReports reports;
        server_.ReadHeader(stream, header, reports);
        answer_.Reset();
        // An unreliable packet is taken for the request to connect. Its answer is the only one
        // that carries a message.
        if (!header.isReliable) {
            server_.WriteHeader(answer_, false);
            KestinHeader{Mode::OobMode}.Serialize(answer_);
            SerializeOobMessage(answer_, ConnectResponse{ClientID(1), 20, 1, 1280});
            server_.Connected = true;
            return;
        }
        server_.OnPacketSent(server_.WriteHeader(answer_, true).packetId, true);
        KestinHeader{Mode::NormalMode}.Serialize(answer_);
        // Skips over the payload instead of writing it, so its octets are whatever the buffer
        // holds. Of the 1280 octets, 80 remain for the two headers.
        answer_.Seek(answer_.Position() + payloadSize);
    }
    // Copies the latest answer without marking it as taken: a second call without a Send between
    // them would bring the same packet again.
    void Receive(std::vector<ReceivedPacket>& buffer) override {
        PooledInStream stream = pool_->Rent();
        stream->ResetAndWrite(answer_.Written());
        buffer.push_back({std::move(stream), {}});
    }

private:
    Ombry server_{Logger()};
    OutOctetStream answer_{1280};
    const std::shared_ptr<Pool<InOctetStream>> pool_ = MakeReceivePool();
};

void SendAndReceive(benchmark::State& state) {
    KestinServices services = KestinServices::Default();
    services.KeepAliveProvider = [] { return false; };
    services.TransportFactory = [](const Logger&) { return std::make_shared<AnsweringTransport>(); };
    Kestin client{Logger(), services};
    int64_t delivered = 0;
    const Subscription onDelivery =
        client.OnDeliveryInfo.Subscribe([&](const DeliveryInfo& info) { delivered += info.WasDelivered; });
    std::vector<InPacket> packets;
    client.Connect({}, ConnectionType::Client);
    client.Receive(packets);

    const std::vector<uint8_t> payload(payloadSize);
    const auto exchange = [&] {
        OutPacket packet = client.CreatePacket(true);
        packet.Stream->WriteOctets(payload);
        client.Send(std::move(packet));
        packets.clear();
        client.Receive(packets);
    };
    // These rounds run before the allocation counter exists, so what the first packets allocate is
    // not counted.
    for (int i = 0; i < 100; ++i) exchange();
    {
        AllocationCounter allocations(state);
        for (auto _ : state) exchange();
    }
    // Each round must bring exactly one report of a delivery, the first hundred included: 5000
    // iterations need 5100.
    if (delivered != state.iterations() + 100) state.SkipWithError("packets were lost");
}
BENCHMARK(SendAndReceive);

// Copies 1200 octets twice per iteration, which is the payload that one exchange moves out and in.
void BaselineCopy(benchmark::State& state) {
    const std::vector<uint8_t> payload(payloadSize);
    std::vector<uint8_t> out(payloadSize), in(payloadSize);
    for (auto _ : state) {
        std::memcpy(out.data(), payload.data(), payloadSize);
        benchmark::ClobberMemory();
        std::memcpy(in.data(), out.data(), payloadSize);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(BaselineCopy);

}  // namespace
}  // namespace tessary
