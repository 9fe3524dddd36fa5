#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <vector>

#include "core/client_core.h"
#include "foundation/local_token.h"
#include "foundation/main_thread.h"
#include "local/replication/replication_server.h"
#include "schema/definition.h"
#include "schema/registry.h"
#include "wire/transport_factory.h"

namespace tessary::local {

constexpr auto position = FindField<Vector3>("WorldPosition", "value");
constexpr auto number = FindField<int32_t>("GenericFieldInt0", "number");

/// A time that a test moves by hand. Everything in the test reads it, sockets apart.
class TestClock final : public IDateTimeProvider {
public:
    DateTime UtcNow() const override { return now_; }
    void Advance(TimeSpan span) { now_ += span; }

private:
    DateTime now_{std::chrono::seconds(1'000'000)};
};

class TestStopwatch final : public IStopwatch {
public:
    explicit TestStopwatch(std::shared_ptr<TestClock> clock) : clock_(std::move(clock)) {}
    int64_t ElapsedMilliseconds() const override { return Elapsed() / std::chrono::milliseconds(1); }
    TimeSpan Elapsed() const override {
        return accumulated_ + (isRunning_ ? clock_->UtcNow() - startedAt_ : TimeSpan());
    }
    void Start() override {
        if (!isRunning_) startedAt_ = clock_->UtcNow();
        isRunning_ = true;
    }
    void Reset() override { accumulated_ = {}, isRunning_ = false; }
    void Restart() override { Reset(), Start(); }
    void Stop() override { accumulated_ = Elapsed(), isRunning_ = false; }

private:
    std::shared_ptr<TestClock> clock_;
    TimeSpan accumulated_{};
    DateTime startedAt_{};
    bool isRunning_ = false;
};

/// A client that remembers what it was told of each entity.
struct TestClient {
    std::shared_ptr<ClientCore> core;
    EntityMap<ComponentChanges> entities;
    std::vector<std::string> events;
    std::vector<Subscription> subscriptions;

    int32_t NumberOf(Entity entity) {
        const ComponentRecord* record = entities[entity].Find(FindComponent("GenericFieldInt0").id);
        return record ? record->Get(number) : -1;
    }
};

/// A server and its clients in one process, over real sockets, in a time of their own.
class World {
public:
    explicit World(ServerSettings settings = {}) : clock(std::make_shared<TestClock>()) {
        settings.SchemaId = std::string(Definition::schemaId);
        settings.Secret = "secret of the test";
        server = std::make_unique<ReplicationServer>(settings, Log::GetLogger("Test"), clock);
    }

    TestClient& AddClient(TransportType transport = TransportType::UDPOnly) {
        clients.push_back(std::make_unique<TestClient>());
        TestClient& client = *clients.back();
        KestinServices services;
        services.KeepAliveProvider = [] { return false; };
        services.SendTimerProvider = [this] { return std::make_unique<TestStopwatch>(clock); };
        services.ConnectionTimerProvider = services.SendTimerProvider;
        client.core = ClientCore::Create(
            Log::GetLogger("Client"),
            {.TransportFactory = std::make_shared<DefaultTransportFactory>(transport, TransportConfiguration::Default),
             .Services = services,
             .MakeLocalToken =
                 [](ConnectionType type) { return AuthToken::ForLocalDevelopment(type, "secret of the test"); },
             .Clock = clock});
        Listen(client);
        return client;
    }

    void Connect(TestClient& client, std::optional<ConnectionSettings> settings = {}) {
        EndpointData endpoint;
        endpoint.host = "127.0.0.1";
        endpoint.port = server->UdpPort();
        endpoint.region = "local";
        endpoint.schemaId = std::string(Definition::schemaId);
        client.core->Connect(endpoint, settings);
    }

    /// Lets everybody work, a frame of 60 per second at a time, until the condition holds. False when it never does.
    bool RunUntil(const std::function<bool()>& condition, double seconds = 10) {
        for (int frame = 0; frame < seconds * 60; ++frame) {
            clock->Advance(std::chrono::microseconds(16'667));
            server->Update();
            MainThreadQueue::Instance().Drain();
            for (const auto& client : clients) {
                if (!client->core) continue;
                client->core->NetworkTime().Step(
                    std::chrono::duration<double>(clock->UtcNow().time_since_epoch()).count());
                client->core->UpdateReceiving();
                if (client->core) client->core->UpdateSending();
            }
            if (condition()) return true;
        }
        return false;
    }
    void Run(double seconds) {
        RunUntil([] { return false; }, seconds);
    }

    std::shared_ptr<TestClock> clock;
    std::unique_ptr<ReplicationServer> server;
    std::vector<std::unique_ptr<TestClient>> clients;

private:
    void Listen(TestClient& client) {
        ClientCore& core = *client.core;
        const auto listen = [&](auto& event, auto handler) {
            client.subscriptions.push_back(event.Subscribe(handler));
        };
        const auto apply = [&client](Entity entity, IncomingEntityUpdate& update) {
            ComponentChanges& known = client.entities[entity];
            for (const uint32_t type : update.Components.Destroys()) known.Drop(type);
            for (const ComponentRecord& record : update.Components.Updates()) known.Update(record);
        };
        listen(core.OnConnected, [&client](ClientID) { client.events.push_back("connected"); });
        listen(core.OnDisconnected,
               [&client](ConnectionCloseReason reason) { client.events.push_back("disconnected " + ToText(reason)); });
        listen(core.OnConnectionError,
               [&client](const ConnectionException& e) { client.events.push_back("error " + e.Message()); });
        listen(core.OnEntityCreated, apply);
        listen(core.OnEntityUpdated, apply);
        listen(core.OnEntityDestroyed, [&client](Entity entity, DestroyReason) { client.entities.Remove(entity); });
        listen(core.OnAuthorityRequested, [&client](const AuthorityRequest& request) {
            client.events.push_back("requested by " + ToText(request.RequesterID));
        });
        listen(core.OnAuthorityRequestRejected,
               [&client](const AuthorityRequestRejection&) { client.events.push_back("rejected"); });
        listen(core.OnAuthorityChange, [&client](const AuthorityChange& change) {
            client.events.push_back("authority " + ToText(change.NewAuthorityType));
        });
    }
};

inline ComponentRecord Number(int32_t value, AbsoluteSimulationFrame frame = 1) {
    ComponentRecord record(FindComponent("GenericFieldInt0"));
    record.Set(number, value, frame);
    return record;
}

inline ComponentRecord Position(const Vector3& value, AbsoluteSimulationFrame frame = 1) {
    ComponentRecord record(FindComponent("WorldPosition"));
    record.Set(position, value, frame);
    return record;
}

inline Entity Create(TestClient& client, int32_t value) {
    ComponentRecord records[] = {Position({1, 2, 3}), Number(value)};
    return client.core->CreateEntity(records);
}

}  // namespace tessary::local
