/*
 * Runs a ClientCore against a Peer that plays the server, with no real socket between them. The
 * transport factory makes a new transport and a new Peer for a connection attempt, Slot advances
 * clock and frame and lets the client work, and Exchange then carries the packets both ways.
 * Listen turns the client's events into lines of text that tests compare. A test has to call
 * Connect, or start an attempt itself, before packets can flow.
 */
#include "tests/core/client_fixture.h"

#include "local/harness/simulated_connections.h"

namespace tessary {
namespace {

/// Returns the numbers in the update, and the names of the other components.
std::string Values(IncomingEntityUpdate& update) {
    // An update without components gives an empty string, so its event reads "updated 10: " with
    // nothing behind the colon.
    std::vector<std::string> values;
    for (const ComponentRecord& record : update.Components.Updates())
        values.push_back(record.Type().id == number.type->id ? ToText(record.Get(number))
                                                             : std::string(record.Type().name));
    return Join(values, ",");
}

}  // namespace

ClientFixture::ClientFixture() : clock(std::make_shared<SettableClock>()) { NewClient(); }

ClientFixture::~ClientFixture() = default;

void ClientFixture::NewClient(std::shared_ptr<IDomainNameResolver> resolver) {
    // Runs when the client asks for a transport. The old Peer is replaced, so nothing that it
    // knew, logged or had queued carries over to the next connection.
    const auto transports = std::make_shared<MadeTransports>([this] {
        server = std::make_unique<Peer>(clock);
        return transport = std::make_shared<FakeTransport>();
    });
    core = ClientCore::Create(Logger(), {.definition = songs::definition,
                                         .transportFactory = transports,
                                         .resolver = resolver,
                                         .services = ServicesOn(clock)});
    Listen();
}

EndpointData ClientFixture::Endpoint() {
    return {.host = "127.0.0.1", .port = 9, .authToken = "token", .schemaId = "schema"};
}

void ClientFixture::Slot(int count) {
    for (; count > 0; --count) {
        clock->now += std::chrono::milliseconds(50);
        frame = frame.Frame + 3;
        // The client receives before it sends, and Exchange comes last. What the server sends in
        // this slot is therefore read by the client in the next one.
        if (core) core->UpdateReceiving();
        if (core) core->UpdateSending();
        Exchange();
    }
}

void ClientFixture::Exchange() {
    if (!transport) return;
    // Taking the list out first leaves an empty one behind, so no packet is handed over twice.
    for (const OctetList& packet : std::exchange(transport->sent, {})) server->Receive(packet);
    for (const OobMessage& message : std::exchange(server->Control, {})) {
        heard.push_back(ToText(TypeOf(message)));
        if (TypeOf(message) == OobMessageType::ConnectRequest && answer) server->SendControl(*answer);
    }
    const auto isConnected = [&] { return transport->state == TransportState::Open && core && core->IsConnected(); };
    // Before the client is connected the server answers connect requests but sends no world
    // updates.
    if (isConnected()) server->Update(frame);
    for (; !server->Sent.empty(); server->Sent.pop_front()) transport->arriving.push_back(server->Sent.front());
}

void ClientFixture::Connect() {
    core->Connect(Endpoint());
    Slot(3);
    // A failed ASSERT_TRUE returns from this method, not from the test that called it.
    ASSERT_TRUE(core->IsConnected());
    events.clear();
}

void ClientFixture::Listen() {
    // Ends the subscriptions to an earlier client, as NewClient may run more than once for a
    // fixture.
    subscriptions_.Reset();
    const auto note = [this](auto& event, auto describe) {
        subscriptions_.Listen(event, [this, describe](auto&&... args) { events.push_back(describe(args...)); });
    };
    note(core->OnConnectedEndpoint, [](const EndpointData& to) { return "endpoint " + to.host; });
    note(core->OnConnected, [](ClientID id) { return Format("connected {0}", id); });
    note(core->OnDisconnected, [](ConnectionCloseReason reason) { return Format("disconnected {0}", reason); });
    note(core->OnConnectionError, [](const ConnectionException&) { return "error"; });
    note(core->OnEntityCreated,
         [](Entity e, IncomingEntityUpdate& update) { return Format("created {0}: {1}", e, Values(update)); });
    note(core->OnEntityUpdated,
         [](Entity e, IncomingEntityUpdate& update) { return Format("updated {0}: {1}", e, Values(update)); });
    note(core->OnEntityDestroyed, [](Entity e, DestroyReason why) { return Format("destroyed {0} {1}", e, why); });
    note(core->OnCommand, [](const CommandRecord& command, MessageTarget target, Entity e) {
        return Format("command {0} to {1} of {2}", command.GetComponentType(), target, e);
    });
    note(core->OnAuthorityRequested, [](const AuthorityRequest& request) {
        return Format("{0} wants {1} of {2}", request.RequesterID, request.AuthorityType, request.EntityID);
    });
    note(core->OnAuthorityRequestRejected, [](const AuthorityRequestRejection& rejection) {
        return Format("refused {0} of {1}", rejection.AuthorityType, rejection.EntityID);
    });
    note(core->OnAuthorityChange, [](const AuthorityChange& change) {
        return Format("authority {0} of {1}", change.NewAuthorityType, change.EntityID);
    });
    note(core->OnAuthorityTransferred, [](Entity e) { return Format("transferred {0}", e); });
    note(core->OnSceneIndexChanged,
         [](const SceneIndexChanged& change) { return Format("scene {0}", change.SceneIndex); });
}

}  // namespace tessary
