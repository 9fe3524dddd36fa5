/*
 * Gathers storage operations in two lines, one for changes and one for loads, and sends them in
 * batches. Enqueue appends an entry and starts Process unless that line's loop is running; the
 * loop yields, drops cancelled entries and calls Flush. Flush takes what can go out together,
 * leaves the rest in the line and waits for the responses, so a change that was held back is sent
 * only after the earlier ones have ended. Callers get their outcome through the task source in
 * their entry, not from the loop.
 */
#include "cloud/services/storage/storage_operation_queue.h"

#include <map>
#include <set>

namespace tessary {
namespace {

/// If a batch has failed or was cancelled, does the same to the source and returns true.
template <class Batch, class Result>
bool PassOnFailure(const Batch& batch, const TaskSource<Result>& source) {
    // On false the source is still open, and the caller has to set its result.
    if (batch.IsCanceled()) source.SetCanceled();
    if (batch.HasFailed()) source.SetException(std::make_exception_ptr(batch.Error()->ToException()));
    return !batch.IsCompletedSuccessfully();
}

/// The changes to the items of one object.
struct ItemChanges {
    // Both lists follow the order of the queue. The steps run one after another on the same items,
    // so each sees the work of those before it.
    std::vector<StorageOperationQueue::ItemChange> steps;
    std::vector<TaskSource<>> sources;
};

/// Loads the objects, changes their items and saves them. An object that cannot be loaded is never replaced. The queue
/// may be destroyed during a wait, so all parameters are copies.
Task<> SendItemChanges(StorageBatches batches, StorageBatches::Player player,
                       std::map<StorageObjectId, ItemChanges> objects) {
    StorageObjectIds ids;
    for (const auto& [id, changes] : objects) ids.push_back(id);
    std::map<StorageObjectId, StorageObject> found;
    std::exception_ptr failure;
    try {
        const std::vector<StorageObject> answer = co_await batches.FindObjects(player, ids);
        for (const StorageObject& object : answer) found.emplace(object.ObjectId(), object);
    } catch (...) {
        // Kept and rethrown for each object below, so that every source receives the error and
        // nothing is saved.
        failure = std::current_exception();
    }

    std::vector<StorageObject> saves;
    std::vector<TaskSource<>> sources;
    for (const auto& [id, changes] : objects) {
        try {
            if (failure) std::rethrow_exception(failure);
            // Stays empty if the cloud has no such object. If Members or a step throws, all
            // sources of this object fail, but the other objects go on.
            std::optional<StorageMembers> before;
            if (found.contains(id)) before = found.at(id).Members();
            std::optional<StorageMembers> items = before;
            for (const auto& change : changes.steps) change(items);
            // Steps that leave the items equal, such as removing a missing member, cause no save,
            // yet their callers still succeed.
            if (items != before) saves.push_back(StorageObject::From(id, *items));
            sources.insert(sources.end(), changes.sources.begin(), changes.sources.end());
        } catch (...) {
            for (const TaskSource<>& source : changes.sources) source.SetException(std::current_exception());
        }
    }
    // All objects share one save. If it fails, the sources of unchanged objects fail too; if there
    // was nothing to save, all of them succeed at once.
    std::optional<StorageOperation<>> save;
    if (!saves.empty()) co_await save.emplace(batches.SaveBatchAsync(player, saves));
    for (const TaskSource<>& source : sources)
        if (!save || !PassOnFailure(*save, source)) source.SetResult();
}

/// The changes that are sent together. Their requests may arrive in any order, so an object has only one kind of them.
class ChangeFlush {
public:
    /// Returns false if the change has to wait. Then all later changes of its object wait too.
    bool TryTake(const StorageObjectId& id, std::optional<StorageObject>& saved,
                 StorageOperationQueue::ItemChange& itemChange, const TaskSource<>& source) {
        // An entry with neither an object nor an item change is a deletion.
        const Kind kind = saved ? Kind::Save : itemChange ? Kind::ItemChange : Kind::Deletion;
        // An existing kind is not overwritten by emplace, so the first change of an object decides
        // what this flush may take.
        const auto [taken, isNew] = kinds_.emplace(id, kind);
        if (taken->second != kind) {
            // No change has this kind, so nothing more is taken for the object. Of a save, a
            // deletion and a second save, only the first save goes out now. Nothing has been moved
            // yet, so the caller can put the entry back.
            taken->second = Kind::HeldBack;
            return false;
        }
        if (kind == Kind::ItemChange) {
            itemChanges[id].steps.push_back(std::move(itemChange));
            itemChanges[id].sources.push_back(source);
            return true;
        }
        (saved ? saveSources : deleteSources).push_back(source);
        if (!saved) {
            // A repeated deletion adds its source, but the id is sent once.
            if (isNew) deletions.push_back(id);
        } else if (isNew) {
            // The size before the push is the index of the new save.
            placeOfSave_[id] = saves.size();
            saves.push_back(std::move(*saved));
        } else {
            // A later save replaces the earlier one in place, so only the newest data is sent and
            // both callers share its outcome.
            saves[placeOfSave_[id]] = std::move(*saved);
        }
        return true;
    }

