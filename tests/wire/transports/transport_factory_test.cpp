/*
 * Checks which transport a type and a configuration lead to, and how a compound transport moves
 * from its primary to its fallback. The factory tests talk to real loopback sockets, while the
 * compound tests use fakes whose events they raise by hand. Silence is simulated by moving a
 * settable clock or by a timeout of zero, and Eventually repeats Receive until the expected state
 * is reached. A fallback can be remembered beyond the transport that needed it, so state has to be
 * cleared between factory tests.
 */
#include "wire/transports/transport_factory.h"

#include "tests/support/fake_transport.h"
#include "wire/transports/compound_transport.h"
#include "wire/transports/transport_conditioner.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;

struct TransportFactoryTest : testing::Test {
    // A remembered fallback changes what later factories create, so without this the results would
    // depend on the order of the tests.
    ~TransportFactoryTest() override { DefaultTransportFactory::ForgetFallback(); }
    static std::shared_ptr<ITransport> Create(TransportType type, TransportConfiguration configuration) {
        return DefaultTransportFactory(type, configuration).Create(32767, nullptr, Logger());
    }
};

TEST_F(TransportFactoryTest, CreatesTheConfiguredTransport) {
    using enum TransportType;
    using enum TransportConfiguration;
    // The experimental configuration affects the UDP part alone: UDPOnly turns into UDPv2, whereas
    // TCPOnly stays TCP. With a fallback configured, the description is that of the UDP part as
    // long as no fallback is remembered.
    const struct {
        TransportType type;
        TransportConfiguration configuration;
        const char* description;
    } cases[] = {
        {TCPOnly, Default, "TCP"},
        {TCPOnly, ManagedWithExperimentalUDP, "TCP"},
        {UDPOnly, ManagedOnly, "UDP"},
        {UDPOnly, ManagedWithExperimentalUDP, "UDPv2"},
        {UDPWithTCPFallback, Default, "UDP"},
        {UDPWithTCPFallback, ManagedWithExperimentalUDP, "UDPv2"},
    };
    for (const auto& c : cases) EXPECT_EQ(Create(c.type, c.configuration)->Description(), c.description);
    EXPECT_THROW(Create(static_cast<TransportType>(3), Default), ArgumentOutOfRangeException);
}

TEST_F(TransportFactoryTest, ItsTransportsUseItsClock) {
    Socket udp(Socket::Kind::Datagram, loopback), tcp(Socket::Kind::Stream, loopback);
    udp.Bind(loopback);
    tcp.Bind(loopback);
    // Listening is enough for the system to complete a TCP connection, so the client gets through
    // although nobody accepts it or answers.
    tcp.Listen();
    const std::tuple<TransportType, TransportConfiguration, IPEndpoint> cases[] = {
        {TransportType::UDPOnly, TransportConfiguration::Default, udp.LocalEndpoint()},
        {TransportType::UDPOnly, TransportConfiguration::ManagedWithExperimentalUDP, udp.LocalEndpoint()},
        {TransportType::TCPOnly, TransportConfiguration::Default, tcp.LocalEndpoint()}};
    for (const auto& [type, configuration, silentServer] : cases) {
        const auto clock = std::make_shared<SettableClock>();
        const auto transport = DefaultTransportFactory(type, configuration, clock).Create(32767, nullptr, Logger());
        int errors = 0;
        const Subscription onError = transport->OnError.Subscribe([&](auto&) { ++errors; });
        transport->Open(EndpointAt(silentServer), {});
        std::vector<ReceivedPacket> received;
        // The connection must stand before the clock moves, so that the only error left to come is
        // the one about silence.
        ASSERT_TRUE(Eventually([&] {
            transport->Receive(received);
            return transport->CanSend();
        }));
        // The default settings allow 5 s of silence, and reaching the limit already counts. Hardly
        // any real time passes, so an error proves that the transport reads the clock given to the
        // factory.
        clock->now += 5s;
        transport->Receive(received);
        EXPECT_EQ(errors, 1) << transport->Description();
    }
}

TEST_F(TransportFactoryTest, FallsBackToTcpIfUdpGetsNoAnswer) {
    Socket udp, tcp(Socket::Kind::Stream, loopback);  // on the same port
    // The system picks a free UDP port, but the same number may be taken for TCP. The bind then
    // throws, and the next round replaces the UDP socket to try another port.
    ASSERT_TRUE(Eventually([&] {
        udp = Socket(Socket::Kind::Datagram, loopback);
        udp.Bind(loopback);
        try {
            tcp.Bind(udp.LocalEndpoint());
            return true;
        } catch (const SocketException&) {
            return false;
        }
    }));
    tcp.Listen();

    const auto transport = Create(TransportType::UDPWithTCPFallback, TransportConfiguration::Default);
    int opened = 0;
    const Subscription onOpen = transport->OnOpen.Subscribe([&] { ++opened; });
    // The switch to TCP has to stay invisible as an error, so any report fails the test.
    const Subscription onError = transport->OnError.Subscribe([](auto& error) { ADD_FAILURE() << error.Message(); });
    ConnectionSettings impatient;
    // With zero tolerance for silence the UDP attempt gives up without a wait, and no clock has to
    // be passed in.
    impatient.SetDisconnectTimeoutMilliseconds(0);
    transport->Open(EndpointAt(tcp.LocalEndpoint()), impatient);
    EXPECT_EQ(transport->HeaderSize(), 4u);

    std::vector<ReceivedPacket> received;
    EXPECT_TRUE(Eventually([&] {
        transport->Receive(received);
        // OnOpen is raised once for UDP and once more for TCP.
        return opened == 2;
    }));
    // The header size follows the transport in use, from 4 octets with UDP to 2 with TCP, so a
    // value read before the switch is stale.
    EXPECT_EQ(transport->HeaderSize(), 2u);
    EXPECT_TRUE(transport->CanSend());

    // The next transport of this kind starts with TCP at once. The experimental UDP is remembered
    // separately and still gets its own attempt.
    EXPECT_EQ(Create(TransportType::UDPWithTCPFallback, TransportConfiguration::Default)->Description(),
              "TCP (fallback)");
    EXPECT_EQ(
        Create(TransportType::UDPWithTCPFallback, TransportConfiguration::ManagedWithExperimentalUDP)->Description(),
        "UDPv2");
}

