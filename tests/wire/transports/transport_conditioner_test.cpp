/*
 * Checks a wrapper that imitates a bad network around another transport: it holds, delays, drops,
 * corrupts and repeats packets. Most tests put it in front of a fake that records what was sent
 * and hands out what should arrive, with a clock and a source of chance that they set themselves.
 * Delayed packets leave only during a later call, such as Send, Receive or Close, so a test moves
 * the clock first and then makes a call. The last two tests use real UDP sockets, one for the
 * listening side and one for two threads at once.
 */
#include "wire/transports/transport_conditioner.h"

#include <gmock/gmock.h>

#include <thread>

#include "tests/support/fake_transport.h"
#include "wire/transports/udp_transport.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

/// Chance that always comes out the same.
struct Fixed : IRandom {
    explicit Fixed(double value) : value(value) {}
    double NextDouble() override { return value; }
    double value;
};

struct TransportConditionerTest : testing::Test {
    TransportConditionerTest() { conditioner->Open({}, {}); }

    void Change(const std::function<void(TransportConditioner::Settings&)>& edit) { configuration->Change(edit); }
    // Replaces all conditions together; those not named in the call return to their defaults.
    void Set(const Condition& condition) {
        Change([&](auto& settings) { settings.Conditions = condition; });
    }
    void Send(uint8_t octet) { conditioner->Send(MakePacket(*conditioner, {octet})); }
    /// Receives what has arrived, each packet being one octet.
    OctetList Receive(std::vector<OctetList> arriving = {}) {
        // The packets go to the inner transport first, so they take the same way through the
        // conditioner as real ones.
        inner->arriving = std::move(arriving);
        std::vector<ReceivedPacket> received;
        conditioner->Receive(received);
        OctetList octets;
        for (const ReceivedPacket& packet : received) octets.push_back(packet.stream->ReadUint8());
        return octets;
    }
    /// What has left since the last call.
    OctetList Sent() {
        OctetList octets;
        // The exchange empties the record, so each call returns only what is new. Packets need at
        // least one octet here, since at(0) throws on an empty one.
        for (const OctetList& packet : std::exchange(inner->sent, {})) octets.push_back(packet.at(0));
        return octets;
    }

    // The conditioner is built from the three members above it and has to stay the last of them.
    std::shared_ptr<SettableClock> clock = std::make_shared<SettableClock>();
    std::shared_ptr<FakeTransport> inner = std::make_shared<FakeTransport>();
    std::shared_ptr<TransportConditioner::Configuration> configuration =
        std::make_shared<TransportConditioner::Configuration>();
    std::shared_ptr<TransportConditioner> conditioner =
        std::make_shared<TransportConditioner>(inner, configuration, clock);
};

TEST_F(TransportConditionerTest, ChangesNothingUnlessConfigured) {
    EXPECT_EQ(conditioner->Description(), "Fake (Conditioned)");
    EXPECT_TRUE(conditioner->CanSend());
    Send(1);
    Send(2);
    EXPECT_THAT(Sent(), ElementsAre(1, 2));
    EXPECT_THAT(Receive({{3}, {4}}), ElementsAre(3, 4));
}

TEST_F(TransportConditionerTest, HoldsPacketsOnRequest) {
    Change([](auto& settings) { settings.HoldOutgoingPackets = true; });
    Send(1);
    Send(2);
    EXPECT_THAT(Sent(), ElementsAre());
    conditioner->ReleaseAllHeldOutgoingPackets();
    EXPECT_THAT(Sent(), ElementsAre(1, 2));
}

