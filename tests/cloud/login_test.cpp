/*
 * Drives the cloud client's logins against a local server that the tests can also inspect
 * directly, under a clock that moves when a test advances it. A typical test scripts the server
 * with Run (a status, a body, a delay or a broken connection), starts a login, runs frames until
 * something has happened, and then compares the results, the recorded events, the request counts
 * and the log. Scripts have to be in place before the request they are meant for, and settings
 * before the client or server that reads them. The later tests turn to the server's own rules:
 * sessions, pushes, limits, storage and refused requests.
 */
#include <sys/wait.h>

#include <csignal>

#include "cloud/core/analytics_client.h"
#include "cloud/core/identity.h"
#include "cloud/game_services.h"
#include "cloud/services/cloud_rooms.h"
#include "cloud/services/cloud_rooms_service.h"
#include "foundation/command_line.h"
#include "foundation/files.h"
#include "foundation/platform.h"
#include "foundation/settings/prefs.h"
#include "foundation/settings/simulator.h"
#include "foundation/tasks/main_thread.h"
#include "tests/support/cloud_fixture.h"
#include "tests/support/failing_disk.h"
#include "web/http_client.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class LoginTest : public CloudFixture {
protected:
    // The command line belongs to the whole process, so a token left there would reach the tests
    // that follow. The body of a destructor runs before the members are destroyed, so
    // argumentsBefore can still be read here.
    ~LoginTest() override { SetSimulatorToken({}); }

    /// A client whose events are noted.
    std::shared_ptr<CloudService> Watched(bool autoLoginAsGuest = false) {
        // Every watched client appends to the same events list. A test that creates several in a
        // row either clears the list between them or counts their events together.
        const auto client = NewClient(autoLoginAsGuest);
        AuthClient& auth = client->AuthClient();
        listening.Listen(auth.OnLogin, [this](const LoginResponse&) { events.push_back("in"); });
        listening.Listen(auth.OnLogout, [this] { events.push_back("out"); });
        listening.Listen(auth.OnError, [this](const LoginError& error) { events.push_back(ToText(error.Type)); });
        return client;
    }
    /// The status of a request that needs a session and changes nothing.
    int32_t Probe(CloudService& client) {
        // The handler checks nothing and succeeds for everyone, so a 401 or 429 seen by Probe was
        // decided by the server before the route ran. A failure must be a RequestException,
        // because the pointer is used without a check.
        server->Routes().Add("GET", "/probe", [](local::ApiCall&) { return ""; });
        const TextResponse response = Ask(client, "GET", "/probe");
        return response.IsSuccess() ? 200 : response.FailureAs<RequestException>()->HttpStatusCode;
    }
    /// What a new process knows: only what is on the disk.
    void ForgetTheDevice() {
        // Both pools have to go. Without the prefs reset, values would still come from memory
        // instead of the disk; without the id reset, ids held by clients that are still alive
        // would stay reserved and a new client could not get them.
        Prefs::ResetPoolInOrvel();
        UniqueIdPool::ResetPoolInOrvel();
    }
    void SetSimulatorToken(const std::string& token) {
        // An empty token means "put the original arguments back". Reset comes after the change, so
        // that what is read next comes from the new arguments.
        CommandLine::SetArguments(token.empty() ? argumentsBefore
                                                : std::vector<std::string>{"game", "--tessary-auth-token", token});
        SimulatorUtility::Reset();
    }

    // Copied when the fixture is constructed, before a test body can replace the arguments.
    const std::vector<std::string> argumentsBefore = CommandLine::Arguments();
    std::vector<std::string> events;
    Subscriptions listening;
};

// The parameter says whether the platform has web sockets. The same logins must give the same
// results and events with them and without them.
class ConcurrentLoginTest : public LoginTest, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(, ConcurrentLoginTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "Socket" : "Http"; });

TEST_P(ConcurrentLoginTest, EveryKindOfLogin) {
    // Has to precede Watched, since the client is created there.
    Platform::Current().hasWebSocket = GetParam();
    const auto client = Watched();
    AuthClient& auth = client->AuthClient();
    const LoginResult guest = Await(auth.LoginAsGuest());
    EXPECT_EQ(guest, Result::Success);
    EXPECT_EQ(guest.User, User::Get(client.get()));
    // Format replaces the numbered placeholders and leaves the other braces alone, so JSON can be
    // written without doubling them.
    EXPECT_EQ(Requests("/account").at(0).body,
              Format(R"({"type":1,"username":"{0}","password":"{1}","autosignup":true})", guest.Username(),
                     guest.GuestPassword));
    EXPECT_EQ(Await(auth.LoginAsGuest()), Result::AlreadyLoggedIn);
    auth.Logout();
    // The second call finds nobody logged in and must stay silent: the list of events below has a
    // single "out" at this place.
    auth.Logout();
    EXPECT_EQ(Probe(*client), 401);
    EXPECT_EQ(Await(auth.LoginWithPassword("Anna", "sesame", true)), Result::ServerError);  // too soon

    Advance(2s);
    const LoginResult anna = Await(auth.LoginWithPassword("Anna", "sesame", /*autoSignup*/ true));
    EXPECT_EQ(anna.GuestPassword, "");
    EXPECT_THAT(anna.User.ToString(), HasSubstr("User: Anna (" + anna.UserId));
    auth.Logout();
    // Logging in with a token finds the same user but hands out a new session token, so the caller
    // has to keep the new one.
    const LoginResult again = Await(auth.LoginWithToken(anna.SessionToken()));
    EXPECT_EQ(again.UserId, anna.UserId);
    EXPECT_NE(again.SessionToken(), anna.SessionToken());
    EXPECT_EQ(Probe(*client), 200);
    // In order: the guest, the refused second guest login, one "out" for two logouts, the login
    // that came too soon, Anna, her logout, and the login with her token.
    EXPECT_THAT(events, ElementsAre("in", "AlreadyLoggedIn", "out", "ServerError", "in", "out", "in"));

    // Collects the log and every file of the server's data folder, so that a secret written in
    // plain text to either is found. The guest's name is looked for in the log alone, further
    // down.
    std::string kept = LogText();
    for (const auto& file : std::filesystem::directory_iterator(serverSettings.dataPath)) kept += ReadFile(file);
    for (const std::string& secret : {guest.GuestPassword, std::string("sesame"), again.SessionToken().Serialize()})
        EXPECT_THAT(kept, Not(HasSubstr(secret)));
    EXPECT_THAT(LogText(), Not(HasSubstr(guest.Username())));
}

