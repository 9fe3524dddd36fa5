/*
 * Tests URL handling, the HTTP and WebSocket clients and the web server over loopback, partly
 * against each other and partly against raw sockets that send whatever a test wants. The fixture's
 * server answers only when a test calls Update, so RunUntil alternates between checking a
 * condition and updating it; Fetch and Reports are built on that loop. Handle chooses the behavior
 * by the path of the request and keeps the latest WebSocket in peer, through which tests act as
 * the server's side. The server takes its time from a settable clock, while the limits given to
 * the clients run in real time.
 */
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <future>
#include <random>
#include <thread>

#include "foundation/random.h"
#include "local/harness/settable_clock.h"
#include "web/http_client.h"
#include "web/platform_web_socket.h"
#include "web/url.h"
#include "web/web_server.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(UrlTest, ParsesAddresses) {
    // The parts are whether it is secure, the host, the port and the target; an empty text stands
    // for a refused address. The scheme may have any case, a secure one defaults to port 443, a
    // missing path becomes "/", the fragment is dropped, and an IPv6 host loses its brackets. Port
    // 65536 is one too many, and user names, spaces and line breaks are refused.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"http://localhost:64003/play?a=b", "False localhost 64003 /play?a=b"},
        {"WSS://cloud.example?key=1#part", "True cloud.example 443 /?key=1"},
        {"ws://[::1]:8", "False ::1 8 /"},
        {"https://[::1]", "True ::1 443 /"},
        {"ftp://cloud.example", ""},
        {"http://", ""},
        {"http://cloud.example:65536", ""},
        {"http://localhost:80@evil.example/", ""},
        {"http://cloud.example/a\r\nHost: b", ""},
        {"http://cloud.example/a b", ""},
    };
    for (const auto& [text, parts] : cases) {
        const auto url = Url::Parse(text);
        EXPECT_EQ(url ? Format("{0} {1} {2} {3}", url->isSecure, url->host, url->port, url->target) : "", parts)
            << text;
    }
}

TEST(UrlTest, EscapingIsReversible) {
    const std::string target = "/rooms" + ToQuery({{"tags", "a b/ü&=%"}, {"tag", "A-z_0.9~"}, {"none", ""}});
    EXPECT_EQ(target, "/rooms?tags=a%20b%2F%C3%BC%26%3D%25&tag=A-z_0.9~&none=");
    EXPECT_EQ(PathOf(target), "/rooms");
    EXPECT_EQ(QueryValue(target, "tags"), "a b/ü&=%");
    EXPECT_EQ(QueryValue(target, "tag"), "A-z_0.9~");
    // A name must match as a whole: "ta" is only the beginning of both "tags" and "tag". A name
    // that is absent reads as an empty text.
    EXPECT_EQ(QueryValue(target, "ta"), "");
    // Only a percent sign with two hex digits is decoded. "%4g", the single "%" and the cut "%4"
    // stay as they are, and "%41" becomes "A".
    EXPECT_EQ(UnescapeUriData("%4g%%41%4"), "%4g%A%4");
}

/// A plain socket on loopback, for peers that keep no rules.
class RawSocket {
public:
    // Takes ownership of the handle, be it a new socket or one from Accept. Copying is forbidden
    // because both copies would close the same handle.
    explicit RawSocket(int handle = ::socket(AF_INET, SOCK_STREAM, 0)) : handle(handle) {}
    RawSocket(const RawSocket&) = delete;
    ~RawSocket() { ::close(handle); }

