#pragma once

#include <functional>

#include "foundation/tasks/task.h"
#include "web/http_message.h"

namespace tessary {

/// Sends individual HTTP requests on the network thread. Every request produces exactly one response, whose status is 0
/// if the server did not answer. Redirects are not followed, because the headers carry session tokens.
struct HttpClient {
    static constexpr size_t MaxBodySize = 16 << 20;

    /// Sends the request. The timeout covers the host look-up, the connect and the response. Thread-safe. The callback
    /// runs on the network thread.
    static void Send(HttpRequest request, TimeSpan timeout, std::function<void(HttpResponse)> done);
    static Task<HttpResponse> SendAsync(HttpRequest request, TimeSpan timeout);
};

}  // namespace tessary
