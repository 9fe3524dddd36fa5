#pragma once

#include <functional>
#include <memory>
#include <string>

#include "foundation/clock.h"
#include "web/http_message.h"
#include "web/web_socket.h"

namespace tessary {

/// An HTTP request that is waiting for its response. Respond, Upgrade or Abort ends it, and only the first such call
/// counts. To respond later, keep the exchange, but no longer than its server. An exchange that is released without a
/// response is aborted.
class HttpExchange {
public:
    virtual ~HttpExchange() = default;

    virtual const HttpRequest& Request() const = 0;
    /// Sends the response. Its content type is JSON unless a header sets another one.
    virtual void Respond(const HttpResponse& response) = 0;
    /// The caller owns the socket, and must end it before the server is destroyed. Returns null if the exchange has
    /// already ended.
    virtual std::shared_ptr<WebSocket> Upgrade(WebSocket::Listener listener) = 0;
    virtual void Abort() = 0;
};

/// The small HTTP server behind all our HTTP ports. It serves one request per connection, refuses malformed and
/// oversized requests, and drops slow ones. If too many connections are idle, it closes the oldest.
class WebServer {
public:
    static constexpr size_t MaxIdleConnections = 64, MaxBodySize = 1 << 20;
    static constexpr TimeSpan Patience = std::chrono::seconds(10);

    struct Options {
        std::string bind = "127.0.0.1";
        uint16_t port = 0;  ///< 0 lets the system choose
        /// If set, the handler runs on the network thread. Otherwise it runs in Update.
        bool runsOnNetworkThread = false;
        std::shared_ptr<const IDateTimeProvider> clock = SystemDateTimeProvider::Instance();
    };
    /// Handles a request. An exception is logged, and the client receives the status 500.
    using Handler = std::function<void(const std::shared_ptr<HttpExchange>& exchange)>;

    /// Throws an IOException if the port is in use.
    WebServer(Options options, Handler handler);
    /// Closes the port. The handler is not called afterwards.
    ~WebServer();

    uint16_t Port() const;
    /// Handles pending work without blocking.
    void Update();
    /// Watches another socket for an owner that calls Update. This costs nothing extra, because Update polls all
    /// sockets with one system call. The callback is called once, when there is something to read or accept.
    void WhenReadable(int handle, std::function<void()> callback);

private:
    class Core;
    std::shared_ptr<Core> core_;
};

}  // namespace tessary
