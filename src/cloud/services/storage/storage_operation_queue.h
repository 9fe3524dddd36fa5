#pragma once

#include <optional>
#include <stop_token>
#include <vector>

#include "cloud/services/storage/storage_batches.h"

namespace tessary {

/// Collects the storage operations of a frame and sends one request for each kind; each caller gets its own result.
/// Saves and deletions of one object keep their order. Loads are sent separately and may overtake them. The cloud
/// storage owns the queue.
class StorageOperationQueue {
public:
    explicit StorageOperationQueue(const StorageBatches& batches) : batches_(batches) {}

    bool IsEmpty() const { return changes_.entries.empty() && queries_.entries.empty(); }

    // The work belongs to the player who is logged in now.
    Task<> EnqueueSaveOperation(StorageObject object, std::stop_token cancellation);
    Task<> EnqueueDeleteOperation(StorageObjectId id, std::stop_token cancellation);
    Task<StorageObject> EnqueueLoadOperation(StorageObjectId id, std::stop_token cancellation);

    /// What has been sent, or waits only for its cooldown, goes on.
    void CancelAllQueuedOperations();

private:
    template <class Result>
    struct Entry {
        StorageObjectId id;
        StorageBatches::Player player;
        std::stop_token cancellation;
        std::optional<StorageObject> saved;  ///< none in a deletion or a query
        TaskSource<Result> source;
    };
    using Change = Entry<void>;
    using Query = Entry<StorageObject>;

    /// What waits for one of the two loops.
    template <class Result>
    struct Line {
        std::vector<Entry<Result>> entries;
        bool isProcessing = false;
    };

    template <class Result>
    Task<Result> Enqueue(Line<Result>& line, Entry<Result> entry);
    template <class Result>
    Task<> Process(Line<Result>& line);
    // Each takes what can go together out of the entries, and ends when that is answered.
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
