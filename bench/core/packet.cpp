/*
 * Drives both ends of a connection from one thread and compares that with two simpler ways of
 * moving the data. ConnectedClients joins two full clients through DirectTransport and lets them
 * share a clock that moves by hand; each Exchange advances it, gives the entities new values and
 * runs the sender before the receiver. The set-up has to connect first, then create the entities,
 * let them arrive and clear the counters, so that the timed loop sees changes alone. The
 * benchmarks also count what arrived and report an error if something is missing.
 */
#include <array>

#include "bench/support.h"
#include "core/client_core.h"
#include "local/harness/simulated_connections.h"
#include "schema/registry.h"
#include "wire/outgoing_packets.h"
#include "wire/transports/udp_transport.h"

#ifdef TESSARY_HAS_ENET
#include <enet/enet.h>
#endif

/// The cost of a packet of changes at both ends of a connection, over real sockets. In an iteration, one end changes
/// the position and rotation of 20 entities and sends them, and the other end receives and acknowledges them. One
/// baseline exchanges as many datagrams with only the system calls. The other one, which needs ENet, sends the same
/// values in one reliable message for each entity.
namespace tessary {
namespace {

constexpr size_t entityCount = 20;
constexpr auto position = FindField<Vector3>("WorldPosition", "value");
constexpr auto rotation = FindField<Quaternion>("WorldOrientation", "value");
// Port 0 leaves the choice to the system when a socket is bound.
const IPEndpoint loopback = *IPEndpoint::Parse("127.0.0.1", 0);

// The probe closes on return, which leaves the port to the transport that binds it next.
uint16_t FreePort() {
    Socket probe(Socket::Kind::Datagram, loopback);
    probe.Bind(loopback);
    return probe.LocalEndpoint().port;
}

/// Connects two clients directly. Each takes the other for the server, so the transport answers the connect request.
class DirectTransport final : public UdpTransport {
public:
    DirectTransport(uint16_t port, std::shared_ptr<ITrafficCounter> stats) : UdpTransport(std::move(stats), Logger()) {
        // The port is fixed beforehand, because the other client has to know where to send.
        SetLocalEndpoint({.address = loopback.address, .port = port});
    }
    void Receive(std::vector<ReceivedPacket>& buffer) override {
        // The exchange returns the old value, so the answer is made at the first call alone, and
        // it stands in the buffer ahead of what the socket delivers.
        if (!std::exchange(hasAnswered_, true)) {
            Ombry ombry{Logger()};
            const OutPacket answer = OutgoingPackets(ombry).Create(*outPool_, 0, ConnectResponse{ClientID(1), 20});
            PooledInStream stream = inPool_->Rent();
            // The answer is written to an outgoing stream but has to arrive in an incoming one, so
            // its octets are copied over.
            stream->ResetAndWrite(answer.Stream->Written());
            buffer.push_back({std::move(stream), loopback});
        }
        UdpTransport::Receive(buffer);
    }

private:
    const std::shared_ptr<Pool<InOctetStream>> inPool_ = MakeReceivePool();
    const std::shared_ptr<Pool<OutOctetStream>> outPool_ =
        Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(64); }).Build();
    bool hasAnswered_ = false;
};

struct DirectTransportFactory final : ITransportFactory {
    explicit DirectTransportFactory(uint16_t port) : port(port) {}
    // The port given to the factory decides; the first argument is not used.
    std::shared_ptr<ITransport> Create(uint16_t, std::shared_ptr<ITrafficCounter> stats, const Logger&) override {
        return std::make_shared<DirectTransport>(port, std::move(stats));
    }
    uint16_t port;
};

class ConnectedClients {
public:
    ConnectedClients() {
        // Both are found before either client connects, as each needs its own port and the
        // other's.
        const uint16_t ports[] = {FreePort(), FreePort()};
        sender_ = Connect(ports[0], ports[1]);
        receiver_ = Connect(ports[1], ports[0]);
        updated_ = receiver_->OnEntityUpdated.Subscribe([this](Entity, IncomingEntityUpdate&) { ++updateCount; });
        // There are no entities yet, so this round just lets both clients receive their answers to
        // the connect request.
        Exchange();
        for (size_t i = 0; i < entityCount; ++i) entities_.push_back(sender_->CreateEntity(Move()));
        // Lets the creations arrive and the connection settle. The two lines after the loop then
        // drop the updates and octets counted so far.
        for (int i = 0; i < 100; ++i) Exchange();
        updateCount = 0;
        TakeOctets();
    }

