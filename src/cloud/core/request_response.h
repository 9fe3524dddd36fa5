#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "foundation/errors.h"
#include "foundation/tasks/main_thread.h"
#include "foundation/tasks/task.h"

/// The types that deliver a response to the caller, through a callback or as a task. Write an operation once, for a
/// Reply, and it serves both forms:
///     void Fetch(RequestCallback<Rooms> onFinished) { Send(std::move(onFinished)); }
///     Task<Rooms> FetchAsync() { return AsTask<Rooms>([&](Reply<Rooms> reply) { Send(std::move(reply)); }); }
namespace tessary {

TESSARY_ENUM(RequestStatus, int32_t, Fail = 0, Success = 1)

/// Whether a call succeeded and, if not, why.
struct RequestOutcome {
    RequestStatus Status = RequestStatus::Success;
    ExceptionRef Exception;
    std::exception_ptr thrown;  ///< the same failure, for rethrowing

    bool IsSuccess() const { return Status == RequestStatus::Success; }
    /// Returns the failure, or null if it has another type.
    template <class Kind>
    const Kind* FailureAs() const {
        return dynamic_cast<const Kind*>(Exception.get());
    }

    static RequestOutcome Failure(std::exception_ptr failure);
    template <std::derived_from<tessary::Exception> Kind>
    static RequestOutcome Failure(Kind failure) {
        return Failure(std::make_exception_ptr(std::move(failure)));
    }
};

template <class T>
struct RequestResponse : RequestOutcome {
    T Result{};

    /// Returns the same outcome, with a default result of this type.
    static RequestResponse GetRequestResponse(const RequestOutcome& response) { return {response}; }
};

template <class T>
using RequestCallback = std::function<void(const RequestResponse<T>& response)>;

/// The response of the request layer. The result is the body, which may be empty.
using TextResponse = RequestResponse<std::string>;
using TextCallback = RequestCallback<std::string>;

/// The receiver of a response. An empty callback drops the response; an exception from the callback is logged.
template <class T>
struct Reply {
    Reply(RequestCallback<T> to = nullptr, bool forTask = false) : callback(std::move(to)), isTask(forTask) {}

    void operator()(const RequestResponse<T>& response) const {
        if (callback) GuardedCall("Cloud", [&] { callback(response); });
    }
    /// Delivers a response that needs no request. It arrives when the main-thread queue is next drained, unless the
    /// token is stopped before. Otherwise a receiver that repeats the call at once would recurse without end.
    void AnswerInNextDrain(RequestResponse<T> response, std::stop_token cancellation = {}) const {
        MainThreadQueue::Instance().Post([reply = *this, response = std::move(response)] { reply(response); },
                                         std::move(cancellation));
    }

    RequestCallback<T> callback;
    bool isTask;  ///< whether a task waits for it; log messages name the two forms differently
};

/// Returns the task of a call that start(Reply<T>) begins. It fails if the call fails or start throws, and is cancelled
/// if the reply is destroyed unused, for example by a disposal. For a task without a result, also pass void.
template <class T, class TaskResult = T, class Start>
Task<TaskResult> AsTask(Start&& start) {
    struct Pending : TaskSource<TaskResult> {
        ~Pending() { this->SetCanceled(); }
    };
    const auto pending = std::make_shared<Pending>();
    const auto complete = [pending](const RequestResponse<T>& response) {
        if (!response.IsSuccess()) {
            pending->SetException(response.thrown);
        } else if constexpr (std::is_void_v<TaskResult>) {
            pending->SetResult();
        } else {
            pending->SetResult(response.Result);
        }
    };
    try {
        start(Reply<T>(complete, /*forTask*/ true));
    } catch (...) {
        pending->SetException(std::current_exception());
    }
    return pending->GetTask();
}

}  // namespace tessary