TEST_F(TransportConditionerTest, DelaysPacketsInOrder) {
    Set({.sendDelaySec = 0.5f, .receiveDelaySec = 1});
    // Due at 500 ms. The second packet, sent at 499 ms, is due at 999 ms.
    Send(1);
    EXPECT_THAT(Receive({{10}}), ElementsAre());
    clock->now += 499ms;
    Send(2);
    EXPECT_THAT(Sent(), ElementsAre());
    clock->now += 1ms;
    // At 500 ms this call sends the first packet although nothing arrives: Receive also serves the
    // outgoing queue.
    Receive();
    EXPECT_THAT(Sent(), ElementsAre(1));

    Set({});
    // Without a delay this packet could go at once, but it must not overtake the second. So both
    // leave now, the second before its time.
    Send(3);
    EXPECT_THAT(Sent(), ElementsAre(2, 3));
    // Now it is 1000 ms, when the packet that arrived at 0 becomes due. The new one has no delay
    // but comes after it.
    clock->now += 500ms;
    EXPECT_THAT(Receive({{11}}), ElementsAre(10, 11));

    Set({.sendDelaySec = 0.5f});
    Send(4);  // such as the message that reports the disconnect
    // Close sends what is still delayed instead of discarding it.
    conditioner->Close();
    EXPECT_THAT(Sent(), ElementsAre(4));
}

TEST_F(TransportConditionerTest, DropsByChanceOrOnRequest) {
    int dropped = 0, sent = 0;
    Change([&](auto& settings) {
        settings.DropNextOutPacket = true;
        settings.OnNextOutPacketDropped = [&] { ++dropped; };
        settings.OnNextPacketSentOneShot = [&] { ++sent; };
    });
    // Only the first packet is dropped. Two are sent after it, but the one-shot callback runs
    // once.
    for (const uint8_t octet : {1, 2, 3}) Send(octet);
    EXPECT_THAT(Sent(), ElementsAre(2, 3));
    EXPECT_EQ(dropped, 1);
    EXPECT_EQ(sent, 1);

    const auto random = std::make_shared<Fixed>(0.25);
    Change([&](auto& settings) { settings.Random = random; });
    Set({.sendDropRate = 0.25f, .receiveDropRate = 0.25f});
    // A chance equal to the rate still drops the packet: 0.25 does, 0.26 does not.
    Send(4);
    EXPECT_THAT(Receive({{10}}), ElementsAre());
    random->value = 0.26;
    Send(5);
    EXPECT_THAT(Sent(), ElementsAre(5));
    EXPECT_THAT(Receive({{11}}), ElementsAre(11));
}

TEST_F(TransportConditionerTest, CorruptsPacketsAfterTheHeader) {
    const auto damaged = [&](float start, float rate) {
        // packetTamperRate chooses the packets, here all of them, and tamperRate the octets within
        // a packet.
        Set({.packetTamperRate = 1, .tamperRate = rate, .tamperStart = start});
        conditioner->Send(MakePacket(*conditioner, {1, 2, 3, 4}));
        return std::exchange(inner->sent, {}).at(0);
    };
    // A corrupted octet has all its bits inverted, so 1 becomes 0xFE and the result does not
    // depend on chance.
    EXPECT_EQ(damaged(0, 1), (OctetList{0xFE, 0xFD, 0xFC, 0xFB}));
    // Three quarters of the four octets alone would spare three of them. As the header counts too,
    // the start lies earlier and only two are spared.
    EXPECT_EQ(damaged(0.75f, 1), (OctetList{1, 2, 0xFC, 0xFB}));  // of the packet with its header
    EXPECT_EQ(damaged(1, 1), (OctetList{1, 2, 3, 4}));
    EXPECT_EQ(damaged(0, 0), (OctetList{1, 2, 3, 4}));
}

TEST_F(TransportConditionerTest, RepeatsTheLastPacket) {
    Set({.sendDuplicateRateSec = 2});
    Send(1);
    Send(2);
    // Clears the two regular sends, so that the loop counts only repetitions.
    Sent();
    OctetList repeated;
    for (int second = 1; second <= 5; ++second) {
        clock->now += 1s;
        Receive();
        repeated.push_back(static_cast<uint8_t>(Sent().size()));
    }
    // Repeated after 2 s and 4 s: each repetition starts the interval anew.
    EXPECT_THAT(repeated, ElementsAre(0, 1, 0, 1, 0));

    clock->now += 2s;
    // A repetition is due by now, but the conditioner is closed in the middle of its own Receive.
    // It has to notice that afterwards and send nothing more.
    inner->onReceive = [&] { conditioner->Close(); };  // as an owner does after an error
    Receive();
    EXPECT_THAT(Sent(), ElementsAre());
}

