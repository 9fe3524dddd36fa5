/*
 * Starts the local player services in a folder of their own and checks them over HTTP and through
 * their database. The table tests write rows with PutItem and check which are kept or refused. The
 * folder tests cover a full disk, a second start and malformed requests. After a refusal they ask
 * for an account once more, to show that the services still work. The services run inside the test
 * process, so limits set on the process affect them too.
 */
#include "local/player_services/player_services.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <future>
#include <nlohmann/json.hpp>

#include "foundation/errors.h"
#include "foundation/log/console.h"
#include "foundation/random.h"
#include "foundation/tasks/main_thread.h"
#include "local/player_services/database.h"
#include "local/player_services/refusal.h"
#include "local/player_services/snapshots.h"
#include "web/http_client.h"

namespace tessary::local {
namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;
using testing::StartsWith;
using testing::ThrowsMessage;

// Each attribute is wrapped in an object that names its type, S for text and N for a number, and
// the number itself is written as text.
Json RowOf(const std::string& world, int64_t ts, const std::string& date, const std::string& data = "{}") {
    return {
        {"tableName", {{"S", world}}}, {"ts", {{"N", ToText(ts)}}}, {"date", {{"S", date}}}, {"data", {{"S", data}}}};
}

class PlayerServicesTest : public testing::Test {
protected:
    PlayerServicesTest() { fs::create_directories(folder); }
    ~PlayerServicesTest() override { fs::remove_all(folder); }

    // Waits for the answer and so blocks the test's thread, which means that the services must
    // answer from another one. The callback shares the promise, so it does not depend on this
    // call's stack.
    HttpResponse Post(const std::string& path, const std::string& body, const HttpHeaders& headers = {}) const {
        const auto response = std::make_shared<std::promise<HttpResponse>>();
        HttpClient::Send({"POST", Format("http://localhost:{0}{1}", services->Port(), path), headers, body},
                         std::chrono::minutes(1), [response](HttpResponse received) { response->set_value(received); });
        return response->get_future().get();
    }
    /// Returns the status.
    int32_t RequestAccount(const std::string& email) const {
        return Post("/accounts", Json{{"message", {{"email", email}, {"pwd", "pass"}}}}.dump()).status;
    }