TEST_F(LoginTest, AServerThatCannotStoreLetsOnlyGuestsIn) {
    const auto client = Watched();
    // Without its folder the server cannot save an account. A guest still gets a session that
    // works, while signing up with a password is refused.
    std::filesystem::remove_all(serverSettings.dataPath);
    EXPECT_EQ(Await(client->AuthClient().LoginAsGuest()), Result::Success);
    EXPECT_EQ(Probe(*client), 200);
    client->AuthClient().Logout();
    // Moves past the login throttle, whose refusal is a ServerError too and would hide the one
    // expected from the failed save.
    Advance(2s);
    EXPECT_EQ(Await(client->AuthClient().LoginWithPassword("Anna", "sesame", true)), Result::ServerError);
}

TEST_F(LoginTest, FailuresAreRaisedOnceAndReturned) {
    const auto client = Watched();
    // The cases follow each other without moving the clock. With the throttle on, they would fail
    // as logins that came too soon, not for their own reasons.
    client->RequestFactory().SetRequestThrottling({});
    // Creates Anna, so that "guess" is a wrong password for an existing account. Ben is never
    // created, and his case must give exactly the same text, which therefore does not tell whether
    // a name exists.
    Await(client->AuthClient().LoginWithPassword("Anna", "sesame", true));
    client->AuthClient().Logout();
    const struct {
        std::string name, password;
        bool signsUp;
        // Without a value the real server answers; with one, this body is sent instead. An empty
        // string is a value, so {} and "" are different cases.
        std::optional<std::string> answer;
        std::string result;
    } cases[] = {
        {"Anna", "guess", true, {}, "InvalidCredentials: Wrong user name or password."},
        {"Ben", "sesame", false, {}, "InvalidCredentials: Wrong user name or password."},
        {"Ben", "", true, {}, "ServerError: The password is empty."},
        {"../Ben", "a", true, {}, "ServerError: The user name is not allowed."},
        {"B--en", "a", true, {}, "ServerError: The user name is not allowed."},
        {"Anna", "sesame", true, "", "InvalidResponse: Logging in failed because was unable to deserialize"},
        {"Anna", "sesame", true, "{}", "InvalidResponse: Logging in failed because was unable to deserialize"},
        {"Anna", "sesame", true, R"({"session_token":"hush","kv":7})",
         "InvalidResponse: LoginResponse deserialization"},
    };
    for (const auto& c : cases) {
        events.clear();
        if (c.answer) server->Run({.path = "/account", .body = c.answer});
        const LoginResult result = Await(client->AuthClient().LoginWithPassword(c.name, c.password, c.signsUp));
        EXPECT_THAT(result.ToString(), testing::StartsWith(c.result));
        // Exactly one event, of the same type as the returned result: a failure is neither raised
        // twice nor only returned.
        EXPECT_THAT(events, ElementsAre(ToText(result.Type)));
        // "hush" is the session token in the last case's malformed answer. Parsing fails there,
        // and neither the log nor the error message may quote the body.
        EXPECT_THAT(LogText() + result.ErrorMessage, Not(HasSubstr("hush")));
        EXPECT_FALSE(client->IsLoggedIn());
    }
}

TEST_F(LoginTest, ALoginThatWaitsEndsWithTheSocketOrTheClient) {
    // Stopped before the client exists, so the client has no socket to send its login on. The
    // first login ends with an error; the second is still pending when the client is disposed of.
    StopServer();
    const auto client = Watched();
    EXPECT_EQ(Await(client->AuthClient().LoginAsGuest()).ErrorMessage, "Logging in failed because of server error.");
    const Task<LoginResult> login = client->AuthClient().LoginAsGuest();
    const Task<bool> wait = client->WaitForCloudServiceLoginAsync();
    Await(client->DisposeAsync(true));
    EXPECT_THROW(Await(login), OperationCanceledException);
    EXPECT_THROW(Await(wait), OperationCanceledException);
    // The one event belongs to the first login. Cancelling the second throws from its task but
    // raises no OnError.
    EXPECT_THAT(events, ElementsAre("ServerError"));
}

TEST_F(LoginTest, ALoginDoesNotWaitForADisabledSocket) {
    for (const char* key : {"", "another-key"}) {
        // Changed before the client is created. Neither key is accepted, so a login must fail
        // instead of waiting for a socket that will not come, whether it starts at once or two
        // seconds later.
        settings.runtimeKey = key;
        const auto client = Watched();
        const Task<LoginResult> early = client->AuthClient().LoginAsGuest();
        EXPECT_EQ(Await(early), Result::ServerError);
        Advance(2s);
        EXPECT_EQ(Await(client->AuthClient().LoginAsGuest()), Result::ServerError);
    }
    // Two keys with two failed logins each, all recorded in the same list.
    EXPECT_EQ(events.size(), 4u);
}

