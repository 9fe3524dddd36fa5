/*
 * Converts failures into the two forms that storage code uses: StorageException, which is thrown
 * inside tasks, and StorageError, which a finished operation shows to its caller. From wraps a
 * failure together with its cause, and Create later chooses whether the caller sees that
 * exception's own text or one based on the HTTP status. Both take the error type from the same
 * helper, so a 404 becomes ObjectNotFound on either path.
 */
#include "cloud/services/storage/storage_error.h"

#include "foundation/settings/documentation_links.h"

namespace tessary {
namespace {

// The list is empty when Create builds an error from a request, because it does not know the ids.
std::string NotFoundMessage(const StorageObjectIds& ids) {
    if (ids.empty()) return "No object with the provided ID was found.";
    if (ids.size() == 1) return Format("No object with the provided ID was found: {0}.", ids.front());
    return Format("No objects with the provided IDs were found:\n{0}.", Join(ids, "\n"));
}

StorageErrorType StorageErrorTypeOf(const RequestException& failure) {
    return failure.HttpStatusCode == StatusCodes::NotFound ? StorageErrorType::ObjectNotFound
                                                           : StorageErrorType::RequestException;
}

// A 404 replaces the request's message, 401, 403 and 500 put advice before it, and any other
// status keeps it alone.
std::string MessageByStatus(const RequestException& failure, const StorageObjectIds& ids) {
    switch (failure.HttpStatusCode) {
        case StatusCodes::Unauthorized:
            return "You are unauthorized to perform this operation. Please make sure you have logged in to tessary "
                   "Cloud in tessary Hub and have a project selected.\n" +
                   failure.Message();
        case 403:
            return Format(
                "You do not have permission to perform this operation. Please check that you have enabled the "
                "'Talvenmark' service in the Project Setting section of your tessary Cloud Dashboard at {0}.\n{1}",
                DocumentationLinks::Dashboard, failure.Message());
        case StatusCodes::NotFound:
            return NotFoundMessage(ids);
        case 500:
            return "Internal Server Error. Please try again later.\n" + failure.Message();
        default:
            return failure.Message();
    }
}

}  // namespace

StorageException StorageException::NotLoggedIn(const StorageObjectIds& ids, std::string_view methodName) {
    return {StorageErrorType::NotLoggedIn,
            Format("The user must be logged in to tessary Cloud before {0} can be used.\nStorage Object IDs: '{1}'",
                   methodName, Join(ids, ", "))};
}

// Carries a 404 request as its cause, so Create can treat it like a 404 from the server.
StorageException StorageException::StorageObjectNotFound(const StorageObjectIds& ids) {
    const std::string message = NotFoundMessage(ids);
    return {StorageErrorType::ObjectNotFound, message,
            std::make_shared<RequestException>(StatusCodes::NotFound, message)};
}

StorageException StorageException::From(const ExceptionRef& exception, const StorageObjectIds& ids) {
    // Must be tested first, because a StorageException may itself contain a RequestException, and
    // its type and message would be lost.
    if (const auto* own = TryExtract<StorageException>(exception.get())) return *own;
    const auto* request = TryExtract<RequestException>(exception.get());
    if (!request) return {StorageErrorType::None, exception->Message(), exception};
    const StorageErrorType type = StorageErrorTypeOf(*request);
    // Points to the request inside the exception, but shares ownership of the whole exception,
    // which keeps the request alive.
    return {type, type == StorageErrorType::ObjectNotFound ? NotFoundMessage(ids) : request->Message(),
            ExceptionRef(exception, request)};
}

StorageError::StorageError(StorageErrorType type, std::string message)
    : TypedTessaryError(type, std::move(message), Error::StorageOperationError) {}

// Keeps a copy of the failure, so RequestException() stays valid after the original is gone.
StorageError::StorageError(const tessary::RequestException& failure, const StorageObjectIds& ids)
    : TypedTessaryError(StorageErrorTypeOf(failure), MessageByStatus(failure, ids), Error::StorageOperationError),
      request_(std::make_shared<tessary::RequestException>(failure)) {}

std::shared_ptr<StorageError> StorageError::Create(const Exception& failure, bool hasResult) {
    const auto* own = TryExtract<StorageException>(&failure);
    const auto* request = TryExtract<tessary::RequestException>(&failure);
    // Take a 403 that From has wrapped. A save has no result, so its error gets the 403 advice and
    // keeps the request. A load has one, so its error gets the wrapped message and type, and
    // RequestException() returns null.
    if (request && !(own && hasResult)) return std::make_shared<StorageError>(*request, StorageObjectIds());
    if (own) return std::make_shared<StorageError>(own->ErrorType, own->Message());
    return std::make_shared<StorageError>(StorageErrorType::None, failure.Message());
}

}  // namespace tessary
