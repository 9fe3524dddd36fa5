#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "foundation/tasks/task.h"

namespace tessary {

/// Checks whether a replication server on the developer's machine is running. The result is true if its API responds to
/// "/health" with 200. Nothing is logged. Main thread only.
struct ReplicationServerUtils {
    /// The timeout in seconds. 0 means five seconds.
    static inline int32_t Timeout = 0;

    static Task<bool> PingHttpServerAsync(std::string_view host, int32_t port);
    /// Calls back when the main-thread queue is drained.
    static void PingHttpServer(std::string_view host, int32_t port, std::function<void(bool)> onCompleted);
    /// Blocks until the response arrives or the timeout is over.
    static bool PingHttpServer(std::string_view host, int32_t port);
};

}  // namespace tessary
