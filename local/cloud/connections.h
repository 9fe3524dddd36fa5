#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "cloud/core/frames.h"
#include "local/cloud/routes.h"
#include "local/cloud/settings.h"
#include "local/replication/rate_limiter.h"
#include "web/web_server.h"

namespace tessary::local {

/// Tracks the WebSockets of a cloud server, which owns this object, and the player of each. A socket belongs to the
/// session that it presented last, or to the player whose resume id it presents. Connections are identified by number,
/// so that no caller holds on to a closed one.
class CloudConnections {
public:
    using OnCall = std::function<void(ApiCall call)>;

    CloudConnections(const CloudServerSettings& settings, std::shared_ptr<const IDateTimeProvider> clock,
                     OnCall onCall);
    ~CloudConnections();

    void Accept(HttpExchange& upgrade);
    size_t Count() const { return connections_.size(); }

    /// Assigns a connection to a player. An empty id leaves it unassigned.
    void Assign(uint64_t connection, const std::string& userId);
    /// Invalidates the player's resume id.
    void ForgetResumeId(const std::string& userId);
    /// Returns the player's connection, or 0.
    uint64_t Of(const std::string& userId) const;

    // These do nothing for a connection that has ended.
    void Push(uint64_t connection, std::string_view path, std::string body);
    void Close(uint64_t connection);
    void Abort(uint64_t connection);

    void ForEach(const std::function<void(uint64_t connection)>& visit) const;
    /// Sends the text unchanged, even if it is not a valid frame.
    void SendText(uint64_t connection, std::string text);

private:
    struct Connection {
        std::shared_ptr<WebSocket> socket;
        std::string resumeId, userId;
        RateLimiter requests;
    };

    Connection* Find(uint64_t connection);
    std::shared_ptr<WebSocket> Remove(uint64_t connection);
    void Receive(uint64_t connection, const std::string& text);
    void Resume(uint64_t connection, const std::string& resumeId);
    void Send(uint64_t connection, ResponseMeta meta, std::string body);

    const CloudServerSettings& settings_;
    const std::shared_ptr<const IDateTimeProvider> clock_;
    const OnCall onCall_;
    std::map<uint64_t, Connection> connections_;
    std::map<std::string, uint64_t> byUser_;
    /// The last id of each player, which stays valid after the socket has closed.
    std::map<std::string, std::string> userByResumeId_;
    uint64_t lastNumber_ = 0;
};

}  // namespace tessary::local
