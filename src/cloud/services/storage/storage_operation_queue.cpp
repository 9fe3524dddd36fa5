#include "cloud/services/storage/storage_operation_queue.h"

#include <map>
#include <set>

namespace tessary {
namespace {

/// If a batch has failed or was cancelled, does the same to the source and returns true.
template <class Batch, class Result>
bool PassOnFailure(const Batch& batch, const TaskSource<Result>& source) {
    if (batch.IsCanceled()) source.SetCanceled();
    if (batch.HasFailed()) source.SetException(std::make_exception_ptr(batch.Error()->ToException()));
    return !batch.IsCompletedSuccessfully();
}

/// The saves and deletions that are sent together. Their two requests may arrive in any order, so an object is in at
/// most one of them.
class ChangeFlush {
public:
    /// Returns false if the change has to wait. Then all later changes of its object wait too.
    bool TryTake(const StorageObjectId& id, std::optional<StorageObject>& saved, const TaskSource<>& source) {
        if (heldBack_.contains(id) || (saved ? deleted_.contains(id) : placeOfSave_.contains(id))) {
            heldBack_.insert(id);
            return false;
        }
        (saved ? saveSources : deleteSources).push_back(source);
        if (!saved) {
            if (deleted_.insert(id).second) deletions.push_back(id);
        } else if (const auto [place, isNew] = placeOfSave_.emplace(id, saves.size()); isNew) {
            saves.push_back(std::move(*saved));
        } else {
            saves[place->second] = std::move(*saved);
        }
        return true;
    }

    std::vector<StorageObject> saves;
    StorageObjectIds deletions;
    std::vector<TaskSource<>> saveSources, deleteSources;

private:
    std::map<StorageObjectId, size_t> placeOfSave_;
    std::set<StorageObjectId> deleted_, heldBack_;
};

}  // namespace

Task<> StorageOperationQueue::EnqueueSaveOperation(StorageObject object, std::stop_token cancellation) {
    return Enqueue(changes_, {object.ObjectId(), batches_.CurrentPlayer(), std::move(cancellation), std::move(object)});
}

Task<> StorageOperationQueue::EnqueueDeleteOperation(StorageObjectId id, std::stop_token cancellation) {
    return Enqueue(changes_, {std::move(id), batches_.CurrentPlayer(), std::move(cancellation)});
}

Task<StorageObject> StorageOperationQueue::EnqueueLoadOperation(StorageObjectId id, std::stop_token cancellation) {
    return Enqueue(queries_, {std::move(id), batches_.CurrentPlayer(), std::move(cancellation)});
}

void StorageOperationQueue::CancelAllQueuedOperations() {
    for (const Change& change : std::exchange(changes_.entries, {})) change.source.SetCanceled();
    for (const Query& query : std::exchange(queries_.entries, {})) query.source.SetCanceled();
}

template <class Result>
Task<Result> StorageOperationQueue::Enqueue(Line<Result>& line, Entry<Result> entry) {
    const Task<Result> task = line.entries.emplace_back(std::move(entry)).source.GetTask();
    if (!line.isProcessing) (void)Process(line);
    return task;
}

template <class Result>
Task<> StorageOperationQueue::Process(Line<Result>& line) {
    co_await OwnedBy(loops_);
    line.isProcessing = true;
    while (!line.entries.empty()) {
        co_await Yield();  // so that the rest of this frame's operations are included
        std::erase_if(line.entries, [](const Entry<Result>& entry) {
            return entry.cancellation.stop_requested() && entry.source.SetCanceled();
        });
        if (!line.entries.empty()) co_await Flush(line.entries);
    }
    line.isProcessing = false;
}

Task<> StorageOperationQueue::Flush(std::vector<Change>& entries) {
    const StorageBatches::Player player = entries.front().player;
    ChangeFlush flush;
    for (Change& change : std::exchange(entries, {}))
        if (change.player != player || !flush.TryTake(change.id, change.saved, change.source))
            entries.push_back(std::move(change));

    std::vector<StorageOperation<>> sent;
    if (!flush.deletions.empty())
        CompleteAll(sent.emplace_back(batches_.DeleteBatchAsync(player, flush.deletions)), flush.deleteSources);
    if (!flush.saves.empty())
        CompleteAll(sent.emplace_back(batches_.SaveBatchAsync(player, flush.saves)), flush.saveSources);
    for (const StorageOperation<>& batch : sent) co_await batch;
}

Task<> StorageOperationQueue::Flush(std::vector<Query>& entries) {
    const StorageBatches::Player player = entries.front().player;
    std::vector<Query> taken;
    for (Query& query : std::exchange(entries, {}))
        (query.player == player ? taken : entries).push_back(std::move(query));

    StorageObjectIds ids;
    std::set<StorageObjectId> seen;
    for (const Query& query : taken)
        if (seen.insert(query.id).second) ids.push_back(query.id);
    const auto batch = batches_.LoadBatchAsync(player, ids);
    CompleteAll(batch, std::move(taken));
    co_await batch;
}

void StorageOperationQueue::CompleteAll(const StorageOperation<>& batch, std::vector<TaskSource<>> sources) {
    batch.ContinueWith([sources = std::move(sources)](const auto& ended) {
        for (const TaskSource<>& source : sources)
            if (!PassOnFailure(ended, source)) source.SetResult();
    });
}

void StorageOperationQueue::CompleteAll(const StorageOperation<std::vector<StorageObject>>& batch,
                                        std::vector<Query> queries) {
    batch.ContinueWith([queries = std::move(queries)](const auto& ended) {
        std::map<StorageObjectId, StorageObject> loaded;
        for (const StorageObject& object : ended.Result()) loaded.emplace(object.ObjectId(), object);
        for (const Query& query : queries) {
            if (query.cancellation.stop_requested()) query.source.SetCanceled();
            if (PassOnFailure(ended, query.source)) continue;
            if (const auto found = loaded.find(query.id); found != loaded.end()) {
                query.source.SetResult(found->second);
            } else {
                query.source.SetException(std::make_exception_ptr(StorageException::StorageObjectNotFound({query.id})));
            }
        }
    });
}

}  // namespace tessary
