#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "foundation/errors.h"

namespace tessary {

/// Keeps a handler subscribed; unsubscribes when it is destroyed or reset. It lives in the object that listens and may
/// outlive the event.
class [[nodiscard]] Subscription {
public:
    Subscription() = default;
    explicit Subscription(std::function<void()> remove) : remove_(std::move(remove)) {}
    Subscription(Subscription&& other) noexcept : remove_(std::exchange(other.remove_, nullptr)) {}
    Subscription& operator=(Subscription&& other) noexcept {
        if (this != &other) {
            Reset();
            remove_ = std::exchange(other.remove_, nullptr);
        }
        return *this;
    }
    ~Subscription() { Reset(); }

    void Reset() {
        if (auto remove = std::exchange(remove_, nullptr)) remove();
    }
    explicit operator bool() const { return static_cast<bool>(remove_); }

private:
    std::function<void()> remove_;
};

/// Handlers that are called in the order in which they subscribed.
/// A handler may subscribe, unsubscribe, raise again and destroy the event's owner: one added during a raise is called
/// from the next raise on, one removed is not called any more. Any thread may subscribe.
template <class... Args>
class Event {
public:
    using Handler = std::function<void(Args...)>;

    Event() : state_(std::make_shared<State>()) {}
    /// Takes the handlers along; their subscriptions stay good.
    Event(Event&& other) : Event() { std::swap(state_, other.state_); }
    Event& operator=(Event&& other) noexcept { return std::swap(state_, other.state_), *this; }

    Subscription Subscribe(Handler handler) {
        auto entry = std::make_shared<Entry>(std::move(handler));
        state_->Change([&](Entries& entries) { entries.push_back(entry); });
        return Subscription([state = std::weak_ptr(state_), entry] {
            entry->isActive = false;
            if (const auto live = state.lock()) live->Change([&](Entries& entries) { std::erase(entries, entry); });
        });
    }

    bool HasHandlers() const { return state_->hasHandlers; }

    /// Calls the handlers. The first exception skips the later ones and reaches the caller.
    void Raise(Args... args) const {
        if (!HasHandlers()) return;
        const auto entries = state_->Snapshot();
        for (const auto& entry : *entries)
            if (entry->isActive) entry->handler(args...);
    }

    /// Calls the handlers. The first exception skips the later ones and is handed to onError(const Exception&), once.
    template <class OnError>
    void RaiseGuarded(OnError&& onError, Args... args) const {
        try {
            Raise(args...);
        } catch (...) {
            onError(*CurrentException());
        }
    }

private:
    struct Entry {
        explicit Entry(Handler h) : handler(std::move(h)) {}
        Handler handler;
        std::atomic<bool> isActive{true};
    };
    using Entries = std::vector<std::shared_ptr<Entry>>;

    /// The list is replaced, never changed, so a raise walks its own snapshot without holding the lock.
    struct State {
        std::shared_ptr<const Entries> Snapshot() const {
            const std::lock_guard guard(lock);
            return entries;
        }
        template <class Edit>
        void Change(Edit edit) {
            std::shared_ptr<const Entries> old;  // goes after the lock, for a handler's own data may unsubscribe too
            const std::lock_guard guard(lock);
            auto changed = std::make_shared<Entries>(*entries);
            edit(*changed);
            hasHandlers = !changed->empty();
            old = std::exchange(entries, std::move(changed));
        }
        std::atomic<bool> hasHandlers{false};
        mutable std::mutex lock;
        std::shared_ptr<const Entries> entries = std::make_shared<Entries>();
    };
    std::shared_ptr<State> state_;
};

/// The subscriptions of one listener, which end together.
class Subscriptions {
public:
    template <class... Args, class Handler>
    void Listen(Event<Args...>& event, Handler handler) {
        all_.push_back(event.Subscribe(std::move(handler)));
    }
    void Reset() { std::exchange(all_, {}); }

private:
    std::vector<Subscription> all_;
};

}  // namespace tessary
