#pragma once

#include <memory>

#include "cloud/core/credentials_pair.h"
#include "cloud/core/matchmaker_client.h"

namespace tessary {

/// The services that concern the player himself. The cloud service owns it.
class GameServices {
public:
    explicit GameServices(const CloudCredentialsPair& credentials);
    ~GameServices();

    AuthClient& AuthService() const { return *authClient_; }
    MatchmakerClient& MatchmakerService() { return matchmaker_; }

    void Dispose();
    Task<> DisposeAsync(bool waitForOngoingOperationsToFinish);

private:
    const std::shared_ptr<AuthClient> authClient_;
    MatchmakerClient matchmaker_;
};

}  // namespace tessary
