#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "cloud/core/request_exception.h"
#include "cloud/core/request_response.h"
#include "web/http_message.h"

namespace tessary {

class RuntimeSettings;

/// A request from a service to the cloud.
struct CloudRequest {
    std::string method;
    std::string path;                 ///< with its parameters and query, escaped
    std::optional<std::string> body;  ///< without a body, the socket sends "{}"
    HttpHeaders headers;
    std::string requestName;  ///< for messages, such as "AuthClient.Login"
    std::string sessionToken;
    std::string maskedPath;  ///< logged instead of the path if that contains a secret

    const std::string& LoggedPath() const { return maskedPath.empty() ? path : maskedPath; }
};

/// The names of the request headers, over HTTP and over the socket.
struct CloudHeaders {
    static constexpr char RuntimeKey[] = "X-Tessary-Runtime-Key";
    static constexpr char SchemaId[] = "X-Tessary-Schema-ID";
    static constexpr char ClientVersion[] = "X-Tessary-Client";
    static constexpr char RSVersion[] = "X-Tessary-Engine";
    static constexpr char RequestId[] = "X-Tessary-Request-ID";
    static constexpr char Session[] = "X-Tessary-Play-Session";
};

/// The version that the client reports to the cloud, and the version of the replication server that it was built for.
std::string ClientVersionOf(const RuntimeSettings& settings);
std::string EngineVersionOf(const RuntimeSettings& settings);

/// Fails a call that was made after the disposal.
template <class T>
void FailAsDisposed(const Reply<T>& reply) {
    reply.AnswerInNextDrain(
        {RequestOutcome::Failure(RequestException(StatusCodes::ServiceUnavailable, "Request failure"))});
}

/// Sends single HTTP requests. Main thread only. The response is delivered when the main-thread queue is drained,
/// unless the request was cancelled. Every failure is a RequestException.
struct Request {
    /// Sends a request to the cloud's API. Throws without calling back if there is no runtime key.
    static void Execute(const CloudRequest& request, const RuntimeSettings& settings, const std::string& requestId,
                        Reply<std::string> reply, bool silenceWarning = false, std::stop_token cancellation = {});
    static Task<std::string> ExecuteAsync(const CloudRequest& request, const RuntimeSettings& settings,
                                          const std::string& requestId, bool silenceWarning = false);

    /// Sends a request to a replication server on the developer's machine.
    static void ExecuteCustom(std::string_view endpoint, std::string_view path, std::string method, std::string body,
                              Reply<std::string> reply);
    static Task<std::string> ExecuteCustomAsync(std::string_view endpoint, std::string_view path, std::string method,
                                                std::string body);
};

}  // namespace tessary
