/*
 * Runs the client's request layer, and the helpers its services share, against a server that the
 * test controls. One group checks parsing and wire formats alone. RequestTest then opens a bare
 * layer, records its socket events in order, and provokes throttling, timeouts, lost connections
 * and bad frames. CloudCallTest sends calls through a tiny service to show who shares a request
 * and who waits, and CloudOperationTest drives operations from a task source. Time moves when a
 * test advances it, so a test has to turn frames or advance the clock before it looks at a result.
 */
#include <random>

#include "cloud/core/cloud_operation.h"
#include "cloud/core/updater.h"
#include "cloud/services/cloud_call.h"
#include "cloud/services/single_flight.h"
#include "foundation/tasks/main_thread.h"
#include "tests/support/cloud_fixture.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// A body yields an exception only if it holds a known code or at least a user message. An unknown
// code with a message becomes Unknown, and the user message then doubles as the exception's
// message. An unknown code alone, text that is not JSON, and an empty body yield nothing, which
// prints as "none".
TEST(RequestExceptionTest, AcceptsIncompleteErrorBodies) {
    // Each expected text is a prefix of "code|message|user message|retry", so the second case can
    // stop in the middle of the message.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"({"error_code":"ERR_LOBBY_FULL","user_message":"Sorry","retry":true})",
         "LobbyFull|This lobby is currently full.|Sorry|True"},
        {R"({"error_code":"ERR_MULTI_SIM_NOT_LISTENING"})", "MultiSimNotListening|The multi-room simulator"},
        {R"({"error_code":"ERR_NEW","user_message":"Sorry"})", "Unknown|Sorry|Sorry|False"},
        {R"({"error_code":"ERR_NEW"})", "none"},
        {"<html>", "none"},
        {"", "none"},
    };
    for (const auto& [body, expected] : cases) {
        const auto e = RequestException::TryParse(body, 409, Logger());
        EXPECT_THAT(e ? Format("{0}|{1}|{2}|{3}", e->ErrorCode, e->Message(), e->UserMessage, e->Retry) : "none",
                    testing::StartsWith(std::string(expected)));
    }
    // Each code but the first enum entry must survive the way to its wire name and back. A new
    // code whose wire name is absent or duplicated fails here under its own name.
    for (const EnumEntry& entry : EnumEntries(ErrorCode{}).subspan(1))
        EXPECT_EQ(ErrorCodeOf(WireNameOf(ErrorCode(entry.value))), ErrorCode(entry.value)) << entry.name;
    EXPECT_EQ(RequestException(408, "Late").Message(), "Late, StatusCode: RequestTimeout (408)");
    // Status 0 stands for a failure without an HTTP status, so the number is printed without a
    // name in front of it.
    EXPECT_EQ(RequestException(0, "Gone").Message(), "Gone, StatusCode: 0");
    EXPECT_THROW(RequestException(500, ""), ArgumentException);
}

TEST(CloudFrameTest, HasItsWireFormat) {
    // Headers keep the order in which they were added, B before A, and the body follows the JSON
    // after one line break.
    EXPECT_EQ((CloudFrame<RequestMeta>{{7, "GET", {{"B", "1"}, {"A", "2"}}, "/a?b"}, "{}"}.ToString()),
              R"({"id":7,"method":"GET","headers":{"B":"1","A":"2"},"path":"/a?b"})"
              "\n{}");
    // Only the first line break separates the JSON from the body, so the body here is "a\nb" and
    // keeps its own break. Both requestId and logId fill the same field and the later one wins:
    // "old" is replaced by "new", and the next check swaps the two keys to show that order
    // decides, not the name.
    const auto answer = CloudFrame<ResponseMeta>::Parse(R"({"requestId":"old","ts":5,"logId":"new"})"
                                                        "\na\nb");
    EXPECT_EQ(answer.meta.requestId + answer.body, "newa\nb");
    EXPECT_EQ(CloudFrame<ResponseMeta>::Parse(R"({"logId":"old","requestId":"new"})").meta.requestId, "new");
}

/// A bare request layer, and a server whose "/echo" answers with the target and the body that it got.
class RequestTest : public CloudFixture {
protected:
    RequestTest() { AddEcho(); }
    // The layer is null if the test never started one or has given it up. Otherwise it must be
    // disposed, because letting go of an undisposed layer is logged as a leak.
    ~RequestTest() override {
        if (layer) layer->Dispose();
    }

