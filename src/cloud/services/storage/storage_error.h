#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "cloud/core/cloud_operation.h"
#include "cloud/core/request_exception.h"
#include "cloud/services/storage/storage_object_id.h"

/// The result and error types of cloud storage operations.
namespace tessary {

TESSARY_ENUM(StorageErrorType, int32_t, None = 0, NotLoggedIn, RequestException, InvalidObjectId, InvalidKey,
             InvalidValue, KeyNotFound, ObjectNotFound, NullArgument, EmptyArgument, CloudStorageHasBeenDisposed,
             SerializationFailed, DeserializationFailed)

class StorageException : public Exception {
public:
    StorageException(StorageErrorType errorType, std::string message, ExceptionRef inner = nullptr)
        : Exception(std::move(message), std::move(inner)), ErrorType(errorType) {}

    static StorageException NotLoggedIn(const StorageObjectIds& ids, std::string_view methodName);
    static StorageException StorageObjectNotFound(const StorageObjectIds& ids);
    /// Converts any failure of an operation on these objects. If it contains a StorageException, returns that.
    static StorageException From(const ExceptionRef& exception, const StorageObjectIds& ids);

    StorageErrorType ErrorType;
};

class StorageError : public TypedTessaryError<StorageErrorType> {
public:
    StorageError(StorageErrorType type, std::string message);
    StorageError(const tessary::RequestException& failure, const StorageObjectIds& ids);

    /// Creates the error of a failed operation. If a StorageException contains a failed request, the error describes
    /// the exception if the operation has a result, and otherwise the status of the request.
    static std::shared_ptr<StorageError> Create(const Exception& failure, bool hasResult);

    /// Returns null unless the error was created from a failed request.
    const tessary::RequestException* RequestException() const { return request_.get(); }
    StorageException ToException() const { return {Type(), ToString(), request_}; }

private:
    const std::shared_ptr<const tessary::RequestException> request_;
};

/// The result of a cloud storage call. Awaiting it never throws: it returns the operation, so check HasFailed, Error
/// and Result. Its text form names only the type of a loaded object, which keeps the player's data out of logs.
template <class T = void>
class StorageOperation : public CloudOperation<T, StorageError> {
public:
    StorageOperation(Task<T> task, std::stop_token cancellation = {})
        : CloudOperation<T, StorageError>(std::move(task), CreateError, std::move(cancellation), ResultText::TypeName) {
    }
    StorageOperation(const StorageException& failure) : StorageOperation(Fail(failure)) {}

private:
    static std::shared_ptr<StorageError> CreateError(const Exception& failure) {
        return StorageError::Create(failure, !std::is_void_v<T>);
    }
    static Task<T> Fail(const StorageException& failure) {
        const TaskSource<T> source;
        source.SetException(std::make_exception_ptr(failure));
        return source.GetTask();
    }
};

}  // namespace tessary
