#pragma once

#include <functional>
#include <memory>
#include <stop_token>
#include <string>

#include "foundation/log/error_value.h"
#include "foundation/tasks/task.h"
#include "foundation/type_name.h"

namespace tessary {

/// How CloudOperation::ToString shows the result.
enum class ResultText : uint8_t { Value, TypeName };

/// A task that reports failure as a value of type TError, a TessaryError, and never throws. Await it or poll it each
/// frame, then inspect the operation. An error that is never observed is logged. This is a handle: copies share the
/// operation. Main thread only.
template <class TResult, class TError>
class CloudOperation {
public:
    using ErrorRef = std::shared_ptr<TError>;
    using CreateError = std::function<ErrorRef(const Exception& failure)>;

    CloudOperation(Task<TResult> task, CreateError createError, std::stop_token cancellation = {},
                   ResultText resultText = ResultText::Value)
        : state_(std::make_shared<State>(
              State{std::move(task), std::move(createError), std::move(cancellation), resultText})) {
        if (IsCompleted()) {
            state_->Settle();
        } else {
            state_->task.Then([state = state_] { state->Settle(); });
        }
    }

    const Task<TResult>& GetTask() const { return state_->task; }
    bool IsCompleted() const { return state_->task.IsCompleted(); }
    bool IsDone() const { return IsCompleted() || state_->cancellation.stop_requested(); }
    bool IsCanceled() const { return Is(TaskStatus::Canceled); }

    // Each of these marks the error as observed, even if it has not occurred yet.
    void MarkErrorAsObserved() const {
        state_->isObserved = true;
        state_->Settle();
    }
    bool IsCompletedSuccessfully() const {
        MarkErrorAsObserved();
        return Is(TaskStatus::RanToCompletion);
    }
    bool HasFailed() const {
        MarkErrorAsObserved();
        return Is(TaskStatus::Faulted);
    }
    /// Returns null unless the operation has failed.
    ErrorRef Error() const {
        MarkErrorAsObserved();
        return state_->error;
    }
    /// Returns the default value unless the operation has succeeded.
    TResult Result() const {
        if (IsCompletedSuccessfully()) return state_->task.Result();
        return TResult();
    }

    // These call the action at once if the operation has ended, and otherwise when the main-thread queue is drained
    // after its end.
    /// Calls action() or action(operation) however the operation ends, unless its token is stopped before.
    template <class Action>
    CloudOperation ContinueWith(Action action) const {
        return WhenEnded(state_->cancellation, [action = std::move(action)](const CloudOperation& ended) {
            ended.MarkErrorAsObserved();
            if constexpr (std::invocable<const Action&>) {
                action();
            } else {
                action(ended);
            }
        });
    }
    /// Calls action() or action(result).
    template <class Action>
    CloudOperation OnSuccess(Action action) const {
        return WhenEnded({}, [action = std::move(action)](const CloudOperation& ended) {
            if (!ended.Is(TaskStatus::RanToCompletion)) return;
            if constexpr (std::invocable<const Action&>) {
                action();
            } else {
                action(ended.GetTask().Result());
            }
        });
    }
    CloudOperation OnFail(std::function<void(const ErrorRef&)> action) const {
        MarkErrorAsObserved();
        return WhenEnded({}, [action = std::move(action)](const CloudOperation& ended) {
            if (ended.HasFailed()) action(ended.Error());
        });
    }

    auto operator co_await() const {
        struct Wait : detail::TaskWait<TResult> {
            CloudOperation operation;
            CloudOperation await_resume() const { return operation; }
        };
        return Wait{state_->task.operator co_await(), *this};
    }

    /// Returns a text such as "Result: 7" or "Faulted: NotLoggedIn: ...". If the result has no text form, shows its
    /// type.
    std::string ToString() const {
        if constexpr (!std::is_void_v<TResult>) {
            if (IsCompletedSuccessfully()) return "Result: " + ResultToString(state_->task.Result());
        }
        state_->Settle();
        const std::string status = ToText(state_->task.Status());
        return state_->error ? status + ": " + state_->error->ToString() : status;
    }

private:
    struct State {
        Task<TResult> task;
        CreateError createError;
        std::stop_token cancellation;
        ResultText resultText;
        ErrorRef error;
        bool isObserved = false;

        /// Creates the error of a failed task. This marks the task's exception as observed, so that only the error
        /// reports the failure if nobody observes it.
        void Settle() {
            if (task.Status() != TaskStatus::Faulted) return;
            if (!error) {
                error = createError(*task.Error());
                isObserved |= cancellation.stop_requested();
            }
            if (isObserved) error->Ignore();
        }
    };

    bool Is(TaskStatus status) const { return state_->task.Status() == status; }

    CloudOperation WhenEnded(std::stop_token cancellation, std::function<void(const CloudOperation&)> action) const {
        const CloudOperation self = *this;  // the action may destroy this handle
        if (IsCompleted()) {
            action(self);
        } else {
            state_->task.Then([self, action] { action(self); }, std::move(cancellation));
        }
        return self;
    }

    template <class T>
    std::string ResultToString(const T& result) const {
        if constexpr (requires { result.has_value(); }) {
            return result ? ResultToString(*result) : "null";
        } else if constexpr (requires(std::string text) { AppendText(text, result); }) {
            if (state_->resultText == ResultText::Value) return ToText(result);
        }
        return ToStringWithGenericArguments<T>();
    }

    std::shared_ptr<State> state_;
};

}  // namespace tessary
