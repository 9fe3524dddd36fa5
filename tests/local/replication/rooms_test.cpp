#include <gtest/gtest.h>

#include "foundation/net/local_token.h"
#include "local/replication/server.h"
#include "tests/local/replication/stranger.h"
#include "tests/support/world.h"

namespace tessary::local {
namespace {

/// Sends text to the HTTP API and returns all that comes back until the server closes the connection.
std::string Exchange(World& world, std::string_view text) {
    const IPEndpoint api = *IPEndpoint::Parse("127.0.0.1", world.server->ApiPort());
    Socket socket(Socket::Kind::Stream, api);
    socket.Connect(api);
    std::string answer;
    world.RunUntil([&] {
        const Socket::Transfer sent = socket.Send({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
        if (!sent.error) text.remove_prefix(sent.count);
        std::array<uint8_t, 4096> part;
        const Socket::Transfer received = socket.Receive(part);
        answer.append(reinterpret_cast<const char*>(part.data()), received.count);
        return received.count == 0 && !received.WouldBlock();
    });
    return answer;
}

std::string Ask(World& world, std::string_view method, std::string_view path, std::string_view body = {},
                std::string_view token = secret) {
    return Exchange(world, Format("{0} {1} HTTP/1.1\r\nHost: localhost\r\nAuthorization: Bearer {2}\r\n"
                                  "Content-Length: {3}\r\n\r\n{4}",
                                  method, path, token, body.size(), body));
}
int StatusOf(std::string_view answer) {
    return answer.size() > 12 ? ParseInteger<int>(answer.substr(9, 3)).value_or(0) : 0;
}
std::string BodyOf(const std::string& answer) {
    const size_t end = answer.find("\r\n\r\n");
    return end == std::string::npos ? "" : answer.substr(end + 4);
}

ServerSettings Rooms() {
    ServerSettings settings;
    settings.servesRooms = true;
    return settings;
}

TEST(RoomsApiTest, NeedsTheSecret) {
    World rooms(Rooms()), world;
    const struct {
        World& server;
        std::string_view method, path, token, body;
        int status;
    } cases[] = {
        {rooms, "GET", "/health", "", "", 200},
        {world, "GET", "/health", "", "", 200},
        {rooms, "GET", "/get", secret, "", 200},
        {rooms, "GET", "/get", "guess", "", 401},
        {rooms, "GET", "/get", "", "", 401},
        {world, "GET", "/get", secret, "", 401},
        {rooms, "GET", "/other", secret, "", 401},
        {rooms, "POST", "/add", "guess", R"({"UniqueID":7})", 401},
        {rooms, "POST", "/add", secret, R"({"UniqueID":7})", 200},
        {rooms, "POST", "/add", secret, R"({"UniqueID":7})", 409},
        {rooms, "POST", "/add", secret, R"({"UniqueID":"x")", 400},
        {rooms, "POST", "/remove", "guess", R"({"RoomID":1})", 401},
        {rooms, "POST", "/remove", secret, R"({"RoomID":1})", 200},
        {rooms, "POST", "/remove", secret, R"({"RoomID":1})", 404},
    };
    for (const auto& c : cases)
        EXPECT_EQ(StatusOf(Ask(c.server, c.method, c.path, c.body, c.token)), c.status) << c.method << c.path << c.body;
}

TEST(RoomsApiTest, ARequestForTheDefaultTimeoutLeavesItToTheServer) {
    ServerSettings settings = Rooms();
    settings.disconnectTimeout = std::chrono::seconds(3);
    World rooms(settings);
    Ask(rooms, "POST", "/add", R"({"UniqueID":1,"DisconnectTimeout":6000})");
    Ask(rooms, "POST", "/add", R"({"UniqueID":2,"DisconnectTimeout":9000})");
    EXPECT_EQ(rooms.server->FindRoom(1)->Settings().disconnectTimeout, std::chrono::seconds(3));
    EXPECT_EQ(rooms.server->FindRoom(2)->Settings().disconnectTimeout, std::chrono::seconds(9));
}

TEST(RoomsApiTest, EndsEndlessAndBrokenRequests) {
    World world;
    std::string endless = "GET /health HTTP/1.1\r\n";
    for (int i = 0; i < 10'000; ++i) endless += Format("X-Header-{0}: value\r\n", i);
    const std::pair<std::string, int> refused[] = {
        {endless, 413},
        {"what\r\n\r\n", 400},
        {"POST /add HTTP/1.1\r\nContent-Length: x\r\n\r\n", 400},
        {"POST /add HTTP/1.1\r\nContent-Length: 99999999999\r\n\r\n", 413},
    };
    for (const auto& [request, status] : refused)
        EXPECT_EQ(StatusOf(Exchange(world, request)), status) << request.substr(0, 60);
    EXPECT_EQ(Exchange(world, "GET /health HTT"), "");  // and then nothing, for ten seconds
    EXPECT_EQ(StatusOf(Ask(world, "GET", "/health")), 200);
}

class RoomsTest : public testing::TestWithParam<TransportType> {
protected:
    World world{Rooms()};
    TestClient& Enter(uint16_t room, uint64_t uniqueId, std::string_view roomSecret) {
        TestClient& client = world.AddClient(GetParam());
        EndpointData endpoint = world.Endpoint();
        endpoint.roomId = room;
        endpoint.uniqueRoomId = uniqueId;
        endpoint.roomSecret = roomSecret;
        client.core->Connect(endpoint);
        world.RunUntil([&] { return !client.events.empty(); });
        return client;
    }
};
INSTANTIATE_TEST_SUITE_P(, RoomsTest, testing::Values(TransportType::UDPOnly, TransportType::TCPOnly),
                         [](const auto& info) { return ToText(info.param); });

TEST_P(RoomsTest, EachRoomIsASeparateWorld) {
    const std::string first = Ask(
        world, "POST", "/add",
        R"({"UniqueID":77,"MaxClients":2,"CleanupTimeout":30,"DebugStreams":true,"Secret":"owl","Tags":["a"],"KVP":{"k":"v"}})");
    EXPECT_EQ(BodyOf(first), R"({"RoomID":1,"Secret":"owl"})");
    EXPECT_EQ(BodyOf(Ask(world, "POST", "/add", R"({"UniqueID":78})")), R"({"RoomID":2,"Secret":""})");

    TestClient& anna = Enter(1, 77, "owl");
    TestClient& ben = Enter(1, 77, "");  // the room list does not reveal secrets
    TestClient& carl = Enter(2, 78, "");
    anna.Create(1);
    carl.Create(2);
    EXPECT_TRUE(world.RunUntil([&] { return ben.World() == "1 at 10 20 30\n"; }));
    EXPECT_EQ(carl.World(), "2 at 10 20 30\n");
    EXPECT_EQ(Enter(1, 77, "owl").events.back(), "denied RoomFull");
    const std::string list = BodyOf(Ask(world, "GET", "/get"));
    EXPECT_NE(list.find(R"("UniqueID":77,"ID":1,"MaxClients":2)"), std::string::npos) << list;
    EXPECT_NE(list.find(R"("ConnectionCount":2)"), std::string::npos) << list;
    EXPECT_EQ(list.find("owl"), std::string::npos);

    EXPECT_EQ(StatusOf(Ask(world, "POST", "/remove", R"({"RoomID":2})")), 200);
    EXPECT_TRUE(world.RunUntil([&] { return carl.Has("denied GracefulClose"); }));
    const Room* const third = world.server->OpenRoom({.uniqueId = 79});
    TestClient& dora = Enter(3, 79, "");
    EXPECT_TRUE(world.RunUntil([&] { return third->ClientCount() == 1; }));
    bool hasSent = false;
    const Subscription onSent = dora.core->DebugOnPacketSent.Subscribe([&](auto&&...) { hasSent = true; });
    dora.Create(3);
    EXPECT_TRUE(world.RunUntil([&] { return hasSent; }));
    EXPECT_TRUE(world.server->RemoveRoom(3));  // while the packet waits
    EXPECT_TRUE(world.RunUntil([&] { return dora.Has("denied GracefulClose"); }));
    anna.core->Disconnect();
    ben.core->Disconnect();
    world.Run(29);
    EXPECT_NE(world.server->FindRoom(1), nullptr);
    world.Run(2);
    EXPECT_EQ(world.server->FindRoom(1), nullptr);
}

TEST_P(RoomsTest, RefusalsSayWhy) {
    ASSERT_EQ(StatusOf(Ask(world, "POST", "/add", R"({"UniqueID":77,"MaxClients":1,"Secret":"owl"})")), 200);
    const auto token = [](ConnectionType type, std::string_view key) {
        return [type, key](EndpointData& endpoint) {
            endpoint.authToken = AuthToken::ForLocalDevelopment(type, key);
            endpoint.customLocalToken = true;
        };
    };
    const struct {
        std::function<void(EndpointData&)> change;
        std::string_view event;
    } cases[] = {
        {[](auto& endpoint) { endpoint.uniqueRoomId = 78; }, "denied RoomNotFound"},
        {[](auto& endpoint) { endpoint.schemaId = "another"; }, "denied VersionIncompatible"},
        {[](auto& endpoint) { endpoint.roomSecret = "guess"; }, "denied InvalidChallenge"},
        {token(ConnectionType::Client, "guess"), "denied InvalidChallenge"},
        {token(ConnectionType::Simulator, secret), "denied InvalidChallenge"},  // it connects as a client
        {token(ConnectionType::Client, secret), "connected"},
        {[](auto&) {}, "denied RoomFull"},
    };
    for (const auto& [change, event] : cases) {
        EndpointData endpoint = world.Endpoint();
        endpoint.roomId = 1;
        endpoint.uniqueRoomId = 77;
        endpoint.roomSecret = "owl";
        change(endpoint);
        TestClient& client = world.AddClient(GetParam());
        client.core->Connect(endpoint);
        EXPECT_TRUE(world.RunUntil([&] { return client.Has(event); }, 2)) << event << " but " << client.events.size();
    }
}

TEST(ReplicationServerTest, RefusesAnotherProtocol) {
    World world;
    for (const uint32_t version : {1, 3, 5}) {
        Stranger stranger(world);
        ConnectInfo info = stranger.Credentials();
        info.ProtocolVersion = version;
        stranger.SendControl(ConnectRequest{info});
        world.Run(0.1);
        EXPECT_EQ(stranger.Denied(), ConnectionCloseReason::VersionIncompatible);
    }
}

// The next client that gets the same port would take the answer for a refusal.
TEST(ReplicationServerTest, DoesNotAnswerADisconnect) {
    World world;
    Stranger stranger(world);
    ASSERT_TRUE(stranger.Connect());
    ASSERT_EQ(world.server->FindRoom(0)->ClientCount(), 1u);
    stranger.SendControl(DisconnectRequest{ConnectionCloseReason::GracefulClose});
    world.Run(0.1);
    EXPECT_EQ(world.server->FindRoom(0)->ClientCount(), 0u);
    EXPECT_EQ(stranger.Denied(), std::nullopt);
}

TEST(ReplicationServerTest, StopsAfterALongTimeWithoutClients) {
    ServerSettings settings;
    settings.autoShutdownTimeout = std::chrono::seconds(20);
    World world(settings);
    world.Run(15);
    TestClient& anna = world.Join();
    world.Run(30);
    EXPECT_FALSE(world.server->HasEnded());
    anna.core->Disconnect();
    world.Run(21);
    EXPECT_TRUE(world.server->HasEnded());
}

}  // namespace
}  // namespace tessary::local
