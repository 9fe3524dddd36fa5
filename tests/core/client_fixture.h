#pragma once

#include "core/client_core.h"
#include "tests/core/peers.h"
#include "tests/wire/fake_transport.h"

namespace tessary {

/// A client and the server that the test plays for it, over a transport without a network, in a time that the test
/// moves.
class ClientFixture : public testing::Test {
protected:
    struct Transports final : ITransportFactory {
        std::function<std::shared_ptr<ITransport>()> make;
        std::shared_ptr<ITransport> Create(uint16_t, std::shared_ptr<ITrafficCounter>, const Logger&) override {
            return make();
        }
    };

    ClientFixture() { NewClient(); }
    void NewClient(std::shared_ptr<IDomainNameResolver> resolver = nullptr) {
        KestinServices services;
        services.KeepAliveProvider = [] { return false; };
        services.SendTimerProvider = [this] { return std::make_unique<SettableStopwatch>(clock); };
        services.ConnectionTimerProvider = services.SendTimerProvider;
        const auto transports = std::make_shared<Transports>();
        transports->make = [this] {
            server = std::make_unique<Peer>(clock);
            return transport = std::make_shared<FakeTransport>();
        };
        core = ClientCore::Create(
            Logger(), {.transportFactory = transports, .resolver = resolver, .services = services, .clock = clock});
        Listen();
    }

    static EndpointData Endpoint() {
        return {.host = "127.0.0.1", .port = 9, .authToken = "token", .schemaId = "schema"};
    }

    /// So many send slots: the client works, then the server, and each gets what the other has sent.
    void Slot(int count = 1) {
        for (; count > 0; --count) {
            clock->now += std::chrono::milliseconds(50);
            frame = frame.Frame + 3;
            if (core) core->UpdateReceiving();
            if (core) core->UpdateSending();
            Exchange();
        }
    }
    void Exchange() {
        if (!transport) return;
        for (const OctetList& packet : std::exchange(transport->sent, {})) server->Receive(packet);
        for (const OobMessage& message : std::exchange(server->Control, {})) {
            heard.push_back(ToText(TypeOf(message)));
            if (TypeOf(message) == OobMessageType::ConnectRequest && answer) server->SendControl(*answer);
        }
        const auto isConnected = [&] {
            return transport->state == TransportState::Open && core && core->IsConnected();
        };
        if (isConnected()) server->Update(frame);
        for (; !server->Sent.empty(); server->Sent.pop_front()) transport->arriving.push_back(server->Sent.front());
    }
    /// Until the client is connected.
    void Connect() {
        core->Connect(Endpoint());
        Slot(3);
        ASSERT_TRUE(core->IsConnected());
        events.clear();
    }

    std::shared_ptr<SettableClock> clock = std::make_shared<SettableClock>();
    std::shared_ptr<FakeTransport> transport;                                         ///< of the present attempt
    std::unique_ptr<Peer> server;                                                     ///< likewise
    std::optional<OobMessage> answer = ConnectResponse{ClientID(7), 20, 5000, 1280};  ///< to a connect request
    AbsoluteSimulationFrame frame = 5000;
    std::shared_ptr<ClientCore> core;

    using Lines = std::vector<std::string>;
    Lines events;  ///< what the client said
    Lines heard;   ///< control messages that the server got

private:
    template <class Event, class Describe>
    void Note(Event& event, Describe describe) {
        subscriptions_.push_back(
            event.Subscribe([this, describe](auto&&... args) { events.push_back(describe(args...)); }));
    }
    void Listen() {
        subscriptions_.clear();
        Note(core->OnConnectedEndpoint, [](const EndpointData& to) { return "endpoint " + to.host; });
        Note(core->OnConnected, [](ClientID id) { return Format("connected {0}", id); });
        Note(core->OnDisconnected, [](ConnectionCloseReason reason) { return Format("disconnected {0}", reason); });
        Note(core->OnConnectionError, [](const ConnectionException&) { return "error"; });
        Note(core->OnEntityCreated,
             [](Entity e, IncomingEntityUpdate& update) { return Format("created {0}: {1}", e, Values(update)); });
        Note(core->OnEntityUpdated,
             [](Entity e, IncomingEntityUpdate& update) { return Format("updated {0}: {1}", e, Values(update)); });
        Note(core->OnEntityDestroyed, [](Entity e, DestroyReason why) { return Format("destroyed {0} {1}", e, why); });
        Note(core->OnCommand, [](const CommandRecord& command, MessageTarget target, Entity e) {
            return Format("command {0} to {1} of {2}", command.GetComponentType(), target, e);
        });
        Note(core->OnAuthorityRequested, [](const AuthorityRequest& request) {
            return Format("{0} wants {1} of {2}", request.RequesterID, request.AuthorityType, request.EntityID);
        });
        Note(core->OnAuthorityRequestRejected, [](const AuthorityRequestRejection& rejection) {
            return Format("refused {0} of {1}", rejection.AuthorityType, rejection.EntityID);
        });
        Note(core->OnAuthorityChange, [](const AuthorityChange& change) {
            return Format("authority {0} of {1}", change.NewAuthorityType, change.EntityID);
        });
        Note(core->OnAuthorityTransferred, [](Entity e) { return Format("transferred {0}", e); });
        Note(core->OnSceneIndexChanged,
             [](const SceneIndexChanged& change) { return Format("scene {0}", change.SceneIndex); });
    }
    /// The numbers in the update; the names of other components.
    static std::string Values(IncomingEntityUpdate& update) {
        std::vector<std::string> values;
        for (const ComponentRecord& record : update.Components.Updates())
            values.push_back(record.Type().id == number.type->id ? ToText(record.Get(number))
                                                                 : std::string(record.Type().name));
        return Join(values, ",");
    }
    std::vector<Subscription> subscriptions_;
};

}  // namespace tessary