TEST_F(TransportConditionerTest, ReportsAFailedSend) {
    int sent = 0;
    Change([&](auto& settings) { settings.OnNextPacketSentOneShot = [&] { ++sent; }; });
    inner->onSend = [] { throw InvalidOperationException("closed"); };
    EXPECT_THROW(Send(1), InvalidOperationException);
    // The callback runs even if the send throws, and the exception still reaches the caller.
    EXPECT_EQ(sent, 1);
}

TEST(ListenTransportConditionerTest, DelaysTheServersPackets) {
    const auto clock = std::make_shared<SettableClock>();
    const auto configuration = std::make_shared<TransportConditioner::Configuration>();
    const auto listening = std::make_shared<UdpListenTransport>(nullptr, Logger());
    ListenTransportConditioner server(listening, configuration, clock);
    server.Listen(EndpointAt(loopback), {});
    UdpTransport client(nullptr, Logger());
    client.Open(EndpointAt(listening->LocalEndpoint()), {});
    // The server learns the client's address from this packet and answers to it below.
    client.Send(MakePacket(client, {1}));
    std::vector<ReceivedPacket> received;
    ASSERT_TRUE(Eventually([&] {
        server.Receive(received);
        return !received.empty();
    }));

    configuration->Change([](auto& settings) { settings.Conditions.sendDelaySec = 1; });
    server.SendTo(MakePacket(server, {2}), received[0].from, SessionID{9});
    clock->now += 1s;
    configuration->Change([](auto& settings) { settings.Conditions.sendDelaySec = 0; });
    // The earlier packet is due by now and has to leave first. The server makes no Receive call
    // after this, so SendTo itself has to send both.
    server.SendTo(MakePacket(server, {3}), received[0].from, SessionID{9});
    EXPECT_EQ(ReceivePackets(client, 2), (std::vector<OctetList>{{2}, {3}}));
}

TEST(ConcurrentTransportConditionerTest, IsSharedWithTheKeepAliveThread) {
    const auto configuration = std::make_shared<TransportConditioner::Configuration>();
    const auto listening = std::make_shared<UdpListenTransport>(nullptr, Logger());
    listening->Listen(EndpointAt(loopback), {});
    TransportConditioner conditioner(std::make_shared<UdpTransport>(nullptr, Logger()), configuration);
    conditioner.Open(EndpointAt(listening->LocalEndpoint()), {});
    configuration->Change([](auto& settings) {
        // The tiny delay sends packets through the queue, which both threads then fill and empty
        // at the same time.
        settings.Conditions = {.sendDelaySec = 1e-6f, .sendDropRate = 0.1f, .receiveDropRate = 0.1f};
    });
    std::thread keepAlive([&] {
        for (int i = 0; i < 500; ++i) conditioner.Send(MakePacket(conditioner, {1}));
    });
    std::vector<ReceivedPacket> received;
    for (int i = 0; i < 500; ++i) {
        conditioner.Send(MakePacket(conditioner, {2}));
        conditioner.Receive(received);
        // Switches holding on and off while the other thread sends. The last round, 499, leaves it
        // off.
        configuration->Change([&](auto& settings) { settings.HoldOutgoingPackets = i % 2 == 0; });
        conditioner.ReleaseAllHeldOutgoingPackets();
    }
    // The thread uses the conditioner by reference and has to end before the test does.
    keepAlive.join();
    // Chance and UDP may both lose packets, so no exact number is expected. The point is that both
    // threads get through and something arrives.
    EXPECT_FALSE(ReceivePackets(*listening, 1).empty());
}

}  // namespace
}  // namespace tessary
