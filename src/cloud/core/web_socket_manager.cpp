#include "cloud/core/web_socket_manager.h"

#include <algorithm>

#include "cloud/core/frames.h"
#include "cloud/core/request_exception.h"
#include "cloud/core/updater.h"
#include "foundation/settings/runtime_settings.h"
#include "web/platform_web_socket.h"
#include "web/url.h"

namespace tessary {
namespace {

/// Whether the cloud has refused the parameters. An outage, a timeout or a busy cloud is no refusal.
bool IsRefusal(int32_t status) {
    return status >= 400 && status <= 499 && status != StatusCodes::RequestTimeout &&
           status != StatusCodes::TooManyRequests;
}

}  // namespace

WebSocketManager::WebSocketManager(const RuntimeSettings& settings, RequestIdSource& idSource)
    : settings_(settings),
      idSource_(idSource),
      logger_(Log::GetLogger<WebSocketManager>()),
      connectBackoff_(Constants::minBackoff),
      nextCheck_(Updater::UtcNow()) {}

WebSocketManager::~WebSocketManager() {
    if (!disposal_.OnFinalized(*this))
        logger_.Warning(Warning::RuntimeWebsocketResourceLeak,
                        disposal_.GetResourceLeakWarningMessage<WebSocketManager>());
}

void WebSocketManager::Dispose() {
    if (disposal_.OnDisposed()) return;
    disposed_.request_stop();
    isEnabled_ = false;
    Reset();
    std::exchange(pending_, {});
}

void WebSocketManager::Connect() {
    if (socket_) return logger_.Error(Error::RuntimeWebsocketAlreadyConnected, {idSource_.IdBaseLogParam()});
    isEnabled_ = !disposal_.IsDisposed();
}

void WebSocketManager::Disconnect() {
    isEnabled_ = false;
    if (socket_) socket_->CloseSocket();
}

void WebSocketManager::Reconnect() {
    if (!isConnected_) return;
    Reset();
    lastAttempt_.reset();
}

void WebSocketManager::SendRequest(const CloudRequest& request, OnRequest callback) {
    if (!isEnabled_) {
        logger_.Error(Error::RuntimeWebsocketSendFailedNotEnabled,
                      {{"path", request.LoggedPath()}, {"method", request.method}, idSource_.IdBaseLogParam()});
        return callback(StatusCodes::ServiceUnavailable, {}, {});
    }
    CloudFrame<RequestMeta> frame{{.method = request.method, .path = request.path, .resumeId = resumeId_},
                                  request.body.value_or("{}")};
    const std::string requestId = idSource_.Next(frame.meta.id);
    frame.meta.headers.Set(CloudHeaders::RequestId, requestId);
    if (!request.sessionToken.empty()) frame.meta.headers.Set(CloudHeaders::Session, request.sessionToken);
    frame.meta.headers.Set(request.headers);

    pending_[frame.meta.id] = {std::move(callback), Updater::UtcNow() + TimeOutSpan, requestId, request.LoggedPath(),
                               request.method};
    std::string text = frame.ToString();
    // The cloud closes the connection if a message is too long, and the other requests in progress get no response.
    if (isConnected_ && text.size() <= WebSocket::MaxMessageSize) {
        socket_->Send(frame.meta.id, std::move(text));
    } else {
        unsent_.push_back(frame.meta.id);
    }
}

void WebSocketManager::Step() {
    // A callback may add to a list or dispose the manager, so take each list out first and check at every entry.
    const auto forEach = [this](auto entries, auto handle) {
        for (auto& entry : entries)
            if (!disposal_.IsDisposed()) handle(entry);
    };
    if (socket_) forEach(socket_->TakeReports(), [this](WebSocketReport& report) { HandleReport(report); });
    if (isEnabled_ && !socket_ && (!lastAttempt_ || Updater::UtcNow() - *lastAttempt_ > connectBackoff_)) OpenSocket();
    forEach(std::exchange(events_, {}), [this](const Event<>* event) { Raise(*event); });
    forEach(std::exchange(unsent_, {}), [this](int32_t counter) {
        FailRequest(counter, Warning::RuntimeWebsocketRequestFailed, StatusCodes::ServiceUnavailable);
    });
    forEach(std::exchange(received_, {}), [this](const std::string& text) { HandleResponse(text); });
    ExpireRequests();
}

// The socket.

void WebSocketManager::OpenSocket() {
    const DateTime now = Updater::UtcNow();
    // Refused attempts follow each other sooner, so the last connection has held.
    if (!lastAttempt_ || now - *lastAttempt_ > std::chrono::seconds(20)) connectBackoff_ = Constants::minBackoff;
    lastAttempt_ = now;
    socket_ = std::make_unique<PlatformWebSocket>();
    socket_->OpenSocket(GetFinalWsEndpoint());
}

std::string WebSocketManager::GetFinalWsEndpoint() {
    return settings_.webSocketEndpoint + ToQuery({{"runtime_key", settings_.runtimeKey},
                                                  {"client", ClientVersionOf(settings_)},
                                                  {"engine", EngineVersionOf(settings_)},
                                                  {"schema_id", settings_.schemaID},
                                                  {"req_id", idSource_.Next()}});
}

void WebSocketManager::HandleReport(WebSocketReport& report) {
    switch (report.event) {
        case WebSocketEvent::Connected:
            isConnected_ = true;
            return events_.push_back(&OnConnect);
        case WebSocketEvent::Received:
            return received_.push_back(std::move(report.text));
        case WebSocketEvent::SendFailed:
            if (const auto request = pending_.find(report.counter); request != pending_.end())
                logger_.Error(Error::RuntimeWebsocketSendException,
                              {{"requestID", request->second.requestId}, {"exception", report.text}});
            return unsent_.push_back(report.counter);
        case WebSocketEvent::Dropped:
            logger_.Warning(Warning::RuntimeWebsocketClosedPrematurely, {{"exception", report.text}});
            [[fallthrough]];
        case WebSocketEvent::Closed:
            Reset();
            return events_.push_back(&OnDisconnect);
        case WebSocketEvent::ReceiveFailed:
            logger_.Error(Error::RuntimeWebsocketReceiveException, {{"exception", report.text}});
            return Backoff(Error::RuntimeWebsocketReceiveException, report.text);
        case WebSocketEvent::OpenFailed:
            return Backoff(Error::RuntimeWebsocketOpenFailed,
                           Format("{0}: {1}", settings_.webSocketEndpoint, report.text));
        case WebSocketEvent::Declined:
            if (!areParametersValid_) return ValidateWebSocketParameters(report.text);
            return Backoff(Error::RuntimeWebsocketCloudFailed, report.text);
    }
}

/// Sends a request over HTTP to find out why the cloud has declined the socket. Keeps the closed socket until the
/// response arrives, to prevent a new attempt.
void WebSocketManager::ValidateWebSocketParameters(const std::string& failure) {
    const TextCallback onAnswer = [this, failure](const TextResponse& response) {
        areParametersValid_ = response.IsSuccess();
        const auto* refusal = response.FailureAs<RequestException>();
        if (!refusal || !IsRefusal(refusal->HttpStatusCode))
            return Backoff(Error::RuntimeWebsocketCloudFailed, failure);
        logger_.Warning(Warning::RuntimeWebsocketWebError, refusal->Message());
        Disconnect();
        OnWebSocketParametersNotValid.Raise(refusal->Message());
    };
    Request::Execute({"GET", "/validate"}, settings_, idSource_.Next(), onAnswer, /*silenceWarning*/ true,
                     disposed_.get_token());
}

void WebSocketManager::Backoff(Error event, const std::string& message) {
    logger_.Error(event, message);
    connectBackoff_ = std::min<TimeSpan>(connectBackoff_ * 2, Constants::maxBackoff);
    Reset();
    events_.push_back(&OnWebSocketFail);
}

void WebSocketManager::Reset() {
    isConnected_ = false;
    socket_ = nullptr;
}

void WebSocketManager::Raise(const Event<>& event) const {
    GuardedCall("WebSocketManager", [&] { event.Raise(); });
}

// Responses.

void WebSocketManager::HandleResponse(const std::string& text) {
    CloudFrame<ResponseMeta> frame;
    try {
        frame = CloudFrame<ResponseMeta>::Parse(text);
    } catch (const JsonException& exception) {
        return logger_.Error(Error::RuntimeWebsocketFailedToDeserializeResponse,
                             {idSource_.IdBaseLogParam(), {"exception", exception}});
    }
    const ResponseMeta& meta = frame.meta;
    serverTimestamp_ = meta.timestamp;
    resumeId_ = meta.resumeId;

    GuardedCall("WebSocketManager", [&] {
        if (meta.id == 0 && meta.requestId.empty()) return OnReceive.Raise(frame.body);
        if (const auto push = pushes_.find(meta.requestId); push != pushes_.end())
            return push->second.Raise(frame.body);
        auto request = pending_.find(meta.id);
        if (request == pending_.end())
            request =
                std::ranges::find_if(pending_, [&](const auto& p) { return p.second.requestId == meta.requestId; });
        if (request != pending_.end())
            return pending_.extract(request).mapped().onRequest(meta.code, frame.body, meta.requestId);
        logger_.Error(Error::RuntimeWebsocketMissingResponseCallback,
                      {idSource_.IdBaseLogParam(), {"requestID", meta.requestId}, {"statusCode", meta.code}});
    });
}

void WebSocketManager::FailRequest(int32_t counter, Warning event, int32_t statusCode) {
    const auto taken = pending_.extract(counter);
    if (!taken)
        return logger_.Warning(Warning::RuntimeWebsocketCallbackNotFoundForFailedRequest, {{"requestID", counter}});
    const PendingRequest& request = taken.mapped();
    logger_.Warning(event,
                    {{"requestID", request.requestId}, {"path", request.loggedPath}, {"method", request.method}});
    GuardedCall("WebSocketManager", [&] { request.onRequest(statusCode, {}, {}); });
}

void WebSocketManager::ExpireRequests() {
    const DateTime now = Updater::UtcNow();
    if (now <= nextCheck_) return;
    nextCheck_ = now + TimeoutCheckSpan;
    while (!pending_.empty() && pending_.begin()->second.maxTime < now)
        FailRequest(pending_.begin()->first, Warning::RuntimeWebsocketRequestTimedOut, StatusCodes::RequestTimeout);
}

}  // namespace tessary
