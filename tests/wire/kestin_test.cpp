/*
 * Drives Kestin over a FakeTransport, with packets spelled out as octets, and checks what it
 * sends, which events it raises and in what state it ends up. Client ties the parts together: it
 * supplies a transport for each connection, moves the clock, hands in packets through Receive()
 * and writes each event down as a line of text. Most tests start with Establish(), which connects,
 * takes the server's answer and clears the records. Later tests answer events by ending the
 * connection or the object, feed in damaged packets, and let keep-alives run on the network
 * thread.
 */
#include "wire/kestin.h"

#include <gmock/gmock.h>

#include "foundation/tasks/network_thread.h"
#include "tests/support/fake_transport.h"
#include "tests/support/log_lines.h"
#include "tests/support/random_input.h"
#include "wire/send_cadence.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using Lines = std::vector<std::string>;

// Packets of a server, as they stand behind the transport's header.
const OctetList accepted{0, 2, 8, 7, 0, 0, 0, 20, 1, 0, 0, 0, 0, 0, 0, 0, 0x00, 0x05};  // client 7, 20 packets a second
// The octets mean: not reliable, a control message, a disconnect request, and its reason.
const OctetList refused{0, 2, 9, 4};                                                    // RoomFull
// No control message has type 3. Put last in a batch, it shows whether reading went on, as it
// raises an error then.
const OctetList unknownMessage{0, 2, 3};
// Builds a reliable packet: its own ID, the latest ID received from the client, and a mask of
// which the lowest bit stands for receivedId and each higher bit for the ID before. Received ID 4
// with mask 0b0011 thus confirms 4 and 3. A received ID of 127 with an empty mask means that
// nothing has come yet, since the IDs start at 0. By default the packet carries an Ack.
OctetList Reliable(uint8_t id, uint8_t receivedId, uint8_t mask, OctetList rest = {2, 11}) {
    const OctetList header{1, id, receivedId, mask, 0, 0, 0};
    rest.insert(rest.begin(), header.begin(), header.end());
    return rest;
}

/// A connection over transports without a network, on a clock that the test moves. It writes down every event.
struct Client {
    std::shared_ptr<SettableClock> clock = std::make_shared<SettableClock>();
    // Each Connect() adds one, and the last is the current one. Holding them here keeps a
    // transport alive after Kestin has let go of it, so its octets and state can still be checked.
    std::vector<std::shared_ptr<FakeTransport>> transports;
    std::function<void(FakeTransport&)> prepareTransport;
    Lines events;
    std::function<void()> onEvent;
    std::vector<InPacket> payloads;
    std::unique_ptr<Kestin> kestin;
    // Some tests destroy or replace kestin while these are still held, so a Subscription must cope
    // with outliving its event.
    std::vector<Subscription> subscriptions;

    Client() {
        const auto makeStopwatch = [this] { return std::make_unique<SettableStopwatch>(clock); };
        kestin.reset(new Kestin(Logger(), {
                                              .KeepAliveProvider = [] { return false; },
                                              .SendTimerProvider = makeStopwatch,
                                              .ConnectionTimerProvider = makeStopwatch,
                                              .TransportFactory = [this](const Logger&) { return MakeTransport(); },
                                          }));
        subscriptions.push_back(kestin->OnConnect.Subscribe(
            [this](const ConnectResponse& response) { Note(Format("connected as {0}", response.ClientID)); }));
        subscriptions.push_back(kestin->OnDisconnect.Subscribe(
            [this](ConnectionCloseReason reason) { Note(Format("disconnected: {0}", reason)); }));
        subscriptions.push_back(kestin->OnError.Subscribe(
            [this](const ConnectionException& error) { Note(Format("error: {0}", error.Message())); }));
        subscriptions.push_back(kestin->OnDeliveryInfo.Subscribe([this](const DeliveryInfo& info) {
            Note(Format("{0} {1}", info.WasDelivered ? "delivered" : "lost", info.PacketSequenceId.Value()));
        }));
    }
    std::shared_ptr<FakeTransport> MakeTransport() {
        transports.push_back(std::make_shared<FakeTransport>());
        // This comes before Kestin sees the transport, so that handlers for its opening are in
        // place in time.
        if (prepareTransport) prepareTransport(*transports.back());
        return transports.back();
    }
    void Note(std::string event) {
        events.push_back(std::move(event));
        // The handler is copied because it may set onEvent to null, which would otherwise destroy
        // it while it runs.
        if (const auto handler = onEvent) handler();
    }