    uint16_t Listen() {
        socklen_t size = sizeof address_;
        // The address starts with port 0, so the system picks a free port, which getsockname
        // writes back into address_.
        EXPECT_EQ(::bind(handle, Address(), size) | ::listen(handle, 8) | ::getsockname(handle, Address(), &size), 0);
        return ntohs(address_.sin_port);
    }
    int Accept() const { return ::accept(handle, nullptr, nullptr); }
    void Connect(uint16_t port) {
        address_.sin_port = htons(port);
        EXPECT_EQ(::connect(handle, Address(), sizeof address_), 0);
    }
    // The peer may have closed the connection already. MSG_NOSIGNAL turns that into an ignored
    // error; otherwise the signal would end the process.
    void Send(std::string_view text) const { ::send(handle, text.data(), text.size(), MSG_NOSIGNAL); }
    /// None once the peer has gone.
    std::optional<std::string> Receive(int flags = MSG_DONTWAIT) const {
        char buffer[4096];
        const ssize_t count = ::recv(handle, buffer, sizeof buffer, flags);
        // An open connection without data gives EAGAIN and thus an empty text, which is not the
        // same as none. Tests use the difference to see whether the peer has closed. With flags of
        // 0 the call waits for data instead.
        if (count == 0 || (count < 0 && errno != EAGAIN)) return {};
        return std::string(buffer, std::max<ssize_t>(count, 0));
    }

    const int handle;

private:
    sockaddr* Address() { return reinterpret_cast<sockaddr*>(&address_); }
    sockaddr_in address_{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
};

/// A server that tells what it was asked, and echoes over WebSockets.
class ConcurrentWebTest : public testing::Test {
protected:
    void Handle(const std::shared_ptr<HttpExchange>& exchange) {
        const HttpRequest& request = exchange->Request();
        if (request.target == "/socket") {
            // Each upgrade replaces peer, so with several sockets open the echo goes to the newest
            // one. Tests that use peer finish with one socket before they open the next.
            peer = exchange->Upgrade([this](const WebSocketReport& report) {
                peerEvents.push_back(report.event);
                if (report.event == WebSocketEvent::Received) peer->Send(report.text);
            });
        } else if (request.target == "/never") {
            // Holding on to the exchange leaves the request open without an answer, until the
            // client gives up.
            unanswered = exchange;
        } else if (request.target == "/throw") {
            throw InvalidOperationException("on purpose");
        } else if (request.target == "/largest") {
            exchange->Respond({200, std::string(HttpClient::MaxBodySize, 'x')});
        } else if (request.target == "/slow") {
            std::this_thread::sleep_for(5ms);
            exchange->Respond({200});
        } else if (request.target == "/moved") {
            exchange->Respond({302, "", {{"Location", Address("http", "/")}}});
        } else {
            // Absent parts leave their spaces behind: a POST to "/" without the header gives "POST
            // /", two spaces and the body.
            exchange->Respond({200, Join(std::array{request.method, request.target,
                                                    std::string(request.headers.Get("x-name")), request.body},
                                         " ")});
        }
    }
    std::string Address(std::string_view scheme, std::string_view path) const {
        return Format("{0}://localhost:{1}{2}", scheme, server.Port(), path);
    }
    // The limit is measured in real time, so a condition that does not come true ends the test
    // with an exception instead of hanging it. Without serves the server is not updated and
    // appears silent to its clients.
    void RunUntil(const std::function<bool()>& holds, bool serves = true) {
        const auto limit = std::chrono::steady_clock::now() + 20s;
        for (; !holds(); std::this_thread::yield()) {
            if (std::chrono::steady_clock::now() > limit) throw TimeoutException("It never came to pass.");
            if (serves) server.Update();
        }
    }
    HttpResponse Fetch(HttpRequest request, TimeSpan timeout = 20s) {
        // The request is under way while this thread keeps updating the server. Waiting for the
        // result directly would block the very thread that has to answer.
        const Task<HttpResponse> task = HttpClient::SendAsync(std::move(request), timeout);
        RunUntil([&] { return task.IsCompleted(); });
        return task.Result();
    }
    /// The next so many reports, as "Received text".
    std::vector<std::string> Reports(PlatformWebSocket& socket, size_t count, bool serves = true) {
        std::vector<std::string> texts;
        RunUntil(
            [&] {
                for (const WebSocketReport& report : socket.TakeReports())
                    texts.emplace_back(Trim(Format("{0} {1}", report.event, report.text)));
                return texts.size() >= count;
            },
            serves);
        return texts;
    }
    void Open(PlatformWebSocket& socket, std::chrono::milliseconds patience = WebSocket::DefaultPatience) {
        socket.OpenSocket(Address("ws", "/socket"), patience);
        EXPECT_THAT(Reports(socket, 1), ElementsAre("Connected"));
    }

