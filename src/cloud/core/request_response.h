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
    std::exception_ptr thrown;  ///< the same failure, in the form that can be thrown again

    bool IsSuccess() const { return Status == RequestStatus::Success; }
    /// The failure, when it is of that kind.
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

    /// The same outcome, with the default result of this type.
    static RequestResponse GetRequestResponse(const RequestOutcome& response) { return {response}; }
};

template <class T>
using RequestCallback = std::function<void(const RequestResponse<T>& response)>;

/// What the request layer itself answers: the body, which is empty when there is none.
using TextResponse = RequestResponse<std::string>;
using TextCallback = RequestCallback<std::string>;

/// The receiver of a response. An empty callback drops the response; an exception from the callback is logged.
template <class T>
struct Reply {
    Reply(RequestCallback<T> to = nullptr, bool forTask = false) : callback(std::move(to)), isTask(forTask) {}

    void operator()(const RequestResponse<T>& response) const {
        if (callback) GuardedCall("Cloud", [&] { callback(response); });
    }
    /// For a response that needs no request: it comes with the next drain, unless the token is stopped before. The
    /// receiver may repeat the call at once, which would otherwise nest without end.
    void AnswerInNextDrain(RequestResponse<T> response, std::stop_token cancellation = {}) const {
        MainThreadQueue::Instance().Post([reply = *this, response = std::move(response)] { reply(response); },
                                         std::move(cancellation));
    }

    RequestCallback<T> callback;
    bool isTask;  ///< the two forms go by different names in messages
};

/// The task of a call that start(Reply<T>) begins. It fails with what the call fails with or start throws, and is
/// cancelled when the reply is dropped unanswered, as a disposal does. A task without a result names void as well.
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
