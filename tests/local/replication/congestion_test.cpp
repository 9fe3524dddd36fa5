/*
 * Simulates a link between a server's connection and a client, and checks how many packets the
 * server sends and how long they queue. Run moves a shared clock in small steps, and in each step
 * a client's server handles acknowledgements, fills a packet if it may send one, and updates.
 * Carry models the link's rate, queue and loss, Deliver its delay, and RunFrame the client that
 * reads and acknowledges. Each Run resets its results, so the tests run once to settle and once
 * more to measure.
 */
#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "local/harness/settable_clock.h"
#include "local/replication/client_connection.h"
#include "tests/support/transport_support.h"

namespace tessary::local {
namespace {

using std::chrono::milliseconds;

struct Conditions {
    double packetsPerSecond = 1000;  ///< full ones that the link carries
    // The limit is a waiting time of this many full packets, 50 ms with the default rate.
    size_t queue = 50;               ///< packets that may wait; further ones are lost
    TimeSpan roundTrip = milliseconds(40);
    TimeSpan jitter{};  ///< by which a packet may be late, in each direction
    double loss = 0;
    TimeSpan frame = milliseconds(16);      ///< of the client, which acknowledges in 20 frames a second at most
    TimeSpan serverStep = milliseconds(2);  ///< how often the server looks for work
};

/// A client in a crowd: the server fills every packet for it. The packets pass a simulated link.
class CrowdedClient {
public:
    /// A client with a neighbour shares its link, and runs with it.
    explicit CrowdedClient(const Conditions& conditions, uint8_t maxExtra = 100, CrowdedClient* neighbour = nullptr)
        : conditions(conditions),
          clock_(neighbour ? neighbour->clock_ : std::make_shared<SettableClock>()),
          isFreeAt_(neighbour ? neighbour->isFreeAt_ : std::make_shared<DateTime>()),
          server_(std::make_unique<Link>(*this),
                  {.clientId = ClientID(1),
                   .sendFrequency = 20,
                   .maxExtraFrequency = maxExtra,
                   .receiveFrequency = 20,
                   .disconnectTimeout = std::chrono::seconds(6),
                   .debugStreams = false},
                  SimulationClock(clock_), clock_, Logger()) {
        // There is no handshake here, so the client's side is declared connected.
        ombry_.Connected = true;
        if (neighbour) neighbour->clients_.push_back(this);
    }

    /// Also resets the results.
    void Run(double seconds) {
        for (CrowdedClient* client : clients_) {
            // hasEmptyPair is left out and so covers all runs together. The time of the last sent
            // packet stays too, so a gap across two runs counts in the second.
            client->received = client->sent = client->sentFull = 0;
            client->longestQueueing = client->longestGap = {};
        }
        for (const DateTime end = clock_->now + milliseconds(static_cast<int>(seconds * 1000)); clock_->now < end;) {
            clock_->now += conditions.serverStep;
            for (CrowdedClient* client : clients_) client->Step();
        }
    }

    Conditions conditions;
    int sent = 0, received = 0;
    int sentFull = 0;                          ///< of the sent packets, those that are not empty
    bool hasEmptyPair = false;                 ///< whether two empty packets have ever followed each other
    TimeSpan longestQueueing{}, longestGap{};  ///< the waiting time on the link; the time between two sent packets

private:
    struct Packet {
        OctetList octets;
        DateTime at;
    };
    struct Link final : IClientLink {
        explicit Link(CrowdedClient& client) : client(client) {}
        uint32_t HeaderSize() const override { return 0; }
        void Send(PooledOutStream packet) override { client.Carry(packet->Written()); }
        std::string ToString() const override { return "a simulated link"; }
        CrowdedClient& client;
    };

    void Step() {
        // Acknowledgements come first, so the server decides about sending with the newest news
        // from the client.
        for (; !acknowledgements_.empty() && acknowledgements_.front().at <= clock_->now;
             acknowledgements_.pop_front()) {
            PooledInStream packet = inPool_->Rent();
            packet->ResetAndWrite(acknowledgements_.front().octets);
            server_.HandlePacket(std::move(packet), payloads_);
        }
        if (server_.CanSend()) {
            OutPacket packet = server_.CreatePacket(true);
            // Moving to the end of the stream makes the packet count as full without any content.
            packet.Stream->Seek(packet.Stream->Capacity());
            server_.Send(std::move(packet));
        }
        server_.Update();
        if (clock_->now >= nextFrame_) RunFrame();
    }