    /// Runs one send slot of both clients. It is not inlined, so that a profiler can count its instructions alone.
    [[gnu::noinline]] void Exchange() {
        // The clients see no other clock, so without this step no time would pass for them.
        clock_->now += std::chrono::milliseconds(50);
        for (const Entity entity : entities_) sender_->UpdateComponents(entity, Move());
        // The sender goes first, so the receiver gets the packet in the same call. The receiver's
        // acknowledgement waits in the socket until the sender's turn in the next call.
        Update(*sender_);
        Update(*receiver_);
    }
    /// Returns the octets that both ends have sent since the last call.
    int64_t TakeOctets() {
        for (const auto& client : {sender_, receiver_}) client->Stats().Flush(static_cast<int32_t>(steps_), 0);
        return sender_->Stats().FetchSimpleOutStats().OctetTotalSize +
               receiver_->Stats().FetchSimpleOutStats().OctetTotalSize;
    }
    int64_t updateCount = 0;

private:
    // The clock is shared by both clients, and each transport gets its own local port through its
    // factory.
    std::shared_ptr<ClientCore> Connect(uint16_t from, uint16_t to) {
        auto client = ClientCore::Create(Logger(), {.transportFactory = std::make_shared<DirectTransportFactory>(from),
                                                    .services = ServicesOn(clock_)});
        client->Connect({.host = "127.0.0.1", .port = to, .authToken = "token", .schemaId = "schema"});
        return client;
    }
    void Update(ClientCore& client) {
        // The time is set before anything is received or sent. Receiving comes before sending, so
        // that what is sent can already acknowledge what has just arrived.
        client.NetworkTime().Step(std::chrono::duration<double>(clock_->now - start_).count());
        client.UpdateReceiving();
        client.UpdateSending();
    }
    std::span<ComponentRecord> Move() {
        // Counts calls, not exchanges. With 20 entities, the first one gets 1 when it is created,
        // then 21, 41 and so on, so its position differs from the last one even where the count
        // wraps at 1000.
        const float step = static_cast<float>(++steps_ % 1000);
        const AbsoluteSimulationFrame frame = sender_->NetworkTime().ClientSimulationFrame();
        // Keeps the memory for the next records. The span returned is valid until the next call.
        records_.clear();
        records_.emplace_back(FindComponent("WorldPosition")).Set(position, {step, 0, step}, frame);
        records_.emplace_back(FindComponent("WorldOrientation")).Set(rotation, {1, 0, 0, 0}, frame);
        return records_;
    }

    const std::shared_ptr<SettableClock> clock_ = std::make_shared<SettableClock>();
    // Declared after the clock, which it reads when it is initialised.
    const DateTime start_ = clock_->now;
    std::shared_ptr<ClientCore> sender_, receiver_;
    // Declared after the clients, so it is destroyed before the receiver it belongs to.
    Subscription updated_;
    std::vector<Entity> entities_;
    std::vector<ComponentRecord> records_;
    int64_t steps_ = 0;
};

// The library divides the count by the iterations: 64,000 octets in 100 iterations show as 640.
benchmark::Counter PerIteration(int64_t count) {
    return {static_cast<double>(count), benchmark::Counter::kAvgIterations};
}

void SendPacketToPeer(benchmark::State& state) {
    ConnectedClients clients;
    // Taken before allocations are counted, since adding a counter allocates an entry. The
    // reference stays valid, as the counters are kept in a map.
    benchmark::Counter& octets = state.counters["octets"];
    AllocationCounter allocations(state);
    for (auto _ : state) clients.Exchange();
    octets = PerIteration(clients.TakeOctets());
    // Each exchange must bring one update per entity within the same call, so 50 iterations need
    // 1,000.
    if (clients.updateCount != state.iterations() * static_cast<int64_t>(entityCount))
        state.SkipWithError("Not all changes have arrived.");
}
BENCHMARK(SendPacketToPeer);