    // Declared before the server, whose initializer uses it.
    const std::shared_ptr<SettableClock> clock = std::make_shared<SettableClock>();
    WebServer server{{.clock = clock}, [this](const auto& exchange) { Handle(exchange); }};
    std::shared_ptr<HttpExchange> unanswered;
    std::shared_ptr<WebSocket> peer;
    std::vector<WebSocketEvent> peerEvents;
};

// Status 0 means that the client got no valid response; then the text is its error. Bodies of
// exactly the limit pass in both directions, one byte more gives 413. The redirect is handed back
// instead of followed, and the text of an exception in the handler does not reach the client.
TEST_F(ConcurrentWebTest, EveryRequestGetsExactlyOneResponse) {
    const std::string large(WebServer::MaxBodySize, 'x');
    const struct {
        HttpRequest request;
        int32_t status;
        std::string text;
    } cases[] = {
        {{"PATCH", Address("http", "/a?b"), {{"X-Name", "Anna"}}, "body"}, 200, "PATCH /a?b Anna body"},
        {{"POST", Address("http", "/"), {}, large}, 200, "POST /  " + large},
        {{"GET", Address("http", "/largest")}, 200, std::string(HttpClient::MaxBodySize, 'x')},
        {{"GET", Address("http", "/moved")}, 302, ""},
        {{"GET", Address("http", "/throw")}, 500, ""},
        {{"POST", Address("http", "/"), {}, large + "x"}, 413, ""},
        {{"POST", Address("http", "/"), {}, std::string(16 * large.size(), 'x')}, 413, ""},
        {{"GET", Address("http", "/"), {{"X-Name", "a\r\nB: c"}}},
         0,
         "A header holds a character that is not allowed."},
        {{"GET / HTTP/1.1\r\n", Address("http", "/")}, 0, "The method is not one word."},
        {{"GET", "localhost"}, 0, "Malformed URL"},
    };
    for (const auto& c : cases) {
        const HttpResponse response = Fetch(c.request);
        EXPECT_EQ(response.status, c.status) << c.request.target;
        // Compared inside EXPECT_TRUE, because EXPECT_EQ would print the huge bodies on a failure.
        EXPECT_TRUE(response.body + response.error == c.text) << c.request.target << response.error;
    }
    EXPECT_EQ(Fetch({"GET", Address("http", "/never")}, 50ms).error, "Request timeout");
}

TEST_F(ConcurrentWebTest, SlowAnswersDoNotBlockTheOwner) {
    std::vector<Task<HttpResponse>> answers;
    for (int i = 0; i < 50; ++i) answers.push_back(HttpClient::SendAsync({"GET", Address("http", "/slow")}, 20s));
    const auto count = [&] { return std::ranges::count_if(answers, &Task<HttpResponse>::IsCompleted); };
    std::this_thread::sleep_for(100ms);  // until all requests have been sent
    server.Update();
    // Fifty answers of 5 ms each take at least 250 ms. One update must return before half of them
    // are done and leave the rest to later updates.
    EXPECT_LT(count(), 25);
    RunUntil([&] { return count() == 50; });
}

TEST_F(ConcurrentWebTest, ReadsTheResponsesOfOtherServers) {
    // The second answer states no length, so its body ends when the connection closes. A body
    // shorter than announced, an enormous length, nonsense and silence must all give status 0 with
    // an empty body and an error.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nab\r\n1\r\nc\r\n0\r\n\r\n", "200 abc"},
        {"HTTP/1.0 404 Gone\r\n\r\nuntil the end", "404 until the end"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\ncut", "0 "},
        {"HTTP/1.1 200 OK\r\nContent-Length: 99999999999\r\n\r\n", "0 "},
        {"what\r\n\r\n", "0 "},
        {"", "0 "},
    };
    RawSocket listener;
    const std::string address = Format("http://127.0.0.1:{0}", listener.Listen());
    for (const auto& [answer, expected] : cases) {
        // The accepted socket closes when the thread's function ends, which completes or cuts off
        // the answer. The thread is joined at the end of each round, so the next case starts with
        // a new connection.
        const std::jthread other([&listener, answer = answer] {
            const RawSocket socket(listener.Accept());
            socket.Receive(/*flags*/ 0);
            socket.Send(answer);
        });
        const HttpResponse response = Fetch({"GET", address});
        EXPECT_EQ(Format("{0} {1}", response.status, response.body), expected) << answer;
        EXPECT_EQ(response.error.empty(), response.status != 0);
    }
}

TEST_F(ConcurrentWebTest, TheOldestIdleConnectionsAreClosedFirst) {
    // These connections use up the whole allowance without sending anything. The request that
    // follows needs one more, for which idle[0], the first to connect, must give way while idle[1]
    // stays.
    std::array<RawSocket, WebServer::MaxIdleConnections> idle;
    for (RawSocket& socket : idle) socket.Connect(server.Port());
    EXPECT_EQ(Fetch({"GET", Address("http", "/health")}).status, 200);
    EXPECT_FALSE(idle[0].Receive());
    EXPECT_TRUE(idle[1].Receive());
    // Moving the clock makes the remaining connections too old without a real wait.
    clock->now += WebServer::Patience;
    RunUntil([&] { return !idle.back().Receive(); });
}

TEST_F(ConcurrentWebTest, SurvivesInvalidRequests) {
    const std::string upgrade =
        "GET /socket HTTP/1.1\r\nHost: a\r\nUpgrade: websocket\r\nConnection: upgrade\r\n"
        "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==\r\n\r\n";
    // A fixed seed repeats the same bytes in each run, so a failure can be reproduced.
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        RawSocket stranger;
        stranger.Connect(server.Port());
        std::string text = upgrade;
        // Odd rounds change one byte, and every fifth round sends only a part. Rounds such as 2
        // and 4 send the request intact, so the random bytes after it reach the WebSocket side of
        // the server.
        if (round % 2) text[random() % text.size()] = static_cast<char>(random());
        stranger.Send(round % 5 ? text : text.substr(0, random() % text.size()));
        server.Update();
        std::ranges::generate(text, [&] { return static_cast<char>(random()); });
        stranger.Send(text);
        server.Update();
    }
    // The measure of survival is that an ordinary request still gets its answer.
    EXPECT_EQ(Fetch({"GET", Address("http", "/")}).status, 200);
}