    void Carry(Octets octets) {
        const DateTime now = clock_->now;
        // A packet counts as sent before the link can drop it, so the difference between sent and
        // received shows the losses.
        ++sent;
        const bool isEmpty = octets.size() < 100;
        sentFull += !isEmpty;
        // The exchange stands on the left so that it takes place for each packet, also for a full
        // one.
        hasEmptyPair |= std::exchange(wasEmpty_, isEmpty) && isEmpty;
        longestGap = std::max(longestGap, now - std::exchange(lastSent_, now));
        // At 50 packets a second a full packet occupies the link for 20 ms, and one of half the
        // size for 10 ms.
        const std::chrono::duration<double> perPacket(1 / conditions.packetsPerSecond);
        *isFreeAt_ = std::max(*isFreeAt_, now);
        const TimeSpan queueing = *isFreeAt_ - now;
        // A packet that finds the queue full takes no time on the link and does not count in the
        // longest waiting time.
        if (queueing >= perPacket * conditions.queue) return;
        longestQueueing = std::max(longestQueueing, queueing);
        *isFreeAt_ += std::chrono::duration_cast<TimeSpan>(perPacket * octets.size() / ClientConnection::PacketSize);
        // Loss strikes behind the queue, so a lost packet has still used the link.
        if (std::uniform_real_distribution<>()(random_) >= conditions.loss) Deliver(octets, *isFreeAt_, packets_);
    }

    /// Jitter never changes the order of the packets.
    void Deliver(Octets octets, DateTime sent, std::deque<Packet>& to) {
        // Half the round trip is the shortest way in one direction, and jitter can add to it but
        // not shorten it.
        const TimeSpan jitter(std::uniform_int_distribution<int64_t>(0, conditions.jitter.count())(random_));
        const DateTime at = sent + conditions.roundTrip / 2 + jitter;
        // An arrival is never earlier than that of the packet before it, which also holds when a
        // test shortens the round trip between two runs.
        to.push_back({{octets.begin(), octets.end()}, to.empty() ? at : std::max(at, to.back().at)});
    }

    void RunFrame() {
        nextFrame_ = clock_->now + conditions.frame;
        for (; !packets_.empty() && packets_.front().at <= clock_->now; packets_.pop_front()) {
            OmbryHeader header;
            DeliveryReports reports;
            InOctetStream packet(packets_.front().octets);
            // The header reader's answer is added, so a packet that it does not accept is not
            // counted.
            received += ombry_.ReadHeader(packet, header, reports);
        }
        if (clock_->now < nextSlot_) return;
        // The next slot follows from the last one, so lateness does not add up: with frames of 16
        // ms the acknowledgements leave after 64, 112 and 160 ms. With frames of 100 ms the later
        // time wins, so missed slots are not made up in a burst.
        nextSlot_ = std::max(nextSlot_ + milliseconds(50), clock_->now);
        const OutPacket packet = outgoing_.Create(*pool_, 0, Ack{});
        outgoing_.OnPacketSent(packet);
        // Acknowledgements skip the link's queue and loss, and have just its delay.
        Deliver(packet.Stream->Written(), clock_->now, acknowledgements_);
    }

    // The clock must stand before the connection and before lastSent_, since both are initialised
    // from it.
    const std::shared_ptr<SettableClock> clock_;
    const std::shared_ptr<DateTime> isFreeAt_;      ///< the link
    std::vector<CrowdedClient*> clients_ = {this};  ///< behind the same link
    ClientConnection server_;
    Ombry ombry_{Logger()};
    OutgoingPackets outgoing_{ombry_};
    const std::shared_ptr<Pool<OutOctetStream>> pool_ =
        Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(64); })
            .WithReturnAction(&OutOctetStream::Reset)
            .Prefill(1)
            .Build();
    const std::shared_ptr<Pool<InOctetStream>> inPool_ = MakeReceivePool();
    std::deque<Packet> packets_, acknowledgements_;
    std::vector<PooledInStream> payloads_;
    // The generator starts from its default seed, so each run of a test meets the same losses and
    // jitter.
    std::mt19937 random_;
    DateTime nextFrame_, nextSlot_, lastSent_ = clock_->now;
    bool wasEmpty_ = false;
};

