#include "foundation/event.h"

#include <memory>
#include <mutex>

namespace tessary {
namespace detail {

Listener::~Listener() = default;

/// The listeners of an event, as a linked list in subscription order. During a raise the list is only appended to, so
/// the raise walks it without a lock; a listener that unsubscribes meanwhile is unlinked when the last raise ends. The
/// list lives as long as its event, a listener or a raise needs it. No handler is called or destroyed under the lock,
/// because its captured data may unsubscribe too.
class ListenerList {
public:
    bool HasListeners() const { return activeCount_.load(std::memory_order_relaxed) > 0; }

    void Add(Listener* listener) {
        const std::lock_guard guard(lock_);
        listener->list = this;
        listener->previous = last_;
        (last_ ? last_->next : first_) = listener;
        last_ = listener;
        ++activeCount_;
    }

    void Remove(Listener* listener) {
        std::unique_lock guard(lock_);
        listener->isActive = false;
        --activeCount_;
        listener->nextLeaver = std::exchange(leavers_, listener);
        Sweep(guard);
    }

    /// Returns the first and the last listener.
    std::pair<Listener*, Listener*> BeginWalk() {
        const std::lock_guard guard(lock_);
        ++walkCount_;
        return {first_, last_};
    }

    void EndWalk() {
        std::unique_lock guard(lock_);
        --walkCount_;
        Sweep(guard);
    }

    void LoseEvent() {
        std::unique_lock guard(lock_);
        hasEvent_ = false;
        Sweep(guard);
    }

private:
    /// Frees everything that is no longer needed, which may include this list.
    void Sweep(std::unique_lock<std::mutex>& guard) {
        if (walkCount_ > 0) return;
        Listener* leavers = std::exchange(leavers_, nullptr);
        for (Listener* leaver = leavers; leaver; leaver = leaver->nextLeaver) {
            (leaver->previous ? leaver->previous->next : first_) = leaver->next;
            (leaver->next ? leaver->next->previous : last_) = leaver->previous;
        }
        const bool isUnused = !hasEvent_ && !first_;
        guard.unlock();
        if (isUnused) delete this;
        while (leavers) delete std::exchange(leavers, leavers->nextLeaver);
    }

    std::mutex lock_;
    Listener* first_ = nullptr;
    Listener* last_ = nullptr;
    Listener* leavers_ = nullptr;
    std::atomic<int> activeCount_{0};
    int walkCount_ = 0;
    bool hasEvent_ = true;
};

}  // namespace detail

Subscription& Subscription::operator=(Subscription&& other) noexcept {
    const Subscription former(std::exchange(listener_, std::exchange(other.listener_, nullptr)));
    return *this;
}

void Subscription::Reset() {
    if (detail::Listener* listener = std::exchange(listener_, nullptr)) listener->list->Remove(listener);
}

EventBase::EventBase(EventBase&& other) noexcept : list_(other.list_.exchange(nullptr)) {}

EventBase& EventBase::operator=(EventBase&& other) noexcept {
    if (detail::ListenerList* former = list_.exchange(other.list_.exchange(nullptr))) former->LoseEvent();
    return *this;
}

EventBase::~EventBase() {
    if (detail::ListenerList* list = list_) list->LoseEvent();
}

bool EventBase::HasHandlers() const {
    const detail::ListenerList* list = list_;
    return list && list->HasListeners();
}

Subscription EventBase::Add(detail::Listener* listener) {
    std::unique_ptr<detail::Listener> owned(listener);
    detail::ListenerList* list = list_;
    if (!list) {
        auto made = std::make_unique<detail::ListenerList>();
        // If this fails, another thread was faster.
        if (list_.compare_exchange_strong(list, made.get())) list = made.release();
    }
    list->Add(listener);
    return Subscription(owned.release());
}

EventBase::Walk::Walk(const EventBase& event) {
    if (!event.HasHandlers()) return;
    list_ = event.list_;
    std::tie(next_, last_) = list_->BeginWalk();
}

EventBase::Walk::~Walk() {
    if (list_) list_->EndWalk();
}

detail::Listener* EventBase::Walk::Next() {
    while (detail::Listener* listener = next_) {
        next_ = listener == last_ ? nullptr : listener->next;
        if (listener->isActive) return listener;
    }
    return nullptr;
}

Subscriptions::Subscriptions() = default;
Subscriptions::Subscriptions(Subscriptions&&) noexcept = default;
Subscriptions& Subscriptions::operator=(Subscriptions&&) noexcept = default;
Subscriptions::~Subscriptions() = default;

void Subscriptions::Add(Subscription subscription) { all_.push_back(std::move(subscription)); }

void Subscriptions::Reset() { std::exchange(all_, {}); }

}  // namespace tessary
