/*
 * Calls a transport through InteropTransport, a table of plain function pointers, as a native core
 * would: Construct fills the table, calls pass its Cookie back, and Destruct ends the cookie's
 * life. NativeCore wraps that order around a real UDP transport, a fake that the test feeds, or
 * one that throws. Open, Send, BeginReceive and ReceiveOne return -1 on failure while plain
 * queries fall back to 0, and the reasons go to the log, so the tests read both. Callbacks get a
 * raw context pointer, which has to live as long as the transport does, not just as long as the
 * core.
 */
#include "interop/native_transport.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "foundation/net/connection_errors.h"
#include "tests/support/fake_transport.h"
#include "tests/support/log_lines.h"
#include "wire/transports/transport_factory.h"
#include "wire/transports/udp_transport.h"

namespace tessary {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

/// Hands out a transport that the test keeps an eye on.
struct FakeFactory : ITransportFactory {
    // Made once and returned by every Create, so the test can feed or raise events on the very
    // object that the core uses. Two cores on one factory would share it.
    std::shared_ptr<FakeTransport> transport = std::make_shared<FakeTransport>();
    std::shared_ptr<ITransport> Create(uint16_t, std::shared_ptr<ITrafficCounter>, const Logger&) override {
        return transport;
    }
};

/// What a native core does: it keeps the table and passes its own pointers around.
struct NativeCore {
    // The factory starts without a source of transports, so Factory has to be set before
    // Construct, which otherwise returns -1 and leaves the table's Cookie at 0.
    explicit NativeCore(std::shared_ptr<ITransportFactory> transports) {
        factory.Factory = std::move(transports);
        EXPECT_EQ(factory.Construct(&table, 1000), 0);
    }
    // Close needs a living cookie, so it comes before Destruct. Some tests destruct the cookie
    // themselves; both calls then run here with an unknown one and have to put up with it.
    ~NativeCore() {
        table.Close(table.Cookie);
        NativeTransportFactory::Destruct(table.Cookie);
    }
    int32_t Send(const OctetList& octets) {
        return table.Send(table.Cookie, octets.data(), static_cast<int32_t>(octets.size()));
    }
    // The buffers stay at 100 and 16 bytes whatever lengths are passed on. A test can therefore
    // claim too little room, or a negative amount, without a real overrun.
    int32_t ReceiveOne(int32_t capacity = 100, int32_t addressLength = 16) {
        received.assign(100, 0);
        address.fill(0);
        const int32_t size =
            table.ReceiveOne(table.Cookie, received.data(), capacity, address.data(), addressLength, &isIPv6, &port);
        // A failure of -1 must become 0 here, since resize would take it for a huge unsigned size.
        received.resize(std::max(size, 0));
        return size;
    }

