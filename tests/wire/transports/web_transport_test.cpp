#include "wire/transports/web_transport.h"

#include "tests/wire/log_lines.h"
#include "tests/wire/transport_support.h"

namespace tessary {
namespace {

TEST(WebTransportTest, NeedsABrowser) {
    LogLines log;
    EXPECT_THROW(WebTransport(WebBridge(), nullptr, Logger()), InvalidOperationException);
    EXPECT_EQ(log.lines, std::vector<std::string>{"Error Can't use WebConnection in a non-WebGL client."});
}

TEST(WebTransportTest, HandsPacketsToThePage) {
    WebBridge::Callbacks page;
    std::vector<std::string> calls;
    WebBridge bridge;
    bridge.InitializeConnection = [&](WebBridge::Callbacks callbacks) { return page = std::move(callbacks), 7; };
    bridge.Connect = [&](int32_t id, auto& host, int32_t room, auto& token, auto& uniqueRoom, auto& world, auto& region,
                         auto& schema) {
        calls.push_back(
            Format("{0} {1} {2} {3} {4} {5} {6} {7}", id, host, room, token, uniqueRoom, world, region, schema));
    };
    bridge.Send = [&](int32_t id, Octets octets) { calls.push_back(Format("{0} sends {1}", id, octets.size())); };
    bridge.Disconnect = [&](int32_t id) { calls.push_back(Format("{0} ends", id)); };

    WebTransport transport(bridge, nullptr, Logger());
    const Subscription onOpen = transport.OnOpen.Subscribe([&] { calls.push_back("open"); });
    const Subscription onError =
        transport.OnError.Subscribe([&](const ConnectionException& error) { calls.push_back(error.Message()); });
    page.OnOpen();  // nobody asked yet
    transport.Open({.host = "a.example",
                    .port = 80,
                    .runtimeKey = "key",
                    .roomId = 3,
                    .uniqueRoomId = 4,
                    .region = "eu",
                    .schemaId = "s"},
                   {});
    page.OnOpen();
    transport.Send(MakePacket(transport, {1, 2}));
    page.OnPacket(OctetList{8, 9});
    EXPECT_EQ(ReceivePackets(transport, 1), (std::vector<OctetList>{{8, 9}}));

    using enum JsError::Type;
    page.OnError({.ErrorMessage = "m", .ErrorType = ChannelError});
    page.OnError({.ErrorMessage = "m", .ErrorCode = ConnectionCloseReason::RoomFull, .ErrorType = OfferError});
    page.OnError({.StatusCode = 404, .ErrorMessage = "m", .ErrorType = OfferError});
    page.OnError({.StatusCode = 500, .ErrorMessage = "m", .ErrorType = OfferError});
    page.OnError({.ErrorMessage = "m"});
    transport.Close();
    page.OnError({.ErrorMessage = "late"});
    EXPECT_EQ(calls,
              (std::vector<std::string>{"7 http://a.example:80/ 3 key 4  eu s", "open", "7 sends 2", "Channel error: m",
                                        "m, DenyReason: RoomFull", "StatusCode: 404, DenyReason: InvalidChallenge",
                                        "StatusCode: 500, DenyReason: ServerError", "m", "7 ends"}));
}

}  // namespace
}  // namespace tessary
