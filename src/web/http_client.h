#pragma once

#include <functional>

#include "foundation/tasks/task.h"
#include "web/http_message.h"

namespace tessary {

/// Sends single requests from the network thread. Every request ends in one response, with the status 0 when no answer
/// came. Redirects are not followed, because headers carry sessions.
struct HttpClient {
    static constexpr size_t MaxBodySize = 16 << 20;

    /// The time covers look-up, connect and answer. Any thread; it calls back on the network thread.
    static void Send(HttpRequest request, TimeSpan timeout, std::function<void(HttpResponse)> done);
    static Task<HttpResponse> SendAsync(HttpRequest request, TimeSpan timeout);
};

}  // namespace tessary
