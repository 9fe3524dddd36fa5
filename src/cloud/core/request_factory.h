#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "cloud/core/request.h"
#include "cloud/core/request_exception.h"
#include "cloud/core/request_throttle.h"
#include "cloud/core/web_socket_manager.h"
#include "foundation/settings/runtime_settings.h"

namespace tessary {

/// The request layer, through which all services of a credentials pair reach the cloud, over the WebSocket or HTTP. It
/// throttles each path and never retries. Keep it in a std::shared_ptr; its creator must dispose it. Main thread only.
class RequestFactory : public std::enable_shared_from_this<RequestFactory> {
public:
    static constexpr TimeSpan DefaultRequestInterval = std::chrono::milliseconds(1'100);

    /// Keeps a copy of the settings, and opens nothing yet.
    RequestFactory(const RuntimeSettings& settings, bool useWebSocket);
    ~RequestFactory();

    Event<>& OnWebSocketConnect() { return socket_.OnConnect; }
    Event<>& OnWebSocketDisconnect() { return socket_.OnDisconnect; }
    Event<>& OnWebSocketConnectionError() { return socket_.OnWebSocketFail; }
    Event<const std::string&>& OnWebSocketParametersNotValid() { return socket_.OnWebSocketParametersNotValid; }

    const RuntimeSettings& Settings() const { return settings_; }
    /// The socket is connected, or none is used. Asking starts the socket, as sending does.
    bool IsReady();
    /// The socket is connected or may connect. False when none is used, without a runtime key, and once the cloud has
    /// refused the connection's parameters.
    bool HasSocket() const { return socket_.Enabled(); }
    void ForceCreateWebSocket();

    /// The callback gets the body of each push of that path, until the subscription ends. What it throws is logged.
    Subscription AddPushCallback(const std::string& requestPath, std::function<void(const std::string&)> callback);

    RequestThrottle& Throttle() { return throttle_; }
    void SetRequestThrottling(TimeSpan requestInterval) { throttle_.RequestInterval = requestInterval; }
    TimeSpan GetRequestCooldown(std::string_view path, std::string_view method) const {
        return throttle_.RequestCooldown(path, method);
    }

    /// Every failure is a RequestException. A throttled GET gets the last answer to it in the same session, if that
    /// could be read; any other throttled request fails. Never calls back before it returns. Without a runtime key it
    /// throws.
    void SendRequest(const CloudRequest& request, Reply<std::string> reply);
    Task<std::string> SendRequestAsync(const CloudRequest& request);

    /// To a local replication server: over HTTP, and without throttle.
    void SendCustomRequest(std::string_view endpoint, std::string_view path, std::string method, std::string body,
                           Reply<std::string> reply);
    Task<std::string> SendCustomRequestAsync(std::string_view endpoint, std::string_view path, std::string method,
                                             std::string body);

    /// What waits is never called back, and its tasks are cancelled. Later requests fail at once.
    void Dispose();

private:
    std::optional<TextResponse> AnswerWithoutSending(const CloudRequest& request);
    void SendOverSocket(const CloudRequest& request, Reply<std::string> reply);
    RequestException FailureOf(const CloudRequest& request, int32_t statusCode, const std::string& body,
                               const std::string& requestId) const;

    const RuntimeSettings settings_;
    const bool useWebSocket_;
    const Logger logger_;
    DisposalTracker disposal_;
    std::stop_source disposed_;
    RequestIdSource idSource_;
    RequestThrottle throttle_{DefaultRequestInterval};
    WebSocketManager socket_{settings_, idSource_};
    Subscription update_;  ///< from the start of the socket on
};

}  // namespace tessary
