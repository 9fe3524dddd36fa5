/*
 * Tests the browser transport by playing the web page it talks to. The fixture passes in a bridge
 * whose functions note each call, and keeps the callbacks it is given, so that a test can report
 * opens, packets and errors as a page would. Calls and events go into one list, which makes their
 * order checkable. Reports carry a connection id, by which they find their transport or are
 * dropped.
 */
#include "wire/transports/web_transport.h"

#include <gmock/gmock.h>

#include <thread>

#include "foundation/platform.h"
#include "tests/support/log_lines.h"
#include "tests/support/transport_support.h"

namespace tessary {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(WebTransportTest, NeedsABrowser) {
    LogLines log;
    EXPECT_THROW(WebTransport(WebBridge(), nullptr, Logger()), InvalidOperationException);
    EXPECT_EQ(log.lines, std::vector<std::string>{"Error Can't use WebConnection in a non-WebGL client."});
}

/// Plays the script of a page, and notes its calls and the events of the transport.
class WebPageTest : public testing::Test {
protected:
    WebPageTest() {
        WebBridge bridge;
        // The returned 7 identifies this connection in the later calls to the page and in the
        // reports from it.
        bridge.WebInitialize = [this](auto onConnect, auto onPacket, auto onError) {
            reportOpen = onConnect;
            reportPacket = onPacket;
            reportError = onError;
            return 7;
        };
        bridge.WebConnect = [this](const auto&... arguments) {
            // All eight arguments are joined by spaces, so an empty one shows up as two spaces in
            // a row.
            calls.push_back(Format("{0} {1} {2} {3} {4} {5} {6} {7}", arguments...));
        };
        bridge.WebSend = [this](int32_t id, Octets octets) {
            calls.push_back(Format("{0} sends {1}", id, octets.size()));
        };
        bridge.WebDisconnect = [this](int32_t id) { calls.push_back(Format("{0} ends", id)); };
        transport = std::make_unique<WebTransport>(bridge, nullptr, Logger());
        events.Listen(transport->OnOpen, [this] { calls.push_back("open"); });
        events.Listen(transport->OnError,
                      [this](const ConnectionException& error) { calls.push_back(error.Message()); });
    }
    ~WebPageTest() override { Platform::Current().running = platformBefore; }