    // Anybody may call the route, since Send passes no session token. A request without a body
    // reaches the route as "{}", which is why the expected answers to plain GETs end in " {}".
    void AddEcho() {
        for (const char* method : {"GET", "POST"})
            server->Routes().Add(
                method, "/echo", [](local::ApiCall& call) { return call.target + " " + call.body; },
                local::Access::Anybody);
    }
    // Listens before the socket is created, so that the first event cannot be missed. It returns
    // without waiting for the connection; a test that needs one calls Connect, or waits for
    // IsReady itself.
    void Start(bool useWebSocket = true) {
        layer = std::make_shared<RequestFactory>(settings, useWebSocket);
        listening.Listen(layer->OnWebSocketConnect(), [this] { events.push_back("connect"); });
        listening.Listen(layer->OnWebSocketDisconnect(), [this] { events.push_back("disconnect"); });
        listening.Listen(layer->OnWebSocketConnectionError(), [this] { events.push_back("error"); });
        // Records the text of the refusal itself instead of a fixed word, so that a test can check
        // what the player would be told.
        listening.Listen(layer->OnWebSocketParametersNotValid(), [this](const auto& text) { events.push_back(text); });
        layer->ForceCreateWebSocket();
    }
    void Connect() {
        Start();
        RunUntil([&] { return layer->IsReady(); });
    }
    // "Test.Send" is the name that the throttle's message to the user quotes.
    Task<std::string> Send(std::string method, std::string path, std::optional<std::string> body = {}) {
        return layer->SendRequestAsync({method, path, body, {}, "Test.Send"});
    }
    /// The answer, or the status and code of the failure.
    std::string Outcome(const Task<std::string>& task) {
        // Only request failures become text. Anything else, such as a cancellation, leaves this
        // method and fails the test.
        try {
            return Await(task);
        } catch (const RequestException& failure) {
            return Format("{0} {1}", failure.HttpStatusCode, failure.ErrorCode);
        }
    }
    // Sends the text as it is, so a test can pose as the server with frames that the server itself
    // would not build.
    void SendToClients(const std::string& text) {
        server->Connections().ForEach([&](uint64_t each) { server->Connections().SendText(each, text); });
    }

    std::shared_ptr<RequestFactory> layer;
    std::vector<std::string> events;
    // Declared last and so destroyed first: the handlers write to the events, which must outlive
    // them.
    Subscriptions listening;
};

// The parameter is true for requests over the socket and false for plain HTTP. Callers must see
// the same results either way.
class ConcurrentRequestTest : public RequestTest, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(, ConcurrentRequestTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "Socket" : "Http"; });

TEST_P(ConcurrentRequestTest, ReturnsResponsesAndFailures) {
    Start(GetParam());
    RunUntil([&] { return layer->IsReady(); });
    EXPECT_EQ(Outcome(Send("POST", "/echo?a", "[1]")), "/echo?a [1]");
    // Proves that the request really took the transport under test. Without this, a silent
    // fallback to HTTP would let the socket variant pass.
    EXPECT_EQ(Requests().back().isOverSocket, GetParam());
    EXPECT_EQ(Outcome(Send("POST", "/session")), "401 InvalidCredentials");

    // The rule for "/rooms" also catches "/rooms/7/hush". Its body is not a JSON error, so the
    // status survives and the code falls back to Unknown.
    server->Run({.path = "/rooms", .status = 502, .body = "<html>"});
    // The last part of the path plays a secret. The log may show the masked path alone, which the
    // count of "hush" confirms.
    const CloudRequest withSecret{.method = "DELETE", .path = "/rooms/7/hush", .maskedPath = "/rooms/7/***"};
    EXPECT_EQ(Outcome(layer->SendRequestAsync(withSecret)), "502 Unknown");
    EXPECT_EQ(CountInLog("RuntimeRequestResponse"), 1u);
    EXPECT_EQ(CountInLog("path=/rooms/7/*** method=DELETE statusCode=502"), 1u);
    EXPECT_EQ(CountInLog("hush"), 0u);
}

// The two forms end differently: a task is cancelled, while a callback is called with a failed
// response. A request made after disposal fails at once with 503 instead of waiting for a
// connection.
TEST_P(ConcurrentRequestTest, DisposalEndsAllRequests) {
    Start(GetParam());
    RunUntil([&] { return layer->IsReady(); });
    // The two targets differ in their query, so the throttle does not refuse the second one.
    const Task<std::string> task = Send("GET", "/echo?a");
    const WaitForRequestResponse<std::string> wait([&](auto done) { layer->SendRequest({"GET", "/echo?b"}, done); });
    layer->Dispose();
    RunUntil([&] { return task.IsCompleted() && wait.IsDone(); });
    EXPECT_EQ(task.Status(), TaskStatus::Canceled);
    EXPECT_FALSE(wait.Response().IsSuccess());
    EXPECT_EQ(Outcome(Send("GET", "/echo?c")), "503 Unknown");
}