    const fs::path folder = fs::path(testing::TempDir()) / ("services-" + NewGuid());
    std::optional<PlayerServices> services;
};

// The table.

TEST_F(PlayerServicesTest, OldRowsAreThinnedOut) {
    services.emplace(folder);
    services.reset();
    Database database(folder / "players.db");
    // SQLite then does not wait for the disk at each write, which would take long for 2880 rows.
    database.Run("PRAGMA synchronous = OFF");
    PutItem(database, {{"TableName", "gvl"}, {"Item", RowOf("second", 1, "01-05-2026 00:00:00")}});
    // The rows' ts values grow by one while their dates are two minutes apart, so the expected
    // spacing can come from the dates alone.
    int64_t ts = 1'800'000'000'000;  // the clock was once ahead
    for (int day = 1; day <= 4; ++day) {
        for (int minute = 0; minute < 24 * 60; minute += 2) {
            // The date takes 19 characters and the closing zero.
            char date[20];
            std::snprintf(date, sizeof date, "%02d-05-2026 %02d:%02d:00", day, minute / 60, minute % 60);
            PutItem(database, {{"TableName", "gvl"}, {"Item", RowOf("players", ++ts, date)}});
        }
    }
    std::vector<std::string> dates;
    // The comparison is 0 for the players and 1 for the second world, so that world's single row
    // comes last.
    for (const Database::Row& row : database.Run("SELECT date FROM gvl ORDER BY tableName = 'second', ts DESC"))
        dates.push_back(row[0].substr(0, 16));
    // The newest row is of 23:58. The 360 rows of two minutes each reach back twelve hours to
    // 12:00, then 24 rows follow an hour apart, and two rows a day apart. The third of the last
    // group belongs to the second world, whose old row is its newest and stays.
    ASSERT_THAT(dates, SizeIs(360 + 24 + 3));
    EXPECT_EQ(dates[359], "04-05-2026 12:00");
    EXPECT_THAT(std::vector(dates.begin() + 360, dates.begin() + 363),
                ElementsAre("04-05-2026 11:58", "04-05-2026 10:58", "04-05-2026 09:58"));
    EXPECT_THAT(std::vector(dates.begin() + 383, dates.end()),
                ElementsAre("03-05-2026 12:58", "02-05-2026 23:58", "01-05-2026 23:58", "01-05-2026 00:00"));
}

TEST_F(PlayerServicesTest, TheTableRefusesWhatTheRealOneRefuses) {
    Database database(folder / "players.db");
    // This row has both an extra attribute and an empty date, and the refusal must name the date.
    Json withMore = RowOf("players", 1, "");
    withMore["level"]["N"] = "3";
    for (const auto& [table, row, reason] :
         {std::tuple{"gvl2", RowOf("players", 1, "today"), "Requested resource not found"},
          {"gvl", RowOf("players", 1, "today", std::string(409'600, 'x')), "Item size has exceeded"},
          {"gvl", RowOf("", 1, "today"), "invalid: tableName"},
          {"gvl", withMore, "invalid: date"}})
        EXPECT_THAT(
            [&] {
                PutItem(database, {{"TableName", table}, {"Item", row}});
            },
            ThrowsMessage<Refusal>(HasSubstr(reason)));
    EXPECT_THAT(
        [&] {
            Query(database, {{"TableName", "gvl"}, {"Limit", 2}});
        },
        ThrowsMessage<Refusal>(HasSubstr("Only the newest row")));
}

// The folder.

TEST_F(PlayerServicesTest, AFullDiskRefusesOnlyWhatItCannotStore) {
    services.emplace(folder);
    EXPECT_EQ(RequestAccount("anna@x"), 200);
    std::string log;
    EngineConsole::SetSink([&](const ConsoleEntry& entry) { log += entry.text; });
    // By default this signal ends the process when a file would grow past the limit. Ignored, it
    // leaves the write to fail with an error that the services can report.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit unlimited;
    getrlimit(RLIMIT_FSIZE, &unlimited);
    // Just the soft limit becomes zero. The hard one stays, because without privileges a lowered
    // hard limit could not be raised again.
    const rlimit full{0, unlimited.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_EQ(RequestAccount("ben@x"), 500);
    // The port is read before emplace destroys the running services, so the new ones start at the
    // same address.
    services.emplace(folder, services->Port());  // with the same address, a start stores nothing
    EXPECT_EQ(RequestAccount("anna@x"), 200) << "stores nothing";
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_EQ(RequestAccount("ben@x"), 200);
    // Entries from other threads wait for the main thread, so they have to be drained before the
    // log is compared.
    MainThreadQueue::Instance().Drain();
    // The sink refers to the local log and must be gone before the test returns.
    EngineConsole::SetSink({});
    EXPECT_THAT(log, AllOf(StartsWith((folder / "players.db").string()), HasSubstr("File too large")));
}

TEST_F(PlayerServicesTest, AnotherStartDoesNotDisturbTheFirst) {
    services.emplace(folder);
    // The folder is the same here and the port is the same below, so each of the two conflicts is
    // met on its own.
    EXPECT_THAT([&] { PlayerServices second(folder); },
                ThrowsMessage<IOException>(HasSubstr("Another game or program uses")));
    EXPECT_THAT([&] { PlayerServices second(folder / "second", services->Port()); },
                ThrowsMessage<IOException>(HasSubstr("Address already in use")));
    EXPECT_EQ(RequestAccount("anna@x"), 200);
}

TEST_F(PlayerServicesTest, HostileRequestsAreRefused) {
    services.emplace(folder);
    const std::string request = R"({"message": {"email": "anna@x", "pwd": "pass"}})";
    // Browsers add an Origin to what a web page posts, and such a request is refused although its
    // body is valid.
    EXPECT_EQ(Post("/accounts", request, {{"Origin", "https://example.com"}}).status, 403);
    // In the last body the backslash escapes the closing quote, so the text never ends and the
    // JSON is broken. The ones before it are empty or valid JSON of the wrong shape.
    for (const char* body : {"", "\"text\"", "[]", "null", R"({"message": 1})", R"({"message": {"email": "a@\"}})"})
        EXPECT_THAT(Post("/accounts", body).body, HasSubstr("SerializationException")) << body;
    EXPECT_EQ(RequestAccount("zoë@x"), 400) << "the account could never sign in";
    EXPECT_EQ(Post("/accounts", std::string(2'000'000, 'x')).status, 413);
    // Neither request carries a signature, so both are refused before their empty bodies matter.
    for (const char* operation : {"DynamoDB_20120810.Query", "DynamoDB_20120810.Scan"})
        EXPECT_THAT(Post("/", "{}", {{"X-Amz-Target", operation}}).body, HasSubstr("InvalidSignatureException"));
    for (const char* body : {"{}", R"({"AccessToken": "e30.e30.e30"})", R"({"AccessToken": 1})"})
        EXPECT_EQ(Post("/", body, {{"X-Amz-Target", "AWSCognitoIdentityProviderService.GetUser"}}).status, 400);
    // None of the refused requests may have created this account in part or stopped the services.
    EXPECT_EQ(RequestAccount("anna@x"), 200);
}

}  // namespace
}  // namespace tessary::local
