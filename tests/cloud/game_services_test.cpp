/*
 * Tests the services for players and for hosted game servers against a server that the fixture
 * runs itself. Tests advance the clock by hand, tell the server with Run how to answer the next
 * requests on a path, and then look at the requests received and at the log. The key-value store
 * gathers changes and sends them in batches, so its tests measure when a batch leaves, what it
 * holds and whose it is. The last tests cover the side of the hosted game: the small status server
 * and the command line.
 */
#include "cloud/game_services.h"

#include "cloud/services/game_server_arguments.h"
#include "cloud/services/game_servers_service.h"
#include "cloud/services/kv_store.h"
#include "cloud/services/status_server.h"
#include "foundation/hash.h"
#include "foundation/settings/prefs.h"
#include "foundation/tasks/process.h"
#include "tests/support/cloud_fixture.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class KvStoreTest : public CloudFixture {
protected:
    /// How long the next batch takes to leave.
    TimeSpan NextBatch(TimeSpan step = 350ms) {
        // Counts the requests so far and advances until there is one more. The result is a
        // multiple of step, so a pause of one second appears as 1050 ms with steps of 350 ms. Six
        // minutes cover the longest pause tested.
        const size_t before = Requests("/kv").size();
        return AdvanceUntil([&] { return Requests("/kv").size() > before; }, 6min, step);
    }

    // The store is a reference into this client, so the client is declared first and lives longer.
    const std::shared_ptr<CloudService> player = NewPlayer();
    KvStoreClient& store = player->GameServices().KvStoreService();
};

TEST_F(KvStoreTest, ChangesAreSentTogether) {
    EXPECT_TRUE(store.Set("z", "0") && store.Set("a", "1") && store.Set("z", "2") && store.Set("gone", "3"));
    EXPECT_EQ(NextBatch(), 1050ms);
    // Setting a to its old value is no change. Unsetting z and setting it again still sends it,
    // though it ends on the same value. A deletion carries the last value along.
    EXPECT_TRUE(store.Set("a", "1") && store.Unset("gone") && store.Unset("z"));
    EXPECT_EQ(store.Get("z", "none"), "none");
    EXPECT_TRUE(store.Set("z", "2"));
    Advance(2s);
    ASSERT_EQ(Requests("/kv").size(), 2u);
    EXPECT_EQ(Requests("/kv")[1].body,
              R"({"kv":[{"key":"z","val":"2","op":"set"},{"key":"gone","val":"3","op":"del"}]})");

    player->AuthClient().Logout();
    EXPECT_EQ(store.Get("a"), std::nullopt);
    // The server restarts with the stored pairs. No login is called here: the client logs in again
    // by itself, and the pairs come back with that login.
    StopServer();
    StartServer();
    AdvanceUntil([&] { return player->IsLoggedIn(); });
    EXPECT_THAT((std::vector{store.Get("a"), store.Get("z"), store.Get("gone")}), ElementsAre("1", "2", std::nullopt));
    EXPECT_EQ(NewPlayer()->GameServices().KvStoreService().Get("a"), std::nullopt);
}

TEST_F(KvStoreTest, BadKeysAreRefusedAndNamedOnce) {
    // Three different keys are invalid and one of them appears twice, so the log holds three
    // entries for four refusals.
    for (const char* key : {"a b", "a.b", "", "a b"}) EXPECT_FALSE(store.Set(key, "1"));
    EXPECT_FALSE(store.Set("a", std::nullopt));
    EXPECT_FALSE(store.Unset("a"));
    EXPECT_EQ(CountInLog("RuntimeCloudGameServicesInvalidKey"), 3u);
}

