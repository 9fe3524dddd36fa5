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

    /// Copies the settings, and does not connect yet.
    RequestFactory(const RuntimeSettings& settings, bool useWebSocket);
    ~RequestFactory();

    Event<>& OnWebSocketConnect() { return socket_.OnConnect; }
    Event<>& OnWebSocketDisconnect() { return socket_.OnDisconnect; }
    Event<>& OnWebSocketConnectionError() { return socket_.OnWebSocketFail; }
    Event<const std::string&>& OnWebSocketParametersNotValid() { return socket_.OnWebSocketParametersNotValid; }

    const RuntimeSettings& Settings() const { return settings_; }
    /// Whether the socket is connected or none is used. Like sending a request, this opens the socket.
    bool IsReady();
    /// Whether the socket is connected or may connect. False if none is used or there is no runtime key, and after the
    /// cloud has refused the connection's parameters.
    bool HasSocket() const { return socket_.Enabled(); }
    void ForceCreateWebSocket();
    /// Replaces the socket if it is connected. Call it when the device may have changed its network, because the socket
    /// notices that only after 30 s. Does not raise OnWebSocketDisconnect, which would fail a login that has just
    /// begun. Requests without a response time out.
    void Reconnect() { socket_.Reconnect(); }

    /// Calls back with the body of each push on the path, until the subscription ends. Exceptions of the callback are
    /// logged.
    Subscription AddPushCallback(const std::string& requestPath, std::function<void(const std::string&)> callback);

    RequestThrottle& Throttle() { return throttle_; }
    void SetRequestThrottling(TimeSpan requestInterval) { throttle_.RequestInterval = requestInterval; }
    TimeSpan GetRequestCooldown(std::string_view path, std::string_view method) const {
        return throttle_.RequestCooldown(path, method);
    }

    /// Sends a request. Never calls back before it returns. Every failure is a RequestException. A throttled GET
    /// receives the last response to it that came over the socket in the same session, if that could be parsed; any
    /// other throttled request fails. Throws if there is no runtime key.
    void SendRequest(const CloudRequest& request, Reply<std::string> reply);
    Task<std::string> SendRequestAsync(const CloudRequest& request);

    /// Sends a request to a local replication server, over HTTP and without throttling.
    void SendCustomRequest(std::string_view endpoint, std::string_view path, std::string method, std::string body,
                           Reply<std::string> reply);
    Task<std::string> SendCustomRequestAsync(std::string_view endpoint, std::string_view path, std::string method,
                                             std::string body);

    /// Drops pending requests without calling back, and cancels their tasks. Later requests fail.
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
    Subscription update_;  ///< set once the socket has been started
};

}  // namespace tessary
