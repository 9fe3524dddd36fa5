/*
 * Ends tasks and wakes what waits for them. Finish publishes the status and takes the
 * continuations, which then run in a drain of the main-thread queue. A waiting coroutine is parked
 * by WaitFor until Resume continues it or Drop destroys it. The set of parked coroutines has no
 * lock, so these three belong on the main thread.
 */
#include "foundation/tasks/task.h"

#include <unordered_set>

#include "foundation/tasks/main_thread.h"

namespace tessary {
namespace detail {
namespace {

/// The suspended coroutines. They own themselves, because their callers may discard the Task.
std::unordered_set<std::shared_ptr<TaskState>>& Parked() {
    // Never destroyed, because some may still wait at exit.
    static auto& parked = *new std::unordered_set<std::shared_ptr<TaskState>>;
    return parked;
}

TaskStatus StatusFor(const std::exception_ptr& error) {
    if (!error) return TaskStatus::RanToCompletion;
    try {
        // Rethrowing is the standard way to learn the type behind an exception_ptr.
        std::rethrow_exception(error);
    } catch (const OperationCanceledException&) {
        return TaskStatus::Canceled;
    } catch (...) {
        return TaskStatus::Faulted;
    }
}

}  // namespace

TaskState::~TaskState() {
    // A failure that nobody has looked at is rethrown inside GuardedCall, so that it is not lost.
    // Cancellation is not reported.
    if (Status() == TaskStatus::Faulted && !isErrorSeen_) GuardedCall("Task", [this] { ThrowIfFailed(); });
}

ExceptionRef TaskState::Error() {
    try {
        if (IsCompleted()) ThrowIfFailed();
        return nullptr;
    } catch (...) {
        return CurrentException();
    }
}

void TaskState::ThrowIfFailed() {
    if (!error_) return;
    isErrorSeen_ = true;
    std::rethrow_exception(error_);
}

void TaskState::OnCompleted(Continuation continuation) {
    hasContinuation_ = true;
    // TryAdd moves the continuation only if it succeeds, so it is still intact here. For a
    // completed task it is posted and not called inside this method.
    if (TryAdd(continuation)) return;
    MainThreadQueue::Instance().Post(
        [self = shared_from_this(), continuation = std::move(continuation)] { continuation(self); });
}

// The check and the insertion share the lock with Finish. Otherwise a continuation could be added
// after Finish has taken the list, and would never run.
bool TaskState::TryAdd(Continuation& continuation) {
    const std::lock_guard guard(lock_);
    if (IsCompleted()) return false;
    continuations_.push_back(std::move(continuation));
    return true;
}

std::vector<TaskState::Continuation> TaskState::Finish() {
    // The error must be set before this point, because the status derives from it.
    const TaskStatus status = StatusFor(error_);
    const std::lock_guard guard(lock_);
    status_.store(status, std::memory_order_release);
    return std::exchange(continuations_, {});
}

void TaskState::End() {
    std::vector<Continuation> continuations = Finish();
    if (continuations.empty()) return;
    MainThreadQueue::Instance().Post([self = shared_from_this(), continuations = std::move(continuations)] {
        for (const Continuation& continuation : continuations) continuation(self);
    });
}

// Calls the continuations directly, which saves them a wait for the next drain. Only for use
// within a drain.
void TaskState::EndInDrain() {
    const std::shared_ptr<TaskState> self = shared_from_this();
    for (const Continuation& continuation : Finish()) continuation(self);
}

bool TaskState::Cancel() {
    if (!Claim()) return false;
    SetError(std::make_exception_ptr(OperationCanceledException("The operation was canceled.")));
    End();
    return true;
}

/// Returns whether the coroutine has to wait.
bool TaskState::WaitFor(TaskState& other, std::coroutine_handle<> coroutine) {
    // Set before the check, because Drop destroys the coroutine through parked_.
    parked_ = coroutine;
    if (isDropped_) {
        Drop();
        return true;
    }
    // The weak reference lets a dropped task disappear; the continuation then does nothing.
    Continuation resume = [waiting = weak_from_this()](const auto&) {
        if (const auto live = waiting.lock()) live->Resume();
    };
    if (!other.TryAdd(resume)) {  // it has just ended on another thread
        parked_ = nullptr;
        return false;
    }
    Parked().insert(shared_from_this());
    return true;
}

void TaskState::Resume() {
    const std::shared_ptr<TaskState> self = shared_from_this();
    // Cleared before resuming, because the coroutine may park itself again during the call.
    const std::coroutine_handle<> coroutine = std::exchange(parked_, nullptr);
    if (!coroutine) return;  // the task was dropped
    Parked().erase(self);
    coroutine.resume();
}

void TaskState::Drop() {
    isDropped_ = true;  // a running coroutine is destroyed at its next wait
    if (!parked_) return;
    const std::shared_ptr<TaskState> self = shared_from_this();
    Parked().erase(self);
    // parked_ is cleared first, so a Drop from a destructor in the coroutine returns early. Cancel
    // then ends the task for those who wait for it.
    std::exchange(parked_, nullptr).destroy();
    Cancel();
}

}  // namespace detail

Task<> Yield() {
    const auto state = std::make_shared<detail::TaskResult<void>>();
    MainThreadQueue::Instance().Post([state] { state->EndInDrain(); });
    return Task<>(state);
}

Task<> Delay(TimeSpan delay, std::stop_token cancellation) {
    const auto state = std::make_shared<detail::TaskResult<void>>();
    if (delay <= TimeSpan::zero()) {
        state->End();
    } else {
        // The token is not passed on, because an entry skipped by the queue would never end the
        // state.
        MainThreadQueue::Instance().PostAfter(delay, [state] { state->EndInDrain(); });
    }
    const Task<> task(state);
    return cancellation.stop_possible() ? task.WaitAsync(std::move(cancellation)) : task;
}

void TaskOwner::DropTasks() {
    // The list is emptied first, so that destructors run by Drop can add tasks without disturbing
    // this loop.
    for (const auto& task : std::exchange(tasks_, {}))
        if (const auto live = task.lock(); live && !live->IsCompleted()) live->Drop();
}

void TaskOwner::Add(const std::shared_ptr<detail::TaskState>& task) {
    // Removes finished tasks on each call, so that the list does not keep growing.
    std::erase_if(tasks_, [](const auto& other) {
        const auto live = other.lock();
        return !live || live->IsCompleted();
    });
    tasks_.push_back(task);
}

}  // namespace tessary
