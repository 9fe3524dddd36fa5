/*
 * Runs a Kestin client against an AcceptingSide over loopback sockets and checks delivery reports,
 * the errors that end a connection, and the fallback to TCP. Connection puts a
 * TransportConditioner between the client and the real transport, to lose, double, delay or hold
 * packets. Time passes only when a test moves the shared clock, while the sockets work in real
 * time. Therefore ClientReceives() and ServerReceives() wait until the packet counters of both
 * ends agree before a test moves on.
 */
#include <gmock/gmock.h>

#include "tests/support/fake_transport.h"
#include "tests/wire/accepting_side.h"
#include "wire/kestin.h"
#include "wire/transports/compound_transport.h"
#include "wire/transports/tcp_transport.h"
#include "wire/transports/transport_conditioner.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

/// A client and the accepting side, joined by real sockets, on one clock that the test moves.
struct Connection {
    const TransportType type;
    std::shared_ptr<SettableClock> clock = std::make_shared<SettableClock>();
    std::shared_ptr<TrafficCounter> traffic = std::make_shared<TrafficCounter>();
    std::shared_ptr<TransportConditioner::Configuration> network =
        std::make_shared<TransportConditioner::Configuration>();
    // Set by TransportFactory when the client connects, and null until then.
    std::shared_ptr<TransportConditioner> transport;
    bool fallsBack = false;
    AcceptingSide server;
    Kestin client;
    std::vector<InPacket> payloads;
    std::vector<std::string> errors;
    // Declared after client and errors, so it is destroyed before them and the handler cannot run
    // on a dead list.
    Subscription onError =
        client.OnError.Subscribe([this](const ConnectionException& error) { errors.push_back(error.Message()); });

    // With UDPWithTCPFallback the server runs in TCP mode as well. It then holds the UDP port
    // without answering there, which is what drives the client to TCP.
    explicit Connection(TransportType type)
        : type(type), server(type != TransportType::UDPOnly), client(Logger(), MakeServices()) {}

    // Keep-alives are off, so none gets among the packets that are counted. Both stopwatches and
    // the transports read the same clock, so one step of it moves every timeout.
    KestinServices MakeServices() {
        const auto makeStopwatch = [this] { return std::make_unique<SettableStopwatch>(clock); };
        return {.KeepAliveProvider = [] { return false; },
                .SendTimerProvider = makeStopwatch,
                .ConnectionTimerProvider = makeStopwatch,
                .TransportFactory =
                    [this](const Logger& logger) {
                        std::shared_ptr<ITransport> udp = std::make_shared<UdpTransport>(traffic, logger, clock);
                        std::shared_ptr<ITransport> tcp = std::make_shared<TcpTransport>(traffic, logger, clock);
                        std::shared_ptr<ITransport> wire = type == TransportType::UDPOnly ? udp : tcp;
                        if (type == TransportType::UDPWithTCPFallback)
                            wire = std::make_shared<CompoundTransport>(udp, tcp, fallsBack, clock);
                        // The traffic is counted in the transport below the conditioner. Packets
                        // that the conditioner drops on arrival are therefore still counted, and
                        // those it holds back count only once they are released.
                        return transport = std::make_shared<TransportConditioner>(wire, network, clock);
                    }};
    }
    void Connect() { client.Connect(server.Endpoint(), ConnectionType::Client); }

    /// Everything that is under way arrives before the clock moves on, however busy the machine is.
    void ClientReceives() {
        // An error ends the wait too, because a broken connection would never bring the counters
        // together.
        EXPECT_TRUE(Eventually([&] {
            client.Receive(payloads);
            return traffic->incomingPackets == server.packetsOut || !errors.empty();
        }));
    }
    void ServerReceives() {
        // Over TCP the client first sends its room ID, which counts as outgoing but never shows up
        // as a received packet; preamblesIn makes up for it. The server counts packets even while
        // it is cut off, so this wait also ends then.
        EXPECT_TRUE(Eventually([&] {
            server.Receive();
            return traffic->outgoingPackets == server.packetsIn + server.preamblesIn;
        }));
    }
};

class BadNetworkTest : public testing::TestWithParam<TransportType> {};
INSTANTIATE_TEST_SUITE_P(Over, BadNetworkTest, testing::Values(TransportType::UDPOnly, TransportType::TCPOnly),
                         [](const auto& info) { return ToText(info.param); });

/// Each packet was reported once, in the order of sending, and as lost exactly when its number did not arrive.
void ExpectTrueReports(const std::vector<SequenceId>& sent, const std::vector<DeliveryInfo>& reports,
                       const std::set<uint32_t>& arrived) {
    // Both lists are read by the same index below, so a difference in length must stop here.
    ASSERT_EQ(reports.size(), sent.size());
    for (uint32_t number = 0; number < sent.size(); ++number) {
        ASSERT_EQ(reports[number].PacketSequenceId, sent[number]) << number;
        ASSERT_EQ(reports[number].WasDelivered, arrived.contains(number)) << number;
    }
    // These two limits keep the test from passing without having tested anything: of 800 packets,
    // more than 100 must be lost and more than 400 must arrive.
    EXPECT_GT(sent.size() - arrived.size(), sent.size() / 8) << "the network was too good";
    EXPECT_GT(arrived.size(), sent.size() / 2) << "the network was too bad";
}