    std::vector<StorageObject> saves;
    StorageObjectIds deletions;
    std::map<StorageObjectId, ItemChanges> itemChanges;
    std::vector<TaskSource<>> saveSources, deleteSources;

private:
    enum class Kind : uint8_t { Save, ItemChange, Deletion, HeldBack };

    std::map<StorageObjectId, Kind> kinds_;
    std::map<StorageObjectId, size_t> placeOfSave_;
};

}  // namespace

Task<> StorageOperationQueue::EnqueueSaveOperation(StorageObject object, std::stop_token cancellation) {
    // Braces evaluate their elements from left to right, so the id is copied before the object is
    // moved.
    return Enqueue(changes_, {object.ObjectId(), batches_.CurrentPlayer(), std::move(cancellation), std::move(object)});
}

Task<> StorageOperationQueue::EnqueueDeleteOperation(StorageObjectId id, std::stop_token cancellation) {
    return Enqueue(changes_, {std::move(id), batches_.CurrentPlayer(), std::move(cancellation)});
}

Task<> StorageOperationQueue::EnqueueItemChange(StorageObjectId id, ItemChange change, std::stop_token cancellation) {
    return Enqueue(changes_,
                   {std::move(id), batches_.CurrentPlayer(), std::move(cancellation), std::nullopt, std::move(change)});
}

Task<StorageObject> StorageOperationQueue::EnqueueLoadOperation(StorageObjectId id, std::stop_token cancellation) {
    return Enqueue(queries_, {std::move(id), batches_.CurrentPlayer(), std::move(cancellation)});
}

void StorageOperationQueue::CancelAllQueuedOperations() {
    // The line is emptied before the sources are cancelled, so an operation queued meanwhile
    // cannot disturb this loop.
    for (const Change& change : std::exchange(changes_.entries, {})) change.source.SetCanceled();
    for (const Query& query : std::exchange(queries_.entries, {})) query.source.SetCanceled();
}

template <class Result>
Task<Result> StorageOperationQueue::Enqueue(Line<Result>& line, Entry<Result> entry) {
    const Task<Result> task = line.entries.emplace_back(std::move(entry)).source.GetTask();
    // A running loop finds the new entry by itself, since it goes on until the line is empty.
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
        // Flush reads the first entry, and the line may have been emptied by cancellation.
        if (!line.entries.empty()) co_await Flush(line.entries);
    }
    line.isProcessing = false;
}

Task<> StorageOperationQueue::Flush(std::vector<Change>& entries) {
    // A copy, because the entries are moved away below. The first entry sets the player and is
    // always taken, so each round makes progress. With entries of players A, B, A, both of A go
    // now and B waits.
    const StorageBatches::Player player = entries.front().player;
    ChangeFlush flush;
    for (Change& change : std::exchange(entries, {}))
        if (change.player != player || !flush.TryTake(change.id, change.saved, change.itemChange, change.source))
            entries.push_back(std::move(change));

    std::vector<StorageOperation<>> sent;
    if (!flush.deletions.empty())
        CompleteAll(sent.emplace_back(batches_.DeleteBatchAsync(player, flush.deletions)), flush.deleteSources);
    if (!flush.saves.empty())
        CompleteAll(sent.emplace_back(batches_.SaveBatchAsync(player, flush.saves)), flush.saveSources);
    if (!flush.itemChanges.empty()) co_await SendItemChanges(batches_, player, std::move(flush.itemChanges));
    // Both batches were started before this wait, and Process must not begin the next round until
    // they have ended.
    for (const StorageOperation<>& batch : sent) co_await batch;
}

Task<> StorageOperationQueue::Flush(std::vector<Query>& entries) {
    const StorageBatches::Player player = entries.front().player;
    std::vector<Query> taken;
    for (Query& query : std::exchange(entries, {}))
        (query.player == player ? taken : entries).push_back(std::move(query));

    StorageObjectIds ids;
    std::set<StorageObjectId> seen;
    // Queries for a, b, a request only a and b. All three stay in the taken list, and each gets an
    // answer.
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
                // Passed without a move, because a later query may ask for the same id.
                query.source.SetResult(found->second);
            } else {
                // The batch itself succeeded, so only the queries for the absent object fail.
                query.source.SetException(std::make_exception_ptr(StorageException::StorageObjectNotFound({query.id})));
            }
        }
    });
}

}  // namespace tessary
