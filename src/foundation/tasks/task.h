#pragma once

#include <atomic>
#include <coroutine>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <type_traits>
#include <utility>
#include <vector>

#include "foundation/enums.h"
#include "foundation/errors.h"
#include "foundation/log/unhandled.h"

/// Asynchronous tasks on the main thread. A function that returns a Task is a coroutine. It runs immediately up to its
/// first wait. When the awaited work has finished, it resumes during a drain of the main-thread queue.
///     Task<std::string> Greet(Cloud& cloud) {
///         const User user = co_await cloud.Login();
///         co_await Delay(1s);
///         co_return "Hello " + user.name;
///     }
/// The coroutine runs to completion even if the Task is discarded. A failure that is never observed is logged.
/// Parameters live as long as the coroutine, but the caller must keep alive what they refer to, as well as "this" and
/// the captures of a lambda.
namespace tessary {

TESSARY_ENUM(TaskStatus, int32_t, WaitingForActivation = 1, RanToCompletion = 5, Canceled = 6, Faulted = 7)

namespace detail {

/// The state that all handles of a task share: its outcome and its continuations.
class TaskState : public std::enable_shared_from_this<TaskState> {
public:
    using Continuation = std::function<void(const std::shared_ptr<TaskState>& ended)>;

    TaskState() = default;
    TaskState(const TaskState&) = delete;
    ~TaskState();

    TaskStatus Status() const { return status_.load(std::memory_order_acquire); }
    bool IsCompleted() const { return Status() != TaskStatus::WaitingForActivation; }
    ExceptionRef Error();
    void ThrowIfFailed();
    void OnCompleted(Continuation continuation);
    /// Whether OnCompleted was called, so that the result is needed even if no handle is left.
    bool HasContinuation() const { return hasContinuation_; }

    /// Claims the right to end the task. Only the first call succeeds.
    bool Claim() { return !isClaimed_.exchange(true); }
    void SetError(std::exception_ptr error) { error_ = std::move(error); }
    /// Ends the task with the stored result or error. Its waiters resume in the next drain.
    void End();
    /// Like End, but called during a drain: the waiters resume before it returns.
    void EndInDrain();
    /// Claims the task and ends it with an OperationCanceledException.
    bool Cancel();

    // For the tasks of coroutines, which own themselves while they wait.
    bool WaitFor(TaskState& other, std::coroutine_handle<> coroutine);
    void Drop();

private:
    bool TryAdd(Continuation& continuation);
    std::vector<Continuation> Finish();
    void Resume();

    std::atomic<TaskStatus> status_{TaskStatus::WaitingForActivation};
    std::atomic<bool> isClaimed_{false};
    std::atomic<bool> isErrorSeen_{false};
    bool hasContinuation_ = false;
    bool isDropped_ = false;
    std::exception_ptr error_;
    std::coroutine_handle<> parked_;
    std::mutex lock_;
    std::vector<Continuation> continuations_;
};

template <class T>
struct TaskResult final : TaskState {
    std::optional<T> value;
};
template <>
struct TaskResult<void> final : TaskState {};

template <class T>
struct TaskWait {
    std::shared_ptr<TaskResult<T>> awaited;

    bool await_ready() const { return awaited->IsCompleted(); }
    template <class Promise>
    bool await_suspend(std::coroutine_handle<Promise> coroutine) {
        return coroutine.promise().state->WaitFor(*awaited, coroutine);
    }
    T await_resume() {
        awaited->ThrowIfFailed();
        if constexpr (std::copy_constructible<T>) {
            return *awaited->value;
        } else if constexpr (!std::is_void_v<T>) {
            return std::move(*awaited->value);
        }
    }
};

/// The final suspend point of a coroutine. It destroys the frame and all that it holds, then resumes the waiters.
struct FinalWait {
    bool await_ready() const noexcept { return false; }
    template <class Promise>
    void await_suspend(std::coroutine_handle<Promise> coroutine) const noexcept {
        const std::shared_ptr<TaskState> state = coroutine.promise().state;
        coroutine.destroy();
        state->EndInDrain();
    }
    void await_resume() const noexcept {}
};

template <class T>
struct TaskPromise;

}  // namespace detail

/// A handle to asynchronous work that may still be running. Copies refer to the same task. Main thread only.
template <class T = void>
class [[nodiscard]] Task {
public:
    using promise_type = detail::TaskPromise<T>;

    explicit Task(std::shared_ptr<detail::TaskResult<T>> state) : state_(std::move(state)) {}

    TaskStatus Status() const { return state_->Status(); }
    bool IsCompleted() const { return state_->IsCompleted(); }
    /// Returns why the task failed or was cancelled, or null. The failure then counts as observed and is not logged.
    ExceptionRef Error() const { return state_->Error(); }
    /// Returns the result of a task that has ended, or throws the exception of the task.
    decltype(auto) Result() const {
        if (!IsCompleted()) throw InvalidOperationException("The task has not ended.");
        state_->ThrowIfFailed();
        if constexpr (!std::is_void_v<T>) return std::as_const(*state_->value);
    }

