#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "cloud/core/request_exception.h"
#include "foundation/json.h"

/// Routes the requests to the cloud server, in the same way for HTTP and the WebSocket. A feature adds its routes:
///     server.Routes().Add("GET", "/lobbies/*", [this](ApiCall& call) {
///         return TessaryJson::SerializeObject(Find(call.params[0], call.Caller()));
///     });
namespace tessary::local {

struct Account;

struct ApiAnswer {
    static constexpr size_t MaxBodySize = 1'000'000;  ///< with its head it still fits a frame

    int32_t status = 200;
    std::string body = "{}";
};

/// Drops the entries at the end for which an answer has no room.
template <class T>
void CutToFitAnAnswer(std::vector<T>& entries) {
    size_t count = 0, size = 0;
    while (count < entries.size() &&
           (size += TessaryJson::SerializeObject(entries[count]).size() + 1) <= ApiAnswer::MaxBodySize)
        ++count;
    entries.resize(count);
}

/// What an operation throws to refuse a request. A JsonException counts as one with the status 400.
class ApiError : public Exception {
public:
    ApiError(int32_t status, ErrorCode code, std::string userMessage = {}, bool retry = false);
    ApiError(int32_t status, std::string userMessage) : ApiError(status, ErrorCode::Unknown, std::move(userMessage)) {}

    ApiAnswer answer;
};

/// One request. It lives for the call of its operation.
struct ApiCall {
    /// Harmless when the connection has gone. It must not outlive the server.
    using Responder = std::function<void(ApiAnswer)>;

    std::string method;
    std::string target;  ///< path and query, without the path of the endpoint
    std::string body;    ///< "{}" for an empty one
    std::string sessionToken;
    uint64_t connection = 0;           ///< the number of its socket; 0 over HTTP
    const Account* account = nullptr;  ///< of a live session
    std::vector<std::string> params;   ///< what stands for the stars of the route, unescaped
    Responder respond;

    const Account& Caller() const { return *account; }  ///< for routes that need a session
    std::string Query(std::string_view name) const;     ///< empty when it is not given
    template <class T>
    T Body() const {
        return TessaryJson::DeserializeObject<T>(body);
    }
    /// For an operation that answers later; what it returns then does not count.
    Responder Defer() { return std::exchange(respond, nullptr); }
};

enum class Access : uint8_t { Session, Anybody };

class RouteTable {
public:
    /// Returns the body of its answer; nothing stands for "{}".
    using Operation = std::function<std::string(ApiCall& call)>;

    /// A star in the path stands for one piece. Of several rows that fit, the one with the fewest stars counts.
    void Add(std::string_view method, std::string_view path, Operation operation, Access access = Access::Session);
    /// Runs the operation that fits. Fails with an ApiError when there is none, or its session is missing.
    std::string Run(ApiCall& call) const;

private:
    struct Route {
        std::string method;
        std::vector<std::string> pieces;
        Access access;
        Operation operation;
    };
    std::vector<Route> routes_;  ///< by their number of stars
};

}  // namespace tessary::local
