#pragma once

#include <deque>
#include <list>

#include "foundation/tasks/main_thread.h"
#include "foundation/tasks/task.h"

namespace tessary {

/// A queue that any thread fills, and from which tasks on the main thread take the items, each of them once:
///     for (;;) Handle(co_await queue.DequeueAsync());
/// A waiting task that was cancelled or destroyed takes no item. Destroying the queue cancels the others.
template <class T>
class AsyncQueue {
public:
    AsyncQueue() = default;
    AsyncQueue(const AsyncQueue&) = delete;
    ~AsyncQueue() {
        lifetime_.request_stop();
        for (const Waiter& waiter : waiters_) waiter.state->Cancel();
    }

    /// Adds an item. Thread-safe. A waiting task receives it in the next drain of the main-thread queue.
    void Enqueue(T item) {
        {
            const std::lock_guard guard(lock_);
            items_.push_back(std::move(item));
        }
        MainThreadQueue::Instance().Post([this] { Deliver(); }, lifetime_.get_token());
    }

    /// Takes the next item, or waits for one. Stopping the token cancels the task.
    Task<T> DequeueAsync(std::stop_token cancellation = {}) {
        const auto state = std::make_shared<State>();
        std::erase_if(waiters_, std::mem_fn(&Waiter::IsGone));
        if (!cancellation.stop_requested() && waiters_.empty() && HasItem()) {
            state->Claim();
            TakeItem(*state);
            state->End();
        } else {
            waiters_.emplace_back(state, std::move(cancellation));
        }
        return Task<T>(state);
    }

private:
    using State = detail::TaskResult<T>;
    struct Cancel {
        State& state;
        void operator()() const { state.Cancel(); }
    };
    struct Waiter {
        Waiter(std::shared_ptr<State> s, std::stop_token token) : state(std::move(s)), onStop(token, Cancel{*state}) {}
        bool IsGone() const { return state->IsCompleted() || (state.use_count() == 1 && !state->HasContinuation()); }

        std::shared_ptr<State> state;
        std::stop_callback<Cancel> onStop;
    };

    /// Gives an item to the first waiter. Called once for each item, because the waiter may destroy the queue.
    void Deliver() {
        std::erase_if(waiters_, std::mem_fn(&Waiter::IsGone));
        while (!waiters_.empty() && HasItem()) {
            const std::shared_ptr<State> state = waiters_.front().state;
            waiters_.pop_front();
            if (!state->Claim()) continue;  // another thread is just cancelling it
            TakeItem(*state);
            return state->EndInDrain();
        }
    }

    bool HasItem() {
        const std::lock_guard guard(lock_);
        return !items_.empty();
    }
    void TakeItem(State& receiver) {
        const std::lock_guard guard(lock_);
        receiver.value.emplace(std::move(items_.front()));
        items_.pop_front();
    }

    std::mutex lock_;
    std::deque<T> items_;
    std::list<Waiter> waiters_;  ///< main thread only
    std::stop_source lifetime_;
};

}  // namespace tessary
