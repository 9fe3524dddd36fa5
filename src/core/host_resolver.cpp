#include "core/host_resolver.h"

#include <thread>

#include "foundation/tasks/main_thread.h"

namespace tessary {
void DomainNameResolver::Resolve(const std::string& hostname, std::stop_token cancellation, const Logger& logger,
                                 std::function<void(IPEndpoint)> onSuccess, std::function<void()> onFailure) {
    if (const auto literal = IPEndpoint::Parse(hostname, 0)) {
        if (onSuccess) onSuccess(*literal);
        return;
    }
    auto finish = [hostname, logger, onSuccess = std::move(onSuccess), onFailure](const HostLookup& answer) {
        if (answer.address) {
            if (onSuccess) onSuccess(*answer.address);
            return;
        }
        if (answer.failure.empty()) {
            logger.Error(Error::CoreHostNameResolveIPV4, {{"hostname", hostname}});
        } else {
            logger.Error(Error::CoreHostNameResolveInnerTask, {{"hostname", hostname}, {"exception", answer.failure}});
        }
        if (onFailure) onFailure();
    };
    // The system's call cannot be cancelled, so its thread owns everything that it uses, and no thread waits for it.
    try {
        std::thread([hostname, cancellation = std::move(cancellation), finish = std::move(finish)]() mutable {
            const HostLookup answer = LookUpHost(hostname);
            // The callbacks are moved to the main thread, because their last copy must not be destroyed on this one.
            MainThreadQueue::Instance().Post([answer, finish = std::move(finish)] { finish(answer); },
                                             std::move(cancellation));
        }).detach();
    } catch (...) {
        logger.Error(Error::CoreHostNameResolveResult, {{"hostname", hostname}, {"exception", CurrentException()}});
        if (onFailure) onFailure();
    }
}

}  // namespace tessary