/// Exchanges the packet and its acknowledgement.
void BaselineSystemCalls(benchmark::State& state) {
    Socket ends[] = {Socket(Socket::Kind::Datagram, loopback), Socket(Socket::Kind::Datagram, loopback)};
    for (Socket& end : ends) end.Bind(loopback);
    // One buffer serves both ends, since each datagram is received before the next is sent. Just
    // its first 700 octets go out and 12 come back.
    std::array<uint8_t, 1280> packet{};
    const IPEndpoint addresses[] = {ends[0].LocalEndpoint(), ends[1].LocalEndpoint()};
    for (auto _ : state) {
        ends[0].SendTo(addresses[1], Octets(packet).first(700));
        ends[1].Receive(packet);
        ends[1].SendTo(addresses[0], Octets(packet).first(12));
        ends[0].Receive(packet);
    }
}
BENCHMARK(BaselineSystemCalls);

#ifdef TESSARY_HAS_ENET
// Sent as it lies in memory, with two octets of padding after the entity: 32 octets each, or 640
// for the 20 messages of an exchange.
struct Message {
    uint16_t entity;
    float position[3], rotation[4];
};

class ConnectedHosts {
public:
    ConnectedHosts() {
        enet_initialize();
        ENetAddress address{.host = ENET_HOST_ANY, .port = FreePort()};
        receiver_ = enet_host_create(&address, 1, 1, 0, 0);
        sender_ = enet_host_create(nullptr, 1, 1, 0, 0);
        // The port in the address stays; just the host changes, from any address to listen on to
        // the one to connect to.
        enet_address_set_host_ip(&address, "127.0.0.1");
        peer_ = enet_host_connect(sender_, &address, 1, 0);
        // The call above merely begins the handshake, so both hosts have to be served in turn
        // until it is complete.
        while (peer_->state != ENET_PEER_STATE_CONNECTED) {
            Receive(*receiver_);
            Receive(*sender_);
        }
    }
    ~ConnectedHosts() {
        // The hosts have to go before the library is shut down.
        enet_host_destroy(sender_);
        enet_host_destroy(receiver_);
        enet_deinitialize();
    }

    [[gnu::noinline]] void Exchange() {
        // Advances once for each exchange, so the 20 messages carry the same position.
        const float step = static_cast<float>(++steps_ % 1000);
        for (size_t i = 0; i < entityCount; ++i) {
            const Message message{static_cast<uint16_t>(i), {step, 0, step}, {1, 0, 0, 0}};
            // ENet copies the message into the packet, so the local variable may end with the
            // loop's turn.
            enet_peer_send(peer_, 0, enet_packet_create(&message, sizeof message, ENET_PACKET_FLAG_RELIABLE));
        }
        // The sender's messages leave here and the receiver takes them in the next line.
        // Acknowledgements are read at the next service of the sender.
        Receive(*sender_);
        Receive(*receiver_);
    }
    // Widened before adding, because ENet's totals have 32 bits. They run from the creation of the
    // hosts and so include the handshake.
    int64_t OctetCount() const { return int64_t{sender_->totalSentData} + receiver_->totalSentData; }
    int64_t messageCount = 0;

private:
    /// Also sends the messages that are waiting.
    void Receive(ENetHost& host) {
        // The timeout of 0 makes the call return at once, and the loop ends when no event is left.
        // Connection events are passed over; a received packet belongs to the caller, who has to
        // destroy it.
        for (ENetEvent event; enet_host_service(&host, &event, 0) > 0;) {
            if (event.type != ENET_EVENT_TYPE_RECEIVE) continue;
            ++messageCount;
            enet_packet_destroy(event.packet);
        }
    }

    ENetHost *sender_, *receiver_;
    ENetPeer* peer_;
    int64_t steps_ = 0;
};

void BaselineReliableMessages(benchmark::State& state) {
    ConnectedHosts hosts;
    for (auto _ : state) hosts.Exchange();
    state.counters["octets"] = PerIteration(hosts.OctetCount());
    // Holds if the messages of each exchange arrive within it: 20 for each iteration.
    if (hosts.messageCount != state.iterations() * static_cast<int64_t>(entityCount))
        state.SkipWithError("Not all messages have arrived.");
}
BENCHMARK(BaselineReliableMessages);
#endif

}  // namespace
}  // namespace tessary
