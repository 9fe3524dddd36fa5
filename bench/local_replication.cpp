#include <malloc.h>

#include "bench/support.h"
#include "core/client_core.h"
#include "foundation/net/local_token.h"
#include "local/harness/simulated_connections.h"
#include "local/replication/server.h"
#include "schema/registry.h"
#include "wire/transports/transport_factory.h"

/// A world of clients with moving entities over real sockets. An iteration is a tenth of a second of that world, in a
/// time of its own, and only the server's part of it is timed: it looks for work every 2 ms, as the program does.
/// "core" is the share of a core that the server takes; "octets" go to each client in a second; "memory" is what the
/// server holds; "late" is how many milliseconds ago the positions were sent that a client has, on average.
namespace tessary::local {
namespace {

constexpr int clientCount = 50, entityCount = 20;
constexpr auto position = FindField<Vector3>("WorldPosition", "value");
constexpr auto orientation = FindField<Quaternion>("WorldOrientation", "value");
constexpr auto queryCenter = FindField<Vector3>("WorldPositionQuery", "position");
constexpr auto queryRadius = FindField<float>("WorldPositionQuery", "radius");
constexpr std::string_view secret = "secret of the benchmark";

struct Client {
    std::shared_ptr<ClientCore> core;
    std::vector<Entity> entities;
};

class World {
public:
    World(int clients, int entitiesOfEach, ServerSettings settings = {}) {
        settings.secret = secret;
        TrackMemory([&] { server_ = std::make_unique<Server>(settings, Logger(), clock_); });
        for (int i = 0; i < clients; ++i) AddClient();
        Run(std::chrono::seconds(3));
        for (Client& client : clients_) {
            for (int i = 0; i < entitiesOfEach; ++i) client.entities.push_back(client.core->CreateEntity(Move()));
        }
        Run(std::chrono::seconds(10));  // until every client has every entity
        serverTime = {};
        isWarm_ = true;
        witness_ =
            clients_.front().core->OnEntityUpdated.Subscribe([this](Entity entity, IncomingEntityUpdate& update) {
                if (const auto moved = update.Components.TryGet(position)) seen_[entity] = moved->x;
            });
    }

    /// The server's time until one more client has everything.
    std::chrono::duration<double> Join() {
        serverTime = {};
        AddClient();
        bool isSynced = false;
        const Subscription synced = clients_.back().core->OnCommand.Subscribe(
            [&](const CommandRecord&, MessageTarget, Entity) { isSynced = true; });
        while (!isSynced) Run(std::chrono::milliseconds(16));
        const auto time = serverTime;
        clients_.back().core->Disconnect();
        clients_.pop_back();
        Run(std::chrono::milliseconds(16));
        return time;
    }
    /// Entities that do not move.
    void AddScenery(int count) {
        for (int i = 0; i < count; ++i) {
            clients_.front().core->CreateEntity(Move());
            if (i % 8 == 0) Run(std::chrono::milliseconds(16));
        }
        Run(std::chrono::seconds(3));
    }

    /// Gives each client a live query of a place where nothing is.
    void LimitQueries() {
        for (const Client& client : clients_) {
            ComponentRecord query(FindComponent("WorldPositionQuery"));
            query.Set(queryCenter, {-1000, 0, 0}, 0);
            query.Set(queryRadius, 10, 0);
            client.core->CreateEntity({&query, 1});
        }
        Run(std::chrono::seconds(1));
    }

    /// The clients work every 16 ms.
    void Run(TimeSpan span) {
        for (const DateTime end = clock_->now + span; clock_->now < end;) {
            for (int look = 0; look < 8; ++look) {
                clock_->now += std::chrono::milliseconds(2);
                TrackMemory([&] {
                    const auto start = std::chrono::steady_clock::now();
                    server_->Update();
                    serverTime += std::chrono::steady_clock::now() - start;
                });
            }
            for (Client& client : clients_) {
                client.core->NetworkTime().Step(Seconds());
                client.core->UpdateReceiving();
                for (const Entity entity : client.entities) client.core->UpdateComponents(entity, Move());
                client.core->UpdateSending();
                client.core->Stats().Flush(++frame_, 0.016);
                octets += client.core->Stats().FetchSimpleInStats().OctetTotalSize;
            }
        }
    }

    /// The average age of the positions that the first client has.
    std::chrono::duration<double> Lateness() const {
        double sum = 0;
        for (const auto& [entity, time] : seen_) sum += Seconds() - time;
        return std::chrono::duration<double>(sum / static_cast<double>(std::max<size_t>(seen_.Count(), 1)));
    }

