#pragma once

#include <memory>
#include <string>
#include <vector>

#include "cloud/core/credentials_pair.h"
#include "cloud/services/storage/storage_error.h"
#include "cloud/services/storage/storage_object.h"

namespace tessary {

/// The three requests that carry several objects at once. Each waits for its cooldown, and leaves only while the player
/// whom it names is logged in. One that was started runs to its end, also when this object has gone. The cloud storage
/// owns it.
class StorageBatches {
public:
    explicit StorageBatches(CloudCredentialsPair credentials) : credentials_(std::move(credentials)) {}

    /// The id of whoever is logged in; none when nobody is.
    using Player = std::optional<std::string>;
    Player CurrentPlayer() const;
    bool HasRequestsInProgress() const { return inProgress_.use_count() > 1; }

    /// Gives those that exist, and fails when none does.
    StorageOperation<std::vector<StorageObject>> LoadBatchAsync(const Player& player,
                                                                const StorageObjectIds& ids) const;
    StorageOperation<> SaveBatchAsync(const Player& player, const std::vector<StorageObject>& objects) const;
    StorageOperation<> DeleteBatchAsync(const Player& player, const StorageObjectIds& ids) const;

private:
    struct Kind;
    Task<std::string> Send(Kind kind, Player player, StorageObjectIds ids, std::string body) const;

    const CloudCredentialsPair credentials_;
    const std::shared_ptr<void> inProgress_ = std::make_shared<char>();  ///< each request holds a share
};

}  // namespace tessary
