/*
 * Plays the far end of TCP connections over loopback sockets to check framing, timeouts and the
 * order of events. In the fixture, a plain socket acts as the server and sends or expects literal
 * octets, while the client moves on whenever Receive is called. Timeouts follow a clock that the
 * tests set, so they need no waiting; whatever depends on the network is polled with Eventually.
 * The later tests drive TcpConnection itself with damaged streams and with more data than the
 * system buffers hold.
 */
#include "wire/transports/tcp_transport.h"

#include <gmock/gmock.h>

#include "tests/support/log_lines.h"
#include "tests/support/random_input.h"
#include "tests/support/transport_support.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;

/// Accepts a connection that is on its way.
Socket Accept(const Socket& listener) {
    Socket accepted;
    IPEndpoint from;
    // Accept does not wait: it returns a socket that is not open until a connection has arrived.
    EXPECT_TRUE(Eventually([&] { return (accepted = listener.Accept(from)).IsOpen(); }));
    return accepted;
}

/// A client in front of a server that the test plays itself, octet by octet.
struct TcpTransportTest : testing::Test {
    TcpTransportTest() {
        listener.Bind(loopback);
        listener.Listen();
    }
    void Connect() {
        // Open only starts the connection. The server side has to be accepted next, and then
        // Receive is called until the client notices and changes its state.
        client.Open(EndpointAt(listener.LocalEndpoint()), {});
        server = Accept(listener);
        ASSERT_TRUE(Eventually([&] {
            Receive();
            return client.State() == TransportState::Open;
        }));
    }
    void Receive() { client.Receive(received); }
    bool ReceiveUntilEventCount(size_t count) {
        return Eventually([&] {
            Receive();
            return events.size() >= count;
        });
    }
    /// The next octets that the server gets.
    OctetList Take(size_t count) {
        OctetList taken(count);
        size_t filled = 0;
        EXPECT_TRUE(Eventually([&] {
            // TCP keeps no boundaries, so a read may give fewer octets than wanted, or none yet.
            // Each one goes on where the last ended, and octets beyond the count stay in the
            // socket for the next Take.
            filled += server.Receive(std::span(taken).subspan(filled)).count;
            return filled == count;
        }));
        return taken;
    }

    std::shared_ptr<TrafficCounter> stats = std::make_shared<TrafficCounter>();
    std::shared_ptr<SettableClock> clock = std::make_shared<SettableClock>();
    TcpTransport client{stats, Logger(), clock};
    std::vector<ReceivedPacket> received;
    std::vector<std::string> events;
    // The handlers write to events. Members are destroyed in reverse order, so the subscriptions
    // have to stay below events and client to end before them.
    Subscription onOpen = client.OnOpen.Subscribe([this] { events.push_back("open"); });
    Subscription onError = client.OnError.Subscribe([this](const ConnectionException& error) {
        events.push_back(std::string(TypeName(typeid(error))) + ": " + error.Message());
    });
    Socket listener{Socket::Kind::Stream, loopback}, server;
};

TEST_F(TcpTransportTest, FramesPacketsByTheirLength) {
    Connect();
    // The client speaks first. After two leading octets comes a 64-bit number, lowest octet first:
    // 0x0102030405060708.
    EXPECT_EQ(Take(10), (OctetList{0x39, 5, 8, 7, 6, 5, 4, 3, 2, 1}));
    client.Send(MakePacket(client, {1, 2, 3, 4, 5}));
    client.Send(MakePacket(client, {}));
    // The length takes two octets, lowest first, and does not count itself. An empty packet is
    // therefore two zeros.
    EXPECT_EQ(Take(9), (OctetList{5, 0, 1, 2, 3, 4, 5, 0, 0}));
    // 10 octets of the opening and 9 of the packets: the counter includes all framing.
    EXPECT_EQ(stats->outgoingOctets, 19u);

    const OctetList longest(32767, 7);
    // An empty packet, one of two octets, and the header of the longest one: 32767 is 0x7FFF.
    OctetList stream{0, 0, 2, 0, 8, 9, 0xFF, 0x7F};
    stream.insert(stream.end(), longest.begin(), longest.end());
    // The cut falls inside the second packet, after its 8. The client has to deliver the first
    // packet and keep the started one until the rest arrives.
    server.Send(Octets(stream).first(5));
    EXPECT_EQ(ReceivePackets(client, 1), (std::vector<OctetList>{{}}));
    server.Send(Octets(stream).subspan(5));
    EXPECT_EQ(ReceivePackets(client, 2), (std::vector<OctetList>{{8, 9}, longest}));
    EXPECT_EQ(stats->incomingOctets, stream.size());

    // 0x8000 is 32768, one above the limit. The header alone is enough for the error; the client
    // must not wait for the body.
    server.Send(OctetList{0, 0x80, 1});
    EXPECT_TRUE(ReceiveUntilEventCount(2));
    EXPECT_THAT(events, ElementsAre("open", "ConnectionException: Received unexpectedly big packet: 32768B"));
}

