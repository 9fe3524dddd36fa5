#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "game/service/deployment_settings.h"
#include "web/web_server.h"

namespace tessary::game {

/// A fake table, identity service and account request for tests that store nothing. It responds from memory, and a test
/// can make responses late, wrong or missing. The operations are "Query", "PutItem", "InitiateAuth", "GetUser" and
/// "accounts". It responds on the network thread, because a game server that shuts down blocks on its last upload. Like
/// the real table, it refuses a row above 400 KB.
class ScriptedServices {
public:
    static constexpr int32_t Cut = 0;  ///< a status that closes the connection without a response

    ScriptedServices();
    ~ScriptedServices();

    DeploymentSettings Settings() const;
    std::string AccountEndpoint() const;

    /// Adds an account. Its user name is the part of the address before the "@".
    void AddAccount(const std::string& email, const std::string& password);
    bool HasAccount(const std::string& email) const;
    /// Adds a row to the table, with the text of all records.
    void AddSnapshot(const std::string& data, int64_t timestamp = 1);
    /// Returns the text of the newest row, or an empty text.
    std::string NewestSnapshot() const;
    /// Returns how many requests have been answered, successfully or not.
    size_t CountOf(const std::string& operation) const;

    /// Answers all requests with this response, without handling them, until Mend is called.
    void Answer(const std::string& operation, int32_t status, std::string body = {});
    /// Holds all requests back until Mend is called. The clock of the test keeps running.
    void Hold(const std::string& operation);
    /// Restores normal operation, and responds to the requests that were held.
    void Mend();
    size_t HeldCount() const;

private:
    void Serve(const std::shared_ptr<HttpExchange>& exchange);
    HttpResponse Work(const std::string& operation, const std::string& body);

    mutable std::mutex lock_;
    std::map<std::string, std::string> passwords_;
    std::map<int64_t, std::string> rows_;
    std::map<std::string, size_t> counts_;
    std::map<std::string, std::optional<HttpResponse>> troubles_;  ///< the response, or none to hold the request back
    std::vector<std::shared_ptr<HttpExchange>> held_;
    WebServer server_;
};

}  // namespace tessary::game