TEST_F(ConcurrentWebTest, AServerOnTheNetworkThreadNeedsNoUpdate) {
    uint16_t port = 0;
    // The first start lets the system choose a port, and the second takes the same one again,
    // which must work right after the first server is gone. While a server runs, another one on
    // its port must fail.
    for (int start = 0; start < 2; ++start) {
        const WebServer status({.port = port, .runsOnNetworkThread = true}, [](const auto& exchange) {
            exchange->Respond({200, "up", {{"Content-Type", "text/plain"}}});
        });
        port = status.Port();
        // Fetch updates only the fixture's server, not this one, so the answer shows that this one
        // works alone.
        EXPECT_EQ(Fetch({"GET", Format("http://localhost:{0}", port)}).headers.Get("content-type"), "text/plain");
        EXPECT_THROW(WebServer({.port = port}, nullptr), IOException);
    }
    EXPECT_EQ(Fetch({"GET", Format("http://localhost:{0}", port)}).error, "Connection refused");
}

TEST_F(ConcurrentWebTest, SocketCarriesMessagesInOrderUpToItsLimit) {
    PlatformWebSocket socket;
    socket.OpenSocket(Address("ws", "/socket"));
    // Sent before the connection is open, so the socket must keep these texts and deliver them in
    // order afterwards. The empty one yields no report.
    for (const char* text : {"first", "", "second"}) socket.Send(1, text);
    EXPECT_THAT(Reports(socket, 3), ElementsAre("Connected", "Received first", "Received second"));

    const std::string largest(WebSocket::MaxMessageSize, 'x');
    socket.Send(2, largest);
    EXPECT_TRUE(Reports(socket, 1).at(0) == "Received " + largest);
    // One byte over the limit, and sent from the server's side, so that it is the client's
    // receiving limit that is tested.
    peer->Send(largest + "x");
    EXPECT_THAT(Reports(socket, 1), ElementsAre("ReceiveFailed Response message size over the limit of 1048576 bytes"));
}