TEST_F(TcpTransportTest, TimesOutWithASilentServer) {
    Connect();
    clock->now += 4s;
    // Even an empty packet restarts the timeout. Without it, the 4999 ms below would add up to
    // almost 9 s of silence.
    server.Send(OctetList{0, 0});
    ReceivePackets(client, 1);
    clock->now += 4999ms;
    Receive();
    EXPECT_THAT(events, ElementsAre("open"));
    // Exactly 5 s of silence already count as a timeout.
    clock->now += 1ms;
    Receive();
    EXPECT_THAT(events, ElementsAre("open",
                                    "ConnectionTimeoutException: Connection timed out: Receive failure, "
                                    "Timeout: 0:00:05"));
}

TEST_F(TcpTransportTest, ReportsHowTheServerDisconnected) {
    Connect();
    server.Close();  // with unread octets, which resets the connection
    EXPECT_TRUE(ReceiveUntilEventCount(2));
    EXPECT_THAT(events, ElementsAre("open", "ConnectionClosedException: Connection reset by peer: Receive failure"));

    // After an error the client has to be closed before it can be opened again.
    client.Close();
    events.clear();
    Connect();
    // Reads the client's opening, so that closing does not reset the connection this time.
    Take(10);
    server.Close();  // in order; only a later write notices
    // The first write after the server has closed may still succeed, because the system takes it
    // before the answer arrives. Hence the repetition.
    EXPECT_TRUE(Eventually([&] {
        client.Send(MakePacket(client, {1}));
        Receive();
        return events.size() > 1;
    }));
    // The system's reason may differ from run to run, so only the type and the failed operation
    // are fixed.
    EXPECT_THAT(events[1], AllOf(StartsWith("ConnectionClosedException: "), EndsWith(": Send failure")));
}

/// The last packet may say why the server ends the connection, so its reader comes first.
TEST_F(TcpTransportTest, DeliversTheLastPacketsBeforeItReportsTheEnd) {
    Connect();
    server.Send(OctetList{1, 0, 42});
    server.Close();  // with unread octets, which resets the connection
    EXPECT_EQ(ReceivePackets(client, 1), (std::vector<OctetList>{{42}}));
    // The packet is out and the error is not yet raised; it follows in a later Receive.
    EXPECT_THAT(events, ElementsAre("open"));
    EXPECT_TRUE(ReceiveUntilEventCount(2));
}

TEST_F(TcpTransportTest, ReportsAFailedConnect) {
    Socket deaf(Socket::Kind::Stream, loopback);  // has a port but does not listen
    deaf.Bind(loopback);
    const EndpointData endpoint = EndpointAt(deaf.LocalEndpoint());
    // An Open that throws leaves the client ready for the next one, which follows at once.
    EXPECT_THROW(client.Open({.host = "localhost", .port = 1}, {}), Exception);
    client.Open(endpoint, {});
    EXPECT_TRUE(ReceiveUntilEventCount(1));
    // A second Receive must not report the same failure again.
    Receive();
    EXPECT_THAT(events, ElementsAre("ConnectionException: Connection refused: TCP connection failure"));

    LogLines log;
    // The failure does not end the Opening state by itself. Until it is closed, the client answers
    // another Open with a warning and drops what it is given to send.
    EXPECT_EQ(client.State(), TransportState::Opening);
    client.Open(endpoint, {});
    EXPECT_THAT(log.lines, ElementsAre("Warning Tried to open connection in invalid state currentState=Opening"));
    client.Send(MakePacket(client, {1}));
    EXPECT_EQ(stats->outgoingPackets, 0u);
}

TEST_F(TcpTransportTest, TimesOutIfTheServerDoesNotAnswer) {
    Socket busy(Socket::Kind::Stream, loopback), waiting(Socket::Kind::Stream, loopback);
    busy.Bind(loopback);
    busy.Listen(0);
    waiting.Connect(busy.LocalEndpoint());  // fills the queue, so that no other client gets an answer
    // The queue has to be full before the client tries; otherwise the client could take the free
    // place and connect.
    ASSERT_TRUE(waiting.WaitUntilWritable(1s));
    client.Open(EndpointAt(busy.LocalEndpoint()), {});
    clock->now += 4999ms;
    Receive();
    EXPECT_THAT(events, ElementsAre());
    clock->now += 1ms;
    Receive();
    // Repeated to show that the timeout is reported once.
    Receive();
    EXPECT_THAT(events, ElementsAre("ConnectionTimeoutException: Connection timed out: TCP connection failure, "
                                    "Timeout: 0:00:05"));
}