TEST_F(LoginTest, HandlersMayThrowLogOutOrDestroyTheService) {
    std::shared_ptr<CloudService> client;
    // The deeds capture client by reference, so they act on the client of the current round. The
    // last one drops the test's pointer from inside that client's own event, and the login task
    // must still complete with its normal result.
    const std::function<void()> deeds[] = {[] { throw InvalidOperationException("on purpose"); },
                                           [&] { client->AuthClient().Logout(); }, [&] { client = nullptr; }};
    for (const auto& deed : deeds) {
        for (const bool fails : {false, true}) {
            if (fails) server->Run({.path = "/account", .status = 500});
            client = NewClient();
            listening.Listen(client->AuthClient().OnLogin, [&](const LoginResponse&) { deed(); });
            listening.Listen(client->AuthClient().OnError, [&](const LoginError&) { deed(); });
            EXPECT_EQ(Await(client->AuthClient().LoginAsGuest()), fails ? Result::ServerError : Result::Success);
        }
    }
    // The throwing deed runs once in OnLogin and once in OnError. Both exceptions are logged and
    // neither changes the result of the login.
    EXPECT_EQ(CountInLog("on purpose"), 2u);
}

TEST_F(LoginTest, GuestAccountsSurviveACrash) {
    // These two are never disposed of, so their ids are not given back. That is the state a crash
    // leaves behind.
    const auto anna = NewPlayer(), ben = NewPlayer();
    const std::vector ids{anna->AuthClient().UserId(), ben->AuthClient().UserId()};
    EXPECT_NE(ids[0], ids[1]);
    const std::string password = LegacyLoginData::Get(settings.projectID, anna->AuthClient().UniqueID()).GuestPassword;
    // The raw stored value must differ from the password that Get returns, so the password is not
    // kept as plain text.
    EXPECT_NE(
        Prefs::GetString(LegacyLoginData::GetGuestPasswordPrefsKey(settings.projectID, anna->AuthClient().UniqueID())),
        password);
    EXPECT_EQ(CountInLog("Warning") + CountInLog("Error"), 0u) << LogText();

    ForgetTheDevice();
    const auto first = NewPlayer(), second = NewPlayer();
    // The ids come back in the order in which they were first handed out: the first new client is
    // Anna's user again, the second is Ben's.
    EXPECT_THAT(ids, ElementsAre(first->AuthClient().UserId(), second->AuthClient().UserId()));
    EXPECT_EQ(first->AnalyticsClient().AnalyticsId, anna->AnalyticsClient().AnalyticsId);
    EXPECT_NE(first->AnalyticsClient().AnalyticsId, second->AnalyticsClient().AnalyticsId);
    // Disposing of a client gives its id back, so the next player becomes Anna's user again
    // instead of opening a third account.
    first->Dispose();
    EXPECT_EQ(NewPlayer()->AuthClient().UserId(), ids[0]);
    EXPECT_EQ(server->Accounts().Count(), 2u);
}

TEST_F(LoginTest, AGuestWhosePasswordWasUnreadableForAMomentIsKept) {
    const std::string id = NewPlayer()->AuthClient().UserId();
    ForgetTheDevice();
    const FailingDisk disk;
    // Hidden before the next client starts, so the remembered guest's password cannot be read and
    // the client logs in as another guest.
    disk.Hide("credentials.key");
    server->Run({.path = "/account", .delayMs = 1000});
    const auto other = NewClient(/*autoLoginAsGuest*/ true);
    // The first request was the remembered guest's. Once the second has reached the server, its
    // answer is held back for a second, which leaves time to make the key readable again before
    // the login completes. Storing the new guest at that point must not overwrite the old one.
    RunUntil([&] { return Requests("/account").size() == 2; });
    disk.Show("credentials.key");
    AdvanceUntil([&] { return other->IsLoggedIn(); });
    EXPECT_NE(other->AuthClient().UserId(), id);
    ForgetTheDevice();
    EXPECT_EQ(NewPlayer()->AuthClient().UserId(), id);
}

TEST_F(LoginTest, ATemporaryGuestKeepsTheRememberedOne) {
    const auto regular = NewPlayer();
    const UserGuid id = regular->AuthClient().UniqueID();
    const auto requests = std::make_shared<RequestFactory>(settings, /*useWebSocket*/ true);
    // Uses the same unique id as the regular player. It must still become a different user and
    // leave the name stored under that id untouched.
    const CloudCredentialsPair passing{AuthClient::ForPassingGuest(requests, settings.projectID, id.Serialize()),
                                       requests};
    RunUntil([&] { return passing.IsLoggedIn(); });
    EXPECT_NE(passing.authClient->UserId(), regular->AuthClient().UserId());
    EXPECT_EQ(LegacyLoginData::Get(settings.projectID, id).Username, regular->AuthClient().User().Username);
    passing.Dispose();
}

