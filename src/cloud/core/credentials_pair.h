#pragma once

#include <memory>
#include <string>

#include "cloud/core/auth_client.h"
#include "cloud/core/request_factory.h"

namespace tessary {

/// The request layer and the auth client that all services of a client use, so that they share one socket, throttle and
/// session. Copies refer to the same two objects. The creator of the pair must dispose it.
struct CloudCredentialsPair {
    std::shared_ptr<AuthClient> authClient;
    std::shared_ptr<RequestFactory> requestFactory;

    bool IsLoggedIn() const { return requestFactory->IsReady() && authClient->LoggedIn(); }
    /// Sends the request with the token of the current session. Every service sends this way. A response that arrives
    /// after another player has logged in becomes a failure, so that it does not reach that player.
    void SendRequest(CloudRequest request, Reply<std::string> reply) const;
    Task<std::string> SendRequestAsync(CloudRequest request) const;
    /// Never blocks, so that asynchronous disposals can use it too.
    void Dispose() const;
    bool operator==(const CloudCredentialsPair&) const = default;
};

/// Creates credentials pairs. Main thread only.
struct CloudCredentialsFactory {
    static CloudCredentialsPair ForClient(const RuntimeSettings& settings, std::string uniqueId = {},
                                          bool autoLoginAsGuest = false);
    /// While simulators share their credentials, this returns the one pair of the process. Do not dispose that pair.
    static CloudCredentialsPair ForSimulator(const RuntimeSettings& settings);
    /// Disposes and forgets the shared pair, for tests.
    static void Reset();
};

}  // namespace tessary