    // The constructor of the transport throws on other platforms, so the switch has to happen
    // before the fixture's constructor body runs. The exchange also keeps the former value for the
    // destructor.
    const RunningPlatform platformBefore = std::exchange(Platform::Current().running, RunningPlatform::WebGL);
    LogLines log;
    WebBridge::ConnectCallback reportOpen = nullptr;
    WebBridge::PacketCallback reportPacket = nullptr;
    WebBridge::ErrorCallback reportError = nullptr;
    std::vector<std::string> calls;
    std::unique_ptr<WebTransport> transport;
    Subscriptions events;
};

TEST_F(WebPageTest, ExchangesPacketsOfItsOwnConnection) {
    const uint8_t packet[] = {8, 9};
    // The event list below has a single "open" after the connect call, so this early report has no
    // effect.
    reportOpen(7);  // before Open was called
    transport->Open({.host = "a.example",
                     .port = 80,
                     .runtimeKey = "key",
                     .roomId = 3,
                     .uniqueRoomId = 4,
                     .region = "eu",
                     .schemaId = "s"},
                    {});
    // No connection has the id 6, so this packet must not turn up among the received ones.
    reportPacket(6, 1, packet);
    reportOpen(7);
    transport->Send(MakePacket(*transport, {1, 2}));
    reportPacket(7, 2, packet);
    EXPECT_EQ(ReceivePackets(*transport, 1), (std::vector<OctetList>{{8, 9}}));
    transport->Close();
    // After Close even a readable error is no longer passed on.
    reportError(7, "{}");
    // With the transport gone, the id 7 leads nowhere. The next report is not valid JSON and would
    // leave a line in the log if it were parsed.
    transport = nullptr;
    reportError(7, "not even read");
    EXPECT_THAT(calls, ElementsAre("7 http://a.example:80/ 3 key 4  eu s", "open", "7 sends 2", "7 ends"));
    EXPECT_THAT(log.lines, IsEmpty());
}

using ConcurrentWebPageTest = WebPageTest;

// The list of calls has no lock, so it stays intact only if the transport lets one thread at a
// time into the page. Two threads with 1000 sends each must leave 2000 entries.
TEST_F(ConcurrentWebPageTest, GetsOnePacketAtATime) {
    const auto send = [this] {
        for (int i = 0; i < 1000; ++i) transport->Send(MakePacket(*transport, {1}));
    };
    std::jthread keepAlive(send);
    send();
    keepAlive.join();
    EXPECT_EQ(calls.size(), 2000u);
}

TEST_F(WebPageTest, ErrorReportsBecomeExceptions) {
    const struct {
        // An empty unreadablePath means that the whole report can be read and nothing is logged.
        // Otherwise it names the member with an unknown value, which costs only that member:
        // although the code "new" comes first, the status 500 after it still gives ServerError.
        std::string members, message, unreadablePath;
    } cases[] = {
        {R"("errorType":"channelError")", "Channel error: m"},
        {R"("errorType":"offerError","errorResponse":{"errorCode":"err_room_full"})", "m, DenyReason: RoomFull"},
        {R"("errorType":"offerError","errorResponse":{"errorCode":"err_room_not_found"})",
         "m, DenyReason: RoomNotFound"},
        {R"("errorType":"offerError","errorResponse":{"errorCode":"err_invalid_challenge"})",
         "m, DenyReason: InvalidChallenge"},
        {R"("errorType":"offerError","statusCode":404)", "StatusCode: 404, DenyReason: InvalidChallenge"},
        {R"("errorResponse":{"errorCode":"new"},"errorType":"offerError","statusCode":500)",
         "StatusCode: 500, DenyReason: ServerError", "errorResponse.errorCode"},
        {R"("errorType":"new")", "m", "errorType"},
    };
    transport->Open({}, {});
    for (const auto& [members, message, unreadablePath] : cases) {
        SCOPED_TRACE(members);
        log.lines.clear();
        // The message is appended last, so it too has to be read after a member that failed.
        reportError(7, ("{" + members + R"(,"errorMessage":"m"})").c_str());
        EXPECT_EQ(calls.back(), message);
        if (unreadablePath.empty()) {
            EXPECT_THAT(log.lines, IsEmpty());
        } else {
            EXPECT_THAT(log.lines,
                        ElementsAre(HasSubstr("error. name=JsError Path=" + unreadablePath + " Exception=")));
        }
    }
}

TEST_F(WebPageTest, NoExceptionIsThrownIntoThePage) {
    const auto fail = [](const auto&...) { throw Exception("broken"); };
    WebBridge bridge;
    // A second connection beside the fixture's 7. It ignores the callbacks, because those kept
    // from the first serve here as well: the id 8 leads them to the failing handlers.
    bridge.WebInitialize = [](auto...) { return 8; };
    WebInterop::InitializeConnection(bridge, {fail, fail, fail});
    reportOpen(8);
    reportPacket(8, 0, nullptr);
    // Broken JSON leaves two lines: one for the parse error, and one for the handler, which is
    // called all the same and throws.
    reportError(8, "{");
    // Ends the registration of the id 8, so that the failing handlers cannot be reached by later
    // reports.
    WebInterop::ReleaseConnection(8);
    EXPECT_THAT(log.lines, ElementsAre(HasSubstr("Error OnOpen exception="), HasSubstr("Error OnPacket exception="),
                                       HasSubstr("name=JsError"), HasSubstr("Error OnError exception=")));
}

}  // namespace
}  // namespace tessary
