#include "cloud/services/storage/cloud_storage.h"

namespace tessary {
namespace {

StorageException StorageDisposed(std::string_view method) {
    return {StorageErrorType::CloudStorageHasBeenDisposed,
            Format("CloudStorage.{0} was called after the CloudStorage object has already been disposed.", method)};
}

}  // namespace

CloudStorage::CloudStorage(const CloudCredentialsPair& credentials)
    : credentials_(credentials), batches_(credentials), queue_(batches_) {}

CloudStorage::~CloudStorage() { Dispose(); }

Task<StorageObject> CloudStorage::Load(StorageObjectId objectId, std::stop_token cancellation) {
    if (isDisposed_) throw StorageDisposed("LoadObjectAsync");
    co_return co_await queue_.EnqueueLoadOperation(std::move(objectId), std::move(cancellation));
}

StorageOperation<> CloudStorage::Save(const StorageObjectId& objectId, const std::function<StorageObject()>& write,
                                      std::stop_token cancellation) {
    try {
        StorageObject object = write();
        if (object.Object().text == "null")
            return StorageException(StorageErrorType::NullArgument,
                                    "CloudStorage.SaveObjectAsync was called with a null object.");
        if (isDisposed_) return StorageDisposed("SaveObjectAsync");
        return queue_.EnqueueSaveOperation(std::move(object), std::move(cancellation));
    } catch (...) {
        return StorageException::From(CurrentException(), {objectId});
    }
}

StorageOperation<> CloudStorage::DeleteObjectAsync(StorageObjectId objectId, std::stop_token cancellation) {
    if (isDisposed_) return StorageDisposed("DeleteAsync");
    return queue_.EnqueueDeleteOperation(std::move(objectId), std::move(cancellation));
}

void CloudStorage::Dispose() {
    queue_.CancelAllQueuedOperations();
    isDisposed_ = true;
}

Task<> CloudStorage::DisposeAsync(bool waitForOngoingOperationsToFinish) {
    co_await OwnedBy(tasks_);
    while (waitForOngoingOperationsToFinish && !isDisposed_ && IsBusy()) co_await Yield();
    Dispose();
}

}  // namespace tessary