    FakeTransport& Transport() { return *transports.back(); }
    std::vector<OctetList>& Sent() { return Transport().sent; }
    void Connect() { kestin->Connect({.schemaId = "ab"}, ConnectionType::Client); }
    void Receive(std::vector<OctetList> packets) {
        payloads.clear();
        Transport().arriving = std::move(packets);
        kestin->Receive(payloads);
    }
    // Leaves a connection at 20 packets a second with empty records. The 100 ms are two slots of
    // 50 ms, so the next packet is due at once.
    void Establish() {
        Connect();
        Receive({accepted});
        Sent().clear();
        events.clear();
        clock->now += 100ms;
    }
    /// One packet with one octet of payload.
    void SendPayload(uint8_t octet) {
        OutPacket packet = kestin->CreatePacket(true);
        packet.Stream->WriteUint8(octet);
        kestin->Send(std::move(packet));
        // Moves on by one slot, so that consecutive calls keep to the send frequency.
        clock->now += 50ms;
    }
};

TEST(SendCadenceTest, KeepsAGrid) {
    SendCadence cadence(20);
    // Counted from the first Advance(), the packets leave at 50, 103, 150, 249, 349, 369 and 379
    // ms, and the next ones are due at 100, 150, 200, 250, 349, 399 and 449 ms. Each packet moves
    // the due time on by 50 ms, so the 3 ms of delay at 103 do not add up. At 349 the step would
    // lead only to 300, which is past; the packet is then due at once, and the grid continues from
    // 349.
    const struct {
        TimeSpan sent, next;  // since the packet before
    } packets[] = {{50ms, 50ms}, {53ms, 47ms}, {47ms, 50ms}, {99ms, 1ms}, {100ms, 0ms}, {20ms, 30ms}, {10ms, 70ms}};
    cadence.Advance(0ms);
    for (const auto& packet : packets) {
        cadence.Advance(packet.sent);
        EXPECT_TRUE(cadence.IsDue(packet.next)) << packet.sent.count();
        // One tick earlier must be too early, which makes the expected time exact.
        EXPECT_FALSE(cadence.IsDue(packet.next - TimeSpan(1))) << packet.sent.count();
    }
}

TEST(KestinTest, RepeatsItsRequestUntilTheServerAnswers) {
    Client client;
    client.kestin->InitialScene = 9;
    ConnectionSettings settings;
    settings.Mtu = 1000;
    client.kestin->Connect(
        {.authToken = "t", .uniqueRoomId = 0x0102030405060708, .schemaId = "ab", .roomSecret = "s", .rsVersion = "1"},
        ConnectionType::Simulator, settings);
    EXPECT_EQ(client.kestin->State(), ConnectionState::Connecting);
    // After the type 7 come the version, the room ID with its lowest octet first, and the schema,
    // token and secret, each behind its length. Then follow 1 for a simulator, the scene 9, the
    // version text and the MTU: 0xE8, 3 is 1000.
    const OctetList request{0,   2,   7, 4, 0,   0, 0,   8, 7, 6, 5, 4, 3, 2,   1,    2,
                            'a', 'b', 1, 0, 't', 1, 's', 1, 9, 0, 0, 0, 1, '1', 0xE8, 3};
    EXPECT_THAT(client.Sent(), ElementsAre(request));

    // No time has passed since the request, so its repetition has to wait for the next slot.
    client.kestin->Update();
    EXPECT_THAT(client.Sent(), SizeIs(1));
    client.clock->now += 50ms;
    client.kestin->Update();
    EXPECT_THAT(client.Sent(), ElementsAre(request, request));

    client.Receive({accepted});
    EXPECT_EQ(client.kestin->State(), ConnectionState::Connected);
    EXPECT_EQ(client.kestin->ClientID(), ClientID(7));
    // The server's value replaces the 1000 that the client asked for.
    EXPECT_EQ(client.kestin->ConnectionMTU(), 1280);
    client.Receive({{0, 2, 8, 8, 0, 0, 0, 20, 1, 0, 0, 0, 0, 0, 0, 0, 0x00, 0x05}});
    EXPECT_EQ(client.kestin->ClientID(), ClientID(7)) << "only the first answer counts";

    // A second Connect() raises an error event instead of an exception and leaves the running
    // connection alone.
    client.Connect();
    EXPECT_EQ(client.kestin->State(), ConnectionState::Connected);
    EXPECT_THAT(client.events, ElementsAre("connected as 7", "error: Already connecting/connected"));
}