    std::chrono::steady_clock::duration serverTime{};
    int64_t octets = 0;
    int64_t memory = 0;

private:
    void AddClient() {
        clients_.push_back({ClientCore::Create(
            Logger(),
            {.transportFactory = std::make_shared<DefaultTransportFactory>(TransportType::UDPOnly,
                                                                           TransportConfiguration::Default, clock_),
             .services = ServicesOn(clock_),
             .makeLocalToken = [](ConnectionType type) { return AuthToken::ForLocalDevelopment(type, secret); }})});
        EndpointData endpoint;
        endpoint.host = "127.0.0.1";
        endpoint.port = server_->UdpPort();
        endpoint.region = EndpointData::LocalRegion;
        clients_.back().core->Connect(endpoint);
    }
    double Seconds() const { return std::chrono::duration<double>(clock_->now - start_).count(); }
    /// A step of a walker, as records that the client takes over. The position tells the time.
    std::span<ComponentRecord> Move() {
        const auto step = static_cast<float>(Seconds());
        const AbsoluteSimulationFrame frame = clients_.front().core->NetworkTime().ClientSimulationFrame();
        records_.clear();
        records_.emplace_back(FindComponent("WorldPosition")).Set(position, {step, 0, step}, frame);
        records_.emplace_back(FindComponent("WorldOrientation")).Set(orientation, {1, 0, step, 0}, frame);
        return records_;
    }
    template <class Action>
    void TrackMemory(Action action) {
        if (isWarm_) return action();  // counting walks the heap, which would empty the caches
        const auto before = mallinfo2();
        action();
        const auto after = mallinfo2();
        memory +=
            static_cast<int64_t>(after.uordblks + after.hblkhd) - static_cast<int64_t>(before.uordblks + before.hblkhd);
    }

    std::shared_ptr<SettableClock> clock_ = std::make_shared<SettableClock>();
    const DateTime start_ = clock_->now;
    std::unique_ptr<Server> server_;
    std::vector<Client> clients_;
    std::vector<ComponentRecord> records_;
    EntityMap<double> seen_;  // by the first client
    Subscription witness_;
    int32_t frame_ = 0;
    bool isWarm_ = false;
};

void Measure(benchmark::State& state, World& world, int clients) {
    world.octets = 0;
    constexpr auto span = std::chrono::milliseconds(96);
    std::chrono::duration<double> server{}, simulated{}, lateness{};
    for (auto _ : state) {
        world.serverTime = {};
        world.Run(span);
        server += world.serverTime;
        simulated += span;
        lateness += world.Lateness();
        state.SetIterationTime(std::chrono::duration<double>(world.serverTime).count());
    }
    state.counters["core"] = server / simulated;
    state.counters["octets"] = static_cast<double>(world.octets) / clients / simulated.count();
    state.counters["memory"] = static_cast<double>(world.memory);
    state.counters["late"] = 1000 * lateness.count() / static_cast<double>(state.iterations());
}

/// Each client gets 20 packets per second.
void ServerWithFiftyClients(benchmark::State& state) {
    World world(clientCount, entityCount, {.maxExtraFrequency = 0});
    Measure(state, world, clientCount);
}
BENCHMARK(ServerWithFiftyClients)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Players with a trainer and a companion each, without extra packets and with them.
void Crowd(benchmark::State& state) {
    const auto players = static_cast<int>(state.range(0));
    World world(players, 2, {.maxExtraFrequency = static_cast<uint8_t>(state.range(1))});
    Measure(state, world, players);
}
BENCHMARK(Crowd)
    ->ArgNames({"players", "extra"})
    ->ArgsProduct({{8, 30, 100, 200}, {0, 100}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

/// Players who move ten entities each. The clients here share the server's pools, because they are on its thread.
void HundredPlayersWithThousandEntities(benchmark::State& state) {
    World world(100, 10);
    Measure(state, world, 100);
}
BENCHMARK(HundredPlayersWithThousandEntities)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Players whose queries reach none of the resting entities, which the server compares with them for each packet.
void FarScenery(benchmark::State& state) {
    World world(clientCount, 0);
    world.LimitQueries();
    world.AddScenery(static_cast<int>(state.range()));
    Measure(state, world, clientCount);
}
BENCHMARK(FarScenery)->Arg(0)->Arg(4000)->UseManualTime()->Unit(benchmark::kMillisecond);

/// "entity" is the server's time for each entity that the newcomer is sent: it stays the same as the room grows.
void JoinARoom(benchmark::State& state) {
    World world(1, 0);
    world.AddScenery(static_cast<int>(state.range()));
    std::chrono::duration<double> total{};
    for (auto _ : state) {
        const auto time = world.Join();
        total += time;
        state.SetIterationTime(time.count());
    }
    state.counters["entity"] = total.count() / static_cast<double>(state.iterations() * state.range());
}
BENCHMARK(JoinARoom)->Arg(1000)->Arg(10'000)->Iterations(5)->UseManualTime()->Unit(benchmark::kMillisecond);

/// The same datagrams with nothing but the system's calls.
void BaselineDatagrams(benchmark::State& state) {
    const IPEndpoint local = *IPEndpoint::Parse("127.0.0.1", 0);
    Socket server(Socket::Kind::Datagram, local), client(Socket::Kind::Datagram, local);
    server.Bind(local);
    client.Bind(local);
    const IPEndpoint to = client.LocalEndpoint(), back = server.LocalEndpoint();
    std::array<uint8_t, 1280> packet{};
    for (auto _ : state) {
        std::chrono::steady_clock::duration time{};
        for (int i = 0; i < clientCount * 2; ++i) {
            client.SendTo(back, packet);
            const auto start = std::chrono::steady_clock::now();
            server.Receive(packet);
            server.SendTo(to, packet);
            time += std::chrono::steady_clock::now() - start;
            client.Receive(packet);
        }
        state.SetIterationTime(std::chrono::duration<double>(time).count());
    }
}
BENCHMARK(BaselineDatagrams)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessary::local
