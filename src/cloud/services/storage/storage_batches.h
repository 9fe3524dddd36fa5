#pragma once

#include <memory>
#include <string>
#include <vector>

#include "cloud/core/credentials_pair.h"
#include "cloud/services/storage/storage_error.h"
#include "cloud/services/storage/storage_object.h"

namespace tessary {

/// Sends the batch requests that load, save or delete several objects at once. Each waits for its cooldown, and is sent
/// only while the given player is logged in. A request that has started runs to completion, even if this object is
/// destroyed. The cloud storage owns it.
class StorageBatches {
public:
    explicit StorageBatches(CloudCredentialsPair credentials) : credentials_(std::move(credentials)) {}

    /// The id of the logged-in player; none while logged out.
    using Player = std::optional<std::string>;
    Player CurrentPlayer() const;
    bool HasRequestsInProgress() const { return inProgress_.use_count() > 1; }

    /// Returns the objects that exist. Unlike the error ObjectNotFound, which any proxy can cause by a status 404, an
    /// empty result means that the cloud has none of them.
    Task<std::vector<StorageObject>> FindObjects(const Player& player, const StorageObjectIds& ids) const;
    /// Returns the objects that exist, and fails if none does.
    StorageOperation<std::vector<StorageObject>> LoadBatchAsync(const Player& player,
                                                                const StorageObjectIds& ids) const;
    StorageOperation<> SaveBatchAsync(const Player& player, const std::vector<StorageObject>& objects) const;
    StorageOperation<> DeleteBatchAsync(const Player& player, const StorageObjectIds& ids) const;

private:
    struct Kind;
    Task<std::string> Send(Kind kind, Player player, StorageObjectIds ids, std::string body) const;

    const CloudCredentialsPair credentials_;
    const std::shared_ptr<void> inProgress_ = std::make_shared<char>();  ///< each request in progress has a reference
};

}  // namespace tessary