/// The local server reads these names from the client's own constants, so it would accept misspelt ones.
TEST_F(RequestTest, HeadersAndSocketAddressHaveTheirNamesOnTheWire) {
    // A bare web server records what arrives, so the names are compared with literals written
    // here. It answers targets that end in "/echo" over HTTP and upgrades the others to a socket,
    // whose text it collects in the frame.
    HttpRequest seen;
    std::string frame;
    std::shared_ptr<WebSocket> socket;
    WebServer bare({}, [&](const std::shared_ptr<HttpExchange>& exchange) {
        seen = exchange->Request();
        if (seen.target.ends_with("/echo")) return exchange->Respond({});
        socket = exchange->Upgrade([&](const WebSocketReport& report) { frame += report.text; });
    });
    // Replaces the work done in each frame, because the bare server moves on only when it is
    // updated, and callbacks run only when the main thread's queue is drained.
    eachFrame = [&] {
        bare.Update();
        MainThreadQueue::Instance().Drain();
    };
    settings.playApiEndpoint = Format("http://127.0.0.1:{0}/api", bare.Port());
    settings.webSocketEndpoint = Format("ws://127.0.0.1:{0}/ws", bare.Port());
    // The space and the ampersand show the difference between the two places: the header carries
    // them as they are, while the address needs "lambs%20%26%201".
    settings.schemaID = "lambs & 1";
    const CloudRequest request{.method = "GET", .path = "/echo", .sessionToken = "token"};

    // Goes over HTTP without the layer, so the request id is the one given here. The layer makes
    // up its own, which the pattern for the frame below matches with ".+".
    Await(Request::ExecuteAsync(request, settings, "id"));
    const std::pair<const char*, std::string> headers[] = {
        {"X-Tessary-Runtime-Key", "test-key"},    {"X-Tessary-Schema-ID", settings.schemaID},
        {"X-Tessary-Client", "orvel-sdk-v1.2.3"}, {"X-Tessary-Engine", "v4.5.6"},
        {"X-Tessary-Request-ID", "id"},           {"X-Tessary-Play-Session", "token"}};
    for (const auto& [name, value] : headers) EXPECT_EQ(seen.headers.Get(name), value) << name;

    Connect();
    EXPECT_THAT(seen.target, testing::StartsWith("/ws?runtime_key=test-key&client=orvel-sdk-v1.2.3&engine=v4.5.6"
                                                 "&schema_id=lambs%20%26%201&req_id="));
    layer->SendRequest(request, {});
    RunUntil([&] { return !frame.empty(); });
    EXPECT_THAT(frame, testing::ContainsRegex(R"("X-Tessary-Request-ID":".+","X-Tessary-Play-Session":"token")"));
    // Ends the connection and gives up the socket while the server still exists. The socket
    // variable is declared before the server and would otherwise outlive it.
    std::exchange(socket, nullptr)->Abort();
    // The function refers to local variables of this test, but the member lives on into the
    // fixture's teardown, so it has to be cleared here.
    eachFrame = {};
}

// A GET that repeats too soon gets the kept answer if there is one and is refused if the first is
// still on its way. A POST is refused in either case.
TEST_F(RequestTest, AThrottledGetHasTheKeptAnswerOrFails) {
    Connect();
    const Task<std::string> east = Send("GET", "/echo?east");
    EXPECT_EQ(Outcome(Send("GET", "/echo?east")), "0 TooManyRequests");
    EXPECT_EQ(Outcome(east), "/echo?east {}");
    EXPECT_EQ(Outcome(Send("GET", "/echo?west")), "/echo?west {}");
    EXPECT_EQ(Outcome(Send("GET", "/echo?east")), "/echo?east {}");
    // Answers are kept per session token. The same target under another token is sent anew, and
    // its repeat is refused while that request is under way, even though an answer for the former
    // player is already there.
    const CloudRequest ofNextPlayer{.method = "GET", .path = "/echo?east", .sessionToken = "another"};
    const Task<std::string> fresh = layer->SendRequestAsync(ofNextPlayer);
    EXPECT_EQ(Outcome(layer->SendRequestAsync(ofNextPlayer)), "0 TooManyRequests");
    EXPECT_EQ(Outcome(fresh), "/echo?east {}");

    Await(Send("POST", "/echo"));
    const Task<> cooldown = layer->Throttle().WaitForCooldown("/echo", "POST");
    // The cooldown lasts 1100 ms from the first POST. At 1099 ms a repeat is refused, and that
    // refusal does not prolong the wait, since one more millisecond completes it.
    Advance(1099ms);
    const Task<std::string> refused = Send("POST", "/echo");
    EXPECT_EQ(Outcome(refused), "0 TooManyRequests");
    const ExceptionRef refusal = refused.Error();
    EXPECT_EQ(TryExtract<RequestException>(refusal.get())->UserMessage,
              "Too many 'Test.Send' requests. Please try again in a moment.");
    EXPECT_FALSE(cooldown.IsCompleted());
    Advance(1ms);
    EXPECT_TRUE(cooldown.IsCompleted());
    Await(Send("POST", "/echo"));
    // Five requests reached the server: east, west, east for the other token, and two POSTs. The
    // refused ones and the one answered from the kept response did not.
    EXPECT_EQ(Requests().size(), 5u);

    // Old entries are dropped in time, so that a long session with many different paths does not
    // fill the memory.
    Advance(66s);
    EXPECT_EQ(layer->Throttle().PathCount(), 0u);
}