    /// Waits for the task. Returns its result or throws its exception. A result that cannot be copied can be taken only
    /// once.
    detail::TaskWait<T> operator co_await() const { return {state_}; }

    /// Calls action() or action(task) in a drain of the main-thread queue after the task has ended, even if it has
    /// failed.
    template <class Action>
    void Then(Action action, std::stop_token cancellation = {}) const {
        state_->OnCompleted([action = std::move(action), cancellation = std::move(cancellation)](const auto& ended) {
            if (cancellation.stop_requested()) return;
            GuardedCall("Task", [&] {
                if constexpr (std::invocable<const Action&>) {
                    action();
                } else {
                    action(Task(std::static_pointer_cast<detail::TaskResult<T>>(ended)));
                }
            });
        });
    }

    /// Returns a task that ends like this one, or is cancelled when the token is stopped. The work itself continues.
    Task WaitAsync(std::stop_token cancellation) const { return WaitFor(*this, std::move(cancellation)); }

private:
    static Task WaitFor(Task task, std::stop_token cancellation);

    std::shared_ptr<detail::TaskResult<T>> state_;
};

/// The producer side of a task that is not a coroutine. The code that does the work completes the task through it, from
/// any thread. Only the first completion counts; later ones return false. Waiters resume in the next drain, never
/// inside these calls. Copies refer to the same task.
template <class T = void>
class TaskSource {
public:
    Task<T> GetTask() const { return Task<T>(state_); }

    /// Completes the task with its result. There is no argument if T is void.
    template <class... Value>
    bool SetResult(Value&&... value) const {
        static_assert(sizeof...(Value) == (std::is_void_v<T> ? 0 : 1));
        if (!state_->Claim()) return false;
        if constexpr (!std::is_void_v<T>) state_->value.emplace(std::forward<Value>(value)...);
        state_->End();
        return true;
    }
    bool SetException(std::exception_ptr error) const {
        if (!state_->Claim()) return false;
        state_->SetError(std::move(error));
        state_->End();
        return true;
    }
    bool SetCanceled() const { return state_->Cancel(); }

private:
    std::shared_ptr<detail::TaskResult<T>> state_ = std::make_shared<detail::TaskResult<T>>();
};

/// Waits for the next drain, so "co_await Yield()" waits for a frame.
Task<> Yield();
/// Waits for the first drain after the delay. Does not wait if the delay is 0 or less. Stopping the token cancels it.
Task<> Delay(TimeSpan delay, std::stop_token cancellation = {});

/// Ties the lifetime of coroutines to an object. Declare it after the members that the coroutines use, and name it at
/// the start of each coroutine:
///     Task<> Menu::SignIn() {
///         co_await OwnedBy(tasks_);
/// When the owner is destroyed, the coroutine is destroyed at the point where it waits, and its waiters see the task as
/// cancelled.
class TaskOwner {
public:
    TaskOwner() = default;
    TaskOwner(const TaskOwner&) = delete;
    TaskOwner& operator=(const TaskOwner&) = delete;
    ~TaskOwner() { DropTasks(); }

    void DropTasks();

private:
    friend class OwnedBy;
    void Add(const std::shared_ptr<detail::TaskState>& task);
    std::vector<std::weak_ptr<detail::TaskState>> tasks_;
};

class OwnedBy {
public:
    explicit OwnedBy(TaskOwner& owner) : owner_(owner) {}
    bool await_ready() const { return false; }
    template <class Promise>
    bool await_suspend(std::coroutine_handle<Promise> coroutine) const {
        owner_.Add(coroutine.promise().state);
        return false;  // continue at once
    }
    void await_resume() const {}

private:
    TaskOwner& owner_;
};

namespace detail {

template <class T>
struct TaskPromiseBase {
    std::shared_ptr<TaskResult<T>> state = std::make_shared<TaskResult<T>>();

    Task<T> get_return_object() { return Task<T>(state); }
    std::suspend_never initial_suspend() const noexcept { return {}; }
    FinalWait final_suspend() const noexcept { return {}; }
    void unhandled_exception() { state->SetError(std::current_exception()); }
};
template <class T>
struct TaskPromise : TaskPromiseBase<T> {
    template <class U = T>
    void return_value(U&& value) {
        this->state->value.emplace(std::forward<U>(value));
    }
};
template <>
struct TaskPromise<void> : TaskPromiseBase<void> {
    void return_void() const {}
};

}  // namespace detail

template <class T>
Task<T> Task<T>::WaitFor(Task task, std::stop_token cancellation) {
    if (!task.IsCompleted()) {
        const auto ended = std::make_shared<detail::TaskResult<void>>();
        const std::stop_callback onStop(cancellation, [ended] { ended->Cancel(); });
        task.Then([ended] {
            if (ended->Claim()) ended->EndInDrain();
        });
        co_await Task<>(ended);
    }
    co_return co_await task;
}

}  // namespace tessary
