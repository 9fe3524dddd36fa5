#include "core/host_resolver.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <sys/socket.h>

#include <cstring>
#include <memory>
#include <thread>

#include "foundation/main_thread.h"

namespace tessary {
namespace {

struct Answer {
    std::string failure;  ///< empty when the look-up itself went well
    std::optional<IPEndpoint> address;
};

Answer LookUp(const std::string& hostname) {
    addrinfo wanted{};
    wanted.ai_socktype = SOCK_DGRAM;
    addrinfo* found = nullptr;
    if (const int error = getaddrinfo(hostname.c_str(), nullptr, &wanted, &found)) return {gai_strerror(error), {}};
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, &freeaddrinfo);
    for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
        if (entry->ai_family != AF_INET) continue;
        IPEndpoint address;
        std::memcpy(address.address.data(), &reinterpret_cast<const sockaddr_in*>(entry->ai_addr)->sin_addr, 4);
        return {{}, address};
    }
    return {};
}

}  // namespace

void DomainNameResolver::Resolve(const std::string& hostname, std::stop_token cancellation, const Logger& logger,
                                 std::function<void(IPEndpoint)> onSuccess, std::function<void()> onFailure) {
    if (const auto literal = IPEndpoint::Parse(hostname, 0)) {
        if (onSuccess) onSuccess(*literal);
        return;
    }
    auto finish = [hostname, logger, onSuccess = std::move(onSuccess), onFailure](const Answer& answer) {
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
    // The system's call cannot be cancelled, so its thread owns all it needs and nothing waits for it.
    try {
        std::thread([hostname, cancellation = std::move(cancellation), finish = std::move(finish)]() mutable {
            const Answer answer = LookUp(hostname);
            // The callbacks move to the main thread whole: their last copy must not die here.
            MainThreadQueue::Instance().Post([answer, finish = std::move(finish)] { finish(answer); },
                                             std::move(cancellation));
        }).detach();
    } catch (...) {
        logger.Error(Error::CoreHostNameResolveResult, {{"hostname", hostname}, {"exception", CurrentException()}});
        if (onFailure) onFailure();
    }
}

}  // namespace tessary
