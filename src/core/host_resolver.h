#pragma once

#include <functional>
#include <stop_token>
#include <string>

#include "foundation/log/log.h"
#include "wire/transports/ip_endpoint.h"

namespace tessary {

/// Resolves a host name to an address without blocking the main thread. Tests substitute their own resolver.
class IDomainNameResolver {
public:
    virtual ~IDomainNameResolver() = default;
    /// Calls exactly one of the callbacks on the main thread, or none once the token is stopped. If the host name is an
    /// address literal, calls onSuccess before returning. The resulting endpoint has port 0.
    virtual void Resolve(const std::string& hostname, std::stop_token cancellation, const Logger& logger,
                         std::function<void(IPEndpoint)> onSuccess, std::function<void()> onFailure) = 0;
};

/// Uses the system's resolver. Only the IPv4 addresses of a name are used.
class DomainNameResolver final : public IDomainNameResolver {
public:
    void Resolve(const std::string& hostname, std::stop_token cancellation, const Logger& logger,
                 std::function<void(IPEndpoint)> onSuccess, std::function<void()> onFailure) override;
};

}  // namespace tessary