// The callback form throws to its caller at once, while the task form carries the failure in its
// task. Each attempt is logged.
TEST_F(RequestTest, NothingIsSentWithoutARuntimeKey) {
    settings.runtimeKey.clear();
    Start();
    EXPECT_THROW(layer->SendRequest({"GET", "/echo?a"}, {}), RequestException);
    EXPECT_EQ(Outcome(Send("GET", "/echo?b")), "503 Unknown");
    EXPECT_FALSE(layer->IsReady());
    EXPECT_EQ(CountInLog("RuntimeRequestNoKey"), 2u);
}

TEST_F(RequestTest, WaitingRequestsTimeOut) {
    Start();
    // The socket is not open yet. Such a request fails with 503 instead of being queued for the
    // connection.
    EXPECT_EQ(Outcome(Send("GET", "/echo?early")), "503 Unknown");
    RunUntil([&] { return layer->IsReady(); });

    // The first answer comes after 20 s, later than the timeout, and the second request loses its
    // connection. Both must end in the same way for the caller.
    server->Run({.path = "/echo?silent", .delayMs = 20'000});
    server->Run({.path = "/echo?dropped", .drop = true});
    for (const char* path : {"/echo?silent", "/echo?dropped"}) {
        const Task<std::string> waiting = Send("GET", path);
        // The timeout falls between 15 s and 16.001 s. Even the request whose connection was
        // dropped waits that long and is not failed early.
        Advance(15s);
        EXPECT_FALSE(waiting.IsCompleted());
        Advance(1001ms);
        ASSERT_TRUE(waiting.IsCompleted());
        EXPECT_EQ(Outcome(waiting), "408 Unknown");
        // Brings the total to 21.001 s, so the answer delayed by 20 s arrives when nobody waits
        // for it. The connection must survive that, and it leaves the one log entry counted below.
        Advance(5s);
        RunUntil([&] { return layer->IsReady(); });
        EXPECT_EQ(Outcome(Send("GET", "/echo")), "/echo {}");
    }
    EXPECT_THAT(events, ElementsAre("connect", "disconnect", "connect"));
    EXPECT_EQ(CountInLog("RuntimeWebsocketMissingResponseCallback"), 1u);  // the answer that came too late
}

// A reconnect that was asked for is not reported as a loss, so listeners hear two connects and
// nothing between them. The request sent on the old connection still ends by its timeout: 2 s and
// 15 s make 17 s.
TEST_F(RequestTest, AReconnectRaisesNoDisconnect) {
    Connect();
    server->Run({.path = "/echo?old", .delayMs = 20'000});
    const Task<std::string> old = Send("GET", "/echo?old");
    Advance(2s);
    layer->Reconnect();
    EXPECT_FALSE(layer->IsReady());
    RunUntil([&] { return layer->IsReady(); });
    EXPECT_EQ(Outcome(Send("GET", "/echo")), "/echo {}");
    Advance(15s);
    EXPECT_EQ(Outcome(old), "408 Unknown");
    EXPECT_THAT(events, ElementsAre("connect", "connect"));
}

// The waits double from 2100 ms to 4200 and 8400, then stay at 10000. Each round shows that no
// attempt is made up to the exact end of the wait, and the extra millisecond then lets the next
// one begin.
TEST_F(RequestTest, BacksOffFurtherAfterEachFailure) {
    StopServer();
    Start();
    size_t failures = 1;
    for (const TimeSpan backoff : {2100ms, 4200ms, 8400ms, 10'000ms, 10'000ms}) {
        RunUntil([&] { return events.size() == failures; });
        Advance(backoff);
        // Compares with the old value and then raises it, so the next round waits for one more
        // failure.
        EXPECT_EQ(events.size(), failures++);
        clock->now += 1ms;
    }
    StartServer();
    RunUntil([&] { return layer->IsReady(); });
    EXPECT_EQ(CountInLog("RuntimeWebsocketOpenFailed"), 5u);
    EXPECT_TRUE(Requests("/validate").empty());

    // A connection that has lasted 21 s starts the waits afresh: after the next failure the layer
    // is back within 2250 ms, near the first step and far from the 10 s it had reached.
    Advance(21s);
    StopServer();
    RunUntil([&] { return CountInLog("RuntimeWebsocketOpenFailed") == 6; });
    StartServer();
    EXPECT_LE(AdvanceUntil([&] { return layer->IsReady(); }), 2250ms);
    layer->Reconnect();
    RunUntil([&] { return layer->IsReady(); });
}

// When the socket is refused, the client asks "/validate" why. A 4xx answer other than 408 and 429
// means that trying again is useless; any other answer, or none at all, leads to a retry. Of the
// nine statuses, 400, 403 and 499 switch the socket off.
TEST_F(RequestTest, OnlyARefusalOfItsParametersSwitchesTheSocketOff) {
    for (const int32_t status : {200, 302, 408, 429, 500, 0, 400, 403, 499}) {
        SCOPED_TRACE(status);
        events.clear();
        server->Run({.path = "/play/ws", .status = 503});
        server->Run({.path = "/validate", .status = status, .userMessage = "No.", .drop = status == 0});
        Start();
        RunUntil([&] { return !events.empty(); });
        // Longer than the greatest wait of 10 s, so a retry would have come by now if the layer
        // still meant to make one.
        Advance(11s);
        if (status >= 400 && status < 500 && status != 408 && status != 429) {
            EXPECT_THAT(events, ElementsAre("No."));
        } else {
            RunUntil([&] { return layer->IsReady(); });
            EXPECT_THAT(events, ElementsAre("error", "connect"));
        }
        // Start replaces the layer, and the destructor disposes the last one alone, so each round
        // ends its own.
        layer->Dispose();
    }
}

// The message shows the first five characters of the schema's id, "abcde" of "abcdefgh". Later
// requests fail for the same reason, even to a route that exists.
TEST_F(RequestTest, AWrongSchemaIsNamed) {
    settings.SetSchemaID("abcdefgh");
    Start();
    RunUntil([&] { return !events.empty(); });
    EXPECT_THAT(events, ElementsAre(HasSubstr("Schema abcde not found for tessary Project Test.")));
    EXPECT_EQ(Outcome(Send("GET", "/echo")), "404 SchemaNotFound");
}

TEST_F(RequestTest, PushesReachTheRemainingListeners) {
    Start();
    std::string heard;
    // Declared before the thrower, whose callback refers to it and resets it in the middle of a
    // push.
    Subscription leaver;
    const Subscription thrower = layer->AddPushCallback("/news", [&](const std::string&) {
        leaver.Reset();
        throw InvalidOperationException("on purpose");
    });
    leaver = layer->AddPushCallback("/news", [&](const std::string&) { heard += "leaver "; });
    const Subscription stayer = layer->AddPushCallback("/news", [&](const std::string& body) { heard += body; });
    (void)layer->AddPushCallback("/forsaken", [&](const std::string&) { heard += "forsaken "; });
    // The result of the last registration was dropped, which ended it at once. Its push therefore
    // reaches nobody, yet it must not be logged as an answer without a request.
    RunUntil([&] { return layer->IsReady(); });
    SendToClients("{\"requestId\":\"/forsaken\"}\n");
    SendToClients("{\"requestId\":\"/news\"}\nhello");
    RunUntil([&] { return !heard.empty(); });
    // One listener threw and one was removed during the same push, and the last still got the
    // body.
    EXPECT_EQ(heard, "hello");
    EXPECT_EQ(CountInLog("on purpose"), 1u);
    EXPECT_EQ(CountInLog("MissingResponseCallback"), 0u);
}

TEST_F(RequestTest, InvalidFramesAreLoggedOrEndTheConnection) {
    Connect();
    // The frame has 71 characters, the first 64 of which are the JSON. Nobody waits for its
    // request id, so even an intact copy finds no callback.
    const std::string good = "{\"id\":99,\"requestId\":\"nobody\",\"code\":200,\"ts\":1,\"resume_id\":\"r\"}\nsecret";
    // The fixed seed makes each run send the same frames, so a failure can be repeated.
    std::mt19937 random(1);
    for (size_t i = 1; i < good.size(); ++i) {
        std::string changed = good;
        // Picks one of the 95 printable characters, from the space to the tilde. It may hit the
        // original one and leave the frame as it was.
        changed[i] = static_cast<char>(' ' + random() % 95);
        for (const std::string& text : {good.substr(0, i), changed}) SendToClients(text);
    }
    for (const std::string text : {"null", "[]", R"({"id":1e99})", R"({"code":"x"})"}) SendToClients(text);
    // Deeply nested input must fail as a parse error and not exhaust the stack.
    SendToClients(std::string(100'000, '['));
    EXPECT_EQ(Outcome(Send("GET", "/echo?a")), "/echo?a {}");
    // The prefixes of 1 to 63 characters lack the closing brace, which alone gives more than 60
    // failures.
    EXPECT_GT(CountInLog("FailedToDeserializeResponse"), 60u);
    EXPECT_GT(CountInLog("MissingResponseCallback"), 0u);
    EXPECT_THAT(LogText(), Not(HasSubstr("secret")));

    // One byte above the limit is treated differently from unreadable text: it ends the connection
    // with an error, and the layer connects again.
    SendToClients(std::string(WebSocket::MaxMessageSize + 1, 'x'));
    AdvanceUntil([&] { return events.size() == 3; });
    EXPECT_THAT(events, ElementsAre("connect", "error", "connect"));
}

TEST_F(RequestTest, ATooLongRequestFailsAlone) {
    Connect();
    const Task<std::string> other = Send("GET", "/echo");
    // The body alone fills the limit, so the frame with its JSON exceeds it. The request must be
    // refused before it is sent, as the connection and the other request have to survive.
    EXPECT_EQ(Outcome(Send("POST", "/echo", std::string(WebSocket::MaxMessageSize, 'x'))), "503 Unknown");
    EXPECT_EQ(Outcome(other), "/echo {}");
    EXPECT_THAT(events, ElementsAre("connect"));
}

TEST_F(RequestTest, ACallbackMayDestroyTheLayer) {
    Connect();
    int calls = 0;
    const TextCallback destroy = [&](const TextResponse&) {
        ++calls;
        // The member is null before Dispose runs, and the temporary holds the layer until Dispose
        // returns. If the second request's callback were called as well, it would find a null
        // layer.
        std::exchange(layer, nullptr)->Dispose();
    };
    for (const char* path : {"/echo?a", "/echo?b"}) layer->SendRequest({"GET", path}, destroy);
    RunUntil([&] { return calls > 0; });
    Settle();
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(server->Connections().Count(), 0u);
}

TEST_F(RequestTest, AnUndisposedLayerIsLogged) {
    Connect();
    layer = nullptr;
    EXPECT_EQ(CountInLog("ResourceLeak"), 1u);
}

// The first frame gives "cba". In the second, c finds the text longer than one character and
// removes b before its turn, which leaves "ca". The exception that c throws each time stops
// neither of the others.
TEST_F(RequestTest, TheUpdaterRunsTheNewestClientFirst) {
    std::string order;
    Subscription a = Updater::RegisterForUpdate([&] { order += 'a'; });
    Subscription b = Updater::RegisterForUpdate([&] { order += 'b'; });
    Subscription c = Updater::RegisterForUpdate([&] {
        order += 'c';
        if (order.size() > 1) b.Reset();
        throw InvalidOperationException("on purpose");
    });
    Frame();
    Frame();
    EXPECT_EQ(order, "cbaca");
    a.Reset();
    c.Reset();
    Frame();
    EXPECT_EQ(MainThreadQueue::Instance().Drain(), 0u);
}

// What the services share.

/// The smallest service: it fetches a number.
struct NumberService {
    static constexpr CloudCall FetchCall{"GET", "Numbers.Fetch", "Numbers.FetchAsync"};

    // Callers with the same token and path share one call. The path is copied into the function
    // because a call may have to wait for its turn and start after Fetch has returned.
    void Fetch(std::string path, Reply<int32_t> reply) {
        flight.Run(std::move(reply), caller.SessionToken(), path, [this, path](Reply<int32_t> shared) {
            caller.Call<int32_t>(FetchCall, {.path = path}, std::move(shared));
        });
    }
    Task<int32_t> FetchAsync(std::string path) {
        return AsTask<int32_t>([&](Reply<int32_t> reply) { Fetch(path, std::move(reply)); });
    }

    CloudCaller caller;
    // Declared after the caller and so destroyed before it, as the calls waiting here use the
    // caller when they start.
    SingleFlight<int32_t> flight;
};

class CloudCallTest : public CloudFixture {
protected:
    CloudCallTest() {
        // The answer is the last part of the path, so a result tells which request it came from:
        // "/numbers/3" gives 3, and "/numbers/x" cannot be read as a number.
        server->Routes().Add("GET", "/numbers/*", [](local::ApiCall& call) { return call.params[0]; });
    }
    RequestCallback<int32_t> Note() {
        return [this](const auto& response) { results.push_back(response.IsSuccess() ? response.Result : -1); };
    }

    const std::shared_ptr<CloudService> player = NewPlayer();
    // Held by a pointer so that a test can destroy the service while its calls are still under
    // way.
    std::unique_ptr<NumberService> numbers{new NumberService{{Log::GetLogger("Numbers"), player->Credentials()}}};
    std::vector<int32_t> results;
};

// A callback joins the request that another callback has started, even for a different path, so
// the one for "/numbers/2" hears 1. The request made inside a callback is a new one and gives 3,
// and neither the exception nor the empty callback keeps the others from their answer.
TEST_F(CloudCallTest, CallbacksShareOneRequest) {
    numbers->Fetch("/numbers/1", RequestCallback<int32_t>([&](const auto&) {
                       numbers->Fetch("/numbers/3", Note());
                       throw InvalidOperationException("on purpose");
                   }));
    numbers->Fetch("/numbers/2", {});
    numbers->Fetch("/numbers/2", Note());
    RunUntil([&] { return results.size() == 2; });
    EXPECT_THAT(results, ElementsAre(1, 3));
    EXPECT_EQ(Requests("/numbers").size(), 2u);
}

// A request started by a task is shared by those with the same path alone. The callback for
// "/numbers/1" joins it, while the one for "/numbers/2" waits for its turn behind x and 3.
TEST_F(CloudCallTest, TasksForTheSameShareARequestAndOthersTakeTurns) {
    const Task<int32_t> first = numbers->FetchAsync("/numbers/1"), bad = numbers->FetchAsync("/numbers/x"),
                        last = numbers->FetchAsync("/numbers/3"), same = numbers->FetchAsync("/numbers/1");
    numbers->Fetch("/numbers/1", Note());
    numbers->Fetch("/numbers/2", Note());
    EXPECT_EQ(Await(first) + Await(same), 2);
    EXPECT_THAT(results, ElementsAre(1));
    // The other paths have not been sent yet: a request starts when the one before it has ended.
    EXPECT_EQ(Requests("/numbers").size(), 1u);
    EXPECT_THROW(Await(bad), ResponseDeserializationException);
    EXPECT_EQ(Await(last), 3);
    RunUntil([&] { return results.size() == 2; });
    EXPECT_THAT(results, ElementsAre(1, 2));
    EXPECT_EQ(CountInLog("Deserialization exception Request=FetchAsync Response=x exception="), 1u);
}

// The first answer takes 10 s. The second player's callback hears 1 long before that, so it cannot
// have joined the first request, although the path is the same.
TEST_F(CloudCallTest, ANewPlayerDoesNotShareTheLastOnesRequest) {
    server->Run({.path = "/numbers", .delayMs = 10'000});
    numbers->Fetch("/numbers/1", Note());
    player->AuthClient().Logout();
    Advance(2s);
    Await(player->AuthClient().LoginWithPassword("Anna", "sesame", /*autoSignup*/ true));
    numbers->Fetch("/numbers/1", Note());
    RunUntil([&] { return results.size() == 1; });
    EXPECT_THAT(results, ElementsAre(1));
}

// The order shows that the second call got a request of its own: it succeeds first, and the lost
// one ends later with a failure, noted as -1.
TEST_F(CloudCallTest, ALostResponseDoesNotFailLaterCalls) {
    server->Run({.path = "/numbers", .drop = true});
    numbers->Fetch("/numbers/1", Note());
    Advance(4s);
    RunUntil([&] { return player->IsLoggedIn(); });
    numbers->Fetch("/numbers/1", Note());
    AdvanceUntil([&] { return results.size() == 2; });
    EXPECT_THAT(results, ElementsAre(1, -1));
}

TEST_F(CloudCallTest, ACallbackMayAskAgainUntilItSucceeds) {
    server->Run({.path = "/numbers", .body = "no number"});
    int failures = 0;
    // The clock stands still, so each retry gets the kept, unreadable answer again. Were the
    // callback called inside Fetch, this would recurse without end. Ten failures cost one request,
    // and once 1100 ms have passed a new one brings the number.
    const std::function<void()> ask = [&] {
        numbers->Fetch("/numbers/1", RequestCallback<int32_t>([&](const auto& response) {
                           if (response.IsSuccess()) return results.push_back(response.Result);
                           ++failures;
                           ask();
                       }));
    };
    ask();
    RunUntil([&] { return failures >= 10; });
    EXPECT_EQ(Requests("/numbers").size(), 1u);
    Advance(1100ms);
    EXPECT_THAT(results, ElementsAre(1));
}

TEST_F(CloudCallTest, NobodyWaitsForAServiceOrLayerThatHasGone) {
    const Task<int32_t> sent = numbers->FetchAsync("/numbers/1"), queued = numbers->FetchAsync("/numbers/2");
    numbers->Fetch("/numbers/3", Note());
    // The new service is built before the old one is destroyed. The tasks of the old one are
    // cancelled, both the one sent and the one still queued, so nobody awaits them forever.
    numbers.reset(new NumberService{{Logger(), player->Credentials()}});
    EXPECT_THROW(Await(sent), OperationCanceledException);
    EXPECT_THROW(Await(queued), OperationCanceledException);

    numbers->Fetch("/numbers/4", Note());
    player->Dispose();
    numbers->Fetch("/numbers/5", Note());
    Frame();
    // Three callbacks were given and a single one is called, with a failure.
    EXPECT_THAT(results, ElementsAre(-1));
}

class CloudOperationTest : public CloudFixture {
protected:
    using Operation = CloudOperation<int32_t, TessaryError>;

    // Operations made by one test share the source's task, so a single result or failure ends all
    // of them that were not cancelled before.
    Operation Make(std::stop_token cancellation = {}) const {
        const auto createError = [](const Exception& failure) {
            return std::make_shared<TessaryError>(failure.Message(), Error::StorageOperationError);
        };
        return {source.GetTask(), createError, cancellation};
    }
    // Leaves the result or the error's message in the text, followed by a full stop from the
    // continuation, so the text shows both which callbacks ran and in what order.
    Operation Watch(const Operation& operation) {
        return operation.OnSuccess([this](int32_t result) { heard += ToText(result); })
            .OnFail([this](const auto& error) { heard += error->Message(); })
            .ContinueWith([this] { heard += "."; });
    }
    void Fail() { source.SetException(std::make_exception_ptr(IOException("broken"))); }

    TaskSource<int32_t> source;
    std::string heard;
};

TEST_F(CloudOperationTest, ACallbackRunsLaterOrAtOnce) {
    const Operation operation = Watch(Make());
    EXPECT_EQ(operation.ToString(), "WaitingForActivation");
    source.SetResult(7);
    Frame();
    // The operation has already ended, so these callbacks run at once; no frame passes before the
    // check. The first set ran in the frame above.
    Watch(operation);
    EXPECT_EQ(heard, "7.7.");
    EXPECT_EQ(operation.ToString(), "Result: 7");
}

TEST_F(CloudOperationTest, WaitingForAFailureReturnsTheOperation) {
    // Awaiting gives back the operation and does not throw its error. The lambda is a temporary
    // that is gone before the coroutine resumes, so it captures nothing and takes the operation by
    // value.
    const Task<std::string> waiter = [](Operation operation) -> Task<std::string> {
        const Operation ended = co_await operation;
        co_return ended.ToString();
    }(Watch(Make()));
    Fail();
    EXPECT_EQ(Await(waiter), "Faulted: TessaryError: broken");
    EXPECT_EQ(heard, "broken.");
}

TEST_F(CloudOperationTest, AnUnobservedErrorIsLoggedOnce) {
    std::stop_source cancelled;
    cancelled.request_stop();
    // Three operations see the same failure, and one log entry remains. The first is the one
    // nobody looked at; the second was marked as observed, and the third had been cancelled before
    // the failure.
    Make();
    Make().MarkErrorAsObserved();
    EXPECT_TRUE(Make(cancelled.get_token()).IsDone());
    Fail();
    // Gives up the fixture's hold on the failed task before the log is counted.
    source = {};
    Frame();
    EXPECT_EQ(CountInLog("broken"), 1u) << LogText();
}

}  // namespace
}  // namespace tessary