TEST_F(KvStoreTest, AFailedBatchIsRetriedWithGrowingDelays) {
    server->Run({.path = "/kv", .times = 4, .status = 500});
    server->Run({.path = "/kv", .status = 423});
    store.Set("a", "1");
    // The first pause is the normal one before a batch. After each failure it doubles, about 2, 4
    // and 8 seconds, rounded up to multiples of 1050 ms. The next is held at 10 seconds instead of
    // 16.
    for (const TimeSpan pause : {1050ms, 2100ms, 4200ms, 8400ms}) EXPECT_EQ(NextBatch(1050ms), pause);
    EXPECT_EQ(NextBatch(1s), 10s);
    // The fifth reply was 423, after which the store waits five minutes. A new change does not
    // shorten this, but it replaces the value that will be sent.
    store.Set("a", "2");
    EXPECT_EQ(NextBatch(1min), 5min);
    EXPECT_THAT(Requests("/kv").back().body, HasSubstr(R"("val":"2")"));
    EXPECT_EQ(CountInLog("FailedKVSync"), 4u);
    EXPECT_EQ(CountInLog("KVNotEnabled"), 1u);

    store.Set("a", "3");
    // One success brings the pause back to about a second.
    EXPECT_EQ(NextBatch(1100ms), 1100ms);
    store.Set("a", "4");
    // Disposing drops the 4 that is still waiting. The seven requests are four with 500, one with
    // 423 and two that succeeded.
    player->GameServices().Dispose();
    Advance(10s);
    EXPECT_EQ(Requests("/kv").size(), 7u);
}

