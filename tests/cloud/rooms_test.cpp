/*
 * Checks the services that list, create, match and remove rooms and worlds, both through the cloud
 * and directly against a local replication server. Most tests make requests as one or two players
 * and then compare three things: the answer the caller got, the list the service has cached, and
 * what the server recorded. Delayed answers put changes between a request and its response,
 * because the cache must not fall back to an older state. Others follow a record to the endpoint a
 * client connects to, and search the log for secrets.
 */
#include "cloud/services/cloud_rooms.h"
#include "cloud/services/cloud_rooms_service.h"
#include "cloud/services/game_servers_service.h"
#include "cloud/services/lobbies/lobbies_service.h"
#include "cloud/services/local_rooms_service.h"
#include "cloud/services/replication_server_utils.h"
#include "cloud/services/worlds_service.h"
#include "foundation/command_line.h"
#include "foundation/net/local_token.h"
#include "foundation/settings/development_settings.h"
#include "foundation/settings/simulator.h"
#include "local/replication/server.h"
#include "tests/support/cloud_fixture.h"

namespace tessary {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class RoomsTest : public CloudFixture {
protected:
    using Worlds = WorldsService::Worlds;
    using Rooms = IRoomsService::Rooms;

    /// Past the throttle, so that a test may repeat a request.
    std::shared_ptr<CloudService> NewHastyPlayer() {
        // The throttle belongs to the player's request layer, so this affects no other player of
        // the same test.
        const auto player = NewPlayer();
        player->RequestFactory().SetRequestThrottling({});
        return player;
    }
    static CloudRoomsService& RoomsOf(CloudService& player) { return player.Rooms().GetRoomServiceForRegion("local"); }
    static RoomCreationOptions Tagged(std::vector<std::string> tags, bool findOrCreate = false) {
        RoomCreationOptions options;
        options.Tags = std::move(tags);
        options.FindOrCreate = findOrCreate;
        return options;
    }
    // Keeps the order of the list, so a comparison checks the order of the rooms as well.
    static std::vector<uint64_t> IdsOf(const Rooms& rooms) {
        std::vector<uint64_t> ids;
        for (const RoomData& room : rooms) ids.push_back(room.UniqueId);
        return ids;
    }
};

TEST_F(RoomsTest, RecordsBecomeEndpoints) {
    // Five different ports, so the port of an endpoint tells which setting it was taken from.
    settings.localWorldUDPPort = 11;
    settings.localWorldWebPort = 12;
    settings.remoteWebPort = 13;
    settings.localRoomsUDPPort = 21;
    settings.localRoomsWebPort = 22;
    const auto nearWorld = WorldData::GetLocalWorld("127.0.0.1");
    // The id is the largest 64-bit number, which would lose its last digits if it were read as a
    // floating-point value.
    const auto farWorld = TessaryJson::DeserializeObject<WorldData>(
        R"({"id":18446744073709551615,"name":"Far","region":"eu","host":{"ip":"far.example","udp_port":7}})");
    const RoomData nearRoom{.Id = 3, .UniqueId = 4, .Host = {"10.0.0.1", 8, "local"}, .Secret = "s"};
    // The address is that of this machine but the region is not local. The region decides, so this
    // room counts as a far one; the room above is near although its address is 10.0.0.1.
    const RoomData farRoom{.Host = {"127.0.0.1", 9, "eu"}};
    // Gives 0 for an endpoint that is not valid. It is called again after each change of the
    // surroundings.
    const auto ports = [&] {
        std::vector<int32_t> valid;
        for (const CheckedEndpoint& each :
             {WorldData::GetWorldEndpoint(nearWorld), WorldData::GetWorldEndpoint(farWorld),
              RoomData::GetRoomEndpointData(nearRoom), RoomData::GetRoomEndpointData(farRoom)})
            valid.push_back(each.isValid ? each.endpoint.port : 0);
        return valid;
    };
    EXPECT_THAT(ports(), ElementsAre(11, 0, 21, 0));  // the far ones have no token

    const std::vector<std::string> arguments = CommandLine::Arguments();
    CommandLine::SetArguments({"game", "--tessary-auth-token", "given"});
    SimulatorUtility::Reset();
    // With a token on the command line the far records become valid and use the ports from their
    // own hosts, 7 and 9. The near ones still take theirs from the settings.
    EXPECT_THAT(ports(), ElementsAre(11, 7, 21, 9));
    Platform::Current().running = RunningPlatform::WebGL;
    // A browser needs the web ports: 12 and 22 for the near records, and the one remote port 13
    // for both far ones.
    EXPECT_THAT(ports(), ElementsAre(12, 13, 22, 13));
    const EndpointData world = WorldData::GetWorldEndpoint(farWorld).endpoint;
    const EndpointData room = RoomData::GetRoomEndpointData(nearRoom).endpoint;
    EXPECT_EQ(std::tie(world.worldId, world.region, world.simulatorType, world.authToken, world.runtimeKey),
              std::tuple(UINT64_MAX, "eu", "world", "given", "test-key"));
    EXPECT_EQ(std::tie(room.roomId, room.uniqueRoomId, room.simulatorType, room.roomSecret),
              std::tuple(3, 4u, "room", "s"));
    // The arguments belong to the process and not to the fixture, so later tests would otherwise
    // run with the token.
    CommandLine::SetArguments(arguments);
    SimulatorUtility::Reset();
}

// The first three calls share the request that fails with 500, and the third notes "failed". The
// two calls made inside the second callback share one new request, although one of them names a
// region, so both note one world. That makes two requests for five calls.
TEST_F(RoomsTest, FetchesOfWorldsShareOneRequest) {
    const auto player = NewHastyPlayer();
    WorldsService& worlds = player->Worlds();
    std::vector<std::string> heard;
    const auto note = [&](const RequestResponse<Worlds>& response) {
        heard.push_back(response.IsSuccess() ? ToText(response.Result.size()) : "failed");
    };
    server->Run({.path = "/worlds", .status = 500});
    // The access throws if the list is empty. An exception in one callback must not keep the
    // others from their answer.
    worlds.FetchWorlds([](const auto& response) { (void)response.Result.at(0); });
    worlds.FetchWorlds([&](const auto&) {
        worlds.FetchWorlds(note);
        worlds.FetchWorlds(note, "eu");
    });
    worlds.FetchWorlds(note);
    RunUntil([&] { return heard.size() == 3; });
    EXPECT_THAT(heard, ElementsAre("failed", "1", "1"));
    ASSERT_THAT(Requests("/worlds"), SizeIs(2));
    EXPECT_EQ(Requests("/worlds")[0].target,
              "/worlds?rs_version=v4.5.6&schema_id=" + settings.schemaID + "&region=&sim_slug=");

    EXPECT_THAT(Await(worlds.FetchWorldsAsync("eu")), IsEmpty());
    // A body of "null" counts as an empty list and not as a failure.
    server->Run({.path = "/worlds", .body = "null"});
    EXPECT_THAT(Await(worlds.FetchWorldsAsync("local")), IsEmpty());
    // In the browser a world is reached through the play endpoint: its address and signalling port
    // come from the settings, and the player's own session serves as its token.
    Platform::Current().running = RunningPlatform::WebGL;
    const WorldData world = Await(worlds.FetchWorldsAsync("local")).at(0);
    EXPECT_EQ(world.AuthToken, player->AuthClient().SessionToken().Serialize());
    EXPECT_EQ(std::tie(world.Host.Ip, world.Host.SigPort), std::tie(settings.playApiEndpoint, settings.remoteWebPort));
}

TEST_F(RoomsTest, ServersAtAnotherAddressAcceptTheSession) {
    // The server is stopped and started again so that it runs with the changed address.
    StopServer();
    serverSettings.worldAddress = "play.example.org";
    StartServer();
    const auto player = NewPlayer();
    const WorldData world = Await(player->Worlds().FetchWorldsAsync()).at(0);
    const RoomData room = Await(RoomsOf(*player).CreateRoomAsync());
    // World and room pass the same checks but listen on different ports, so each is paired with
    // the port it must have.
    for (const auto& [checked, port] : {std::pair(WorldData::GetWorldEndpoint(world), serverSettings.worldPort),
                                        std::pair(RoomData::GetRoomEndpointData(room), serverSettings.roomsPort)}) {
        const auto& [endpoint, isValid, message] = checked;
        EXPECT_TRUE(isValid) << message;
        EXPECT_EQ(endpoint.host, "play.example.org");
        EXPECT_EQ(endpoint.port, port);
        EXPECT_NE(endpoint.region, EndpointData::LocalRegion);  // there, the client replaces the token by its own
        // The token must hold up against the server's own secret, since a game server at another
        // address judges a client by this token.
        const auto token = AuthToken::Verify(endpoint.authToken, serverSettings.secret);
        ASSERT_TRUE(token);
        EXPECT_EQ(token->connectionType, ConnectionType::Client);
    }
}

// The id is not a number. The task form wraps the failure in an exception of the worlds service,
// while the callback form hands over the failure to read the response. Both are logged under the
// task form's name, which explains the count of two.
TEST_F(RoomsTest, AnUnreadableListOfWorldsFailsEachFormInItsOwnWay) {
    const auto player = NewHastyPlayer();
    server->Run({.path = "/worlds", .times = 2, .body = R"([{"id":"x"}])"});
    EXPECT_THROW(Await(player->Worlds().FetchWorldsAsync()), WorldsResolverException);
    const auto wait = player->Worlds().WaitForFetchWorlds();
    RunUntil([&] { return wait.IsDone(); });
    EXPECT_TRUE(wait.Response().FailureAs<ResponseDeserializationException>());
    EXPECT_EQ(CountInLog(R"(Request=FetchWorldsAsync Response=[{"id":"x"}] Exception=)"), 2u) << LogText();
}

TEST_F(RoomsTest, OnlyItsCreatorCanRemoveARoom) {
    const auto anna = NewHastyPlayer(), bert = NewHastyPlayer();
    RoomCreationOptions options = Tagged({"a", "b&c"});
    options.KeyValues = {{"name", "Meadow"}};
    const RoomData made = Await(RoomsOf(*anna).CreateRoomAsync(options));
    const RoomData other = Await(RoomsOf(*anna).CreateRoomAsync(Tagged({"a"})));
    // The whole body is compared, which fixes the order of the fields and the values sent for
    // options that were not set, such as 10 players.
    EXPECT_EQ(Requests("/rooms")[0].body, R"({"tags":["a","b&c"],"kv":{"name":"Meadow"},"region":"local",)"
                                          R"("sim_slug":"","max_players":10,"find_or_create":false})");
    EXPECT_THAT(RoomsOf(*anna).CachedRooms(), ElementsAre(made, other));

    // What another player may see of the room: no secret, and his own session as the token.
    RoomData seen = made;
    seen.Secret.clear();
    seen.AuthToken = bert->AuthClient().SessionToken().Serialize();
    EXPECT_EQ(seen.RoomName(), "Meadow");
    // The tags are given in another order than at creation, and one holds an ampersand that must
    // be escaped in the address.
    EXPECT_THAT(Await(RoomsOf(*bert).FetchRoomsAsync({"b&c", "a"})), ElementsAre(seen));
    EXPECT_EQ(Await(RoomsOf(*bert).MatchRoomAsync({"b&c"})).Room, seen);
    EXPECT_EQ(Await(RoomsOf(*bert).CreateRoomAsync(Tagged({"b&c"}, /*findOrCreate*/ true))), seen);
    // Three answers brought this room, from the list, the match and the creation that found it,
    // and it is cached once.
    EXPECT_THAT(RoomsOf(*bert).CachedRooms(), ElementsAre(seen));

    // Neither an empty secret nor that of another room is accepted, even from a player who can see
    // the room.
    EXPECT_THROW(Await(RoomsOf(*bert).RemoveRoomAsync(made.UniqueId, "")), RequestException);
    EXPECT_THROW(Await(RoomsOf(*bert).UnlistRoomAsync(made.UniqueId, other.Secret)), RequestException);
    Await(RoomsOf(*anna).UnlistRoomAsync(made.UniqueId, made.Secret));
    // Unlisting hides the room from matches, yet it still runs on the server. Removing it
    // afterwards needs the same secret and ends it there too.
    EXPECT_EQ(Await(RoomsOf(*bert).MatchRoomAsync({"b&c"})).Room, std::nullopt);
    EXPECT_TRUE(server->RoomServer().FindRoom(made.Id));
    Await(RoomsOf(*anna).RemoveRoomAsync(made.UniqueId, made.Secret));
    EXPECT_FALSE(server->RoomServer().FindRoom(made.Id));
    EXPECT_THAT(RoomsOf(*anna).CachedRooms(), ElementsAre(other));

    // The next player on this client gets neither what is cached nor what is still on its way.
    server->Run({.path = "/rooms", .delayMs = 500});
    const Task<Rooms> slow = RoomsOf(*anna).FetchRoomsAsync();
    server->Run({.path = "/rooms", .delayMs = 1500});
    const Task<RoomData> slower = RoomsOf(*anna).CreateRoomAsync();
    // Both requests have to be on their way before the logout; otherwise the test would not show
    // what happens to their answers.
    Settle();
    anna->AuthClient().Logout();
    EXPECT_THAT(RoomsOf(*anna).CachedRooms(), IsEmpty());
    Advance(500ms);
    // The caller of the list still gets its answer after the logout, but the cache of the service
    // stays empty.
    EXPECT_THAT(Await(slow), SizeIs(1));
    EXPECT_THAT(RoomsOf(*anna).CachedRooms(), IsEmpty());
    Await(anna->AuthClient().LoginAsGuest());
    Advance(1s);
    // This answer arrives 1.5 s after its request, when the next player has logged in. It fails
    // for its caller, so a room of the former player cannot enter the new one's cache.
    EXPECT_THROW(Await(slower), RequestException);
    EXPECT_THAT(RoomsOf(*anna).CachedRooms(), IsEmpty());

    Advance(61s);  // nobody has come
    EXPECT_THAT(Await(RoomsOf(*bert).FetchRoomsAsync()), IsEmpty());
}

// The limits for players are tried from just outside, with 0 and 101. In the other cases the limit
// is met or does not apply, so the code belongs to the one thing that is wrong.
TEST_F(RoomsTest, TheServerRefusesInvalidRooms) {
    const auto player = NewPlayer();
    const std::tuple<const char*, const char*, const char*, ErrorCode> cases[] = {
        {"POST", "/rooms", R"({"max_players":0})", ErrorCode::RoomsInvalidMaxPlayers},
        {"POST", "/rooms", R"({"max_players":101})", ErrorCode::RoomsInvalidMaxPlayers},
        {"POST", "/rooms", R"({"max_players":1,"tags":["a,b"]})", ErrorCode::RoomsInvalidTagOrKeyValueEntry},
        {"POST", "/rooms", R"({"max_players":1,"region":"eu"})", ErrorCode::RoomsRegionNotFound},
        {"GET", "/rooms?region=eu", "", ErrorCode::RoomsRegionNotFound},
        {"DELETE", "/rooms/x/y", "", ErrorCode::RoomsNotFound}};
    for (const auto& [method, path, body, code] : cases) {
        const TextResponse response = Ask(*player, method, path, body);
        // Ends the test here on an unexpected success, since the next line reads the code from the
        // failure.
        ASSERT_FALSE(response.IsSuccess()) << path << body;
        EXPECT_EQ(response.FailureAs<RequestException>()->ErrorCode, code) << path << body;
    }
}

TEST_F(RoomsTest, BothFormsAtOnceListEachRoomAndRegionOnce) {
    const auto player = NewHastyPlayer();
    CloudRoomsService& rooms = RoomsOf(*player);
    const RoomData room = Await(rooms.CreateRoomAsync());
    std::vector<size_t> sizes;
    const Subscription listening =
        rooms.OnRoomsUpdated().Subscribe([&](const std::string& region, const Rooms& cached) {
            // A call for any other region would show up as a 9 among the sizes.
            sizes.push_back(region == "local" ? cached.size() : 9);
        });
    rooms.FetchRooms(nullptr);
    player->Rooms().RefreshRegions(nullptr);
    const auto regions = player->Rooms().RefreshRegionsAsync();
    Await(rooms.FetchRoomsAsync());

    // Both forms asked at the same moment, yet listeners hear of two changes: the emptied list and
    // the list with its one room.
    EXPECT_THAT(sizes, ElementsAre(0, 1));
    EXPECT_THAT(rooms.CachedRooms(), ElementsAre(room));
    EXPECT_THAT(Await(regions), ElementsAre("local"));
    EXPECT_THAT(player->Rooms().Regions(), ElementsAre("local"));
    EXPECT_THAT(Requests("/rooms/regions"), SizeIs(1));
    Await(rooms.FetchRoomsAsync());
    // The two requests for the list differ in their address. One names the region alone, the other
    // also sends empty tags and an empty slug.
    EXPECT_EQ(Requests("/rooms?")[0].target, "/rooms?region=local");
    EXPECT_EQ(Requests("/rooms?")[1].target, "/rooms?tags=&region=local&sim_slug=");
    player->RequestFactory().SetRequestThrottling(1s);
    EXPECT_EQ(rooms.GetFetchRoomsCooldown(), 1s);
}

TEST_F(RoomsTest, ALateListBringsNoOldRoomsBack) {
    const auto player = NewHastyPlayer();
    CloudRoomsService& rooms = RoomsOf(*player);
    const RoomData room = Await(rooms.CreateRoomAsync());
    // The list is made while the room exists but is sent 5 s later, after the removal and after a
    // newer list.
    server->Run({.path = "/rooms", .delayMs = 5000});
    const auto late = rooms.FetchRoomsAsync();
    Advance(4s);
    Await(rooms.RemoveRoomAsync(room.UniqueId, room.Secret));
    EXPECT_THAT(Await(rooms.FetchRoomsAsync()), IsEmpty());
    Advance(1s);
    // The late answer still goes to the one who asked for it, room included. The cache ignores it,
    // as it already holds something newer.
    EXPECT_THAT(Await(late), ElementsAre(room));
    EXPECT_THAT(rooms.CachedRooms(), IsEmpty());
}

TEST_F(RoomsTest, AListUndoesNoChangeSinceItsRequest) {
    const auto player = NewPlayer();
    CloudRoomsService& rooms = RoomsOf(*player);
    const RoomData first = Await(rooms.CreateRoomAsync());
    // This player is throttled as usual, so time has to pass before the next request of the same
    // kind.
    Advance(2s);
    const RoomData second = Await(rooms.CreateRoomAsync());
    Advance(2s);
    // Limited to GET, as the removal and the creation that follow must overtake the list.
    server->Run({.method = "GET", .path = "/rooms", .delayMs = 2000});
    const Task<Rooms> list = rooms.FetchRoomsAsync();
    Settle();
    Await(rooms.RemoveRoomAsync(first.UniqueId, first.Secret));
    const RoomData third = Await(rooms.CreateRoomAsync());
    Advance(2s);
    EXPECT_THAT(IdsOf(Await(list)), ElementsAre(first.UniqueId, second.UniqueId));
    // The answer says first and second. First was removed and third was created after the request
    // had left, so the cache drops the one and keeps the other, in front of what the list brought.
    EXPECT_THAT(IdsOf(rooms.CachedRooms()), ElementsAre(third.UniqueId, second.UniqueId));

    // Nor does the response that is kept for throttled requests.
    const auto fetch = [&] { return IdsOf(Await(rooms.FetchRoomsAsync())); };
    EXPECT_THAT(fetch(), ElementsAre(second.UniqueId, third.UniqueId));
    // From here on the lists come too soon after one another and are answered from the kept
    // response. The player's own removals, creations and unlistings are applied to it, or the room
    // just removed would return.
    Await(rooms.RemoveRoomAsync(second.UniqueId, second.Secret));
    EXPECT_THAT(fetch(), ElementsAre(third.UniqueId));
    const RoomData fourth = Await(rooms.CreateRoomAsync());
    EXPECT_THAT(fetch(), ElementsAre(third.UniqueId, fourth.UniqueId));
    Await(rooms.UnlistRoomAsync(third.UniqueId, third.Secret));
    EXPECT_THAT(fetch(), ElementsAre(fourth.UniqueId));
}

TEST_F(RoomsTest, AListenerOfTheCacheMayThrowOrDestroyTheService) {
    // The number says at which change the listener destroys the service: 1 is before the answer
    // has come, 2 is when the list is put into the cache. It throws at each change as well.
    for (const int fatalChange : {1, 2}) {
        auto rooms = std::make_unique<CloudRoomsService>("local", NewPlayer()->Credentials());
        int changes = 0;
        const Subscription listening = rooms->OnRoomsUpdated().Subscribe([&](const auto&, const auto&) {
            if (++changes == fatalChange) rooms = nullptr;
            throw InvalidOperationException("of the game");
        });
        const auto wait = rooms->WaitForFetchRooms();
        RunUntil([&] { return wait.IsDone(); });
        // Whoever waits gets an answer in both cases. It is a failure if the service went before
        // the list arrived, and a success if the list was already there.
        EXPECT_EQ(wait.Response().IsSuccess(), fatalChange == 2);
    }
}

TEST_F(RoomsTest, AnAnswerWithoutARoomMakesNone) {
    const auto player = NewHastyPlayer();
    // The suffix makes this a comparison of texts; two plain literals would be compared by their
    // addresses.
    for (const char* path : {"/rooms", "/rooms/match", "/lobbies", "/gameservers"})
        server->Run({.method = "POST", .path = path, .body = path == "/rooms/match"s ? R"({"room":{}})" : "{}"});
    // An empty object is valid JSON, but a room with default values must not be made of it,
    // neither for the caller nor in the cache.
    EXPECT_THROW(Await(RoomsOf(*player).CreateRoomAsync()), ResponseDeserializationException);
    EXPECT_THROW(Await(RoomsOf(*player).MatchRoomAsync()), ResponseDeserializationException);
    EXPECT_THROW(Await(player->Rooms().LobbyService().CreateLobbyAsync({})), ResponseDeserializationException);
    EXPECT_THROW(Await(player->GameServers().DeployAsync({})), ResponseDeserializationException);
    EXPECT_THAT(RoomsOf(*player).CachedRooms(), IsEmpty());
}

TEST_F(RoomsTest, NoSecretOfARoomReachesTheLog) {
    // Socket and HTTP are tried in turn, as a secret must stay out of the log on both.
    for (const bool hasWebSocket : {true, false}) {
        Platform::Current().hasWebSocket = hasWebSocket;
        CloudRoomsService& rooms = RoomsOf(*NewHastyPlayer());
        EXPECT_THROW(Await(rooms.RemoveRoomAsync(5, "hush")), RequestException);
        // The body carries the secret, and its fields have the wrong types for each of the three
        // calls. All three therefore fail while reading it, which is where a careless log entry
        // would quote the response.
        server->Run({.path = "/rooms", .times = 3, .body = R"({"secret":"hush","room":1,"rooms":1,"room_id":-1})"});
        EXPECT_THROW(Await(rooms.CreateRoomAsync()), ResponseDeserializationException);
        EXPECT_THROW(Await(rooms.MatchRoomAsync()), ResponseDeserializationException);
        EXPECT_THROW(Await(rooms.FetchRoomsAsync()), ResponseDeserializationException);
        if (!hasWebSocket) continue;
        // The request times out before its answer, so this covers the log entries for a timeout
        // and for an answer nobody awaits.
        server->Run({.path = "/rooms", .delayMs = 20'000});
        const auto late = rooms.RemoveRoomAsync(5, "hush");
        AdvanceUntil([&] { return bool(late.Error()); }, 30s, 7s);
    }
    EXPECT_EQ(CountInLog("hush"), 0u) << LogText();
    EXPECT_GE(CountInLog("path=/rooms/5/***"), 2u);
    // One entry for each round. It names the request and the exception but leaves out the
    // response, unlike the entry for worlds.
    EXPECT_EQ(CountInLog("Request=MatchRoomAsync exception="), 2u);
}

TEST_F(RoomsTest, ALocalServerNeedsNoCloud) {
    ReplicationServerRoomsService rooms;
    const RoomData made = Await(rooms.CreateRoomAsync(Tagged({"a", "b", "c"})));
    // The callback form makes a second room here, although the first one has the tag too and
    // finding was asked for. The task form below returns the first room for the tag "b".
    const RoomData other = Call<RoomData>([&](auto done) { rooms.CreateRoom(done, Tagged({"a"}, true)); }).Result;
    EXPECT_EQ(made.Secret, DevelopmentSettings::Load().LocalRoomSecret);
    EXPECT_EQ(made.Host, (RoomHostData{"127.0.0.1", settings.localRoomsUDPPort, "local"}));
    EXPECT_TRUE(RoomData::GetRoomEndpointData(made).isValid);
    EXPECT_THAT(IdsOf(Await(rooms.FetchRoomsAsync())), ElementsAre(made.UniqueId, other.UniqueId));
    // A room must have all the tags that are asked for, in any order. The second room has just one
    // of them and is left out.
    EXPECT_THAT(IdsOf(Await(rooms.FetchRoomsAsync({"b", "a"}))), ElementsAre(made.UniqueId));
    EXPECT_EQ(Await(rooms.CreateRoomAsync(Tagged({"b"}, true))).UniqueId, made.UniqueId);
    // No room has this tag, so a third one is made.
    EXPECT_EQ(Await(rooms.CreateRoomAsync(Tagged({"z"}, true))).Id, 3);
    // The cloud saw none of these calls; they went to the replication server directly.
    EXPECT_THAT(Requests(), IsEmpty());

    SelfHostedRoomCreationOptions options;
    options.UniqueId = 7;
    options.Secret = "s";
    // Fixes the names, the order and the default values of the fields, which the replication
    // server reads from this text.
    EXPECT_EQ(TessaryJson::SerializeObject(options.ToRequest()),
              R"({"UniqueID":7,"MaxClients":10,"MaxEntities":1000,"OutStatsFreq":1,"LogStatsFreq":1,"SchemaName":"",)"
              R"("SchemaTimeout":60,"SchemaUrls":[],"Schemas":[],"DisconnectTimeout":6000,"DebugStreams":false,)"
              R"("Frequency":0,"MinQueryDistance":0.1,"WebSupport":true,"CleanupTimeout":60,"ProjectID":"local",)"
              R"("KVP":{},"Tags":[],"Secret":"s"})");

    EXPECT_TRUE(Await(rooms.IsOnline()));
    StopServer();
    EXPECT_FALSE(Await(rooms.IsOnline()));
    EXPECT_FALSE(ReplicationServerUtils::PingHttpServer("127.0.0.1", settings.apiPort));
    EXPECT_THROW(Await(rooms.FetchRoomsAsync()), RequestException);
}

TEST_F(RoomsTest, PlayersWhoNeedALocalRoomAtOnceFindTheSame) {
    // Two separate services, so neither can find the other's room in its own cache. Both ask
    // before either has an answer.
    ReplicationServerRoomsService anna, bert;
    const Task<RoomData> ofAnna = anna.CreateRoomAsync(Tagged({"a"}, /*findOrCreate*/ true));
    const Task<RoomData> ofBert = bert.CreateRoomAsync(Tagged({"a"}, /*findOrCreate*/ true));
    const uint64_t id = Await(ofAnna).UniqueId;
    EXPECT_EQ(Await(ofBert).UniqueId, id);
    for (const auto* rooms : {&anna, &bert})  // a player can remove only a known room
        EXPECT_THAT(IdsOf(rooms->CachedRooms()), testing::Contains(id));
}

// Looking for a room, making one and listing again are separate requests. The last one may fail or
// come back without the new room, and the player must then get the room that was made for him.
TEST_F(RoomsTest, ANewLocalRoomNeedsNoList) {
    for (const HttpResponse& list : {HttpResponse{500, {}}, HttpResponse{200, R"({"Rooms":[]})"}}) {
        bool isAdded = false;
        WebServer bare({}, [&](const std::shared_ptr<HttpExchange>& exchange) {
            // Until a room is added the list is empty, so the search finds nothing. After that,
            // the answer of this round is sent: an error, or a list that still lacks the room.
            if (exchange->Request().method == "GET")
                return exchange->Respond(isAdded ? list : HttpResponse{200, R"({"Rooms":[]})"});
            isAdded = true;
            exchange->Respond({200, R"({"RoomID":3,"Secret":"s"})"});
        });
        eachFrame = [&] {
            bare.Update();
            MainThreadQueue::Instance().Drain();
        };
        ReplicationServerRoomsService rooms({}, bare.Port());
        const RoomData own = Await(rooms.CreateRoomAsync(Tagged({"a"}, /*findOrCreate*/ true)));
        EXPECT_EQ(own.Id, 3);
        EXPECT_THAT(rooms.CachedRooms(), ElementsAre(own));
        // The function refers to the server of this round, which is destroyed at its end.
        eachFrame = {};
    }
}

TEST_F(RoomsTest, ALocalRemovalEndsTheRightRoom) {
    ReplicationServerRoomsService rooms;
    const auto create = [&](int32_t uniqueId) {
        SelfHostedRoomCreationOptions options;
        options.UniqueId = uniqueId;
        Await(rooms.CreateRoomAsync(options));
    };
    // They get the ids 1 to 4, and two of the unique ids look like the first of those.
    for (const int32_t uniqueId : {900, 1, 0x10001, 901}) create(uniqueId);
    // Unique id 1 belongs to room 2, and 0x10001 to room 3, though its low 16 bits are 1. No room
    // has the unique id 4, so it is taken as a room's id, that of 901. Room 1, with the unique id
    // 900, must remain.
    for (const uint64_t id : {1, 0x10001, 4}) Await(rooms.RemoveRoomAsync(id, ""));
    EXPECT_THAT(IdsOf(rooms.CachedRooms()), ElementsAre(900));
    EXPECT_THAT(IdsOf(Await(rooms.FetchRoomsAsync())), ElementsAre(900));

    Await(rooms.RemoveRoomAsync(0x20001, ""));  // unknown, so its low bits count
    // The low 16 bits of 0x20001 are 1, so the last room, 900, is the one that ends.
    EXPECT_FALSE(server->RoomServer().FindRoom(1));
    create(0x20001);
    // A removal of an unknown id must not bar that id: a room made with it later appears in the
    // cache.
    EXPECT_THAT(IdsOf(rooms.CachedRooms()), testing::Contains(0x20001));
}

}  // namespace
}  // namespace tessary
