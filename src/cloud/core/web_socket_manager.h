#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "cloud/core/request.h"
#include "foundation/event.h"
#include "foundation/log/disposal.h"
#include "foundation/net/request_id_source.h"

namespace tessary {

class PlatformWebSocket;
struct WebSocketReport;

/// Multiplexes requests and the cloud's pushes over one WebSocket, and reconnects when it closes. Every request gets
/// one response: the cloud's, 503 if it cannot be sent, or 408 on timeout. Responses, pushes and events are delivered
/// in Step. The request layer owns the manager, its settings and its id source, and keeps it alive during callbacks.
class WebSocketManager {
public:
    using OnRequest = std::function<void(int32_t statusCode, const std::string& body, const std::string& requestId)>;

    static constexpr TimeSpan TimeOutSpan = std::chrono::seconds(15), TimeoutCheckSpan = std::chrono::seconds(1);

    WebSocketManager(const RuntimeSettings& settings, RequestIdSource& idSource);
    ~WebSocketManager();

    Event<> OnConnect, OnDisconnect, OnWebSocketFail;
    Event<const std::string&> OnWebSocketParametersNotValid;  ///< the socket is then disabled permanently
    Event<const std::string&> OnReceive;                      ///< a body that belongs to no request

    /// Enables the socket, which the next step opens.
    void Connect();
    void Disconnect();
    /// Replaces a connected socket in the next step, without raising OnDisconnect.
    void Reconnect();
    bool Enabled() const { return isEnabled_; }
    bool IsConnected() const { return isConnected_; }
    int64_t ServerTimestamp() const { return serverTimestamp_; }

    /// Returns the event for the pushes on a path. From then on, pushes without a listener are dropped and not
    /// reported.
    Event<const std::string&>& Pushes(const std::string& path) { return pushes_[path]; }
    void SendRequest(const CloudRequest& request, OnRequest callback);

    void Step();
    /// Drops pending requests without calling back.
    void Dispose();

private:
    struct PendingRequest {
        OnRequest onRequest;
        DateTime maxTime;
        std::string requestId, loggedPath, method;
    };
    using PendingRequests = std::map<int32_t, PendingRequest>;  ///< by counter, which is the order of sending

    void OpenSocket();
    std::string GetFinalWsEndpoint();
    void HandleReport(WebSocketReport& report);
    void ValidateWebSocketParameters(const std::string& failure);
    void Backoff(Error event, const std::string& message);
    void Reset();
    void HandleResponse(const std::string& text);
    void FailRequest(int32_t counter, Warning event, int32_t statusCode);
    void ExpireRequests();
    void Raise(const Event<>& event) const;

    const RuntimeSettings& settings_;
    RequestIdSource& idSource_;
    const Logger logger_;
    DisposalTracker disposal_;
    std::stop_source disposed_;

    std::unique_ptr<PlatformWebSocket> socket_;  ///< null unless it is open or opening
    bool isEnabled_ = false, isConnected_ = false, areParametersValid_ = false;
    std::optional<DateTime> lastAttempt_;
    TimeSpan connectBackoff_;
    DateTime nextCheck_;
    std::string resumeId_;
    int64_t serverTimestamp_ = 0;

    PendingRequests pending_;
    std::map<std::string, Event<const std::string&>> pushes_;
    // Handled in the next step.
    std::vector<const Event<>*> events_;
    std::vector<int32_t> unsent_;
    std::vector<std::string> received_;
};

}  // namespace tessary
