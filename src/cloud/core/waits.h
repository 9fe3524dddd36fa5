#pragma once

#include <functional>
#include <memory>

#include "cloud/core/request_response.h"

/// A condition that an engine routine can wait for, polled once a frame. The waits in this file are handles: copies
/// share what they wait for.
namespace tessary {

class WaitForPredicate {
public:
    explicit WaitForPredicate(std::function<bool()> predicate) : predicate_(std::move(predicate)) {}
    bool IsDone() const { return !predicate_ || predicate_(); }

private:
    std::function<bool()> predicate_;
};

void LogMissingRequestAction();

/// Starts a call in its callback form and stores the response. A call that is dropped by a disposal ends as a failure.
template <class T>
class WaitForRequestResponse {
public:
    explicit WaitForRequestResponse(const std::function<void(RequestCallback<T>)>& start) {
        if (!start) {
            LogMissingRequestAction();
            return;
        }
        const auto isAwaited = std::make_shared<bool>(true);
        isAwaited_ = isAwaited;
        start([isAwaited, response = response_](const RequestResponse<T>& answer) {
            *response = answer;
            *isAwaited = false;
        });
    }

    bool IsDone() const {
        const auto isAwaited = isAwaited_.lock();
        return !isAwaited || !*isAwaited;
    }
    const RequestResponse<T>& Response() const { return *response_; }

private:
    std::weak_ptr<bool> isAwaited_;  ///< expires with the callback
    std::shared_ptr<RequestResponse<T>> response_ = std::make_shared<RequestResponse<T>>(
        RequestResponse<T>{RequestOutcome::Failure(OperationCanceledException("The request has no answer."))});
};

}  // namespace tessary
