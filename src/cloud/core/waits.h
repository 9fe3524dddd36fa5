#pragma once

#include <functional>
#include <memory>

#include "cloud/core/request_response.h"

/// What a routine of the engine can wait for, frame by frame. They are handles: copies share what they wait for.
namespace tessary {

class WaitForPredicate {
public:
    explicit WaitForPredicate(std::function<bool()> predicate) : predicate_(std::move(predicate)) {}
    bool IsDone() const { return !predicate_ || predicate_(); }

private:
    std::function<bool()> predicate_;
};

void LogMissingRequestAction();

/// Begins a call in its callback form, and holds the response. A call that a disposal drops ends as a failure.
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
    std::weak_ptr<bool> isAwaited_;  ///< goes with the callback
    std::shared_ptr<RequestResponse<T>> response_ = std::make_shared<RequestResponse<T>>(
        RequestResponse<T>{RequestOutcome::Failure(OperationCanceledException("The request has no answer."))});
};

}  // namespace tessary