TEST_F(LoginTest, AnIdIsReservedWhileItsProcessRuns) {
    int toParent[2];
    ASSERT_EQ(::pipe(toParent), 0);
    // Makes this process hold the prefs in memory before the fork. It must still notice the id
    // that the other process stores afterwards.
    Prefs::SetInt("read before the other process starts", 1);
    const pid_t other = ::fork();
    if (other == 0) {
        // The child takes an id, reports it and then stays alive, because the reservation lasts as
        // long as the process. It leaves with _exit, which skips the destructors and exit handlers
        // it inherited from the test.
        const std::string id = UniqueIdPool::Get("p").Serialize();
        if (::write(toParent[1], id.data(), id.size()) > 0) ::pause();
        ::_exit(0);
    }
    ::close(toParent[1]);
    std::string its(36, ' ');
    // An id is 36 characters as text. The parent has closed its own writing end, so if the child
    // ends without writing, read returns 0 and the test fails here instead of blocking.
    EXPECT_EQ(::read(toParent[0], its.data(), its.size()), 36);
    ::close(toParent[0]);
    const std::string mine = UniqueIdPool::Get("p").Serialize();
    ::kill(other, SIGKILL);
    ::waitpid(other, nullptr, 0);

    // Both ids are in the stored list, the child's first, so neither process has overwritten the
    // other's entry.
    EXPECT_EQ(Prefs::GetString("Tessary.Projp.UniqueIdPool"), Format(R"(["{0}","{1}"])", its, mine));
    EXPECT_NE(mine, its);
    // The child was killed without a chance to clean up, and waitpid has confirmed its end. Its id
    // is therefore free again, while "mine" is still reserved by this process.
    EXPECT_EQ(UniqueIdPool::Get("p").Serialize(), its);
}

TEST_F(LoginTest, IdsThatCannotBeReadAreNotReplaced) {
    const UserGuid id = UniqueIdPool::Get("p");
    const FailingDisk disk;
    // Hidden before the memory is cleared, so that the next read meets the missing file. The id
    // handed out meanwhile is only a stand-by: saving after the file is back must not replace the
    // stored list.
    disk.Hide("prefs.bin");
    ForgetTheDevice();
    EXPECT_NE(UniqueIdPool::Get("p"), id);
    disk.Show("prefs.bin");
    Prefs::Save();
    ForgetTheDevice();
    EXPECT_EQ(UniqueIdPool::Get("p"), id);
}

TEST_F(LoginTest, StoredIdsThatAreNoListCountAsNone) {
    Prefs::SetString(UniqueIdPool::GetKeyForProject("p"), "{");
    EXPECT_FALSE(UniqueIdPool::TryGet("p"));
    // Counted right after the first read, so one look at the damaged value gives exactly one
    // warning.
    EXPECT_EQ(CountInLog("Warning"), 1u);
    const UserGuid id = UniqueIdPool::Get("p");
    LegacyLoginData::SetCredentials("p", id, "name", "password");
    UniqueIdPool::Release("p", id);
    // Clears the project's ids and credentials together. Looking up the cleared id then gives an
    // empty password instead of failing.
    LegacyLoginData::ClearForProject("p");
    EXPECT_EQ(LegacyLoginData::Get("p", id).GuestPassword, "");
    EXPECT_FALSE(UniqueIdPool::TryGet("p"));
}

TEST_F(LoginTest, ASecondLoginLogsTheFirstOutOnce) {
    const auto first = Watched(/*autoLoginAsGuest*/ true);
    RunUntil([&] { return first->IsLoggedIn(); });
    // The same unique id means the same guest account, so this login ends the first client's
    // session.
    const auto second = NewClient(true, first->AuthClient().UniqueID().Serialize());
    RunUntil([&] { return !first->AuthClient().LoggedIn(); });
    // Each step is longer than the ten seconds after which an automatic login is repeated. The
    // first client must not use these chances, or the two would keep logging each other out.
    for (int i = 0; i < 3; ++i) Advance(11s);
    EXPECT_TRUE(first->IsConnectedToCloud() && second->IsLoggedIn());
    EXPECT_THAT(events, ElementsAre("in", "out", "ConcurrentConnection"));

    // Once the game has logged in itself, the automatic login serves again.
    Await(first->AuthClient().LoginAsGuest());
    // The logout alone does not bring the automatic login back; the new connection after the close
    // does.
    first->AuthClient().Logout();
    server->Run({.close = true});
    AdvanceUntil([&] { return first->IsLoggedIn(); });
}

TEST_F(LoginTest, AClientCanBeLoggedOutInTheFrameOfItsLogin) {
    const auto client = Watched();
    const std::string userId = Await(client->AuthClient().LoginWithPassword("mira", "sesame", true)).UserId;
    client->AuthClient().Logout();
    Advance(2s);
    events.clear();
    const Task<LoginResult> login = client->AuthClient().LoginWithPassword("mira", "sesame", false);
    // Handles queued work in each frame until the second login request has reached the server,
    // then stops. The answer and the push are thus both queued before either is handled.
    eachFrame = [&] {
        if (Requests("/account").size() < 2) MainThreadQueue::Instance().Drain();
    };
    RunUntil([&] { return Requests("/account").size() == 2; });
    server->Run({.push = AuthClient::ConnectionClosedPath, .userId = userId});
    Settle();  // the answer and the push wait for the same frame
    eachFrame = {};
    RunUntil([&] { return login.IsCompleted() && events.size() >= 2; });
    // The login still counts although the push that ends it is handled in the same frame, so "in"
    // comes before "out".
    EXPECT_THAT(events, ElementsAre("in", "out", "ConcurrentConnection"));
}

TEST_F(LoginTest, TheAutomaticLoginWaitsForTheThrottleAfterAQuickReconnect) {
    server->Run({.path = "/account", .drop = true});
    const auto client = NewClient(/*autoLoginAsGuest*/ true);
    RunUntil([&] { return !Requests("/account").empty(); });
    Advance(1051ms);
    RunUntil([&] { return client->IsConnectedToCloud(); });
    // The test has now moved the clock by 1051 + 49 = 1100 ms since the lost login. The connection
    // is already back after the first part, so from there the login waits only for the throttle.
    clock->now += 49ms;
    RunUntil([&] { return client->IsLoggedIn(); });
    EXPECT_EQ(CountInLog("RuntimeAnalyticsFailedToWrite"), 0u);  // its second event has waited too
}

