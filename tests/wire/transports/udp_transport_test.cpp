/*
 * Tests the UDP transports against a peer that the test plays itself on a real loopback socket.
 * The shared fixture holds that socket, the client, its clock and a list of its errors as text,
 * and the parameterized tests run once with each of the two client versions. A client has to send
 * first, because only then does the server side learn its address and can answer. Further tests
 * cover the listening transport, closing during a send on another thread, and the text forms of
 * endpoints and session ids.
 */
#include "wire/transports/udp_transport.h"

#include <thread>

#include "foundation/command_line.h"
#include "tests/support/log_lines.h"
#include "tests/support/transport_support.h"
#include "wire/transports/udp_transport_v2.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;

/// A client in front of a server that the test plays itself.
struct ClientAndServer {
    explicit ClientAndServer(bool usesV2) : isV2(usesV2) { server.Bind(loopback); }

    std::shared_ptr<UdpTransport> MakeClient() const {
        // The 1000 is the largest datagram that this version takes in, which
        // DropsTruncatedDatagrams relies on.
        if (isV2) return std::make_shared<UdpTransportV2>(1000, stats, Logger(), clock);
        return std::make_shared<UdpTransport>(stats, Logger(), clock);
    }

    /// What the server receives from the client.
    OctetList Take() {
        // Larger than any datagram the tests expect, and cut to the received size below. If
        // nothing arrives, the test is marked as failed and the 2000 octets are returned
        // unchanged.
        OctetList memory(2000);
        EXPECT_TRUE(Eventually([&] {
            Socket::Datagram datagram{memory};
            // An error also means that nothing has arrived yet, so it only leads to another
            // attempt.
            if (server.ReceiveFrom({&datagram, 1}).error) return false;
            memory.resize(datagram.size);
            // The system chooses the client's port, so a test must call Take before it can send
            // anything to clientEndpoint.
            clientEndpoint = datagram.from;
            return true;
        }));
        return memory;
    }

