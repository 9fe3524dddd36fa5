/*
 * Plays a whole session in one process: each frame of RunUntil advances the simulated clock, then
 * the server, then the clients that are not frozen. Clients get their transports from a
 * ConditionedNetwork, whose links hold received packets back by the same clock. What a core
 * reports about an entity's components, and what the client itself creates or updates, passes
 * through Learn into the client's entities. TestClient::World turns these into a text that does
 * not depend on the client, and Agree compares the texts.
 */
#include "tests/support/world.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <map>
#include <random>

#include "foundation/net/local_token.h"
#include "foundation/tasks/main_thread.h"
#include "local/harness/simulated_connections.h"
#include "local/replication/server.h"
#include "wire/transports/transport_conditioner.h"
#include "wire/transports/transport_factory.h"
#include "wire/transports/udp_transport.h"

namespace tessary::local {
namespace {

/// Returns a separate address for each client. A server may still send to a client that no longer exists, while the
/// system gives its port to another client, of this test or of a parallel one. With its own address, the new client
/// does not receive these packets.
IPEndpoint RandomLoopbackAddress() {
    static std::random_device random;
    const uint32_t host = random();
    return {.address = {127, static_cast<uint8_t>(1 + host % 254), static_cast<uint8_t>(host >> 8),
                        static_cast<uint8_t>(host >> 16)}};
}

/// Also simulates a limited capacity and jitter: received packets wait for each other.
class NarrowLink final : public TransportConditioner {
public:
    NarrowLink(std::shared_ptr<ITransport> transport, std::shared_ptr<Configuration> configuration,
               std::shared_ptr<const LinkCapacity> capacity, std::shared_ptr<const IDateTimeProvider> clock)
        : TransportConditioner(std::move(transport), std::move(configuration), clock),
          capacity_(std::move(capacity)),
          clock_(std::move(clock)) {}

    void Receive(std::vector<ReceivedPacket>& buffer) override {
        const auto self = weak_from_this().lock();  // because a handler may release this transport
        std::vector<ReceivedPacket> arrived;
        TransportConditioner::Receive(arrived);
        const DateTime now = clock_->UtcNow();
        for (ReceivedPacket& packet : arrived) Carry(std::move(packet), now);
        // Arrival times never decrease along the queue, so the first packet that is not yet due
        // ends the loop.
        for (; !waiting_.empty() && waiting_.front().arrival <= now; waiting_.pop_front())
            buffer.push_back(std::move(waiting_.front().packet));
    }

private:
    struct Waiting {
        ReceivedPacket packet;
        DateTime arrival;
    };

    // Queues a packet behind those that the link still carries, or drops it. With 1000 octets per
    // second and a queue of 500, take three packets of 400 octets that come at once. The first
    // occupies the link for 0.4 s. The second finds 400 octets waiting and passes, so the link is
    // busy for 0.8 s. The third finds 800 and is dropped.
    void Carry(ReceivedPacket packet, DateTime now) {
        // An idle link saves up no capacity: a time in the past moves up to now.
        isFreeAt_ = std::max(isFreeAt_, now);
        if (const double rate = capacity_->octetsPerSecond; rate > 0) {
            const std::chrono::duration<double> queueing = isFreeAt_ - now;
            // A dropped packet returns before isFreeAt_ grows, so it takes no capacity from later
            // ones.
            if (queueing.count() * rate > static_cast<double>(capacity_->queue)) return;
            const std::chrono::duration<double> duration(packet.stream->Length() / rate);
            isFreeAt_ += std::chrono::duration_cast<TimeSpan>(duration);
        }
        const std::chrono::duration<double> lateness(std::uniform_real_distribution<>(0, capacity_->jitter)(random_));
        const DateTime arrival = isFreeAt_ + std::chrono::duration_cast<TimeSpan>(lateness);
        // Jitter may delay a packet but not reorder it: it arrives no earlier than the one before
        // it.
        waiting_.push_back(
            {std::move(packet), waiting_.empty() ? arrival : std::max(arrival, waiting_.back().arrival)});
    }