TEST_F(LoginTest, TheAutomaticLoginRepeatsUntilItSucceeds) {
    server->Run({.path = "/account", .times = 3, .status = 503});
    server->Run({.path = "/account", .drop = true});
    const auto client = NewClient(/*autoLoginAsGuest*/ true);
    RunUntil([&] { return Requests("/account").size() == 1; });
    // Nine seconds bring no new attempt and the tenth does, so a failed automatic login is
    // repeated after ten seconds.
    Advance(9s);
    EXPECT_EQ(Requests("/account").size(), 1u);
    Advance(1s);
    EXPECT_EQ(Requests("/account").size(), 2u);
    Advance(2s);
    // Two seconds have passed since the second attempt. A waiting player gets the third one now
    // instead of after the remaining eight.
    client->AuthClient().LoginForWaitingPlayer();
    Settle();
    EXPECT_EQ(Requests("/account").size(), 3u);
    AdvanceUntil([&] { return client->IsLoggedIn(); }, 10s);
    EXPECT_EQ(server->Accounts().Count(), 1u);  // the answer of the first was lost

    client->AuthClient().Logout();
    // Longer than the interval between attempts: after an explicit logout the automatic login
    // stays off until a waiting player asks for it.
    Advance(11s);
    EXPECT_FALSE(client->IsLoggedIn());
    client->AuthClient().LoginForWaitingPlayer();
    RunUntil([&] { return client->IsLoggedIn(); });
}

TEST_F(LoginTest, AWaitingPlayerSendsNoLoginBesideASlowOne) {
    server->Run({.path = "/account", .delayMs = 3000});
    const auto client = NewClient(/*autoLoginAsGuest*/ true);
    RunUntil([&] { return Requests("/account").size() == 1; });
    Advance(2s);
    // Two seconds into a login that takes three, the request for a waiting player must rely on the
    // login already under way. It is not remembered either: after the logout no second login
    // follows.
    client->AuthClient().LoginForWaitingPlayer();
    AdvanceUntil([&] { return client->IsLoggedIn(); }, 2s);
    EXPECT_EQ(Probe(*client), 200);
    client->AuthClient().Logout();
    Advance(4s);
    EXPECT_EQ(Requests("/account").size(), 1u);
}

