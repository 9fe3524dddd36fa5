#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "core/client_core.h"
#include "core/entity_map.h"
#include "local/harness/settable_clock.h"
#include "local/replication/settings.h"
#include "tests/support/records.h"

namespace tessary::local {

inline constexpr auto unique = FindField<std::string_view>("UniqueID", "uuid");
inline constexpr auto commandName = FindArgument<std::string_view>("GenericCommand", "name");
inline constexpr std::string_view secret = "secret of the test";

inline CommandRecord Say(std::string_view text) {
    CommandRecord command(FindCommand("GenericCommand"));
    command.Set(commandName, text);
    return command;
}

class Server;

/// The capacity of a link from the server to a client, and how much its delay varies.
struct LinkCapacity {
    double octetsPerSecond = 0;  ///< 0 for no limit
    size_t queue = 0;            ///< octets that may wait; the link drops further packets
    double jitter = 0;           ///< the most seconds by which a packet is late
};

/// Creates transports that can simulate a bad network, reproducibly from a seed.
class TestNetwork : public ITransportFactory {
public:
    virtual void Seed(uint64_t seed) = 0;
    /// Sets the share of lost packets and the delay, in each direction.
    virtual void Lose(float rate, float delaySeconds = 0) = 0;
    /// Limits what the link carries, which works only with UDP, and sets its jitter.
    virtual void Narrow(const LinkCapacity& capacity) = 0;
};

/// A client that records what it knows of each entity, including its own. Test entities carry a number, which
/// identifies them on all peers.
class TestClient {
public:
    struct Known {
        ComponentChanges components;
        Vector3d place;  ///< the position in the world, or relative to the parent
        bool isOrphan = false;
    };
    std::shared_ptr<TestNetwork> network;
    std::shared_ptr<ClientCore> core;
    EntityMap<Known> entities;
    std::vector<std::string> events;  ///< the client's events, including commands and synced queries
    bool isFrozen = false;            ///< whether its process is frozen

    template <class... Records>
    Entity Create(Records&&... records) {
        std::vector<ComponentRecord> list;
        (list.push_back(std::forward<Records>(records)), ...);
        return CreateFrom(std::move(list));
    }
    Entity CreateFrom(std::vector<ComponentRecord> records);
    Entity Create(int32_t value);
    void Update(Entity entity, ComponentRecord record);
    void Remove(Entity entity, uint32_t componentType);
    void Destroy(Entity entity);

    /// Returns this client's id of the entity with that number, or the invalid entity if it does not know it.
    Entity Find(int32_t value);
    int32_t NumberOf(Entity entity) const;
    bool Has(std::string_view event) const;
    /// Returns how many connections this client knows, including its own.
    size_t ConnectionCount() const;

    /// Describes the world as this client knows it. The text does not depend on the client's ids and floating origin.
    std::string World() const;

    void Listen();
    std::function<void(const AuthorityRequest&)> onRequest;

private:
    void Learn(Entity entity, const ComponentChanges& changes);
    Subscriptions subscriptions_;
};

/// Runs a server and its clients in one process, over real sockets, on a simulated clock.
class World {
public:
    explicit World(ServerSettings settings = {});
    ~World();

    EndpointData Endpoint() const;
    /// Replaces the server by a new one with the same settings and port.
    void RestartServer();

    std::shared_ptr<TestNetwork> MakeNetwork(TransportType transport = TransportType::UDPOnly) const;
    TestClient& AddClient(TransportType transport = TransportType::UDPOnly);
    /// Adds a client and waits until it is connected.
    TestClient& Join(TransportType transport = TransportType::UDPOnly);

    /// Runs all peers frame by frame, at 60 per second, until the condition holds. Returns false on timeout.
    bool RunUntil(const std::function<bool()>& condition, double seconds = 10);
    void Run(double seconds);
    /// Runs all peers until the clients agree on the world, and returns it. Otherwise reports which clients differ.
    std::string Agree(double seconds = 10);

    ServerSettings settings;  ///< of the server and of the one that RestartServer starts
    const std::shared_ptr<SettableClock> clock = std::make_shared<SettableClock>();
    std::unique_ptr<Server> server;
    std::vector<std::unique_ptr<TestClient>> clients;

private:
    const DateTime start_ = clock->now;
};

}  // namespace tessary::local
