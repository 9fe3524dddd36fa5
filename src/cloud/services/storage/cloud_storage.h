#pragma once

#include <functional>
#include <stop_token>

#include "cloud/services/storage/storage_operation_queue.h"

namespace tessary {

/// What to delete: a whole object, or only its items with these keys.
struct StorageObjectDeletion {
    StorageObjectDeletion(StorageObjectId objectId) : ObjectId(std::move(objectId)) {}
    StorageObjectDeletion(StorageObjectId objectId, std::vector<Key> keys)
        : ObjectId(std::move(objectId)), Filter(std::move(keys)) {}

    StorageObjectId ObjectId;
    std::optional<std::vector<Key>> Filter;
};

/// Stores objects in the cloud for the logged-in player; any type with a JSON form will do. An operation belongs to the
/// player who was logged in when it started, and never throws. Wait for a save before you load the same object.
/// GameServices owns it. Main thread only.
///     const auto load = co_await storage.LoadObjectAsync<Progress>({"slot", 1});
///     // After any other error there may be stored progress, which the next save would overwrite.
///     if (load.HasFailed() && *load.Error() != StorageErrorType::ObjectNotFound) load.Error()->Throw();
///     Progress progress = load.Result();  // a new one if nothing is stored
///     ...
///     co_await storage.SaveObjectAsync({"slot", 1}, progress);
class CloudStorage {
public:
    explicit CloudStorage(const CloudCredentialsPair& credentials);
    ~CloudStorage();  ///< calls Dispose

    bool IsReady() const { return credentials_.IsLoggedIn(); }
    bool IsBusy() const { return batches_.HasRequestsInProgress() || !queue_.IsEmpty(); }

    template <class T>
    StorageOperation<T> LoadObjectAsync(StorageObjectId objectId, std::stop_token cancellation = {}) {
        return Convert<T>(Load(std::move(objectId), std::move(cancellation)));
    }
    /// Serialises the object before it returns. A stopped token cancels a save or deletion only while it is queued.
    template <class T>
    StorageOperation<> SaveObjectAsync(const StorageObjectId& objectId, const T& object,
                                       std::stop_token cancellation = {}) {
        return Save(
            objectId, [&] { return StorageObject::From(objectId, object); }, std::move(cancellation));
    }
    StorageOperation<> DeleteObjectAsync(StorageObjectId objectId, std::stop_token cancellation = {}) {
        return DeleteAsync({std::move(objectId)}, std::move(cancellation));
    }

    // Items are the members of a stored record or map. A list has none.

    /// Loads only the items with these keys, as a record or a map.
    template <class T>
    StorageOperation<T> LoadItemsAsync(StorageObjectId objectId, std::vector<Key> keys,
                                       std::stop_token cancellation = {}) {
        return Convert<T>(LoadItems(std::move(objectId), std::move(keys), std::move(cancellation)));
    }
    /// Saves the members of this record or map, and keeps all other items. Creates the object if there is none. Do not
    /// use JsonOptions::omitEmpty for these members, because one that is omitted keeps its stored value.
    template <class T>
    StorageOperation<> SaveItemsAsync(const StorageObjectId& objectId, const T& items,
                                      std::stop_token cancellation = {}) {
        return Save(
            objectId, [&] { return StorageObject::From(objectId, items); }, std::move(cancellation),
            /*onlyItems*/ true);
    }
    /// Succeeds also if there are no such items.
    StorageOperation<> DeleteItemsAsync(StorageObjectId objectId, std::vector<Key> keys,
                                        std::stop_token cancellation = {}) {
        return DeleteAsync({{std::move(objectId), std::move(keys)}}, std::move(cancellation));
    }
    /// Does several deletions, and fails if one of them does.
    StorageOperation<> DeleteAsync(std::vector<StorageObjectDeletion> deletions, std::stop_token cancellation = {});

    /// Cancels the queued operations. Requests that have started continue.
    void Dispose();
    /// While this waits, new operations are still accepted.
    Task<> DisposeAsync(bool waitForOngoingOperationsToFinish);

private:
    template <class T>
    static Task<T> Convert(Task<StorageObject> load) {
        const StorageObject object = co_await load;
        co_return object.To<T>();
    }
    Task<StorageObject> Load(StorageObjectId objectId, std::stop_token cancellation);
    Task<StorageObject> LoadItems(StorageObjectId objectId, std::vector<Key> keys, std::stop_token cancellation);
    StorageOperation<> Save(const StorageObjectId& objectId, const std::function<StorageObject()>& write,
                            std::stop_token cancellation, bool onlyItems = false);

    const CloudCredentialsPair credentials_;
    const StorageBatches batches_;
    StorageOperationQueue queue_;
    bool isDisposed_ = false;
    TaskOwner tasks_;
};

}  // namespace tessary
