#pragma once

#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "foundation/event.h"
#include "local/cloud/accounts.h"
#include "local/cloud/connections.h"
#include "local/cloud/features.h"
#include "local/cloud/routes.h"
#include "local/cloud/script.h"

namespace tessary::local {

class Server;

/// A cloud server for development and tests, with one replication server for a world and another for rooms. Call Update
/// many times a second; nothing blocks. It handles accounts and sessions itself; everything else is a CloudFeature.
class CloudServer {
public:
    static constexpr std::string_view ApiPath = "/play/api/v1", SocketPath = "/play/ws/v1", ScriptPath = "/script";

    /// Throws if a port is in use. Those of the world may be, because the developer's own server may run there.
    CloudServer(const CloudServerSettings& settings, const Logger& logger,
                std::shared_ptr<IDateTimeProvider> clock = SystemDateTimeProvider::Instance());
    ~CloudServer();

    /// Returns the settings, with the ports that the system has chosen.
    const CloudServerSettings& Settings() const { return settings_; }
    void Update();
    void Run(CloudScript script);
    /// Raised for each request before it is handled.
    Event<const ApiCall&> OnRequest;

    // For the features.
    DateTime Now() const { return clock_->UtcNow(); }
    const Logger& GetLogger() const { return logger_; }
    RouteTable& Routes() { return routes_; }
    AccountStore& Accounts() { return accounts_; }
    CloudConnections& Connections() { return connections_; }
    Server& RoomServer() { return *rooms_; }
    Server* WorldServer() { return world_.get(); }  ///< null if the developer's own server runs the world

    /// Sends a push to a player. It is lost if the player has no socket.
    void Push(const std::string& userId, std::string_view path, std::string body);
    /// The current time while the player has a socket; otherwise the time of their last request, or at which their
    /// socket closed. None if they have not been seen since the server started.
    std::optional<DateTime> LastHeardOf(const std::string& userId) const;
    /// The number of players who were seen within that time.
    size_t CountPlayersHeardWithin(TimeSpan span) const;

private:
    struct WaitingLogin {
        LoginRequest request;
        uint64_t connection;
        ApiCall::Responder respond;
        std::optional<AccountStore::Login> begun = {};  ///< once it is the first
    };

    void StartReplicationServers();
    void AddSessionRoutes();
    void AnswerNextLogin();
    std::string FinishLogin(AccountStore::Login login, uint64_t connection);
    std::string AnswerLogin(uint64_t connection, const AccountStore::SignedIn& signedIn);

    void HandleHttp(const std::shared_ptr<HttpExchange>& exchange);
    void CheckProject(std::string_view runtimeKey, std::string_view schemaId) const;
    void HandleCall(ApiCall call);
    void Identify(ApiCall& call);
    void Answer(ApiCall& call);
    CloudScript TakeScript(std::string_view method, std::string_view path);
    ApiCall::Responder Disturbed(const ApiCall& call, const CloudScript& script);

    CloudServerSettings settings_;
    const std::shared_ptr<IDateTimeProvider> clock_;
    const Logger logger_;
    WebServer web_;  ///< declared before the members that own its sockets and requests
    CloudConnections connections_;
    AccountStore accounts_;
    RouteTable routes_;
    std::unique_ptr<Server> world_, rooms_;
    std::map<std::string, DateTime> lastHeardOf_;
    std::deque<WaitingLogin> logins_;
    std::vector<CloudScript> scripts_;
    std::multimap<DateTime, std::function<void()>> delayed_;
    std::vector<std::unique_ptr<CloudFeature>> features_;
};

}  // namespace tessary::local
