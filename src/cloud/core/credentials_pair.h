#pragma once

#include <memory>
#include <string>

#include "cloud/core/auth_client.h"
#include "cloud/core/request_factory.h"

namespace tessary {

/// The one request layer and the one auth client on which all services of a client stand: they share its socket,
/// throttle and session. Copies name the same two. Whoever made the pair disposes it.
struct CloudCredentialsPair {
    std::shared_ptr<AuthClient> authClient;
    std::shared_ptr<RequestFactory> requestFactory;

    bool IsLoggedIn() const { return requestFactory->IsReady() && authClient->LoggedIn(); }
    /// Sends the request with the token of the current session. Every service sends this way.
    void SendRequest(CloudRequest request, Reply<std::string> reply) const;
    Task<std::string> SendRequestAsync(CloudRequest request) const;
    /// Nothing in it waits, so this serves an asynchronous disposal too.
    void Dispose() const;
    bool operator==(const CloudCredentialsPair&) const = default;
};

/// Main thread only.
struct CloudCredentialsFactory {
    static CloudCredentialsPair ForClient(const RuntimeSettings& settings, std::string uniqueId = {},
                                          bool autoLoginAsGuest = false);
    /// While simulators share their credentials this is the one pair of the process, which nobody disposes.
    static CloudCredentialsPair ForSimulator(const RuntimeSettings& settings);
    /// Disposes and forgets that pair, for tests.
    static void Reset();
};

}  // namespace tessary