TEST(KestinTest, ClampsTheServersValues) {
    const struct {
        uint8_t frequency, usedFrequency;
        uint16_t size, usedSize;
    } cases[] = {{0, 1, 0, 256}, {255, 255, 32768, 32767}};
    for (const auto& c : cases) {
        Client client;
        client.Connect();
        client.Receive({{0, 2, 1, 9}});  // no frequency yet that could be changed
        EXPECT_EQ(client.kestin->SendFrequency(), 20);
        // The size goes out with its low octet first: 32768 = 0x8000 gives 0x00, 0x80.
        const uint8_t low = c.size & 0xFF, high = c.size >> 8;
        client.Receive({{0, 2, 8, 7, 0, 0, 0, c.frequency, 1, 0, 0, 0, 0, 0, 0, 0, low, high}});
        EXPECT_EQ(client.kestin->SendFrequency(), c.usedFrequency);
        // The packet size in use shows in the capacity of a new packet.
        EXPECT_EQ(client.kestin->CreatePacket(true).Stream->Capacity(), c.usedSize);
        // A later change of frequency is clamped just like the first value, so 0 becomes 1 again.
        client.Receive({{0, 2, 1, 0}});
        EXPECT_EQ(client.kestin->SendFrequency(), 1);
    }
}

TEST(KestinTest, UsesEverySlot) {
    Client client;
    client.Establish();
    client.SendPayload(0xAA);
    EXPECT_TRUE(client.kestin->CanSend());
    // The slot is free and no payload came, so Update() fills it with an Ack. The second Update()
    // falls into the same slot and must send nothing.
    client.kestin->Update();
    EXPECT_FALSE(client.kestin->CanSend());
    client.kestin->Update();
    EXPECT_THAT(client.Sent(), ElementsAre(OctetList{1, 0, 127, 0, 0, 0, 0, 1, 0xAA}, Reliable(1, 127, 0)));

    // With packets 0 and 1 from above, this makes 32 that are unacknowledged.
    for (uint8_t id = 2; id < 32; ++id) client.SendPayload(id);
    client.clock->now += 50ms;
    EXPECT_FALSE(client.kestin->CanSend()) << "32 packets are under way";
    client.kestin->Update();
    client.clock->now += 50ms;
    client.kestin->Update();
    const OctetList last{1, 31, 127, 0, 0, 0, 0, 1, 31};
    // While no new packet may leave, each slot repeats the last one, with the same ID and content.
    // The three are the original and two repetitions.
    EXPECT_THAT(std::vector(client.Sent().end() - 3, client.Sent().end()), ElementsAre(last, last, last));
}

TEST(KestinTest, ReportsPayloadPacketsAndRepeatsControlMessages) {
    Client client;
    client.Establish();
    client.SendPayload(0);
    client.kestin->Update();                                        // 1, an Ack
    client.kestin->SendOOBMessage(ChangeSendFrequencyRequest{30});  // 2
    client.SendPayload(3);
    client.SendPayload(4);
    client.Sent().clear();

    // Received ID 3 with mask 0b1000 confirms packet 0 only, so 1, 2 and 3 are lost. Payload 3 is
    // reported, the Ack in 1 is forgotten, and the control message of 2 leaves again as packet 5.
    // The second packet repeats ID 0, so its confirmation of 4 has no effect.
    client.Receive({Reliable(0, 3, 0b1000), Reliable(0, 4, 0b0001)});
    EXPECT_THAT(client.events, ElementsAre("delivered 0", "lost 3")) << "a repeated packet is not read";
    EXPECT_THAT(client.Sent(), ElementsAre(Reliable(5, 0, 1, {2, 1, 30}))) << "an Ack is not sent again";
    // Confirms 5 and 4. Only 4 is reported, because 5 held a control message.
    client.Receive({Reliable(1, 5, 0b11)});
    EXPECT_THAT(client.events, ElementsAre("delivered 0", "lost 3", "delivered 4"));
    EXPECT_THAT(client.Sent(), SizeIs(1));
}