TEST_F(LoginTest, AWaitingPlayerReplacesALoginWhoseAnswerIsLate) {
    server->Run({.path = "/account", .delayMs = 14'000});
    const auto client = NewClient(/*autoLoginAsGuest*/ true);
    RunUntil([&] { return Requests("/account").size() == 1; });
    Advance(2s);
    client->AuthClient().LoginForWaitingPlayer();
    // 2 s + 3 s = 5 s after the first login was sent, the client gives up on it and logs in anew.
    // The answer in the previous test, after 3 s, still came in time.
    EXPECT_EQ(AdvanceUntil([&] { return client->IsLoggedIn(); }), 3s);
    // 5 s + 9 s = 14 s, the moment the delayed first answer is due.
    Advance(9s);  // the first login is answered, but its session has ended
    EXPECT_EQ(Probe(*client), 200);
}

TEST_F(LoginTest, ALateAutomaticLoginChangesNothing) {
    for (const int32_t status : {0, 500}) {
        for (const bool logsOut : {false, true}) {
            SCOPED_TRACE(Format("status {0}, logs out {1}", status, logsOut));
            events.clear();
            // Requests of earlier rounds stay in the list, so the new one is recognised by the
            // growth of the count.
            const size_t before = Requests("/account").size();
            server->Run({.path = "/account", .status = status, .delayMs = 5000});
            const auto client = Watched(/*autoLoginAsGuest*/ true);
            RunUntil([&] { return Requests("/account").size() > before; });
            Advance(2s);
            const LoginResult anna = Await(client->AuthClient().LoginWithPassword("Anna", "sesame", true));
            if (logsOut) client->AuthClient().Logout();
            // The automatic login is answered after 5 s. Anna logs in at 2 s, so at 6 s the late
            // answer has arrived, and the next 11 s cover a possible repetition. Neither a late
            // success nor a late failure may raise an event or change the user.
            Advance(4s);
            Advance(11s);
            EXPECT_EQ(Join(events, " "), logsOut ? "in out" : "in");
            // Holds after a logout as well: UserId keeps naming the last user.
            EXPECT_EQ(client->AuthClient().UserId(), anna.UserId);
            EXPECT_EQ(Probe(*client), logsOut ? 401 : 200);
        }
    }
}

TEST_F(LoginTest, TheLastOfSeveralLoginsCounts) {
    const struct {
        const char *first, *second;
        int32_t firstDelay, secondDelay;
        bool logsOut;
        // In the first three cases the second login is answered at about 2 s and the first at 5 s,
        // too late to count, even if the player has logged out since. In the last one the first is
        // answered at 3 s and succeeds, then the second replaces it at 2 + 3 = 5 s.
        Result ofFirst;
    } cases[] = {
        {"Anna", "Ben", 5000, 0, false, Result::AlreadyLoggedIn},
        {"Anna", "Anna", 5000, 0, false, Result::AlreadyLoggedIn},  // the second has ended the session of the first
        {"Anna", "Ben", 5000, 0, true, Result::AlreadyLoggedIn},
        {"Anna", "Ben", 3000, 3000, false, Result::Success},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const auto client = NewClient();
        // Connected first, so that the login is sent at once and its delay starts from here.
        RunUntil([&] { return client->IsConnectedToCloud(); });
        AuthClient& auth = client->AuthClient();
        server->Run({.path = "/account", .delayMs = c.firstDelay});
        const Task<LoginResult> first = auth.LoginWithPassword(c.first, "sesame", true);
        Advance(2s);
        server->Run({.path = "/account", .delayMs = c.secondDelay});
        const Task<LoginResult> second = auth.LoginWithPassword(c.second, "sesame", true);
        AdvanceUntil([&] { return second.IsCompleted(); });
        if (c.logsOut) auth.Logout();
        AdvanceUntil([&] { return first.IsCompleted(); });
        EXPECT_EQ(first.Result(), c.ofFirst);
        EXPECT_EQ(auth.UserId(), second.Result().UserId);
        EXPECT_EQ(Probe(*client), c.logsOut ? 401 : 200);
    }

    // It also replaces a guest who was logged in automatically in the meantime.
    server->Run({.path = "/account", .status = 500});
    const auto client = Watched(/*autoLoginAsGuest*/ true);
    RunUntil([&] { return !events.empty(); });
    Advance(2s);
    server->Run({.path = "/account", .delayMs = 12'000});
    const Task<LoginResult> slow = client->AuthClient().LoginWithPassword("Anna", "sesame");
    AdvanceUntil([&] { return slow.IsCompleted(); });
    // The failed guest login is repeated ten seconds after its start, about eight seconds into
    // Anna's twelve. The guest is therefore logged in when her answer comes and is logged out to
    // make room for her.
    EXPECT_THAT(events, ElementsAre("ServerError", "in", "out", "in"));
    EXPECT_EQ(client->AuthClient().UserId(), slow.Result().UserId);
}

TEST_F(LoginTest, ASessionOutlivesTheServerButNotItsTime) {
    const auto player = NewPlayer();
    StopServer();
    // A file that is not a valid account is logged and skipped when the server starts. One that
    // cannot be read stops the start instead, as the next test shows.
    ReplaceFile(serverSettings.dataPath / "damaged.json", "{");
    StartServer();
    Advance(11s);
    RunUntil([&] { return player->IsLoggedIn(); });
    EXPECT_EQ(Probe(*player), 200);
    EXPECT_EQ(CountInLog("damaged.json is not a valid account"), 1u);

    Advance(serverSettings.sessionLife);
    EXPECT_EQ(Probe(*player), 401);
    // The client is not told that the session has run out. It still counts itself as logged in
    // while its requests get 401, and it sends no new login.
    EXPECT_TRUE(player->IsLoggedIn());
    EXPECT_EQ(Requests("/account").size(), 1u);
}

TEST_F(LoginTest, AnUnreadableAccountPreventsAStart) {
    const std::string file = NewPlayer()->AuthClient().UserId() + ".json";
    FailingDisk(serverSettings.dataPath).Hide(file);
    EXPECT_THAT(([&] { local::AccountStore(serverSettings, clock, Log::GetLogger("Test")); }),
                testing::ThrowsMessage<IOException>(HasSubstr(file)));
}

TEST_F(LoginTest, EachConnectIsReportedAfterTheLogin) {
    const auto player = NewPlayer();
    RunUntil([&] { return Requests().size() == 2; });
    EXPECT_EQ(
        Requests()[1].body,
        Format(R"({"timestamp_ms":1700000000000,"analytics_id":"{0}","event_name":"connection","sdk_ver":"1.2.3",)"
               R"("rs_ver":"v4.5.6","sim_slug":"","schema_id":"{1}"})",
               player->AnalyticsClient().AnalyticsId, settings.schemaID));
    Advance(2s);
    server->Run({.path = "/analytics", .status = 500});
    // Breaking the connection makes the client connect and report again. That second report meets
    // the scripted 500, which is logged once.
    server->Run({.abort = true});
    RunUntil([&] { return CountInLog("RuntimeAnalyticsFailedToWrite") == 1; });
}

TEST_F(LoginTest, NothingIsOpenedOrStoredWithoutAProject) {
    settings.projectID.clear();
    const auto client = NewClient(/*autoLoginAsGuest*/ true);
    Settle();
    EXPECT_EQ(server->Connections().Count(), 0u);
    client->Dispose();
    // Disposing of the client must not leave anything on the disk either.
    EXPECT_FALSE(std::filesystem::exists(folder / "device"));
}

TEST_F(LoginTest, SimulatorsShareOneSessionAndRenewItDaily) {
    const std::string token = NewPlayer()->AuthClient().SessionToken().Serialize();
    SetSimulatorToken(token);
    server->Run({.path = "/session", .status = 500});
    const auto simulator = CloudService::ForSimulator();
    // Two services for the simulator share the same credentials, so there is one session and one
    // series of renewals.
    EXPECT_EQ(CloudService::ForSimulator()->Credentials(), simulator->Credentials());
    RunUntil([&] { return CountInLog("RuntimeCloudSimulatorAuthToken") == 1; });
    CloudRoomsService& rooms = simulator->Rooms().GetRoomServiceForRegion("local");
    const RoomData room = Await(rooms.CreateRoomAsync({}));
    EXPECT_THAT(rooms.CachedRooms(), ElementsAre(room));

    for (int connect = 0; connect < 2; ++connect) {
        server->Run({.close = true});
        Advance(2s);
        RunUntil([&] { return simulator->IsLoggedIn(); });
    }
    // The first renewal failed and was repeated once. Later connects add no third, so a renewed
    // session is not renewed again just because the socket is new.
    EXPECT_EQ(Requests("/session").size(), 2u);
    // The token given on the command line keeps working for a while after the renewal. Days later,
    // below, it is gone.
    EXPECT_TRUE(server->Accounts().FindBySession(token));
    server->Run({.path = "/session", .status = 500});
    Advance(24h);
    EXPECT_EQ(Requests("/session").size(), 3u);
    Advance(1min);
    for (int day = 0; day < 2; ++day) Advance(24h);
    // The renewal that failed is repeated within the minute, then each day adds one: 3 + 1 + 2 =
    // 6.
    EXPECT_EQ(Requests("/session").size(), 6u);
    EXPECT_EQ(Probe(*simulator), 200);
    EXPECT_FALSE(server->Accounts().FindBySession(token));

    simulator->AuthClient().Logout();
    Await(simulator->AuthClient().LoginAsGuest());
    Advance(24h);
    // Once the simulator has logged in as a guest itself, the daily renewal no longer runs.
    EXPECT_EQ(Requests("/session").size(), 6u);
}

TEST_F(LoginTest, ASimulatorWithoutATokenLogsAWarning) {
    const auto simulator = CloudService::ForSimulator();
    RunUntil([&] { return simulator->IsConnectedToCloud(); });
    EXPECT_EQ(CountInLog("RuntimeCloudSimulatorMissingToken") + CountInLog("RuntimeCloudSimulatorAuthToken"), 2u);
    simulator->Dispose();
    EXPECT_FALSE(simulator->IsConnectedToCloud());
}

TEST_F(LoginTest, MatchesPlayersWithTheSameRequest) {
    const auto anna = NewPlayer(), ben = NewPlayer(), loner = NewPlayer();
    const auto match = [](const auto& player, const char* region) {
        return player->GameServices().MatchmakerService().Match(region, "red");
    };
    const auto failureOf = [&](const Task<MatchResponse>& task) {
        RunUntil([&] { return task.IsCompleted(); });
        // The result is used without a check, so this is only for tasks that are expected to fail
        // with a MatchMakerException.
        return TryExtract<MatchMakerException>(task.Error().get())->ErrorCode;
    };
    const Task<MatchResponse> ofAnna = match(anna, "eu"), ofBen = match(ben, "eu"), alone = match(loner, "us");
    EXPECT_EQ(failureOf(match(anna, "eu")), Result::TooManyRequests);
    Advance(5s);
    EXPECT_EQ(Await(ofAnna).MatchId, Await(ofBen).MatchId);
    EXPECT_EQ(Await(ofAnna).Players.size(), 2u);
    // Nobody else asks for "us". Having no partner is reported in the answer's Error and does not
    // make the task fail.
    EXPECT_NE(Await(alone).Error, "");
    EXPECT_THAT(Requests("/match").at(0).body,
                HasSubstr(R"("team":"red","score":0,"payload":null,"friends":null,"tags":null})"));

    server->Run({.path = "/match", .status = 404, .errorCode = "ERR_ROOMS_NOT_FOUND"});
    EXPECT_EQ(failureOf(match(anna, "eu")), Result::ServerError);
    ben->AuthClient().Logout();
    EXPECT_EQ(failureOf(match(ben, "eu")), Result::InvalidCredentials);
}

// The local server's own rules.

TEST_F(LoginTest, PushesFollowTheSessionThatASocketPresentedLast) {
    const auto client = NewPlayer();
    const std::string firstId = client->AuthClient().UserId();
    const Subscription news =
        client->RequestFactory().AddPushCallback("/news", [&](const auto& body) { events.push_back(body); });
    server->Push(firstId, "/news", "early");
    client->AuthClient().Logout();
    Advance(2s);
    const std::string secondId = Await(client->AuthClient().LoginAsGuest()).UserId;
    // Sent before the push to the second user, so if it were still delivered, it would arrive
    // first and show up in the list.
    server->Push(firstId, "/news", "for the first");
    server->Push(secondId, "/news", "for the second");
    RunUntil([&] { return events.size() >= 2; });
    EXPECT_THAT(events, ElementsAre("early", "for the second"));
}

TEST_F(LoginTest, ANewSocketResumesItsPlayerUntilTheyLogInElsewhere) {
    const auto first = Watched();
    const std::string userId = Await(first->AuthClient().LoginWithPassword("mira", "sesame", true)).UserId;
    Advance(2s);
    server->Run({.abort = true});
    // Each connect is reported to /analytics, so the second report shows that the client is back
    // on a new socket.
    AdvanceUntil([&] { return Requests("/analytics").size() == 2; });

    Platform::Current().hasWebSocket = false;
    const auto second = NewClient();
    Await(second->AuthClient().LoginWithPassword("mira", "sesame"));
    Advance(2s);
    AdvanceUntil([&] { return Requests("/analytics").size() == 3; });
    EXPECT_THAT(events, ElementsAre("in", "out", "ConcurrentConnection"));
    // The second client has no socket and the first has lost its session, so no connection belongs
    // to the user any more.
    EXPECT_EQ(server->Connections().Of(userId), 0u);
}

TEST_F(LoginTest, TheServerRefusesWebPages) {
    const std::string root = Format("http://localhost:{0}", serverSettings.port);
    const std::string socket = Format("{0}{1}?runtime_key={2}&schema_id={3}", root, local::CloudServer::SocketPath,
                                      settings.runtimeKey, settings.schemaID);
    // The key and the schema are right, so the origin header, which browsers add, is what the 403
    // is about.
    const HttpHeaders headers{{"origin", "https://evil.example"},
                              {CloudHeaders::RuntimeKey, settings.runtimeKey},
                              {CloudHeaders::SchemaId, settings.schemaID}};
    for (const std::string& url : {settings.playApiEndpoint + "/validate", socket})
        EXPECT_EQ(Await(HttpClient::SendAsync({"GET", url, headers}, 20s)).status, 403) << url;
}

TEST_F(LoginTest, AFloodOfLoginsIsLimited) {
    const auto client = NewClient();
    RunUntil([&] { return client->IsConnectedToCloud(); });
    client->RequestFactory().SetRequestThrottling({});
    constexpr int requests = 600;
    std::map<int32_t, int> answers;  // by their status
    const TextCallback count = [&](const TextResponse& response) {
        ++answers[response.IsSuccess() ? 200 : response.FailureAs<RequestException>()->HttpStatusCode];
    };
    for (int i = 0; i < requests; ++i) {
        const LoginRequest login{LoginType::Guest, ToText(i), "sesame", /*Autosignup*/ true};
        client->RequestFactory().SendRequest({"POST", "/account", TessaryJson::SerializeObject(login)}, count);
    }
    size_t accounts = 0;
    RunUntil([&] {
        // Takes the previous count and stores the current one. At most one account may be added
        // between two checks, however many logins are waiting. The difference is unsigned, so a
        // falling count would fail too.
        const size_t before = std::exchange(accounts, server->Accounts().Count());
        EXPECT_LE(accounts - before, 1u);
        // Only 200 and 429 are counted, so an answer with another status would keep this from
        // becoming true.
        return answers[200] + answers[429] == requests;
    });
    EXPECT_GE(answers[200], 256);
    EXPECT_GT(answers[429], 0);
}

TEST_F(LoginTest, APasswordDoesNotHoldUpTheServer) {
    StopServer();
    serverSettings.passwordHashRounds = 1'000'000;
    StartServer();
    const auto guest = NewClient(), anna = NewClient();
    RunUntil([&] { return guest->IsConnectedToCloud() && anna->IsConnectedToCloud(); });
    const Task<LoginResult> ofGuest = guest->AuthClient().LoginAsGuest();
    RunUntil([&] { return Requests("/account").size() == 1; });
    EXPECT_EQ(server->Accounts().Count(), 1u);
    const Task<LoginResult> ofAnna = anna->AuthClient().LoginWithPassword("Anna", "sesame", true);
    RunUntil([&] { return Requests("/account").size() == 2; });
    // The request has arrived but the slow hash is not finished, so Anna's account is not there
    // yet. The guest's, above, was stored as soon as its request was seen.
    EXPECT_EQ(server->Accounts().Count(), 1u);
    EXPECT_EQ(Await(ofAnna), Result::Success);
}

TEST_F(LoginTest, TheServerLimitsEachSocketAndItsOwnAnswers) {
    StopServer();
    serverSettings.requestBurst = 4;
    StartServer();
    server->Routes().Add("GET", "/huge", [](local::ApiCall&) { return std::string(WebSocket::MaxMessageSize, 'x'); });
    const auto player = NewPlayer();
    EXPECT_EQ(Ask(*player, "GET", "/huge").FailureAs<RequestException>()->HttpStatusCode, 413);
    EXPECT_EQ(Probe(*player), 200);
    // The login, the report of the connection, the large answer and the first probe use up the
    // burst of four, so this fifth request is refused. A second later there is room again.
    EXPECT_EQ(Probe(*player), 429);
    Advance(1s);
    EXPECT_EQ(Probe(*player), 200);
}

TEST_F(LoginTest, RequestsOnAClosedSocketAreIgnored) {
    int calls = 0;
    server->Routes().Add("GET", "/end", [&](local::ApiCall& call) {
        ++calls;
        server->Connections().Close(call.connection);
        return "";
    });
    const auto player = NewPlayer();
    // Both paths lead to the same route, and both requests are sent before the first is handled.
    // The handler closes the socket, so the second must be dropped although it was sent in time.
    for (const char* path : {"/end?a", "/end?b"})
        player->RequestFactory().SendRequest(
            {.method = "GET", .path = path, .sessionToken = player->AuthClient().SessionToken().Serialize()}, {});
    Settle();
    EXPECT_EQ(calls, 1);
}

TEST_F(LoginTest, AnAccountThatCannotBeSavedIsUnchanged) {
    const auto player = NewPlayer();
    std::filesystem::remove_all(serverSettings.dataPath);
    EXPECT_EQ(Ask(*player, "POST", "/session").FailureAs<RequestException>()->HttpStatusCode, 500);
    // A successful renewal lets the old token run out after a while. The wait shows that a failed
    // one has not started that.
    Advance(2min);
    EXPECT_EQ(Probe(*player), 200);
}

TEST_F(LoginTest, ScriptsNeedTheSecret) {
    const auto player = NewPlayer();
    const std::string root = Format("http://localhost:{0}", serverSettings.port);
    const std::string script = Format(R"({"end_session":"{0}"})", player->AuthClient().UserId());
    EXPECT_EQ(Await(HttpClient::SendAsync({"POST", root + "/script", {{"Authorization", "Bearer guess"}}, script}, 20s))
                  .status,
              401);
    EXPECT_EQ(Probe(*player), 200);
    // The same script sent through the player's request factory is accepted, and the player's
    // session ends.
    Await(player->RequestFactory().SendCustomRequestAsync(root, "/script", "POST", script));
    EXPECT_EQ(Probe(*player), 401);
}

TEST_F(LoginTest, TheServerRefusesInvalidBodies) {
    const auto player = NewPlayer();
    for (const char* path : {"/account", "/analytics", "/match"})
        for (const std::string& body : {std::string("null"), std::string("{\"type\":1,"), std::string(5000, '['),
                                        std::string(R"({"type":9,"timestamp_ms":[],"tags":7})")})
            EXPECT_EQ(Ask(*player, "POST", path, body).FailureAs<RequestException>()->HttpStatusCode, 400) << path;
    // Paths have to match exactly: a doubled or trailing slash is not tidied up into a known
    // route.
    for (const char* path : {"", "/", "//account", "/account/", "?"})
        EXPECT_EQ(Ask(*player, "POST", path).FailureAs<RequestException>()->HttpStatusCode, 404) << path;
}

}  // namespace
}  // namespace tessary
