#pragma once

#include <memory>

#include "cloud/core/credentials_pair.h"
#include "cloud/core/matchmaker_client.h"

namespace tessary {

class CloudStorage;
class KvStoreClient;

/// The player's own services: login, matchmaking, cloud storage and the key-value store. The cloud service owns it.
class GameServices {
public:
    explicit GameServices(const CloudCredentialsPair& credentials);
    ~GameServices();

    AuthClient& AuthService() const { return *authClient_; }
    MatchmakerClient& MatchmakerService() { return matchmaker_; }
    tessary::CloudStorage& CloudStorage() const { return *cloudStorage_; }
    KvStoreClient& KvStoreService() const { return *kvStore_; }

    void Dispose();
    /// Can wait for the cloud storage and then send the last changes to the key-value store.
    Task<> DisposeAsync(bool waitForOngoingOperationsToFinish);

private:
    const std::shared_ptr<AuthClient> authClient_;
    MatchmakerClient matchmaker_;
    const std::unique_ptr<tessary::CloudStorage> cloudStorage_;
    const std::unique_ptr<KvStoreClient> kvStore_;
};

}  // namespace tessary