    NativeTransportFactory factory{nullptr, Logger()};
    InteropTransport table{};
    OctetList received;
    std::array<uint8_t, 16> address{};
    // Neither 0 nor 1, so a check for 0 proves that the call has written the flag.
    uint8_t isIPv6 = 9;
    uint16_t port = 0;
};

TEST(NativeTransportTest, ExchangesPacketsWithAServer) {
    UdpTransport server(nullptr, Logger());
    server.Listen(EndpointAt(loopback), {});
    NativeCore core(std::make_shared<DefaultTransportFactory>(TransportType::UDPOnly, TransportConfiguration::Default));
    std::atomic<int> opened = 0;
    // The callback is a plain function pointer, so the lambda captures nothing and finds its
    // counter through the context.
    core.table.SetOnOpenCallback(core.table.Cookie, &opened,
                                 [](void* context) { ++*static_cast<std::atomic<int>*>(context); });

    EXPECT_EQ(core.table.GetState(core.table.Cookie), TransportState::Closed);
    EXPECT_EQ(core.table.Open(core.table.Cookie, InteropEndpointData(EndpointAt(server.LocalEndpoint())),
                              InteropConnectionSettings(ConnectionSettings())),
              0);
    EXPECT_EQ(core.table.GetState(core.table.Cookie), TransportState::Open);
    // Checked without waiting: the open event has to arrive before Open returns.
    EXPECT_EQ(opened, 1);
    EXPECT_EQ(core.Send({1, 2, 3}), 0);

    std::vector<ReceivedPacket> received;
    // UDP delivers in its own time, so both directions are polled. Until the first packet is here,
    // the server has no address to reply to.
    ASSERT_TRUE(Eventually([&] {
        server.Receive(received);
        return !received.empty();
    }));
    server.SendTo(MakePacket(server, {4, 5}), received[0].from, SessionID{1});
    ASSERT_TRUE(Eventually([&] { return core.table.BeginReceive(core.table.Cookie) == 1; }));
    EXPECT_EQ(core.ReceiveOne(), 2);
    EXPECT_THAT(core.received, ElementsAre(4, 5));
    // An IPv4 address fills just the first four of the 16 bytes.
    EXPECT_THAT(std::span(core.address).first(4), ElementsAre(127, 0, 0, 1));
    EXPECT_EQ(core.port, server.LocalEndpoint().port);
    EXPECT_EQ(core.isIPv6, 0);
    // 0 stands for an empty queue, in contrast to -1 for a failure.
    EXPECT_EQ(core.ReceiveOne(), 0);
}

// BeginReceive moves what has arrived into a queue and returns the length of that queue;
// ReceiveOne takes one packet from its front, but only if both the data and the address fit.
TEST(NativeTransportTest, APacketThatDoesNotFitIsKept) {
    const auto factory = std::make_shared<FakeFactory>();
    NativeCore core(factory);
    factory->transport->arriving = {{1, 2, 3}, {4}};
    EXPECT_EQ(core.table.BeginReceive(core.table.Cookie), 2);
    factory->transport->arriving = {{5}};
    // Two packets left over from the first call and one new one make 3.
    EXPECT_EQ(core.table.BeginReceive(core.table.Cookie), 3);
    LogLines log;
    // Four refusals in turn: 2 bytes of room for a packet of 3, a negative capacity, a negative
    // address length, and 3 bytes for an address of 4.
    EXPECT_EQ(core.ReceiveOne(2), -1);
    EXPECT_EQ(core.ReceiveOne(-1), -1);
    EXPECT_EQ(core.ReceiveOne(100, -1), -1);
    EXPECT_EQ(core.ReceiveOne(100, 3), -1);
    EXPECT_THAT(log.lines, ElementsAre(StartsWith("Error Failed to prepare disconnect the transport exception="),
                                       StartsWith("Error Failed to prepare disconnect the transport exception="),
                                       StartsWith("Error Failed to prepare disconnect the transport exception="),
                                       "Error Failed to write IPAddress bytes"));
    // Exactly enough room will do: 3 bytes of data and 4 of address. The size of 3 also shows that
    // the refusals left the first packet at the front; the next call gets {4}.
    EXPECT_EQ(core.ReceiveOne(3, 4), 3);
    EXPECT_EQ(core.ReceiveOne(), 1);
}

/// A transport on which everything fails.
struct BrokenTransport : ITransport {
    // Being noreturn, it lets the overrides below return values in name without a return
    // statement.
    [[noreturn]] static void Fail() { throw IOException("broken"); }
    TransportState State() const override { Fail(); }
    bool IsReliable() const override { Fail(); }
    bool CanSend() const override { Fail(); }
    uint32_t HeaderSize() const override { Fail(); }
    std::string Description() const override { Fail(); }
    void Open(const EndpointData&, const ConnectionSettings&) override { Fail(); }
    void Close() override { Fail(); }
    void Send(PooledOutStream) override { Fail(); }
    void Receive(std::vector<ReceivedPacket>&) override { Fail(); }
    void PrepareDisconnect() override { Fail(); }
};
// Creation works at first, which gives the test a valid cookie for a transport whose calls throw.
// With isBroken set, Create itself throws.
struct BrokenFactory : ITransportFactory {
    bool isBroken = false;
    std::shared_ptr<ITransport> Create(uint16_t, std::shared_ptr<ITrafficCounter>, const Logger&) override {
        if (isBroken) BrokenTransport::Fail();
        return std::make_shared<BrokenTransport>();
    }
};

std::vector<int> CallEverything(NativeCore& core) {
    const InteropTransport& table = core.table;
    const uint32_t cookie = table.Cookie;
    table.SetOnErrorCallback(cookie, nullptr, nullptr);
    table.SetOnOpenCallback(cookie, nullptr, nullptr);
    table.Close(cookie);
    table.PrepareDisconnect(cookie);
    // A braced list is evaluated from left to right, and the expected log lines rely on that
    // order.
    return {static_cast<int>(table.GetState(cookie)),
            table.IsReliable(cookie),
            table.CanSend(cookie),
            table.GetHeaderSize(cookie),
            table.Open(cookie, {}, {}),
            core.Send({1}),
            table.BeginReceive(cookie),
            core.ReceiveOne()};
}

// No exception may cross the table. Close, PrepareDisconnect, Open, Send and BeginReceive log the
// cause, while the four queries return 0 silently. ReceiveOne returns 0 as well, because nothing
// was queued.
TEST(NativeTransportTest, FailuresAreReturnedAsResults) {
    Log::GetLogger("test");  // the first one of a process has something to say
    const auto factory = std::make_shared<BrokenFactory>();
    NativeCore core(factory);
    {
        LogLines log;
        EXPECT_THAT(CallEverything(core), ElementsAre(0, 0, 0, 0, -1, -1, -1, 0));
        const std::string cause = " exception=IOException: broken";
        EXPECT_THAT(log.lines, ElementsAre("Error Failed to close the transport" + cause,
                                           "Error Failed to prepare disconnect the transport" + cause,
                                           "Error Failed to open the transport" + cause,
                                           "Error Failed to send on the transport" + cause,
                                           "Error Failed to receive on the transport" + cause));
    }
    // From here on the cookie is unknown, so even ReceiveOne fails, with -1 instead of 0.
    NativeTransportFactory::Destruct(core.table.Cookie);
    {
        LogLines log;
        EXPECT_THAT(CallEverything(core), ElementsAre(0, 0, 0, 0, -1, -1, -1, -1));
        EXPECT_THAT(log.lines, testing::Each("Error Cannot find transport instance with given cookie. cookie=" +
                                             ToText(core.table.Cookie)));
        // One line for each call in CallEverything: four without a result and eight with one.
        EXPECT_EQ(log.lines.size(), 12u);
    }
    LogLines log;
    InteropTransport table{};
    factory->isBroken = true;
    // Construct fails twice, first because Create throws and then because there is no factory.
    // Neither attempt may leave a cookie in the table.
    EXPECT_EQ(core.factory.Construct(&table, 1000), -1);
    core.factory.Factory = nullptr;
    EXPECT_EQ(core.factory.Construct(&table, 1000), -1);
    EXPECT_EQ(table.Cookie, 0u);
    EXPECT_EQ(log.lines.back(), "Error Failed to construct a new transport because the factory is not set.");
}

TEST(NativeTransportTest, EventsArriveUntilAnOpenTransportFails) {
    auto factory = std::make_shared<FakeFactory>();
    // Declared before the core and outside its block, as the callback still writes here after the
    // core has gone.
    std::vector<InteropTransportError> errors;
    const std::weak_ptr<FakeTransport> transport = factory->transport;
    {
        NativeCore core(factory);
        core.table.SetOnErrorCallback(core.table.Cookie, &errors, [](void* context, InteropTransportError error) {
            static_cast<std::vector<InteropTransportError>*>(context)->push_back(error);
        });
        core.table.SetOnOpenCallback(core.table.Cookie, nullptr, nullptr);
        core.table.Open(core.table.Cookie, {}, {});
        transport.lock()->OnError.Raise(ConnectionException("lost"));
        // Destructed while open: the Close in the core's destructor no longer finds the cookie, so
        // the transport stays open without an owner in this test.
        NativeTransportFactory::Destruct(core.table.Cookie);
    }
    factory.reset();
    ASSERT_FALSE(transport.expired()) << "it was never closed";
    // The transport has outlived its cookie and still reports to the callback; this failure is
    // what lets it go. The pointer from lock() lasts to the end of the statement, so the object is
    // not destroyed in the middle of its own event.
    transport.lock()->OnError.Raise(ConnectionTimeoutException(std::chrono::seconds(5)));
    EXPECT_THAT(errors, ElementsAre(InteropTransportError::Unknown, InteropTransportError::Timeout));
    EXPECT_TRUE(transport.expired());

    factory = std::make_shared<FakeFactory>();
    const std::weak_ptr<FakeTransport> closed = factory->transport;
    // A temporary core, closed and destructed within this statement. The exchange gives up the
    // test's own reference, which would otherwise keep the transport alive.
    NativeCore(std::exchange(factory, nullptr));
    EXPECT_TRUE(closed.expired()) << "a closed one goes with its cookie";
}

TEST(ConcurrentNativeTransportTest, CoresOnSeveralThreadsShareOnlyTheCookies) {
    std::atomic<int> opened = 0;
    const auto count = [](void* context) { ++*static_cast<std::atomic<int>*>(context); };
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 50; ++round) {
                const auto factory = std::make_shared<FakeFactory>();
                // The transport's own thread, which goes on after the core has let go.
                std::jthread events;
                // Declared after events and so destroyed before it: the thread is joined only once
                // the core has gone, and its event may fall before, during or after the core's
                // end.
                NativeCore core(factory);
                core.table.SetOnOpenCallback(core.table.Cookie, &opened, count);
                events = std::jthread([transport = factory->transport] { transport->OnOpen.Raise(); });
                // Sets the same callback again while the other thread may be raising the event.
                // The values are equal, so whichever one the event meets, it counts in the same
                // place.
                core.table.SetOnOpenCallback(core.table.Cookie, &opened, count);
                core.table.Open(core.table.Cookie, {}, {});
                EXPECT_EQ(core.Send({1}), 0);
            }
        });
    // Joins the threads, so that the counter is final when it is read.
    threads.clear();
    // 4 threads with 50 rounds make 200, one certain event for each round.
    EXPECT_GE(opened, 200) << "the other event may come too late";
}

}  // namespace
}  // namespace tessary
