/*
 * Checks each storage call and passes it to queue_, which carries it out. Whole objects are
 * loaded, saved or deleted as they are, while saving or deleting single items queues a function
 * that edits the stored members. Load reports a failure through its task, and Save and DeleteAsync
 * return it as a failed operation. Once Dispose has set isDisposed_, all three refuse new work.
 */
#include "cloud/services/storage/cloud_storage.h"

#include <algorithm>

namespace tessary {
namespace {

StorageException StorageDisposed(std::string_view method) {
    return {StorageErrorType::CloudStorageHasBeenDisposed,
            Format("CloudStorage.{0} was called after the CloudStorage object has already been disposed.", method)};
}

/// Fails only after all tasks have ended.
Task<> WaitForAll(std::vector<Task<>> tasks) {
    // Each task is awaited even if an earlier one failed. If several fail, the last failure is the
    // one that is rethrown.
    std::exception_ptr failure;
    for (const Task<>& task : tasks) {
        try {
            co_await task;
        } catch (...) {
            failure = std::current_exception();
        }
    }
    if (failure) std::rethrow_exception(failure);
}

}  // namespace

// Members are built in the order of their declaration, so batches_ exists before queue_ receives
// it.
CloudStorage::CloudStorage(const CloudCredentialsPair& credentials)
    : credentials_(credentials), batches_(credentials), queue_(batches_) {}

CloudStorage::~CloudStorage() { Dispose(); }

Task<StorageObject> CloudStorage::Load(StorageObjectId objectId, std::stop_token cancellation) {
    if (isDisposed_) throw StorageDisposed("LoadObjectAsync");
    co_return co_await queue_.EnqueueLoadOperation(std::move(objectId), std::move(cancellation));
}

Task<StorageObject> CloudStorage::LoadItems(StorageObjectId objectId, std::vector<Key> keys,
                                            std::stop_token cancellation) {
    const StorageObject object = co_await Load(std::move(objectId), std::move(cancellation));
    StorageMembers items = object.Members();
    // Keys that the object lacks are ignored: keys "a" and "c" on an object with "a" and "b" give
    // only "a".
    std::erase_if(items, [&](const auto& item) { return std::ranges::count(keys, Key(item.first)) == 0; });
    co_return StorageObject::From(object.ObjectId(), items);
}

StorageOperation<> CloudStorage::Save(const StorageObjectId& objectId, const std::function<StorageObject()>& write,
                                      std::stop_token cancellation, bool onlyItems) {
    // write serialises the caller's object here, so its exceptions too become a failed operation.
    try {
        StorageObject object = write();
        if (object.Object().text == "null")
            return StorageException(StorageErrorType::NullArgument,
                                    "CloudStorage.SaveObjectAsync was called with a null object.");
        if (isDisposed_) return StorageDisposed("SaveObjectAsync");
        if (!onlyItems) return queue_.EnqueueSaveOperation(std::move(object), std::move(cancellation));
        // Merges into what is stored: {a: 1, b: 2} with the items {b: 3} becomes {a: 1, b: 3}. The
        // lambda owns a copy of the items, because it may run after this method has returned.
        const auto change = [items = object.Members()](std::optional<StorageMembers>& stored) {
            if (!stored) stored.emplace();
            for (const auto& [key, value] : items) stored->insert_or_assign(key, value);
        };
        return queue_.EnqueueItemChange(objectId, change, std::move(cancellation));
    } catch (...) {
        return StorageException::From(CurrentException(), {objectId});
    }
}

StorageOperation<> CloudStorage::DeleteAsync(std::vector<StorageObjectDeletion> deletions,
                                             std::stop_token cancellation) {
    if (deletions.empty())
        return StorageException(StorageErrorType::EmptyArgument,
                                "CloudStorage.DeleteAsync was called with an empty deletions argument. Please make "
                                "sure to provide one or more queries when calling this method.");
    if (isDisposed_) return StorageDisposed("DeleteAsync");
    std::vector<Task<>> tasks;
    for (StorageObjectDeletion& deletion : deletions) {
        // No filter means the whole object. An empty filter names no items, so it queues nothing
        // and counts as success.
        if (!deletion.Filter) {
            tasks.push_back(queue_.EnqueueDeleteOperation(std::move(deletion.ObjectId), cancellation));
        } else if (!deletion.Filter->empty()) {
            const auto change = [keys = std::move(*deletion.Filter)](std::optional<StorageMembers>& stored) {
                // If there is no object, stored stays empty, so the deletion does not create one.
                for (const Key& key : keys)
                    if (stored) stored->erase(key.Content);
            };
            tasks.push_back(queue_.EnqueueItemChange(std::move(deletion.ObjectId), change, cancellation));
        }
    }
    return WaitForAll(std::move(tasks));
}

// The destructor calls this again after an explicit call, so it must stay repeatable.
void CloudStorage::Dispose() {
    queue_.CancelAllQueuedOperations();
    isDisposed_ = true;
}

Task<> CloudStorage::DisposeAsync(bool waitForOngoingOperationsToFinish) {
    co_await OwnedBy(tasks_);
    // The game may see a result two frames late, and then start the next operation.
    int32_t idleFrames = 0;
    // Ends after two idle checks in a row. From idle, the count goes 0, 1, 2 with a Yield after
    // each step; an operation seen in between sets it back to 0.
    while (waitForOngoingOperationsToFinish && !isDisposed_ && (IsBusy() || idleFrames < 2)) {
        idleFrames = IsBusy() ? 0 : idleFrames + 1;
        co_await Yield();
    }
    Dispose();
}

}  // namespace tessary