TEST_F(TcpTransportTest, RaisesNoEventIfItIsClosedWhileConnecting) {
    client.Open(EndpointAt(listener.LocalEndpoint()), {});
    // Closing has to give up the pending attempt, or the next Receive could still raise the open
    // event.
    client.Close();
    Receive();
    EXPECT_THAT(events, ElementsAre());
}

TEST(TcpConnectionTest, SurvivesInvalidData) {
    Socket listener(Socket::Kind::Stream, loopback);
    listener.Bind(loopback);
    listener.Listen();
    RandomInput random;
    for (int i = 0; i < 300; ++i) {
        Socket client(Socket::Kind::Stream, loopback);
        client.Connect(listener.LocalEndpoint());
        TcpConnection server;
        server.StartServer(Accept(listener), loopback);
        // A valid opening, as a client would send it, with the number 1. The damage comes only
        // after the whole stream is built, so it may hit the opening, a length or a body.
        OctetList stream{0x39, 5, 1, 0, 0, 0, 0, 0, 0, 0};
        while (random.Below(4) > 0) {
            const OctetList packet = random.Octets(300);
            stream.insert(stream.end(),
                          {static_cast<uint8_t>(packet.size()), static_cast<uint8_t>(packet.size() >> 8)});
            stream.insert(stream.end(), packet.begin(), packet.end());
        }
        client.Send(random.Damaged(stream));
        // The end of the stream lets the server finish even if a damaged length promises more
        // octets than follow.
        client.ShutdownSend();
        std::vector<ReceivedPacket> received;
        EXPECT_TRUE(Eventually([&] { return server.Receive(received) || server.HasPeerEnded(); }));
        // Whatever the damage did, no packet above the limit may be delivered.
        for (const ReceivedPacket& packet : received) EXPECT_LE(packet.stream->Length(), TcpConnection::MaxPacketSize);
    }
}

/// How much the system takes from a sender whose peer does not read.
size_t SystemCapacity(const Socket& listener) {
    Socket sender(Socket::Kind::Stream, loopback);
    sender.Connect(listener.LocalEndpoint());
    // The receiver never reads, but it has to stay open until the loop ends, or the sends would
    // fail instead of filling the buffers.
    const Socket receiver = Accept(listener);
    size_t capacity = 0;
    while (const size_t taken = sender.Send(OctetList(32000)).count) capacity += taken;
    return capacity;
}

TEST(ConcurrentTcpConnectionTest, FinishesItsStreamOrTimesOut) {
    Socket listener(Socket::Kind::Stream, loopback);
    listener.Bind(loopback);
    listener.Listen();
    // About 500000 octets more than the system takes, so that part of the stream is still waiting
    // in the client when it closes.
    const size_t count = (SystemCapacity(listener) + 500'000) / 32000;
    for (const TimeSpan flushTimeout : {TimeSpan(10s), TimeSpan(0)}) {
        Socket connecting(Socket::Kind::Stream, loopback);
        connecting.Connect(listener.LocalEndpoint());
        TcpConnection server, client;
        server.StartServer(Accept(listener), loopback);
        client.StartClient(std::move(connecting), loopback, 77);
        // One stream serves for all packets and is overwritten in each round. If Send kept only a
        // reference to it, the numbers checked at the end would be wrong.
        OutOctetStream packet(32000);
        for (size_t i = 0; i < count; ++i) {
            // The first octets stay free for the length that goes in front of the packet.
            packet.Seek(TcpConnection::HeaderSize);
            packet.WriteUint32(static_cast<uint32_t>(i));
            // Moving the position to the end gives the packet its full size without writing the
            // rest.
            packet.Seek(32000);
            client.Send(packet);
        }
        // The server starts to read only after this call, on the same thread. Close must therefore
        // not wait for the stream to drain, which has to go on in the background.
        client.Close(flushTimeout);

        std::vector<ReceivedPacket> received;
        EXPECT_TRUE(Eventually([&] {
            server.Receive(received);
            return server.HasPeerEnded();
        }));
        EXPECT_EQ(server.UniqueRoomId(), 77u);
        // Without time to flush, only what had already left the client arrives.
        if (flushTimeout == TimeSpan(0))
            EXPECT_LT(received.size(), count);
        else
            EXPECT_EQ(received.size(), count);
        // Even a stream that was cut short gives whole packets, in order and without a gap.
        for (size_t i = 0; i < received.size(); ++i) EXPECT_EQ(received[i].stream->ReadUint32(), i);
    }
}

}  // namespace
}  // namespace tessary
