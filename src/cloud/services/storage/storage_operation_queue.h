#pragma once

#include <functional>
#include <optional>
#include <stop_token>
#include <vector>

#include "cloud/services/storage/storage_batches.h"

namespace tessary {

/// Collects the storage operations of a frame and sends one request for each kind; each caller gets its own result.
/// Saves, deletions and item changes of one object keep their order. Loads are sent separately and may overtake them.
/// The cloud storage owns the queue.
class StorageOperationQueue {
public:
    explicit StorageOperationQueue(const StorageBatches& batches) : batches_(batches) {}

    /// Changes the items of a stored object, or of none. It can create an object, but not delete it.
    using ItemChange = std::function<void(std::optional<StorageMembers>& items)>;

    bool IsEmpty() const { return changes_.entries.empty() && queries_.entries.empty(); }

    // The operation belongs to the player who is logged in now.
    Task<> EnqueueSaveOperation(StorageObject object, std::stop_token cancellation);
    Task<> EnqueueDeleteOperation(StorageObjectId id, std::stop_token cancellation);
    /// Loads the object, changes its items and saves it, because the cloud stores only whole objects.
    Task<> EnqueueItemChange(StorageObjectId id, ItemChange change, std::stop_token cancellation);
    Task<StorageObject> EnqueueLoadOperation(StorageObjectId id, std::stop_token cancellation);

    /// Operations continue if they have been sent or wait only for their cooldown.
    void CancelAllQueuedOperations();

private:
    template <class Result>
    struct Entry {
        StorageObjectId id;
        StorageBatches::Player player;
        std::stop_token cancellation;
        std::optional<StorageObject> saved;  ///< only for the save of a whole object
        ItemChange itemChange;               ///< only for a change of items
        TaskSource<Result> source;
    };
    using Change = Entry<void>;
    using Query = Entry<StorageObject>;

    /// The operations that wait for one of the two loops.
    template <class Result>
    struct Line {
        std::vector<Entry<Result>> entries;
        bool isProcessing = false;
    };

    template <class Result>
    Task<Result> Enqueue(Line<Result>& line, Entry<Result> entry);
    template <class Result>
    Task<> Process(Line<Result>& line);
    // Each removes the entries that can be sent together, and completes when their responses have arrived.
    Task<> Flush(std::vector<Change>& entries);
    Task<> Flush(std::vector<Query>& entries);
    static void CompleteAll(const StorageOperation<>& batch, std::vector<TaskSource<>> sources);
    static void CompleteAll(const StorageOperation<std::vector<StorageObject>>& batch, std::vector<Query> queries);

    const StorageBatches& batches_;
    Line<void> changes_;
    Line<StorageObject> queries_;
    TaskOwner loops_;
};

}  // namespace tessary
