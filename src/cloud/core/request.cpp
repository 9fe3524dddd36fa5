#include "cloud/core/request.h"

#include "cloud/core/request_exception.h"
#include "foundation/log/log.h"
#include "foundation/settings/development_settings.h"
#include "foundation/settings/runtime_settings.h"
#include "foundation/tasks/main_thread.h"
#include "web/http_client.h"

namespace tessary {
namespace {

constexpr TimeSpan playApiTimeout = std::chrono::seconds(15), customTimeout = std::chrono::seconds(10);

/// The callback is called and destroyed on the main thread, although the network thread holds it meanwhile.
void SendOverHttp(HttpRequest request, TimeSpan timeout, std::function<void(const HttpResponse&)> done,
                  std::stop_token cancellation = {}) {
    auto handOver = [done = std::move(done), cancellation](HttpResponse response) mutable {
        MainThreadQueue::Instance().Post([done = std::move(done), response = std::move(response)] { done(response); },
                                         cancellation);
    };
    HttpClient::Send(std::move(request), timeout, std::move(handOver));
}

std::string ErrorTextOf(const HttpResponse& response) {
    return response.status == 0 ? response.error
                                : Format("HTTP/1.1 {0} {1}", response.status, HttpReason(response.status));
}

TextResponse ToTextResponse(const HttpResponse& response) {
    if (StatusCodes::IsSuccess(response.status)) return {{}, response.body};
    const auto named = RequestException::TryParse(response.body, response.status, Log::GetLogger<Request>());
    return {RequestOutcome::Failure(named ? *named : RequestException(response.status, ErrorTextOf(response))),
            response.body};
}

HttpHeaders PlayApiHeaders(const CloudRequest& request, const RuntimeSettings& settings, const std::string& requestId) {
    HttpHeaders headers{{"Content-Type", "application/json"},
                        {CloudHeaders::RuntimeKey, settings.runtimeKey},
                        {CloudHeaders::SchemaId, settings.schemaID},
                        {CloudHeaders::ClientVersion, ClientVersionOf(settings)},
                        {CloudHeaders::RSVersion, EngineVersionOf(settings)},
                        {CloudHeaders::RequestId, requestId}};
    headers.Set(request.headers);
    if (!request.sessionToken.empty()) headers.Set(CloudHeaders::Session, request.sessionToken);
    return headers;
}

}  // namespace

std::string ClientVersionOf(const RuntimeSettings& settings) {
    return "orvel-sdk-v" + settings.versionInfo.value_or(VersionInfo()).sdk;
}

std::string EngineVersionOf(const RuntimeSettings& settings) {
    return settings.versionInfo.value_or(VersionInfo()).engine;
}

void Request::Execute(const CloudRequest& request, const RuntimeSettings& settings, const std::string& requestId,
                      Reply<std::string> reply, bool silenceWarning, std::stop_token cancellation) {
    if (settings.runtimeKey.empty()) {
        Log::GetLogger<Request>().Warning(Warning::RuntimeRequestNoKey);
        throw RequestException(StatusCodes::ServiceUnavailable, "The runtime key is missing");
    }
    auto done = [=, path = request.LoggedPath(), method = request.method, endpoint = settings.playApiEndpoint,
                 reply = std::move(reply)](const HttpResponse& answer) {
        const TextResponse response = ToTextResponse(answer);
        if (const auto* failure = response.FailureAs<RequestException>(); failure && !silenceWarning)
            Log::GetLogger<Request>().Warning(Warning::RuntimeRequestFailed,
                                              {{"requestID", requestId},
                                               {"path", path},
                                               {"method", method},
                                               {"statusCode", answer.status},
                                               {"error", ErrorTextOf(answer)},
                                               {"result", answer.status == 0 ? "ConnectionError" : "ProtocolError"},
                                               {"endpoint", endpoint},
                                               {"errorCode", failure->ErrorCode},
                                               {"message", failure->Message()}});
        reply(response);
    };
    SendOverHttp({request.method, settings.playApiEndpoint + request.path, PlayApiHeaders(request, settings, requestId),
                  request.body.value_or("")},
                 playApiTimeout, std::move(done), std::move(cancellation));
}

Task<std::string> Request::ExecuteAsync(const CloudRequest& request, const RuntimeSettings& settings,
                                        const std::string& requestId, bool silenceWarning) {
    return AsTask<std::string>(
        [&](Reply<std::string> reply) { Execute(request, settings, requestId, std::move(reply), silenceWarning); });
}

void Request::ExecuteCustom(std::string_view endpoint, std::string_view path, std::string method, std::string body,
                            Reply<std::string> reply) {
    const HttpHeaders headers{{"Content-Type", "application/json"},
                              {"Authorization", "Bearer " + DevelopmentSettings::Load().LocalDevelopmentSecret}};
    SendOverHttp({std::move(method), std::string(endpoint).append(path), headers, std::move(body)}, customTimeout,
                 [reply = std::move(reply)](const HttpResponse& answer) { reply(ToTextResponse(answer)); });
}

Task<std::string> Request::ExecuteCustomAsync(std::string_view endpoint, std::string_view path, std::string method,
                                              std::string body) {
    return AsTask<std::string>([&](Reply<std::string> reply) {
        ExecuteCustom(endpoint, path, std::move(method), std::move(body), std::move(reply));
    });
}

}  // namespace tessary