    // The order of the members matters: MakeClient reads isV2, stats and clock while client is
    // being initialized, so they have to be declared before it.
    const bool isV2;
    std::shared_ptr<TrafficCounter> stats = std::make_shared<TrafficCounter>();
    std::shared_ptr<SettableClock> clock = std::make_shared<SettableClock>();
    std::shared_ptr<UdpTransport> client = MakeClient();
    std::vector<std::string> errors;
    // Declared after client and errors, so that the subscription is destroyed before either of
    // them.
    Subscription onError = client->OnError.Subscribe([this](const ConnectionException& error) {
        errors.push_back(std::string(TypeName(typeid(error))) + ": " + error.Message());
    });
    Socket server{Socket::Kind::Datagram, loopback};
    IPEndpoint clientEndpoint;
};
// ClientAndServer is constructed before the test base. That works because GetParam is static and
// the parameter is set before the fixture is created.
struct UdpTransportTest : ClientAndServer, testing::TestWithParam<bool> {
    UdpTransportTest() : ClientAndServer(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(Both, UdpTransportTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "UDPv2" : "UDP"; });

TEST_P(UdpTransportTest, DropsPacketsOfOtherSessions) {
    client->Open(EndpointAt(server.LocalEndpoint()), {});
    client->Send(MakePacket(*client, {1, 2, 3}));
    // The header is the room id 5, low octet first, and a session id of 0 because the server has
    // not assigned one yet. Four octets of header and three of content make the 7 counted below.
    EXPECT_EQ(Take(), (OctetList{5, 0, 0, 0, 1, 2, 3}));
    EXPECT_EQ(stats->outgoingOctets, 7u);

    LogLines log;
    // The client adopts session 2, 1 from the first datagram. The second differs in the session
    // and the third in the room, the next three are too short for a header, and the last is
    // complete with empty content. So only 10 and the empty packet get through.
    for (const OctetList& datagram : {OctetList{5, 0, 2, 1, 10}, OctetList{5, 0, 3, 1, 11}, OctetList{7, 0, 2, 1, 12},
                                      OctetList{}, OctetList{5}, OctetList{5, 0, 2}, OctetList{5, 0, 2, 1}})
        server.SendTo(clientEndpoint, datagram);
    EXPECT_EQ(ReceivePackets(*client, 2), (std::vector<OctetList>{{10}, {}}));
    // Two datagrams of 5 octets and one of 4 are counted, which makes 14, or 3 + 3 + 2 = 8 without
    // the room id. One of the dropped datagrams is therefore included.
    EXPECT_EQ(stats->incomingOctets, isV2 ? 14u : 8u);  // without the room, except in the experimental one
    // The wrong room and the three short datagrams leave a line each, while the wrong session is
    // dropped silently.
    ASSERT_EQ(log.lines.size(), 4u);
    EXPECT_EQ(log.lines[0], isV2 ? "Warning Packet with wrong roomId. actual=7 expected=5"
                                 : "Warning Received packet with wrong roomId. Ignoring. room=7 expected=5");
    EXPECT_EQ(log.lines[1], "Warning Received packet with missing roomId. Ignoring this packet.");

    client->Send(MakePacket(*client, {4}));
    // The adopted session now stands in the header of what the client sends.
    EXPECT_EQ(Take(), (OctetList{5, 0, 2, 1, 4}));
}

TEST_P(UdpTransportTest, ReportsATimeoutUntilItIsClosed) {
    const std::string silence =
        "ConnectionTimeoutException: Connection timeout: no valid message received in time, Timeout: 0:00:05";
    std::vector<ReceivedPacket> received;
    client->Open(EndpointAt(server.LocalEndpoint()), {});
    client->Send(MakePacket(*client, {}));
    Take();
    // Moves the clock and returns only the errors of the single Receive that follows.
    const auto errorsAfter = [&](TimeSpan time) {
        clock->now += time;
        errors.clear();
        client->Receive(received);
        return errors;
    };
    using Errors = std::vector<std::string>;
    EXPECT_EQ(errorsAfter(4s), Errors{});
    server.SendTo(clientEndpoint, OctetList{5, 0, 2, 1});
    ReceivePackets(*client, 1);
    // The packet restarted the count at 4 s, so 4999 ms is still within the limit, and the 1 ms
    // added below reaches exactly 5 s.
    EXPECT_EQ(errorsAfter(4999ms), Errors{});
    server.SendTo(clientEndpoint, OctetList{7, 0, 2, 1});  // another room's datagram is no sign of life
    LogLines log;
    EXPECT_EQ(errorsAfter(1ms), Errors{silence});
    // The error is not reported just once: each Receive repeats it while the silence lasts, even
    // if no time has passed.
    EXPECT_EQ(errorsAfter(0s), Errors{silence});
    EXPECT_EQ(std::ranges::count(log.lines, "Error TIMEOUT"), isV2 ? 2 : 0);
    client->Close();
    EXPECT_EQ(errorsAfter(1s), Errors{});
    // After Close, Receive is quiet but Send throws, which is how a sending thread learns that it
    // has to stop.
    EXPECT_THROW(client->Send(MakePacket(*client, {})), SocketException);
}

TEST_P(UdpTransportTest, ARefusedDatagramCountsAsLost) {
    client->Listen({.host = "127.0.0.1", .port = 0}, {});
    // Nothing can be delivered to port 0. UDP promises no delivery anyway, so the failure must
    // neither throw nor close the transport.
    const IPEndpoint nowhere = *IPEndpoint::Parse("127.0.0.1", 0);
    EXPECT_NO_THROW(client->SendTo(MakePacket(*client, {}), nowhere, {}));
    EXPECT_EQ(client->State(), TransportState::Open);
}

// A failed Open or Listen is reported through OnError instead of being thrown, and leaves the
// transport closed and ready for another attempt. Each message puts the cause first and the failed
// operation last.
TEST_P(UdpTransportTest, ReportsAFailedOpen) {
    const std::string open = isV2 ? "Open failed" : "Failed to open UDP transport";
    const std::string listen = isV2 ? "Listen failed" : "Failed to listen to UDP transport";
    client->Open({.host = "no host", .port = 1}, {});
    client->Open({.host = "127.0.0.1", .port = 70000}, {});
    // The test's own server already holds this port.
    client->Listen(EndpointAt(server.LocalEndpoint()), {});
    EXPECT_EQ(client->State(), TransportState::Closed);
    client->Open(EndpointAt(server.LocalEndpoint()), {});
    EXPECT_EQ(client->State(), TransportState::Open);
    // Opening twice is an error too, but the first connection is meant to be closed explicitly.
    client->Open(EndpointAt(server.LocalEndpoint()), {});
    EXPECT_EQ(
        errors,
        (std::vector<std::string>{
            "ConnectionException: " +
                std::string(isV2 ? "Failed to parse host: no host: " : "Couldn't find the dns lookup for no host: ") +
                open,
            "ConnectionException: Invalid port: 70000: " + open,
            Format("ConnectionException: Cannot listen on {0}: Address already in use: {1}", server.LocalEndpoint(),
                   listen),
            "ConnectionException: Can't open multiple times. Use 'Close' first.: " + open,
        }));
}

struct UdpTransportV1Test : ClientAndServer, testing::Test {
    UdpTransportV1Test() : ClientAndServer(false) {}
};
struct UdpTransportV2Test : ClientAndServer, testing::Test {
    UdpTransportV2Test() : ClientAndServer(true) {}
};

TEST_F(UdpTransportV1Test, ReceivesOnlyFromItsServer) {
    client->Open(EndpointAt(server.LocalEndpoint()), {});
    client->Send(MakePacket(*client, {}));
    Take();
    Socket stranger(Socket::Kind::Datagram, loopback);
    stranger.Bind(loopback);
    // Room and session are right, so only the sender's address can get this one dropped. It is
    // sent first, so that waiting for the server's packet covers it as well.
    stranger.SendTo(clientEndpoint, OctetList{5, 0, 2, 1, 66});
    server.SendTo(clientEndpoint, OctetList{5, 0, 2, 1, 10});
    LogLines log;
    EXPECT_EQ(ReceivePackets(*client, 1), (std::vector<OctetList>{{10}}));
    EXPECT_EQ(log.lines, (std::vector<std::string>{
                             Format("Warning Received packet from wrong IPEndPoint. Ignoring. from={0} expected={1}",
                                    stranger.LocalEndpoint(), server.LocalEndpoint())}));
}

TEST_F(UdpTransportV1Test, SendsNothingWithTheBlockOption) {
    const std::vector<std::string> arguments = CommandLine::Arguments();
    // The arguments are shared by the whole process and are read when the client is constructed.
    // They are therefore set just for MakeClient and restored before anything else can see them.
    CommandLine::SetArguments({"game", "--dev-blockudp"});
    const auto blocked = MakeClient();
    CommandLine::SetArguments(arguments);
    blocked->Open(EndpointAt(server.LocalEndpoint()), {});
    // The caller notices nothing of the block; only the counter shows that no packet left.
    EXPECT_TRUE(blocked->CanSend());
    blocked->Send(MakePacket(*blocked, {1}));
    EXPECT_EQ(stats->outgoingPackets, 0u);
}

TEST_F(UdpTransportV2Test, DropsTruncatedDatagrams) {
    client->Open(EndpointAt(server.LocalEndpoint()), {});
    client->Send(MakePacket(*client, {}));
    Take();
    OctetList datagram{5, 0, 2, 1};
    // The first datagram is one octet too long and is dropped as a whole instead of being
    // delivered cut. The second just fits and yields 1000 - 4 = 996 octets of content.
    for (const size_t length : {1001, 1000}) {
        datagram.resize(length);
        server.SendTo(clientEndpoint, datagram);
    }
    EXPECT_EQ(ReceivePackets(*client, 1), (std::vector<OctetList>{OctetList(996)}));
}

TEST_F(UdpTransportV2Test, ReportsAClosedPortOnce) {
    const IPEndpoint deaf = server.LocalEndpoint();
    // The socket keeps the port occupied, yet the system refuses datagrams from other senders as
    // if the port were closed.
    server.Connect(deaf);  // hears only itself now
    client->Open(EndpointAt(deaf), {});
    std::vector<ReceivedPacket> received;
    const auto sendAndReceive = [&] {
        client->Send(MakePacket(*client, {1}));
        client->Send(MakePacket(*client, {1}));  // must not throw the first one's error
        client->Receive(received);
        return !errors.empty();
    };
    EXPECT_TRUE(Eventually(sendAndReceive));
    // Another round runs into the same refusal, but the list must still hold a single error.
    sendAndReceive();
    EXPECT_EQ(
        errors,
        (std::vector<std::string>{Format("ConnectionException: Receive error: Connection refused, From: {0}", deaf)}));
}

TEST(UdpListenTransportTest, ServesAllRoomsOverOneSocket) {
    UdpListenTransport server(nullptr, Logger());
    server.ListenToAllRooms({.host = "127.0.0.1"}, {});
    // The id 700 does not fit into one octet, so it shows that both octets of the room are used.
    for (const uint16_t room : {3, 700}) {
        UdpTransport client(nullptr, Logger());
        client.Open({.host = "127.0.0.1", .port = server.LocalEndpoint().port, .roomId = room}, {});
        client.Send(MakePacket(client, {42}));
        std::vector<ReceivedPacket> received;
        ASSERT_TRUE(Eventually([&] {
            server.Receive(received);
            return !received.empty();
        }));
        EXPECT_EQ(UdpListenTransport::RoomOf(received[0]), room);
        // The listener leaves the session id in the stream, so a reader has to take these two
        // octets before the content.
        EXPECT_EQ(received[0].stream->ReadUint16(), 0) << "the client has no session yet";
        EXPECT_EQ(received[0].stream->ReadUint8(), 42);
        server.SendTo(MakePacket(server, {43}), received[0].from, SessionID{0x0102}, room);
        EXPECT_EQ(ReceivePackets(client, 1), (std::vector<OctetList>{{43}}));
    }
}

TEST(UdpListenTransportTest, SpeaksIPv6) {
    UdpListenTransport server(nullptr, Logger());
    server.Listen({.host = "::1"}, {});
    // A failed Listen leaves the transport unable to send, which serves here as the check for
    // IPv6.
    if (!server.CanSend()) GTEST_SKIP() << "this machine has no IPv6";
    UdpTransport client(nullptr, Logger());
    client.Open({.host = "::1", .port = server.LocalEndpoint().port}, {});
    client.Send(MakePacket(client, {42}));
    std::vector<ReceivedPacket> received;
    ASSERT_TRUE(Eventually([&] {
        server.Receive(received);
        return !received.empty();
    }));
    EXPECT_EQ(received[0].from, IPEndpoint::Parse("::1", client.LocalEndpoint().port));
    server.SendTo(MakePacket(server, {43}), received[0].from, SessionID::None);
    EXPECT_EQ(ReceivePackets(client, 1), (std::vector<OctetList>{{43}}));
}

TEST(ConcurrentUdpTransportTest, SendsFromAnotherThreadWhileItIsClosed) {
    const auto client = std::make_shared<UdpTransport>(nullptr, Logger());
    client->Open({.host = "127.0.0.1", .port = 9}, {});
    std::atomic<int> sent{0};
    // The loop ends only when Send throws after Close. If Send merely did nothing then, the join
    // below would wait forever.
    std::thread keepAlive([&] {
        try {
            for (;;) {
                client->Send(MakePacket(*client, {1}));
                ++sent;
            }
        } catch (const SocketException&) {
        }
    });
    while (sent < 100) std::this_thread::yield();
    client->Close();
    keepAlive.join();
}

TEST(IPEndpointTest, ParsesOnlyLiteralAddresses) {
    EXPECT_EQ(ToText(IPEndpoint::Parse("127.0.0.1", 32001)), "127.0.0.1:32001");
    EXPECT_EQ(ToText(IPEndpoint::Parse("::1", 32001)), "[::1]:32001");
    // Names would need a lookup, and a port belongs in the second argument. The others have too
    // few parts, a part above 255 or a digit that is not hexadecimal.
    for (const char* text : {"", "localhost", "127.0.0", "256.0.0.1", "127.0.0.1:1", "::g"})
        EXPECT_FALSE(IPEndpoint::Parse(text, 1)) << text;
}

TEST(SessionIDTest, PrintsItsOctetsInWireOrder) {
    // The low octet goes first, so 0x1234 prints as 34 12, and zeros are kept, so 0x00AB gives
    // AB00.
    EXPECT_EQ(SessionID{0x1234}.ToString(), "3412");
    EXPECT_EQ(SessionID{0x00AB}.ToString(), "AB00");
}

}  // namespace
}  // namespace tessary