TEST(CompoundTransportTest, FallsBackOnlyAfterAnEarlyTimeout) {
    const ConnectionTimeoutException timeout(5s);
    const ConnectionClosedException closed;
    // Without any answer a timeout switches over, even after 60 s. Once a packet has arrived the
    // error is passed on instead, but the flag is still set if the timeout comes at most 5 s after
    // opening: 5 s sets it, 5001 ms does not.
    const struct {
        const char* what;
        bool anyPacket;
        TimeSpan afterOpen;
        const ConnectionException& error;
        bool isPassedOn, isRemembered;
    } cases[] = {
        {"no answer", false, 60s, timeout, false, true},
        {"silence soon after an answer", true, 5s, timeout, true, true},
        {"silence later on", true, 5001ms, timeout, true, false},
        {"another error", false, 1s, closed, true, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const auto clock = std::make_shared<SettableClock>();
        const auto primary = std::make_shared<FakeTransport>(), fallback = std::make_shared<FakeTransport>();
        bool useFallBack = false;
        int errors = 0;
        // The transport writes to this local flag through a reference, so the flag must outlive
        // it.
        CompoundTransport transport(primary, fallback, useFallBack, clock);
        const Subscription onError = transport.OnError.Subscribe([&](const ConnectionException&) { ++errors; });
        transport.Open({}, {});
        if (c.anyPacket) primary->arriving = {{1}};
        std::vector<ReceivedPacket> received;
        for (int frame = 0; frame < 2; ++frame) transport.Receive(received);
        clock->now += c.afterOpen;
        primary->OnError.Raise(c.error);
        EXPECT_EQ(errors, c.isPassedOn);
        EXPECT_EQ(useFallBack, c.isRemembered);
        // One of the two is open afterwards. An error that is passed on leaves the primary open,
        // and a switch closes it and opens the fallback.
        EXPECT_EQ(primary->State(), c.isPassedOn ? TransportState::Open : TransportState::Closed);
        EXPECT_EQ(fallback->State(), c.isPassedOn ? TransportState::Closed : TransportState::Open);
        if (c.isPassedOn) continue;
        fallback->OnError.Raise(timeout);  // nothing is left to fall back to
        EXPECT_EQ(errors, 1);
    }
}

// A network that answers neither transport says nothing against the primary, so after Close the
// flag may stay set only if the fallback received a packet.
TEST(CompoundTransportTest, RemembersOnlyAFallbackThatGotAnAnswer) {
    for (const bool isAnswered : {false, true}) {
        const auto primary = std::make_shared<FakeTransport>(), fallback = std::make_shared<FakeTransport>();
        bool useFallBack = false;
        CompoundTransport transport(primary, fallback, useFallBack);
        transport.Open({}, {});
        primary->OnError.Raise(ConnectionTimeoutException(5s));
        if (isAnswered) fallback->arriving = {{1}};
        std::vector<ReceivedPacket> received;
        transport.Receive(received);
        transport.Close();
        EXPECT_EQ(useFallBack, isAnswered);
    }
}

// The handlers drop the last outside owner while Open or Receive is still running in the
// conditioner and in the compound transport within it. Both calls have to return without touching
// freed memory.
TEST(TransportTest, MayBeDestroyedByItsEventHandlers) {
    const auto clock = std::make_shared<SettableClock>();
    for (const bool duringOpen : {true, false}) {
        bool useFallBack = false;
        auto inner = std::make_shared<FakeTransport>();
        // The raw pointer avoids a cycle: a shared one would let the fake own itself and never be
        // destroyed.
        inner->onReceive = [transport = inner.get()] { transport->OnError.Raise(ConnectionClosedException()); };
        auto outer = std::make_shared<TransportConditioner>(
            std::make_shared<CompoundTransport>(std::move(inner), std::make_shared<FakeTransport>(), useFallBack));
        const std::weak_ptr<TransportConditioner> watch = outer;
        const Subscription onOpen = outer->OnOpen.Subscribe([&] {
            if (duringOpen) outer.reset();
        });
        const Subscription onError = outer->OnError.Subscribe([&](auto&) { outer.reset(); });
        std::vector<ReceivedPacket> received;
        outer->Open({}, {});
        if (outer) outer->Receive(received);
        // Whatever kept the object alive during the call must have let go of it by now.
        EXPECT_TRUE(watch.expired());
    }
}

}  // namespace
}  // namespace tessary
