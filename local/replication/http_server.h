#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "foundation/clock.h"
#include "wire/transports/socket.h"

namespace tessary::local {

/// A small HTTP server for servers on the developer's machine. Its owner calls Update often; nothing waits and there is
/// no thread. One request for each connection; slow, large and broken ones are dropped.
class HttpServer {
public:
    struct Request {
        std::string method, path, authorization, body;
    };
    struct Response {
        unsigned status = 200;
        std::string body;  ///< JSON, or nothing
    };
    using Handler = std::function<Response(const Request&)>;

    HttpServer(const IPEndpoint& bind, std::shared_ptr<const IDateTimeProvider> clock, Handler handler);
    ~HttpServer();

    uint16_t Port() const { return listener_.LocalEndpoint().port; }
    void Update();

private:
    struct Client;
    bool Serve(Client& client);
    bool Answer(Client& client);

    Socket listener_;
    std::shared_ptr<const IDateTimeProvider> clock_;
    Handler handler_;
    std::vector<std::unique_ptr<Client>> clients_;
};

}  // namespace tessary::local