TEST(Congestion, ExtraPacketsUseWhatTheLinkCarries) {
    // A packet at 50 a second takes 20 ms, so a limit of 90 ms allows fewer than five to wait,
    // although the queue has room for fifty. With a queue of three at 95 a second no packet can
    // wait longer than 32 ms, so there the received packets are the real check.
    const struct {
        const char* link;
        Conditions conditions;
        int leastReceived, longestQueueing;  ///< packets per second, milliseconds
    } cases[] = {
        {"fast", {}, 95, 5},
        {"half as fast", {.packetsPerSecond = 50}, 35, 90},
        {"hardly fast enough for the regular packets", {.packetsPerSecond = 24}, 20, 110},
        {"a small queue", {.packetsPerSecond = 95, .queue = 3}, 76, 35},
        {"lossy", {.loss = 0.05}, 90, 5},
        {"long", {.roundTrip = milliseconds(300)}, 55, 5},
        {"ten frames a second", {.frame = milliseconds(100)}, 95, 5},
        {"jitter", {.jitter = milliseconds(60)}, 80, 5},
    };
    for (const auto& [link, conditions, leastReceived, longestQueueing] : cases) {
        CrowdedClient client(conditions);
        client.Run(15);
        client.Run(20);
        EXPECT_GE(client.received, 20 * leastReceived) << link;
        EXPECT_LE(client.longestQueueing / milliseconds(1), longestQueueing) << link;
        // Regular packets are 50 ms apart, and the server may notice one step of 2 ms too late.
        EXPECT_LE(client.longestGap, milliseconds(52)) << link;
        EXPECT_FALSE(client.hasEmptyPair) << link;
    }
}

TEST(Congestion, ClientsBehindOneLinkGetEqualShares) {
    // An equal share is 140 / 3, about 47 packets a second. The clients join five seconds apart,
    // so the later ones have to win their share from a link that is already in use.
    const Conditions conditions{.packetsPerSecond = 140};
    CrowdedClient anna(conditions);
    anna.Run(5);
    CrowdedClient bert(conditions, 100, &anna);
    anna.Run(5);
    CrowdedClient cleo(conditions, 100, &anna);
    anna.Run(30);
    anna.Run(60);
    for (const CrowdedClient* client : {&anna, &bert, &cleo}) {
        EXPECT_GE(client->received, 60 * 38);
        EXPECT_LE(client->received, 60 * 50);
    }
}

TEST(Congestion, ALinkThatJustCarriesTheRegularPacketsKeepsAShortQueue) {
    // The link has half a packet a second to spare, so one packet too many takes two seconds to
    // drain. The limit of 150 ms is about three packets.
    CrowdedClient client({.packetsPerSecond = 20.5});
    client.Run(500);
    client.Run(100);
    EXPECT_LE(client.longestQueueing, milliseconds(150));
}

TEST(Congestion, ABusyServerSendsNoFewerPacketsToALossyLink) {
    // Most of these steps do not divide the 50 ms between packets, so the server has to make up
    // for lateness to reach twenty a second. Losses do not lower this count.
    for (const int step : {15, 20, 30, 40}) {
        CrowdedClient client({.loss = 0.2, .serverStep = milliseconds(step)});
        client.Run(30);
        EXPECT_GE(client.sent, 30 * 20 - 1) << step;
    }
}

TEST(Congestion, ALinkThatBecomesSlowerSoonHasNoQueue) {
    // Ten different start times let the slowdown meet the sending at different points.
    for (int start = 10; start < 20; ++start) {
        CrowdedClient client({.packetsPerSecond = 95});
        client.Run(start);
        client.conditions.packetsPerSecond = 24;
        client.Run(1);
        EXPECT_LE(client.longestQueueing, milliseconds(450)) << start;
        client.Run(3);
        EXPECT_LE(client.longestQueueing, milliseconds(100)) << start;
    }
}

TEST(Congestion, AQueueThatOthersCauseLeavesMostPacketsFull) {
    CrowdedClient client({});
    client.Run(20);
    for (int film = 0; film < 5; ++film) {
        // The longer round trip looks to the server like a queue of 150 ms, but sending less would
        // not shorten it. At least 54 of the 60 regular packets in three seconds must stay full.
        client.conditions.roundTrip = milliseconds(190);
        client.Run(3);
        EXPECT_GE(client.sentFull, 54) << film;
        client.conditions.roundTrip = milliseconds(40);
        client.Run(7);
    }
}

TEST(Congestion, WithoutExtraPacketsTheFrequencyIsConstant) {
    CrowdedClient client({}, 0);
    // The first second is left out, so that the start does not disturb the exact count of 10 times
    // 20.
    client.Run(1);
    client.Run(10);
    EXPECT_EQ(client.sent, 200);
    EXPECT_LE(client.longestGap, milliseconds(50));
}

}  // namespace
}  // namespace tessary::local