TEST(KestinTest, DeliversPayloadPackets) {
    Client client;
    client.Connect();
    // The first payload comes before the server's answer and is dropped. The reliable packet 0
    // carries only an Ack, so two payloads remain.
    client.Receive({{0, 1, 0xAA}, accepted, {0, 1, 0xBB}, Reliable(0, 127, 0), Reliable(1, 127, 0, {1, 0xCC, 0xDD})});
    ASSERT_THAT(client.payloads, SizeIs(2));
    EXPECT_EQ(client.payloads[0].Stream->ReadUint8(), 0xBB);
    EXPECT_FALSE(client.payloads[0].IsReliable);
    EXPECT_EQ(client.payloads[1].Stream->ReadUint16(), 0xDDCC);
    EXPECT_EQ(client.payloads[1].SequenceId, SequenceId(1));
    EXPECT_EQ(client.payloads[1].From, loopback);
}

TEST(KestinTest, MeasuresTheLatency) {
    Client client;
    client.Establish();
    EXPECT_EQ(client.kestin->Ping().LatestLatencyMs, 0);
    client.SendPayload(0);
    client.clock->now += 11ms;
    // The packet left 50 + 11 ms ago. The latency is half of these 61 ms, without the fraction:
    // 30.
    client.Receive({Reliable(0, 0, 1)});
    EXPECT_EQ(client.kestin->Ping().LatestLatencyMs, 30);
    client.SendPayload(1);
    client.clock->now += 10s;
    client.Receive({Reliable(1, 1, 1)});
    EXPECT_EQ(client.kestin->Ping().LatestLatencyMs, 30) << "more than 10 s is no round trip";
}

TEST(KestinTest, SendsADisconnectRequest) {
    Client client;
    client.kestin->Disconnect(ConnectionCloseReason::GracefulClose);
    client.Connect();
    // The server has not answered yet, so no disconnect request leaves: the one packet is the
    // connect request.
    client.kestin->Disconnect(ConnectionCloseReason::GracefulClose);
    EXPECT_EQ(client.Transport().state, TransportState::Closed);
    EXPECT_THAT(client.events, IsEmpty()) << "there was no connection yet";
    EXPECT_THAT(client.Sent(), SizeIs(1));

    client.Establish();
    // Created while connected but sent after the end, this packet must lead to an error event, not
    // to an exception or a packet.
    OutPacket late = client.kestin->CreatePacket(true);
    client.kestin->Disconnect(ConnectionCloseReason::GracefulClose);
    EXPECT_THAT(client.Sent(), ElementsAre(OctetList{0, 2, 9, 5}));
    client.kestin->Send(std::move(late));
    EXPECT_THAT(client.events,
                ElementsAre("disconnected: GracefulClose", "error: Sending failed due to null transport"));

    client.Establish();
    // The second argument ends the connection without telling the server.
    client.kestin->Disconnect(ConnectionCloseReason::RoomFull, true);
    EXPECT_THAT(client.Sent(), IsEmpty());

    client.Establish();
    // A failure to send the request is only logged; the connection still ends and the event still
    // comes.
    client.Transport().onSend = [] { throw Exception("no network"); };
    LogLines log;
    client.kestin->Disconnect(ConnectionCloseReason::Timeout);
    EXPECT_THAT(log.lines, ElementsAre(HasSubstr("Failed to send disconnect message.")));
    EXPECT_THAT(client.events, ElementsAre("disconnected: Timeout"));
}

TEST(KestinTest, ReportsUnreadablePackets) {
    // An empty list of events means that the packet is dropped without a word. The packets {0} and
    // {0, 2, 9} end one octet early, before the mode and before the reason. Reliable(0, 90, 1)
    // confirms a packet that was never sent.
    const struct {
        OctetList packet;
        Lines events;
    } cases[] = {
        {refused, {"error: DenyReason: RoomFull"}},
        {unknownMessage, {"error: Unexpected Oob packet type: 3: Failed to deserialize packet headers"}},
        {{0, 2, 9}, {"error: requested:8 remaining:0: Failed to deserialize packet headers"}},
        {{0}, {"error: requested:8 remaining:0: Failed to deserialize packet headers"}},
        {Reliable(0, 90, 1),
         {"error: last: [SequenceId 127] received:[SequenceId 90] msg:Stale packet detected: Failed to deserialize "
          "packet headers"}},
        {{}, {}},  // what the reliable header refuses is dropped
        {{1, 200, 0, 0, 0, 0, 0}, {}},
        {{0, 2, 2}, {}},
        {{0, 2, 7, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5},
         {}},  // a connect request
    };
    for (const auto& c : cases) {
        Client client;
        client.Establish();
        client.Receive({c.packet});
        EXPECT_EQ(client.events, c.events);
        EXPECT_EQ(client.kestin->State(), ConnectionState::Connected) << "the owner decides";
        EXPECT_THAT(client.payloads, IsEmpty());
    }
}