TEST_F(KvStoreTest, TheNextClientOfAPlayerWaitsForTheLastBatch) {
    // In the first case the reply to the last batch comes after 2 seconds, and the next client
    // logs in then. In the second it would take a minute, so the client stops waiting and logs in
    // 4.5 seconds after the standstill.
    const struct {
        int32_t delayMs;
        TimeSpan standstill, wait;
    } cases[] = {{2000, 0s, 2s}, {60'000, 10s, 4500ms}};
    std::shared_ptr<CloudService> client = player;
    for (const auto& c : cases) {
        Advance(2s);
        server->Run({.path = "/kv", .delayMs = c.delayMs});
        client->GameServices().KvStoreService().Set("delay", ToText(c.delayMs));
        Prefs::SetInt("delay", c.delayMs);
        const Task<> disposal = client->DisposeAsync(true);
        // Reads the file through a separate object, which shows that the preferences are on disk
        // although the disposal is still running.
        EXPECT_EQ(FilePrefs(folder / "device" / "prefs.bin").GetInt("delay"), c.delayMs);
        client = NewClient(/*autoLoginAsGuest*/ true);
        // A client of another player is not held up and logs in without the clock being moved.
        const auto stranger = NewClient(/*autoLoginAsGuest*/ true);
        RunUntil([&] { return stranger->IsLoggedIn(); });
        Advance(c.standstill);
        EXPECT_EQ(AdvanceUntil([&] { return client->IsLoggedIn(); }), c.wait);
        EXPECT_TRUE(disposal.IsCompleted());
        EXPECT_EQ(client->AuthClient().UserId(), player->AuthClient().UserId());
        EXPECT_EQ(client->GameServices().KvStoreService().Get("delay"), ToText(c.delayMs));
    }

    client->GameServices().KvStoreService().Set("delay", "0");
    const Task<> disposal = client->DisposeAsync(true);
    // Disposing a second time while the first is under way must not keep that task from
    // completing.
    client->Dispose();
    Await(disposal);
}

TEST_F(KvStoreTest, ABatchThatFailsAfterALogoutIsDropped) {
    // The failure arrives five seconds later, after the logout and the next login. Put back for a
    // retry, the pair a would then go out together with b.
    server->Run({.path = "/kv", .status = 500, .delayMs = 5000});
    store.Set("a", "1");
    NextBatch();
    player->AuthClient().Logout();
    clock->now += 1s;
    ASSERT_EQ(Await(player->AuthClient().LoginAsGuest()), Result::Success);
    store.Set("b", "2");
    NextBatch();
    EXPECT_EQ(Requests("/kv").back().body, R"({"kv":[{"key":"b","val":"2","op":"set"}]})");
}

TEST_F(KvStoreTest, PairsStayWithTheirPlayer) {
    AuthClient& auth = player->AuthClient();
    const SessionToken other = NewPlayer()->AuthClient().SessionToken();
    // A login while another is in force is refused, and the batch after it still belongs to the
    // first player.
    EXPECT_EQ(Await(auth.LoginWithToken(other)), Result::AlreadyLoggedIn);
    store.Set("a", "1");
    NextBatch();
    EXPECT_EQ(Requests("/kv").back().userId, auth.UserId());

    auth.Logout();
    // Set while nobody is logged in, so it must not pass to the next player who logs in.
    store.Set("late", "1");
    Advance(2s);
    // Two logins under way: the second one replaces the player of the first.
    server->Run({.path = "/session", .delayMs = 500});
    const Task<LoginResult> first = auth.LoginAsGuest(), slow = auth.LoginWithToken(other);
    Await(first);
    EXPECT_EQ(store.Get("late"), std::nullopt);
    store.Set("b", "2");
    bool hasLoggedOut = false;
    const Subscription onLogout = auth.OnLogout.Subscribe([&] { hasLoggedOut = true; });
    // The slow login now finishes and takes over. The pair b of the player before is gone, and
    // OnLogout has been raised for that player.
    Advance(500ms);
    EXPECT_EQ(Await(slow), Result::Success);
    EXPECT_EQ(store.Get("b"), std::nullopt);
    EXPECT_TRUE(hasLoggedOut);
}

TEST_F(KvStoreTest, ALoginPairWithoutAValueIsNotStored) {
    player->AuthClient().Logout();
    Advance(2s);
    // A null value means there is no pair, while an empty text is a value and is kept.
    server->Run({.path = "/account",
                 .body = R"({"session_token":"t","kv":[{"key":"a","value":null},{"key":"b","value":""}]})"});
    Await(player->AuthClient().LoginAsGuest());
    EXPECT_THAT((std::vector{store.Get("a"), store.Get("b")}), ElementsAre(std::nullopt, ""));
}

class GameServersTest : public CloudFixture {
protected:
    // Without throttling the tests can send requests one right after the other and need not
    // advance the clock.
    GameServersTest() { player->RequestFactory().SetRequestThrottling({}); }

    std::vector<uint64_t> Listed(const GameServerListOptions& options) {
        std::vector<uint64_t> ids;
        for (const GameServerData& data : Await(servers.ListAsync(options))) ids.push_back(data.Id);
        return ids;
    }
    template <class T>
    int32_t StatusOf(const Task<T>& task) {
        // Await would throw the error of a failed task, so this waits for completion and reads the
        // status from the error. It may only be used where a failure is a RequestException.
        RunUntil([&] { return task.IsCompleted(); });
        return task.Error() ? TryExtract<RequestException>(task.Error().get())->HttpStatusCode : 200;
    }

    const std::shared_ptr<CloudService> player = NewPlayer();
    GameServersService& servers = player->GameServers();
};

TEST_F(GameServersTest, AServerIsDeployedFoundSuspendedAndDeleted) {
    // The region holds a space and a slash, because it travels in two ways: unchanged in the JSON
    // body here, and escaped as eu%20w%2F1 in the query of the list.
    const uint64_t id =
        Await(servers.DeployAsync({.KV = GameServerKV{{"map", "cave"}}, .MaxPlayers = 8, .Region = "eu w/1"})).Id;
    EXPECT_EQ(Requests().back().body,
              R"({"kv":{"map":"cave"},"max_players":8,"region":"eu w/1","size":null,"slug":null,"tag":null})");
    const uint64_t other = Await(servers.DeployAsync({.Tag = "duel"})).Id;
    EXPECT_EQ(TessaryJson::SerializeObject(Await(servers.GetAsync(id))),
              R"({"id":1,"region":"eu w/1","slug":"","tag":"","kv":{"map":"cave"},"size":"","max_players":8,)"
              R"("connected_players":0,"suspended":false,"ip":"127.0.0.1","port":0,"created_at":1700000000,)"
              R"("last_started_at":1700000000})");
    EXPECT_THAT(Listed({.Region = "eu w/1"}), ElementsAre(id));
    EXPECT_EQ(Requests().back().target,
              "/gameservers?region=eu%20w%2F1&slug=&tag=&size=&max_players=0&suspended=false&limit=0");
    EXPECT_THAT(Listed({.Limit = 1}), ElementsAre(id));

    Await(servers.SuspendAsync(other));
    StopServer();
    StartServer();
    Advance(2s);
    AdvanceUntil([&] { return player->IsLoggedIn(); });
    EXPECT_THAT(Listed({.Suspended = true}), ElementsAre(other));
    // The only server with this tag is suspended, so the match succeeds but names no server until
    // it is resumed.
    EXPECT_FALSE(Await(servers.MatchAsync({.Tag = "duel"})).GameServerData);
    Await(servers.ResumeAsync(other));
    EXPECT_EQ(Await(servers.MatchAsync({.Tag = "duel"})).GameServerData.value().Id, other);

    // The prepared failure is used up by one request. The same deletion then works, which shows
    // that the failed one changed nothing on the client that would prevent a retry.
    server->Run({.path = "/gameservers", .status = 500});
    EXPECT_EQ(StatusOf(servers.DeleteAsync(id)), 500);
    EXPECT_EQ(StatusOf(servers.DeleteAsync(id)), 200);
    EXPECT_EQ(StatusOf(servers.SuspendAsync(id)), 404);
    EXPECT_EQ(Requests().back().body, R"({"suspended":true,"secret":null})");
}

TEST_F(GameServersTest, OnlyItsDeployerReceivesAServersSecret) {
    const GameServerDeployResult deployed = Await(servers.DeployAsync({}));
    // Made without a player, so the service logs in with an account of its own. That is the second
    // account for which the next line waits.
    GameServersService alone(std::nullopt, &settings);
    RunUntil([&] { return server->Accounts().Count() == 2; });
    Advance(2s);
    EXPECT_EQ(StatusOf(alone.GetAsync(deployed.Id)), 200);
    EXPECT_EQ(StatusOf(alone.SuspendAsync(deployed.Id)), 403);
    EXPECT_EQ(StatusOf(alone.DeleteAsync(deployed.Id)), 403);

    // Neither reply can be read as a deploy result. The error is logged with the name of the
    // request, but the text of the secret must not appear.
    for (const char* id : {"[]", "1"}) {
        server->Run({.path = "/gameservers", .body = Format(R"({"secret":"hush","id":{0}})", id)});
        EXPECT_THROW(Await(servers.DeployAsync({})), ResponseDeserializationException);
    }
    EXPECT_EQ(CountInLog("Request=GameServersService.DeployAsync"), 2u);
    EXPECT_EQ(CountInLog("hush") + CountInLog(deployed.Secret), 0u);
}

TEST_F(GameServersTest, TheServerRefusesInvalidRequests) {
    // Server 1 has to exist, or the routes that name it could answer 404 before they look at the
    // body.
    Await(servers.DeployAsync({}));
    // Connected but never logged in, which is the case that has to give 401.
    const auto nobody = NewClient();
    RunUntil([&] { return nobody->IsConnectedToCloud(); });
    const auto status = [](const TextResponse& response) {
        return response.IsSuccess() ? 200 : response.FailureAs<RequestException>()->HttpStatusCode;
    };
    const std::pair<const char*, const char*> routes[] = {
        {"POST", "/cloudstorage"},         {"PUT", "/cloudstorage"},
        {"DELETE", "/cloudstorage"},       {"POST", "/kv"},
        {"POST", "/gameservers"},          {"POST", "/gameservers/match"},
        {"POST", "/gameservers/1/status"}, {"DELETE", "/gameservers/1"}};
    for (const auto& [method, path] : routes) {
        // The bodies are JSON without an object, JSON that breaks off, and an object with fields
        // of the wrong type. Each route has to answer 400 to each of them.
        for (const char* body :
             {"null", "{\"kv\":[", R"({"object_ids":7,"objects":[1],"kv":[{"op":"x"}],"tag":1,"secret":1})"})
            EXPECT_EQ(status(Ask(*player, method, path, body)), 400) << method << path << body;
        EXPECT_EQ(status(Ask(*nobody, method, path)), 401) << method << path;
    }
    const DataSync tooMuch{{{"a", std::string(300'000, 'x')}}};
    EXPECT_EQ(status(Ask(*player, "POST", "/kv", TessaryJson::SerializeObject(tooMuch))), 413);
}

using HostedServerTest = CloudFixture;

TEST_F(HostedServerTest, TheStatusServerAnswersCurl) {
    HttpServer status, second;
    // Port 0 lets the system choose a free port, which Port() returns afterwards. The task stays
    // open while the server runs and completes with true after Stop.
    const Task<bool> serving = status.Start(
        0, [] { return GameServerStats{3}; }, "127.0.0.1");
    const auto curl = [](const HttpServer& asked, std::string_view path, std::string_view options = {}) {
        // The options make curl ignore its configuration file and proxies and print the headers
        // too. The "|" is written after the body, so a test can tell exactly where the body ends.
        const std::string arguments =
            Format("-qsi --noproxy * -w | {0} http://127.0.0.1:{1}{2}", options, asked.Port(), path);
        return ProcessUtil::RunProcess("curl", arguments, 60'000).output;
    };
    const auto answer = [](const std::string& code, const std::string& type, const std::string& body) {
        return AllOf(StartsWith("HTTP/1.1 " + code), HasSubstr("Cache-Control: private, no-store"),
                     HasSubstr("Content-Type: " + type), EndsWith("\n" + body + "|"));
    };
    EXPECT_THAT(curl(status, "/health?now"), answer("200", "text/plain", ""));
    // Sends a complete address as the request target, as clients do towards a proxy. Only its path
    // counts, just as the query was ignored before. A trailing slash or another method gives 404.
    EXPECT_THAT(curl(status, "", "--request-target http://x/health"), answer("200", "text/plain", ""));
    EXPECT_THAT(curl(status, "/stats"), answer("200", "application/json", R"({"connected_players":3})"));
    EXPECT_THAT(curl(status, "/metrics"), answer("200", "text/plain",
                                                 "# HELP connected_players Number of connected players.\n"
                                                 "# TYPE connected_players gauge\nconnected_players 3\n\n"));
    EXPECT_THAT(curl(status, "/health/"), answer("404", "text/plain", ""));
    EXPECT_THAT(curl(status, "/health", "-X POST"), answer("404", "text/plain", ""));

    // The port is taken, so Start completes with false and logs one error.
    EXPECT_FALSE(Await(second.Start(status.Port(), nullptr, "127.0.0.1")));
    EXPECT_EQ(CountInLog("RuntimeCloudGameServersErrorMsg"), 1u);
    (void)second.Start(0, nullptr, "127.0.0.1");
    // Without a function for the statistics the server reports zero players.
    EXPECT_THAT(curl(second, "/stats"), HasSubstr(R"({"connected_players":0})"));

    EXPECT_FALSE(serving.IsCompleted());
    status.Stop();
    // A second Stop has no effect, and the log shows the stopping once.
    status.Stop();
    EXPECT_TRUE(Await(serving));
    EXPECT_EQ(CountInLog("Stopping HTTP server"), 1u);
}

TEST_F(HostedServerTest, TheCommandLineIsRead) {
    // Covers the odd forms: tag is followed by another option and so has no value, of two ids the
    // first one counts, -1 looks like an option and not like a region, and 65536 is one above the
    // highest port and gives 0.
    const CommandLineArguments given({"game", "--tessary-game-port", "7777", "--tessary-tag", "--tessary-id", "5",
                                      "--tessary-id", "6", "--tessary-region", "-1", "--tessary-api-port", "65536",
                                      "--tessary-kv", ToBase64(R"({"map":"cave"})")});
    EXPECT_THAT((std::vector{given.GamePort, given.ApiPort}), ElementsAre(7777, 0));
    EXPECT_THAT((std::vector{given.Tag, given.Id, given.Region}), ElementsAre(std::nullopt, "5", std::nullopt));
    EXPECT_EQ(given.KV, (GameServerKV{{"map", "cave"}}));

    // The values are no base64, JSON that is not an object, and an option in the place of the
    // value. Each is logged and leaves KV empty, while the token after it is still read. The port
    // at the end has no value and gives 0.
    for (const std::string& kv : {std::string("%%%"), ToBase64("[1]"), std::string("--none")}) {
        const CommandLineArguments broken({"--tessary-kv", kv, "--tessary-auth-token", "t", "--tessary-game-port"});
        EXPECT_TRUE(!broken.KV && broken.AuthToken == "t" && broken.GamePort == 0);
    }
    EXPECT_EQ(CountInLog("RuntimeCloudCLIFailedToParseKV"), 3u);
}

}  // namespace
}  // namespace tessary
