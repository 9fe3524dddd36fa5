#pragma once

#include <functional>
#include <stop_token>

#include "cloud/services/storage/storage_operation_queue.h"

namespace tessary {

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
    StorageOperation<> DeleteObjectAsync(StorageObjectId objectId, std::stop_token cancellation = {});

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
    StorageOperation<> Save(const StorageObjectId& objectId, const std::function<StorageObject()>& write,
                            std::stop_token cancellation);

    const CloudCredentialsPair credentials_;
    const StorageBatches batches_;
    StorageOperationQueue queue_;
    bool isDisposed_ = false;
    TaskOwner tasks_;
};

}  // namespace tessary