    const std::shared_ptr<const LinkCapacity> capacity_;
    const std::shared_ptr<const IDateTimeProvider> clock_;
    std::deque<Waiting> waiting_;
    // Has the default seed, so every link draws the same jitter sequence in every run. Seed does
    // not affect it.
    std::minstd_rand random_;
    DateTime isFreeAt_;
};

class ConditionedNetwork final : public TestNetwork {
public:
    // inner_ must stay declared before clock_, because it copies the pointer that the initializer
    // of clock_ then moves away.
    ConditionedNetwork(TransportType type, std::shared_ptr<SettableClock> clock)
        : inner_(type, {}, clock), clock_(std::move(clock)) {}
    std::shared_ptr<ITransport> Create(uint16_t mtu, std::shared_ptr<ITrafficCounter> stats,
                                       const Logger& logger) override {
        const std::shared_ptr<ITransport> transport = inner_.Create(mtu, std::move(stats), logger);
        if (auto* udp = dynamic_cast<UdpTransport*>(transport.get())) udp->SetLocalEndpoint(RandomLoopbackAddress());
        return std::make_shared<NarrowLink>(transport, settings_, capacity_, clock_);
    }
    void Seed(uint64_t seed) override {
        settings_->Change([&](auto& settings) { settings.Random = std::make_shared<SystemRandom>(seed); });
    }
    void Lose(float rate, float delaySeconds) override {
        settings_->Change([&](auto& settings) { settings.Conditions = {delaySeconds, rate, delaySeconds, rate}; });
    }
    // Writes into the object that the links share and read for each packet, so existing
    // connections change too.
    void Narrow(const LinkCapacity& capacity) override { *capacity_ = capacity; }

private:
    DefaultTransportFactory inner_;
    std::shared_ptr<SettableClock> clock_;
    std::shared_ptr<LinkCapacity> capacity_ = std::make_shared<LinkCapacity>();
    std::shared_ptr<TransportConditioner::Configuration> settings_ =
        std::make_shared<TransportConditioner::Configuration>();
};

}  // namespace

Entity TestClient::CreateFrom(std::vector<ComponentRecord> records) {
    ComponentChanges copy;
    // Copied before the core gets the records, so Learn sees the values as the caller gave them.
    for (const ComponentRecord& record : records) copy.Update(record);
    const Entity entity = core->CreateEntity(records);
    Learn(entity, copy);
    return entity;
}

Entity TestClient::Create(int32_t value) { return Create(Component(position, {1, 2, 3}), Component(number, value)); }

void TestClient::Update(Entity entity, ComponentRecord record) {
    ComponentChanges copy;
    copy.Update(record);
    core->UpdateComponents(entity, {&record, 1});
    Learn(entity, copy);
}

void TestClient::Remove(Entity entity, uint32_t componentType) {
    core->RemoveComponents(entity, {&componentType, 1});
    entities[entity].components.Drop(componentType);
}

void TestClient::Destroy(Entity entity) {
    core->DestroyEntity(entity);
    entities.Remove(entity);
}

// Searches all known entities and returns the first match. Numbers should not be negative, because
// NumberOf returns -1 both for an unknown entity and for one without a number.
Entity TestClient::Find(int32_t value) {
    for (const auto& [entity, known] : entities)
        if (NumberOf(entity) == value) return entity;
    return Entity::InvalidRelative;
}

int32_t TestClient::NumberOf(Entity entity) const {
    const Known* known = entities.Find(entity);
    const ComponentRecord* record = known ? known->components.Find(number.type->id) : nullptr;
    return record ? record->Get(number) : -1;
}

bool TestClient::Has(std::string_view event) const { return std::ranges::find(events, event) != events.end(); }

size_t TestClient::ConnectionCount() const {
    return static_cast<size_t>(std::ranges::count_if(
        entities, [](const auto& entry) { return entry.value.components.Contains(FindComponent("Connection").id); }));
}

// Writes a line such as "7 at 10 20 -30 under 5" for entity 7 at (1, 2.04, -3) relative to its
// parent 5. Rounding to tenths hides small differences in precision between clients. Entities
// without a number are left out, and a parent that this client does not know appears as -1.
std::string TestClient::World() const {
    std::vector<std::string> lines;
    for (const auto& [entity, known] : entities) {
        if (NumberOf(entity) < 0) continue;
        const ComponentRecord* link = known.components.Find(parent.type->id);
        const auto round = [](double x) { return std::llround(x * 10); };
        lines.push_back(Format("{0} at {1} {2} {3}{4}{5}\n", NumberOf(entity), round(known.place.x),
                               round(known.place.y), round(known.place.z),
                               link ? Format(" under {0}", NumberOf(link->Get(parent))) : "",
                               known.isOrphan ? " orphan" : ""));
    }
    // The order of the map depends on the client's own ids, so the lines need an order of their
    // own.
    std::ranges::sort(lines);
    std::string text;
    for (const std::string& line : lines) text += line;
    return text;
}

// Needs the core, and has to run before Connect, or the first events are missed.
void TestClient::Listen() {
    const auto learn = [this](Entity entity, IncomingEntityUpdate& update) {
        Learn(entity, update.Components);
        entities[entity].isOrphan = update.Meta.IsOrphan;
    };
    subscriptions_.Listen(core->OnConnected, [this](ClientID) { events.push_back("connected"); });
    subscriptions_.Listen(core->OnDisconnected,
                          [this](ConnectionCloseReason reason) { events.push_back("disconnected " + ToText(reason)); });
    subscriptions_.Listen(core->OnConnectionError, [this](const ConnectionException& error) {
        const auto* denied = dynamic_cast<const ConnectionDeniedException*>(&error);
        events.push_back(denied ? "denied " + ToText(denied->CloseReason()) : "error " + error.Message());
    });
    subscriptions_.Listen(core->OnEntityCreated, learn);
    subscriptions_.Listen(core->OnEntityUpdated, learn);
    subscriptions_.Listen(core->OnEntityDestroyed, [this](Entity entity, DestroyReason reason) {
        // An ordinary destruction by a client leaves no event, but the entity is removed in any
        // case.
        if (reason != DestroyReason::ClientDestroy) events.push_back("destroyed " + ToText(reason));
        entities.Remove(entity);
    });
    subscriptions_.Listen(core->OnAuthorityRequested, [this](const AuthorityRequest& request) {
        events.push_back(Format("{0} requests {1}", request.RequesterID, NumberOf(request.EntityID)));
        if (onRequest) onRequest(request);
    });
    subscriptions_.Listen(core->OnAuthorityRequestRejected,
                          [this](const AuthorityRequestRejection&) { events.push_back("rejected"); });
    subscriptions_.Listen(core->OnAuthorityChange, [this](const AuthorityChange& change) {
        events.push_back(Format("{0} of {1}", change.NewAuthorityType, NumberOf(change.EntityID)));
    });
    subscriptions_.Listen(core->OnCommand, [this](const CommandRecord& command, MessageTarget, Entity) {
        // A GenericCommand, as Say makes it, is recorded by its text, and another command by the
        // name of its type.
        const bool isText = &command.Type() == &FindCommand("GenericCommand");
        events.push_back(isText ? std::string(command.Get(commandName)) : std::string(command.Type().name));
    });
}

// Merges changes into what is known of the entity. Removals come first, so a component that is
// both removed and updated stays, with its new value. Without a position among the changes, the
// place remains as it was.
void TestClient::Learn(Entity entity, const ComponentChanges& changes) {
    Known& known = entities[entity];
    for (const uint32_t type : changes.Destroys()) known.components.Drop(type);
    for (const ComponentRecord& record : changes.Updates()) known.components.Update(record);
    const auto moved = changes.TryGet(position);
    if (!moved) return;
    const Vector3 value = *moved + changes.FloatingOriginDelta;
    const ComponentRecord* link = known.components.Find(parent.type->id);
    const bool isChild = link && link->Get(parent).IsValid();
    // The parent is read after the merge, so one that arrives together with the position already
    // counts. A child keeps its relative position. For others the client's origin is added: (1, 2,
    // 3) with the origin at (1000, 0, 0) and no delta becomes (1001, 2, 3).
    known.place = isChild ? Vector3d(*moved) : Vector3d(value) + core->GetFloatingOrigin();
}

World::World(ServerSettings given) : settings(std::move(given)) {
    // Overwrites a secret from the caller, because AddClient makes its tokens with this one.
    settings.secret = secret;
    server = std::make_unique<Server>(settings, Log::GetLogger("Test"), clock);
}

// Defined here because the header only declares Server, and deleting it needs the complete type.
World::~World() = default;

EndpointData World::Endpoint() const {
    EndpointData endpoint;
    endpoint.host = "127.0.0.1";
    endpoint.port = server->UdpPort();
    endpoint.region = EndpointData::LocalRegion;
    return endpoint;
}

void World::RestartServer() {
    // The port must be read while the old server exists, and that server must be gone before the
    // new one can take the port.
    settings.udpPort = server->UdpPort();
    server.reset();
    server = std::make_unique<Server>(settings, Log::GetLogger("Test"), clock);
}

std::shared_ptr<TestNetwork> World::MakeNetwork(TransportType transport) const {
    return std::make_shared<ConditionedNetwork>(transport, clock);
}

// Creates a client that listens but is not connected yet. The reference stays valid when more
// clients join, because the vector holds pointers.
TestClient& World::AddClient(TransportType transport) {
    clients.push_back(std::make_unique<TestClient>());
    TestClient& client = *clients.back();
    client.network = MakeNetwork(transport);
    const auto makeToken = [](ConnectionType type) { return AuthToken::ForLocalDevelopment(type, secret); };
    client.core = ClientCore::Create(Log::GetLogger("Client"), {.definition = settings.definition,
                                                                .transportFactory = client.network,
                                                                .services = ServicesOn(clock),
                                                                .makeLocalToken = makeToken});
    client.Listen();
    return client;
}

TestClient& World::Join(TransportType transport) {
    TestClient& client = AddClient(transport);
    client.core->Connect(Endpoint());
    if (!RunUntil([&] { return client.core->IsConnected(); })) throw Exception("A client cannot join.");
    return client;
}

// Seconds are simulated, without sleeping: 10 seconds are 600 frames of 16.667 ms. The condition
// is checked before each frame and once after the last, so with 0 seconds it is checked without
// running anything.
bool World::RunUntil(const std::function<bool()>& condition, double seconds) {
    for (int frame = 0; frame < seconds * 60; ++frame) {
        if (condition()) return true;
        clock->now += std::chrono::microseconds(16'667);
        server->Update();
        MainThreadQueue::Instance().Drain();
        for (const auto& client : clients) {
            // A frozen client neither receives nor sends while the clock goes on. Once it thaws,
            // its network time jumps to the present, because it is counted from start_.
            if (client->isFrozen) continue;
            client->core->NetworkTime().Step(std::chrono::duration<double>(clock->now - start_).count());
            client->core->UpdateReceiving();
            client->core->UpdateSending();
        }
    }
    return condition();
}

void World::Run(double seconds) {
    RunUntil([] { return false; }, seconds);
}

// Needs at least one client. The first one is the reference for the others, even if it is frozen.
std::string World::Agree(double seconds) {
    const auto agree = [&] {
        return std::ranges::all_of(clients, [&](const auto& client) {
            return client->isFrozen || client->World() == clients.front()->World();
        });
    };
    Run(0.5);  // for the messages that are in flight
    if (RunUntil(agree, seconds)) return clients.front()->World();
    std::map<std::string, std::string> whoKnows;
    for (const auto& client : clients) {
        const std::string known = client->World();
        for (const std::string_view line : Split(known, '\n'))
            whoKnows[std::string(line)] += ToText(client->core->ClientID());
    }
    std::string text = "no agreement";
    // Each line has collected the ids of the clients that know it. Of three clients, a line with
    // "13" is known to two and gets reported, while "123" is common to all. This counts
    // characters, so it expects ids of one character.
    for (const auto& [line, who] : whoKnows)
        if (who.size() < clients.size()) text += Format("\n{0}: {1}", who, line);
    return text;
}

}  // namespace tessary::local
