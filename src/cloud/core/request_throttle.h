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

    /// How long the next request has to wait; zero when it need not. A path without a query stands for all its queries.
    TimeSpan RequestCooldown(std::string_view path, std::string_view method) const;
    /// True when the request has to wait. Otherwise it counts as sent now. The first GET of a session never waits,
    /// because the cached response belongs to another player.
    bool HandleTooManyRequests(const CloudRequest& request);
    /// A stopped token cancels the task, but only when the cooldown is over. Others may wait for the same path: look
    /// again before you send.
    Task<> WaitForCooldown(std::string path, std::string method, std::stop_token cancellation = {});

    void KeepAnswer(const CloudRequest& request, std::string answer);
    /// For an answer that its receiver cannot read.
    void ForgetAnswer(std::string_view path, std::string_view method);
    /// For a request that has to wait; none when there is none.
    std::optional<std::string> KeptAnswer(const CloudRequest& request) const;

    void ForgetOldPaths();
    size_t PathCount() const { return entries_.size(); }

private:
    struct Entry {
        DateTime admittedAt;
        std::optional<std::string> answer;
        std::string sessionToken;  ///< of the last request, and of the answer
    };

    std::map<std::string, Entry> entries_;  ///< by method and path
    DateTime nextSweep_;
    TaskOwner tasks_;
};

}  // namespace tessary