TEST_F(ConcurrentWebTest, ASocketReportsHowItEnded) {
    PlatformWebSocket closed, aborted, leaving, declined, unreachable;
    Open(closed);
    // The message sent before the close must still be delivered, and before the report of the end.
    peer->Send("last");
    peer->Close();
    EXPECT_THAT(Reports(closed, 2), ElementsAre("Received last", "Closed"));
    closed.Send(7, "late");
    EXPECT_THAT(Reports(closed, 1), ElementsAre(HasSubstr("SendFailed")));

    Open(aborted);
    // Without the closing handshake the end is reported as Dropped, not as Closed.
    peer->Abort();
    EXPECT_THAT(Reports(aborted, 1), ElementsAre(HasSubstr("Dropped")));

    Open(leaving);
    leaving.CloseSocket();
    EXPECT_THAT(Reports(leaving, 1), ElementsAre("Closed"));
    // A close that the client starts must be seen on the server's side as well.
    RunUntil([&] { return peerEvents.back() == WebSocketEvent::Closed; });

    // This path gets an ordinary response with status 200, which a WebSocket must treat as a
    // refusal.
    declined.OpenSocket(Address("ws", "/other"));
    EXPECT_THAT(Reports(declined, 1), ElementsAre(HasSubstr("Declined")));
    unreachable.OpenSocket("ws://localhost:1");
    EXPECT_THAT(Reports(unreachable, 1), ElementsAre("OpenFailed Connection refused"));
}

TEST_F(ConcurrentWebTest, ASocketDisconnectsASilentPeer) {
    PlatformWebSocket open, opening;
    Open(open, 1s);
    // The server is not updated from here on, so this socket gets no answer to its request to
    // open, and the one already open hears nothing more. Each must give up by its own patience, 50
    // ms and 1 second.
    opening.OpenSocket(Address("ws", "/socket"), 50ms);
    EXPECT_THAT(Reports(opening, 1, /*serves*/ false), ElementsAre(HasSubstr("OpenFailed")));
    EXPECT_THAT(Reports(open, 1, /*serves*/ false), ElementsAre(HasSubstr("ReceiveFailed")));
}

TEST_F(ConcurrentWebTest, ASilentAddressLeavesTimeForTheNextOne) {
    RawSocket listener;
    const uint16_t port = listener.Listen();
    // Nothing accepts these connections. Listen asks for a queue of 8, and Linux lets in one more
    // than that, hence 9.
    std::array<RawSocket, 9> waiting;  // fill the listener's queue, after which the system ignores all others
    for (RawSocket& socket : waiting) socket.Connect(port);
    // The error must be that of connecting and not "Request timeout", so the attempt has to end
    // well before the 15 seconds for the whole request.
    EXPECT_EQ(Fetch({"GET", Format("http://localhost:{0}", port)}, 15s).error, "Connection timed out");
}