TEST(KestinTest, ReportsAFailedRequest) {
    // The secret is one octet longer than its length field allows. The token of the other endpoint
    // would fit its field, but makes the request as a whole too large.
    const EndpointData unusable{.schemaId = "ab", .roomSecret = std::string(256, 's')};
    const EndpointData tooLarge{.authToken = std::string(1300, 't'), .schemaId = "ab"};
    for (const EndpointData& endpoint : {unusable, tooLarge}) {
        Client client;
        // The transport opens within Connect(), so the failure can reach the caller as an
        // exception.
        EXPECT_THROW(client.kestin->Connect(endpoint, ConnectionType::Client), Exception);
        client.kestin->Disconnect(ConnectionCloseReason::GracefulClose);

        // Now the transport opens after Connect() has returned. There is no caller left to catch
        // an exception, so the failure must come as an event.
        client.prepareTransport = [](FakeTransport& transport) { transport.opensAtOnce = false; };
        client.kestin->Connect(endpoint, ConnectionType::Client);
        EXPECT_EQ(client.kestin->State(), ConnectionState::Opening);
        client.Transport().FinishOpening();
        EXPECT_THAT(client.events, ElementsAre(HasSubstr("Failed to send the connect request")));
        EXPECT_THAT(client.Sent(), IsEmpty());
    }
}

TEST(KestinTest, DropsAPacketWithoutAStream) {
    Client client;
    client.Establish();
    LogLines log;
    // A default OutPacket has no stream. It is logged and dropped, and the connection has to
    // survive it.
    client.kestin->Send({});
    EXPECT_THAT(log.lines, ElementsAre(HasSubstr("OutPacket.Stream is null")));
    EXPECT_THAT(client.Sent(), IsEmpty());
}

/// Each event in turn is answered with a disconnect, a new connection and the end of the object. The sanitizers see
/// what is used afterwards.
TEST(KestinTest, MayBeDestroyedInAnyEvent) {
    const ConnectionTimeoutException timeout(5s, "silence");
    // Most causes put more packets behind the one that raises the event. If Kestin went on reading
    // them after the answer, their payloads or errors would show in the checks below. The timeouts
    // are raised by the transport itself, during Receive() and during Connect().
    const struct {
        const char* event;
        std::function<void(Client&)> cause;
    } causes[] = {
        {"connected as 7",
         [](Client& client) {
             client.Connect();
             client.Receive({accepted, {0, 1, 0xAA}, unknownMessage});
         }},
        {"error: DenyReason: RoomFull",
         [](Client& client) {
             client.Establish();
             client.SendPayload(0);
             client.Receive({{0, 1, 0xAA}, refused, Reliable(0, 0, 1), unknownMessage});
         }},
        {"delivered 0",
         [](Client& client) {
             client.Establish();
             client.SendPayload(0);
             client.SendPayload(1);
             client.Receive({Reliable(0, 1, 3, {1, 0xAA}), unknownMessage});
         }},
        {"disconnected: GracefulClose",
         [](Client& client) {
             client.Establish();
             client.kestin->Disconnect(ConnectionCloseReason::GracefulClose);
         }},
        {"error: silence, Timeout: 0:00:05",
         [&](Client& client) {
             client.Establish();
             FakeTransport& transport = client.Transport();
             transport.onReceive = [&] { transport.OnError.Raise(timeout); };
             client.Receive({{0, 1, 0xAA}, unknownMessage});
         }},
        {"error: silence, Timeout: 0:00:05",
         [&](Client& client) {
             client.prepareTransport = [&](FakeTransport& transport) {
                 client.prepareTransport = nullptr;
                 transport.onOpen = [&] { transport.OnError.Raise(timeout); };
             };
             client.Connect();
         }},
    };
    // The disconnects here send no request, as their second argument is true.
    const struct {
        const char* name;
        std::function<void(Client&)> act;
    } answers[] = {
        {"disconnect", [](Client& client) { client.kestin->Disconnect(ConnectionCloseReason::InvalidData, true); }},
        {"reconnect",
         [](Client& client) {
             client.kestin->Disconnect(ConnectionCloseReason::InvalidData, true);
             client.Connect();
         }},
        {"destroy", [](Client& client) { client.kestin.reset(); }},
    };
    for (const auto& cause : causes) {
        for (const auto& answer : answers) {
            SCOPED_TRACE(std::string(cause.event) + " -> " + answer.name);
            Client client;
            std::weak_ptr<FakeTransport> first;
            client.onEvent = [&] {
                // Only the first matching event is answered. Clearing onEvent also proves below
                // that the event came at all.
                if (client.events.back() != cause.event) return;
                client.onEvent = nullptr;
                client.events.clear();
                first = client.transports.front();
                // With the test's own reference gone, the weak pointer expires only if Kestin lets
                // go of the old transport as well.
                client.transports.clear();
                answer.act(client);
            };
            cause.cause(client);
            EXPECT_EQ(client.onEvent, nullptr);
            EXPECT_TRUE(first.expired()) << "the old transport is gone";
            EXPECT_THAT(client.payloads, IsEmpty()) << "nothing of the old connection remains";
            // Disconnecting as an answer may raise an event of its own, which is expected;
            // anything else comes from the old connection.
            client.events.erase(std::remove(client.events.begin(), client.events.end(), "disconnected: InvalidData"),
                                client.events.end());
            EXPECT_THAT(client.events, IsEmpty());
            if (!client.kestin) continue;
            // The list was emptied in the handler, so a transport in it was made by the reconnect,
            // whose request nobody has answered yet.
            EXPECT_EQ(client.kestin->State(),
                      client.transports.empty() ? ConnectionState::Disconnected : ConnectionState::Connecting);
        }
    }
}