TEST_P(BadNetworkTest, ReportsTheDeliveryOfEveryPacket) {
    Connection connection(GetParam());
    // The names refer to the members themselves. This matters for transport, which gets its value
    // only in Connect() below.
    auto& [type, clock, traffic, network, transport, fallsBack, server, client, payloads, errors, onError] = connection;
    std::vector<SequenceId> sent;
    std::vector<DeliveryInfo> reports;
    std::set<uint32_t> arrived;
    const Subscription onDelivery =
        client.OnDeliveryInfo.Subscribe([&](const DeliveryInfo& info) { reports.push_back(info); });

    // The test and the conditioner draw from separate generators with fixed seeds, so the draws of
    // one do not shift those of the other.
    SystemRandom random(1);
    network->Change([](auto& settings) { settings.Random = std::make_shared<SystemRandom>(2); });
    const auto happens = [&](double rate) { return random.NextDouble() < rate; };
    connection.Connect();
    // Up to 6200 steps of 10 ms. In the last two seconds the network is good and the client sends
    // no new numbers, so the reports of all its packets can still come in.
    for (TimeSpan time{}; time < 62s && errors.empty(); time += 10ms, clock->now += 10ms) {
        const bool isBad = time < 60s;
        // The server is silent for just under 4 s, which must not end the connection, as the
        // timeout is 5 s.
        server.isCutOff = time > 30s && time < 34s;
        network->Change([&](TransportConditioner::Settings& settings) {
            settings.HoldOutgoingPackets = isBad && happens(0.1);
            // Starting afresh in each step limits the delay below to the packets that arrive in
            // this step.
            settings.Conditions = {};
            if (!isBad) return;
            settings.Conditions.sendDropRate = settings.Conditions.receiveDropRate = 0.2f;
            settings.Conditions.sendDuplicateRateSec = 0.1f;
            // The server sends every 50 ms, so a packet held up for 120 ms can be overtaken by the
            // two after it.
            if (happens(0.1)) settings.Conditions.receiveDelaySec = 0.12f;  // later packets overtake this one
        });

        payloads.clear();
        connection.ClientReceives();
        for (const InPacket& packet : payloads)
            EXPECT_TRUE(arrived.insert(packet.Stream->ReadUint32()).second) << "a packet came twice";
        if (isBad && client.CanSend() && happens(0.7)) {
            OutPacket packet = client.CreatePacket(true);
            // The number is the packet's index in sent, so it has to be written before the
            // packet's ID is added there.
            packet.Stream->WriteUint32(static_cast<uint32_t>(sent.size()));
            sent.push_back(packet.SequenceId);
            client.Send(std::move(packet));
        }
        client.Update();
        if (happens(0.1)) transport->ReleaseAllHeldOutgoingPackets();
        connection.ServerReceives();
        if (time % 50ms == 0ms) server.SendNumber();
    }
    EXPECT_THAT(errors, IsEmpty());
    ExpectTrueReports(sent, reports, server.arrived);
    // The server sends to the very end, and reports come in the order of sending, so the
    // unreported packets are the tail of the list.
    server.sent.resize(server.reports.size());  // the last ones are still under way
    ExpectTrueReports(server.sent, server.reports, arrived);

    client.Disconnect(ConnectionCloseReason::GracefulClose);
    EXPECT_TRUE(Eventually([&] {
        server.Receive();
        return server.left.has_value();
    }));
    EXPECT_EQ(server.left, ConnectionCloseReason::GracefulClose);
}

TEST(EndToEndTest, ReportsHowAConnectionEnds) {
    const auto refuse = [](Connection& connection) {
        connection.server.answer = DisconnectRequest{ConnectionCloseReason::RoomFull};
    };
    const auto fallSilent = [](Connection& connection) {
        connection.server.isCutOff = true;
        connection.clock->now += 5s;
    };
    const struct {
        TransportType type;
        std::function<void(Connection&)> cause;
        const char* error;
    } cases[] = {
        {TransportType::UDPOnly, refuse, "DenyReason: RoomFull"},
        {TransportType::TCPOnly, refuse, "DenyReason: RoomFull"},
        {TransportType::UDPOnly, fallSilent, "Connection timeout: no valid message received in time, Timeout: 0:00:05"},
        {TransportType::TCPOnly, fallSilent, "Connection timed out: Receive failure, Timeout: 0:00:05"},
        {TransportType::TCPOnly, [](Connection& connection) { connection.server.Reset(); },
         "Connection reset by peer: Receive failure"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.error);
        Connection connection(c.type);
        connection.Connect();
        // The transport must be open and the request sent before the cause strikes. The server has
        // read nothing so far: refuse can still replace its answer, and Reset() can accept the
        // waiting socket itself.
        ASSERT_TRUE(Eventually([&] {
            connection.client.Receive(connection.payloads);
            return connection.client.State() == ConnectionState::Connecting;
        }));
        c.cause(connection);
        EXPECT_TRUE(Eventually([&] {
            connection.server.Receive();
            connection.client.Receive(connection.payloads);
            return !connection.errors.empty();
        }));
        EXPECT_THAT(connection.errors, ElementsAre(c.error));
    }
}

TEST(EndToEndTest, FallsBackToTcpIfUdpGetsNoAnswer) {
    Connection connection(TransportType::UDPWithTCPFallback);
    connection.Connect();
    EXPECT_EQ(connection.client.TransportDescription(), "UDP (Conditioned)");
    // Five seconds without an answer make the compound transport give up UDP. The client starts
    // over through TCP, and the owner sees no error.
    connection.clock->now += 5s;
    EXPECT_TRUE(Eventually([&] {
        connection.client.Receive(connection.payloads);
        connection.server.Receive();
        return connection.client.State() == ConnectionState::Connected;
    }));
    EXPECT_EQ(connection.client.TransportDescription(), "TCP (fallback) (Conditioned)");
    EXPECT_THAT(connection.errors, IsEmpty());
}

}  // namespace
}  // namespace tessary
