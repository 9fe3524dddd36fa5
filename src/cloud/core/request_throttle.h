#pragma once

#include <map>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "foundation/tasks/task.h"

namespace tessary {

struct CloudRequest;

/// Allows one request per interval for each path and method, and caches the last successful response for throttled
/// requests. Paths contain ids, so a path that is unused for a minute is forgotten. The request layer owns it.
class RequestThrottle {
public:
    explicit RequestThrottle(TimeSpan requestInterval) : RequestInterval(requestInterval) {}

    TimeSpan RequestInterval;

    /// Returns how long the next request has to wait, which may be zero. A path without a query includes the requests
    /// with any query.
    TimeSpan RequestCooldown(std::string_view path, std::string_view method) const;
    /// Returns true if the request has to wait. Otherwise records it as sent now. The first GET of a session never
    /// waits, because the cached response belongs to another player.
    bool HandleTooManyRequests(const CloudRequest& request);
    /// Waits until the cooldown is over. Only then does a stopped token cancel the task. Check the cooldown again
    /// before you send, because others may have waited for the same path.
    Task<> WaitForCooldown(std::string path, std::string method, std::stop_token cancellation = {});

    void KeepAnswer(const CloudRequest& request, std::string answer);
    /// Removes a cached response that its receiver could not parse.
    void ForgetAnswer(std::string_view path, std::string_view method);
    /// Returns the cached response for a request that has to wait, or none.
    std::optional<std::string> KeptAnswer(const CloudRequest& request) const;

    /// Lets the next request to this path pass, with any query, because a change has outdated the cached responses.
    void ForgetPath(std::string_view path, std::string_view method);
    void ForgetOldPaths();
    size_t PathCount() const { return entries_.size(); }

private:
    struct Entry {
        DateTime admittedAt;
        std::optional<std::string> answer;
        std::string sessionToken;  ///< the session of the last request and of the answer
    };

    std::map<std::string, Entry> entries_;  ///< by method and path
    DateTime nextSweep_;
    TaskOwner tasks_;
};

}  // namespace tessary
