#pragma once

#include <functional>
#include <memory>
#include <string>

#include "foundation/clock.h"
#include "web/http_message.h"
#include "web/web_socket.h"

namespace tessary {

/// A request that waits for its answer. The first of the three ways to end it counts; who wants to answer later keeps
/// it, but not beyond its server. One that is let go unanswered is aborted.
class HttpExchange {
public:
    virtual ~HttpExchange() = default;

    virtual const HttpRequest& Request() const = 0;
    /// The content is JSON unless a header says otherwise.
    virtual void Respond(const HttpResponse& response) = 0;
    /// The socket is the caller's, who ends it before the server goes. Null when the exchange has ended.
    virtual std::shared_ptr<WebSocket> Upgrade(WebSocket::Listener listener) = 0;
    virtual void Abort() = 0;
};

/// The small HTTP server behind all our ports: one request for each connection. Slow, large and broken requests are
/// dropped, and when too many connections say nothing, the oldest of them makes room.
class WebServer {
public:
    static constexpr size_t MaxIdleConnections = 64, MaxBodySize = 1 << 20;
    static constexpr TimeSpan Patience = std::chrono::seconds(10);

    struct Options {
        std::string bind = "127.0.0.1";
        uint16_t port = 0;  ///< 0 lets the system choose
        /// The handler is called there. Otherwise there is no thread, and it is called in Update.
        bool runsOnNetworkThread = false;
        std::shared_ptr<const IDateTimeProvider> clock = SystemDateTimeProvider::Instance();
    };
    /// What a handler throws is logged and answered with 500.
    using Handler = std::function<void(const std::shared_ptr<HttpExchange>& exchange)>;

    /// Fails with an IOException when the port is taken.
    WebServer(Options options, Handler handler);
    /// Afterwards the port is free and the handler is not called any more.
    ~WebServer();

    uint16_t Port() const;
    /// Does what is due and never waits.
    void Update();
    /// Lets an owner who calls Update have a socket of his own watched for free: that asks the system only once about
    /// all. The callback comes once, when there is something to read or accept.
    void WhenReadable(int handle, std::function<void()> callback);

private:
    class Core;
    std::shared_ptr<Core> core_;
};

}  // namespace tessary