TEST(KestinTest, SurvivesAnyPacket) {
    RandomInput random;
    Client client;
    client.Establish();
    for (int i = 0; i < 10'000; ++i) {
        const auto id = static_cast<uint8_t>(i), any = static_cast<uint8_t>(random.Number());
        // The ID rises with each round, and masking with 127 keeps both IDs in the range from 0 to
        // 127. The random octet varies the frequency, the payload and the acknowledgements.
        const OctetList valid[] = {accepted, refused, {0, 2, 1, any}, {0, 1, any}, Reliable(id & 127, any & 127, any)};
        std::vector<OctetList> packets{random.Damaged(valid[random.Below(std::size(valid))]), random.Octets(40)};
        client.Receive(std::move(packets));
        client.kestin->Update();
        client.clock->now += 500ms;
        client.Sent().clear();
        // Bad packets may raise errors, but must never end the connection by themselves.
        ASSERT_EQ(client.kestin->State(), ConnectionState::Connected);
        // About one round in 50 goes on to reconnect, so the packets also meet fresh connections.
        if (random.Below(50) > 0) continue;
        client.kestin->Disconnect(ConnectionCloseReason::InvalidData);
        client.Establish();
    }
}

/// The first keep-alive leaves at once, on the network thread, while this thread goes on and ends the connection.
TEST(ConcurrentKestinTest, SendsKeepAliveOnlyWhileConnected) {
    Client client;
    // The stopwatches are the real ones here, since the network thread runs beside the test; only
    // the transport is a fake.
    KestinServices services = KestinServices::Default();
    services.TransportFactory = [&](const Logger&) { return client.MakeTransport(); };
    for (const bool isKeptAlive : {true, false}) {
        services.KeepAliveProvider = [=] { return isKeptAlive; };
        for (int i = 0; i < 200; ++i) {
            client.kestin = std::make_unique<Kestin>(Logger(), services);
            client.Connect();
            client.Receive({accepted});
            // Even rounds end the connection by Disconnect(), odd ones by destroying the connected
            // object when the next round replaces it.
            if (i % 2 == 0) client.kestin->Disconnect(ConnectionCloseReason::GracefulClose);
        }
        NetworkThread::Run([] {});  // after the work that it already has
        // The last round, 199, is odd, so its connection is still up. Its last packet is the
        // keep-alive {0, 2, 2}, or the connect request if keep-alives are off.
        EXPECT_EQ(client.Sent().back() == (OctetList{0, 2, 2}), isKeptAlive);
    }
}

}  // namespace
}  // namespace tessary