/// A key, and a certificate for one name that is signed with it.
struct Identity {
    explicit Identity(const std::string& name) {
        X509* raw = certificate.get();
        // The random subject keeps the identities apart. Two of them are for the same host, and
        // with equal subjects one could be taken for the other when the issuer is looked up.
        const std::string subject = NewGuid(), names = "DNS:" + name;
        ::X509_set_version(raw, X509_VERSION_3);
        ::X509_gmtime_adj(::X509_getm_notBefore(raw), -3600);
        ::X509_gmtime_adj(::X509_getm_notAfter(raw), 3600);
        ::X509_NAME_add_entry_by_txt(::X509_get_subject_name(raw), "O", MBSTRING_ASC,
                                     reinterpret_cast<const uint8_t*>(subject.c_str()), -1, -1, 0);
        ::X509_set_issuer_name(raw, ::X509_get_subject_name(raw));
        // The host name goes into the alternative names, where clients look for it. X509_add_ext
        // stores a copy, so the extension is freed here. Signing comes last because the signature
        // covers everything set before.
        X509_EXTENSION* extension = ::X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, names.c_str());
        ::X509_add_ext(raw, extension, -1);
        ::X509_EXTENSION_free(extension);
        ::X509_set_pubkey(raw, key.get());
        ::X509_sign(raw, key.get(), ::EVP_sha256());
    }

    /// Answers one request, and tells whether it got to read it.
    bool Serve(const RawSocket& listener) const {
        const RawSocket socket(listener.Accept());
        const std::shared_ptr<SSL_CTX> context(::SSL_CTX_new(::TLS_server_method()), ::SSL_CTX_free);
        const std::shared_ptr<SSL> tls(::SSL_new(context.get()), ::SSL_free);
        ::SSL_use_certificate(tls.get(), certificate.get());
        ::SSL_use_PrivateKey(tls.get(), key.get());
        ::SSL_set_fd(tls.get(), socket.handle);
        char request[4096];
        const std::string_view answer = "HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n";
        return ::SSL_accept(tls.get()) > 0 && ::SSL_read(tls.get(), request, sizeof request) > 0 &&
               ::SSL_write(tls.get(), answer.data(), static_cast<int>(answer.size())) > 0;
    }

    const std::shared_ptr<EVP_PKEY> key{EVP_EC_gen("P-256"), ::EVP_PKEY_free};
    const std::shared_ptr<X509> certificate{::X509_new(), ::X509_free};
};

TEST_F(ConcurrentWebTest, OnlyATrustedCertificateForThatNameIsAccepted) {
    // The process reads its authorities once, so these last as long.
    static const Identity trusted("localhost"), ofAnotherHost("cloud.example"), unknown("localhost");
    // The file and the variable must be in place before the first secure connection, as the
    // authorities are not read again later.
    const std::string authorities = std::filesystem::temp_directory_path() / (NewGuid() + ".pem");
    FILE* file = std::fopen(authorities.c_str(), "w");
    for (const Identity* known : {&trusted, &ofAnotherHost}) ::PEM_write_X509(file, known->certificate.get());
    std::fclose(file);
    ::setenv("SSL_CERT_FILE", authorities.c_str(), /*overwrite*/ 1);
    // OpenSSL writes to the socket without MSG_NOSIGNAL, so a client that hangs up early would
    // otherwise end the process.
    std::signal(SIGPIPE, SIG_IGN);

    RawSocket listener;
    const uint16_t port = listener.Listen();
    for (const Identity* identity : {&trusted, &ofAnotherHost, &unknown}) {
        const bool isGood = identity == &trusted;
        auto wasRead =
            std::async(std::launch::async, [&] { return identity->Serve(listener) + identity->Serve(listener); });
        const HttpResponse response = Fetch({"GET", Format("https://localhost:{0}", port)});
        EXPECT_EQ(response.status, isGood ? 403 : 0) << response.error;
        PlatformWebSocket socket;
        socket.OpenSocket(Format("wss://localhost:{0}", port));
        EXPECT_THAT(Reports(socket, 1), ElementsAre(HasSubstr(isGood ? "Declined" : "OpenFailed certificate verify")));
        // Waits for the thread and shows that a client which rejects the certificate does so
        // before it has sent its request.
        EXPECT_EQ(wasRead.get(), isGood ? 2 : 0);
    }
    std::filesystem::remove(authorities);
}

}  // namespace
}  // namespace tessary
