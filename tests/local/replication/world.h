/*
 * Runs a replication server and its clients in one process over loopback sockets, with a settable
 * clock that RunUntil moves forward. In a frame the clock moves first, then the server updates,
 * the main thread queue is drained, and the clients that are not frozen receive and send. What a
 * client hears arrives through the events of its core, which Listen turns into an entity map and a
 * list of texts; what it does itself goes through Create, Update and Destroy, which change the
 * same map at once. A test adds clients with AddClient or Join, lets them act, and calls Agree,
 * which compares their pictures of the world as sorted text.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "core/client_core.h"
#include "foundation/net/local_token.h"
#include "foundation/tasks/main_thread.h"
#include "local/replication/server.h"
#include "schema/definition.h"
#include "tests/core/records.h"
#include "tests/settable_clock.h"
#include "wire/transports/transport_factory.h"

namespace tessary::local {

inline constexpr auto unique = FindField<std::string_view>("UniqueID", "uuid");
inline constexpr auto commandName = FindArgument<std::string_view>("GenericCommand", "name");
// The server settings and the local tokens of the clients both take this value, so that the two
// sides match.
inline constexpr std::string_view secret = "secret of the test";

inline CommandRecord Say(std::string_view text) {
    CommandRecord command(FindCommand("GenericCommand"));
    command.Set(commandName, text);
    return command;
}

/// Transports over a network that can be made bad, in a way that a seed repeats.
class TestNetwork final : public ITransportFactory {
public:
    TestNetwork(TransportType type, std::shared_ptr<SettableClock> clock)
        : inner_(type, {}), clock_(std::move(clock)) {}
    std::shared_ptr<ITransport> Create(uint16_t mtu, std::shared_ptr<ITrafficCounter> stats,
                                       const Logger& logger) override {
        // The transports share one settings object with this factory, so Seed and Lose need no
        // list of the transports that have been made.
        return std::make_shared<TransportConditioner>(inner_.Create(mtu, std::move(stats), logger), settings_, clock_);
    }
    void Seed(uint64_t seed) {
        settings_->Change([&](auto& settings) { settings.Random = std::make_shared<SystemRandom>(seed); });
    }
    // Replaces the conditions as a whole, so whatever else was set in them returns to its default.
    // The rate holds for both directions of a client's transport: with 0.2, a question and its
    // answer both get through in 0.8 * 0.8 = 64% of the cases.
    void Lose(float rate) {
        settings_->Change(
            [&](auto& settings) { settings.Conditions = {.sendDropRate = rate, .receiveDropRate = rate}; });
    }

private:
    DefaultTransportFactory inner_;
    std::shared_ptr<SettableClock> clock_;
    std::shared_ptr<TransportConditioner::Configuration> settings_ =
        std::make_shared<TransportConditioner::Configuration>();
};

/// A client that remembers what it knows of each entity, its own ones included. An entity of a test is one that has a
/// number; the number tells it apart on all sides.
class TestClient {
public:
    struct Known {
        ComponentChanges components;
        Vector3d place;  ///< in the world, or from the parent
        // Follows the latest update from the server; an entity that this client has just made
        // starts as no orphan.
        bool isOrphan = false;
    };
    std::shared_ptr<TestNetwork> network;
    std::shared_ptr<ClientCore> core;
    EntityMap<Known> entities;
    std::vector<std::string> events;  ///< what happened, commands and synced queries included
    // RunUntil skips such a client, so it neither receives nor sends, and Agree does not ask it.
    // The first client is the one the others are compared with, so freeze a later one.
    bool isFrozen = false;            ///< its process stands still

    // The records go to the core and into a copy for Learn, so that NumberOf and World count the
    // entity before any answer from the server.
    template <class... Records>
    Entity Create(Records&&... records) {
        std::vector<ComponentRecord> list;
        (list.push_back(std::forward<Records>(records)), ...);
        ComponentChanges copy;
        for (const ComponentRecord& record : list) copy.Update(record);
        const Entity entity = core->CreateEntity(list);
        Learn(entity, copy);
        return entity;
    }
    // The number must not be negative: NumberOf uses -1 for "none", and World leaves negative ones
    // out.
    Entity Create(int32_t value) { return Create(Component(position, {1, 2, 3}), Component(number, value)); }
    void Update(Entity entity, ComponentRecord record) {
        ComponentChanges copy;
        copy.Update(record);
        core->UpdateComponents(entity, {&record, 1});
        Learn(entity, copy);
    }
    // The entity leaves the map here, without waiting for the server to confirm it.
    void Destroy(Entity entity) {
        core->DestroyEntity(entity);
        entities.Remove(entity);
    }

    /// What this client calls the entity with that number; the invalid one while it knows none.
    Entity Find(int32_t value) {
        for (const auto& [entity, known] : entities)
            if (NumberOf(entity) == value) return entity;
        return Entity::InvalidRelative;
    }
    // Gives -1 both for an entity that is not known and for one without a number.
    int32_t NumberOf(Entity entity) const {
        const Known* known = entities.Find(entity);
        const ComponentRecord* record = known ? known->components.Find(number.type->id) : nullptr;
        return record ? record->Get(number) : -1;
    }
    // Compares whole texts, so "destroyed" alone does not find an event that also gives a reason.
    bool Has(std::string_view event) const { return std::ranges::find(events, event) != events.end(); }
    /// How many others there are.
    size_t ConnectionCount() const {
        return static_cast<size_t>(std::ranges::count_if(entities, [](const auto& entry) {
            return entry.value.components.Contains(FindComponent("Connection").id);
        }));
    }

    /// The world as this client knows it, without regard to names and origin.
    std::string World() const {
        // An entity made by Create(7), with the floating origin at zero, reads "7 at 10 20 30":
        // places are in rounded tenths, which hides small differences in precision between
        // clients. A parent is named by its number, as its entity name may differ from client to
        // client, and an unknown parent reads as -1.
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
        // The map's order depends on the client, so only sorted lines can be compared as one text.
        std::ranges::sort(lines);
        std::string text;
        for (const std::string& line : lines) text += line;
        return text;
    }

    // Call it once, before connecting: earlier events would be missed, and a second call would
    // note everything twice. The handlers hold this client's address, so it must not move.
    void Listen() {
        const auto listen = [this](auto& event, auto handler) { subscriptions_.push_back(event.Subscribe(handler)); };
        // Creation and update share this handler. Learn comes first and makes the entry if there
        // is none.
        const auto learn = [this](Entity entity, IncomingEntityUpdate& update) {
            Learn(entity, update.Components);
            entities[entity].isOrphan = update.Meta.IsOrphan;
        };
        listen(core->OnConnected, [this](ClientID) { events.push_back("connected"); });
        listen(core->OnDisconnected,
               [this](ConnectionCloseReason reason) { events.push_back("disconnected " + ToText(reason)); });
        listen(core->OnConnectionError, [this](const ConnectionException& error) {
            const auto* denied = dynamic_cast<const ConnectionDeniedException*>(&error);
            events.push_back(denied ? "denied " + ToText(denied->CloseReason()) : "error " + error.Message());
        });
        listen(core->OnEntityCreated, learn);
        listen(core->OnEntityUpdated, learn);
        // The entity is forgotten for any reason, but only reasons other than ClientDestroy leave
        // a text, so ordinary removals do not crowd the list.
        listen(core->OnEntityDestroyed, [this](Entity entity, DestroyReason reason) {
            if (reason != DestroyReason::ClientDestroy) events.push_back("destroyed " + ToText(reason));
            entities.Remove(entity);
        });
        // The text is noted before the hook runs, so a hook that answers at once finds its request
        // already in the list.
        listen(core->OnAuthorityRequested, [this](const AuthorityRequest& request) {
            events.push_back(Format("{0} requests {1}", request.RequesterID, NumberOf(request.EntityID)));
            if (onRequest) onRequest(request);
        });
        listen(core->OnAuthorityRequestRejected,
               [this](const AuthorityRequestRejection&) { events.push_back("rejected"); });
        listen(core->OnAuthorityChange, [this](const AuthorityChange& change) {
            events.push_back(Format("{0} of {1}", change.NewAuthorityType, NumberOf(change.EntityID)));
        });
        // A generic command is noted by its text alone, so Has("hello") finds what Say("hello")
        // sent; any other command is noted by the name of its type. The types are compared by
        // address, which relies on each having a single definition object.
        listen(core->OnCommand, [this](const CommandRecord& command, MessageTarget, Entity) {
            const bool isText = &command.Type() == &FindCommand("GenericCommand");
            events.push_back(isText ? std::string(command.Get(commandName)) : std::string(command.Type().name));
        });
    }
    // May stay empty; then requests are only noted.
    std::function<void(const AuthorityRequest&)> onRequest;

private:
    // Drops come before updates, so a component that is both dropped and set in the same changes
    // is kept. The place is worked out anew only when the changes contain a position.
    void Learn(Entity entity, const ComponentChanges& changes) {
        Known& known = entities[entity];
        for (const uint32_t type : changes.Destroys()) known.components.Drop(type);
        for (const ComponentRecord& record : changes.Updates()) known.components.Update(record);
        const ComponentRecord* moved = changes.Find(position.type->id);
        if (!moved) return;
        const Vector3 value = moved->Get(position) + changes.FloatingOriginDelta;
        // The parent is looked up in all that is known, not in the changes, because a mere move
        // need not repeat it.
        const ComponentRecord* link = known.components.Find(parent.type->id);
        const bool isChild = link && link->Get(parent).IsValid();
        const Vector3 local = moved->Get(position);
        // A child keeps its position from the parent, without delta or origin. Position 1, 2, 3
        // with delta 10, 0, 0 and origin 1000, 0, 0 gives 1011, 2, 3 for a free entity, but 1, 2,
        // 3 for a child.
        known.place = isChild ? Vector3d(local.x, local.y, local.z)
                              : Vector3d(value.x, value.y, value.z) + core->GetFloatingOrigin();
    }
    // Declared last and so destroyed first, while the core and the map that the handlers use still
    // exist.
    std::vector<Subscription> subscriptions_;
};

/// A server and its clients in one process, over real sockets, in a time of their own.
class World {
public:
    explicit World(ServerSettings settings = {}) {
        // Schema and secret override those of the caller, as Endpoint and the client tokens use
        // the same values.
        settings.schemaId = Definition::schemaId;
        settings.secret = secret;
        server = std::make_unique<Server>(settings, Log::GetLogger("Test"), clock);
    }

    EndpointData Endpoint() const {
        EndpointData endpoint;
        endpoint.host = "127.0.0.1";
        endpoint.port = server->UdpPort();
        endpoint.region = EndpointData::LocalRegion;
        endpoint.schemaId = Definition::schemaId;
        return endpoint;
    }

    TestClient& AddClient(TransportType transport = TransportType::UDPOnly) {
        // Held by pointer, so the returned reference and the addresses in the handlers stay valid
        // when the list grows.
        clients.push_back(std::make_unique<TestClient>());
        TestClient& client = *clients.back();
        KestinServices services;
        services.KeepAliveProvider = [] { return false; };
        // Timers read the world's clock, so timeouts pass with the frames and not with real time.
        // The provider keeps the address of this world, which must outlive its clients and stay in
        // place.
        services.SendTimerProvider = [this] { return std::make_unique<SettableStopwatch>(clock); };
        services.ConnectionTimerProvider = services.SendTimerProvider;
        client.network = std::make_shared<TestNetwork>(transport, clock);
        client.core = ClientCore::Create(
            Log::GetLogger("Client"),
            {.transportFactory = client.network,
             .services = services,
             .makeLocalToken = [](ConnectionType type) { return AuthToken::ForLocalDevelopment(type, secret); },
             .clock = clock});
        client.Listen();
        return client;
    }
    /// A client that is in the world already.
    TestClient& Join(TransportType transport = TransportType::UDPOnly) {
        TestClient& client = AddClient(transport);
        client.core->Connect(Endpoint());
        // Waits up to 10 seconds of world time. A failure marks the test, but the client is
        // returned all the same.
        EXPECT_TRUE(RunUntil([&] { return client.core->IsConnected(); }));
        return client;
    }

    /// Lets everybody work, a frame of 60 per second at a time, until the condition holds. False when it never does.
    bool RunUntil(const std::function<bool()>& condition, double seconds = 10) {
        // The condition is tested before each frame and once more after the last; with 0 seconds
        // it is only tested. The default of 10 seconds is at most 600 frames.
        for (int frame = 0; frame < seconds * 60; ++frame) {
            if (condition()) return true;
            clock->now += std::chrono::microseconds(16'667);
            server->Update();
            MainThreadQueue::Instance().Drain();
            for (const auto& client : clients) {
                if (client->isFrozen) continue;
                // Step takes the time since the start, not the length of the frame, so a client
                // that was frozen gets the whole gap in one step.
                client->core->NetworkTime().Step(std::chrono::duration<double>(clock->now - start_).count());
                client->core->UpdateReceiving();
                client->core->UpdateSending();
            }
        }
        return condition();
    }
    void Run(double seconds) {
        RunUntil([] { return false; }, seconds);
    }
    /// Lets everybody work until all clients know the same world, and says which. Else tells who knows it differently.
    std::string Agree(double seconds = 10) {
        // Needs at least one client, as the first one is the measure.
        const auto agree = [&] {
            return std::ranges::all_of(clients, [&](const auto& client) {
                return client->isFrozen || client->World() == clients.front()->World();
            });
        };
        // Without this, clients that have all not yet heard of a change would agree on the old
        // world at the first look.
        Run(0.5);  // what has just been said is on its way
        if (RunUntil(agree, seconds)) return clients.front()->World();
        std::map<std::string, std::string> whoKnows;
        for (const auto& client : clients) {
            const std::string known = client->World();
            // The parts point into the text, which therefore has a name and lives through the
            // loop.
            for (const std::string_view line : Split(known, '\n'))
                whoKnows[std::string(line)] += ToText(client->core->ClientID());
        }
        std::string text = "no agreement";
        // Lines that everybody knows are left out. If three clients have the IDs 1, 2 and 3, a
        // line known to the first and the last is filed under "13", which is shorter than three
        // and so is shown.
        for (const auto& [line, who] : whoKnows)
            if (who.size() < clients.size()) text += Format("\n{0}: {1}", who, line);
        return text;
    }

    // The order of these members matters: the constructor hands the clock to the server, and
    // start_ reads it, so it comes first. The clients are destroyed before the server.
    const std::shared_ptr<SettableClock> clock = std::make_shared<SettableClock>();
    std::unique_ptr<Server> server;
    std::vector<std::unique_ptr<TestClient>> clients;

private:
    const DateTime start_ = clock->now;
};

}  // namespace tessary::local
