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
    static constexpr size_t MaxBodySize = 1'000'000;  ///< together with its header it fits into a frame

    int32_t status = 200;
    std::string body = "{}";
};

/// Removes entries from the end until the list fits into a response.
template <class T>
void CutToFitAnAnswer(std::vector<T>& entries) {
    size_t count = 0, size = 0;
    while (count < entries.size() &&
           (size += TessaryJson::SerializeObject(entries[count]).size() + 1) <= ApiAnswer::MaxBodySize)
        ++count;
    entries.resize(count);
}

/// Operations throw this to refuse a request. A JsonException counts as an ApiError with the status 400.
class ApiError : public Exception {
public:
    ApiError(int32_t status, ErrorCode code, std::string userMessage = {}, bool retry = false);
    ApiError(int32_t status, std::string userMessage) : ApiError(status, ErrorCode::Unknown, std::move(userMessage)) {}

    ApiAnswer answer;
};

/// One request. It exists during the call of its operation.
struct ApiCall {
    /// Sends a response later. Does nothing if the connection has closed. It must not outlive the server.
    using Responder = std::function<void(ApiAnswer)>;

    std::string method;
    std::string target;  ///< path and query, without the endpoint's own path
    std::string body;    ///< "{}" if the request has none
    std::string sessionToken;
    uint64_t connection = 0;           ///< the number of the WebSocket connection; 0 for HTTP
    const Account* account = nullptr;  ///< the account of a valid session
    std::vector<std::string> params;   ///< the parts that match the stars of the route, decoded
    Responder respond;

    const Account& Caller() const { return *account; }  ///< for routes that need a session
    std::string Query(std::string_view name) const;     ///< returns an empty text if it is missing
    template <class T>
    T Body() const {
        return TessaryJson::DeserializeObject<T>(body);
    }
    /// Call it in an operation that responds later. Its return value is then ignored.
    Responder Defer() { return std::exchange(respond, nullptr); }
};

enum class Access : uint8_t { Session, Anybody };

class RouteTable {
public:
    /// Returns the body of the response. An empty text means "{}".
    using Operation = std::function<std::string(ApiCall& call)>;

    /// Adds a route. A star in the path matches one segment. If several routes match, the one with the fewest stars is
    /// used.
    void Add(std::string_view method, std::string_view path, Operation operation, Access access = Access::Session);
    /// Runs the matching operation. Throws an ApiError if there is none or the request lacks a required session.
    std::string Run(ApiCall& call) const;

private:
    struct Route {
        std::string method;
        std::vector<std::string> pieces;
        Access access;
        Operation operation;
    };
    std::vector<Route> routes_;  ///< sorted by their number of stars
};

}  // namespace tessary::local
