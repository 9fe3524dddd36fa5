/*
 * Builds the player's clients on one credentials pair and shuts down the key-value store and the
 * cloud storage.
 */
#include "cloud/game_services.h"

#include "cloud/services/kv_store.h"
#include "cloud/services/storage/cloud_storage.h"

namespace tessary {

GameServices::GameServices(const CloudCredentialsPair& credentials)
    : authClient_(credentials.authClient),
      matchmaker_(credentials),
      cloudStorage_(std::make_unique<tessary::CloudStorage>(credentials)),
      kvStore_(std::make_unique<KvStoreClient>(credentials)) {}

GameServices::~GameServices() = default;

void GameServices::Dispose() {
    kvStore_->Dispose();
    cloudStorage_->Dispose();
}

Task<> GameServices::DisposeAsync(bool waitForOngoingOperationsToFinish) {
    // The storage begins to shut down in both cases. When waiting, its task is passed to the
    // store, whose own disposal then follows it.
    const Task<> storage = cloudStorage_->DisposeAsync(waitForOngoingOperationsToFinish);
    if (waitForOngoingOperationsToFinish) return kvStore_->DisposeAfter(storage);
    kvStore_->Dispose();
    return storage;
}

}  // namespace tessary
