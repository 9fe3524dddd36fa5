#pragma once

#include <atomic>
#include <functional>
#include <utility>
#include <vector>

#include "foundation/errors.h"

namespace tessary {
namespace detail {

class ListenerList;

/// One handler in the list of an event. Its Subscription owns it.
struct Listener {
    virtual ~Listener();

    ListenerList* list = nullptr;
    Listener* previous = nullptr;
    Listener* next = nullptr;
    Listener* nextLeaver = nullptr;  ///< the next listener to unlink when the raise ends
    std::atomic<bool> isActive{true};
};

}  // namespace detail

/// Keeps a handler subscribed to an event, and unsubscribes it when destroyed or reset. Store it in the listening
/// object. It may outlive the event.
class [[nodiscard]] Subscription {
public:
    Subscription() = default;
    Subscription(Subscription&& other) noexcept : listener_(other.listener_) { other.listener_ = nullptr; }
    Subscription& operator=(Subscription&& other) noexcept;
    ~Subscription() { Reset(); }

    void Reset();
    explicit operator bool() const { return listener_ != nullptr; }

private:
    friend class EventBase;
    explicit Subscription(detail::Listener* listener) : listener_(listener) {}

    detail::Listener* listener_ = nullptr;
};

/// The part of an Event that does not depend on its arguments. It is one pointer, which is null until the first
/// subscription.
class EventBase {
public:
    bool HasHandlers() const;

protected:
    EventBase() = default;
    /// Moves the handlers. Their subscriptions stay valid.
    EventBase(EventBase&& other) noexcept;
    EventBase& operator=(EventBase&& other) noexcept;
    ~EventBase();

    /// Takes ownership of a listener that was created with new.
    Subscription Add(detail::Listener* listener);

    /// Iterates over the listeners that were subscribed when a raise began, and skips those that unsubscribe before
    /// their turn. It may outlive the event.
    class Walk {
    public:
        explicit Walk(const EventBase& event);
        Walk(const Walk&) = delete;
        ~Walk();
        detail::Listener* Next();  ///< null at the end

    private:
        detail::ListenerList* list_ = nullptr;
        detail::Listener* next_ = nullptr;
        detail::Listener* last_ = nullptr;
    };

private:
    std::atomic<detail::ListenerList*> list_{nullptr};
};

/// An event is a list of handlers, which are called in the order in which they subscribed.
/// A handler may subscribe, unsubscribe, raise the event again or destroy the event's owner. A handler that is added
/// during a raise is first called by the next raise; one that is removed is not called again. Any thread may subscribe.
/// Subscribing and unsubscribing take constant time.
template <class... Args>
class Event : public EventBase {
public:
    using Handler = std::function<void(Args...)>;

    /// Subscribes a handler: anything that can be called with the arguments.
    template <class Callable>
    Subscription Subscribe(Callable handler) {
        return Add(new ListenerWith<Callable>(std::move(handler)));
    }

    /// Calls the handlers. The first exception skips the remaining ones and is thrown to the caller.
    void Raise(Args... args) const {
        Walk walk(*this);
        while (detail::Listener* listener = walk.Next()) static_cast<TypedListener*>(listener)->Call(args...);
    }

    /// Calls the handlers. The first exception skips the remaining ones and is passed to onError(const Exception&).
    template <class OnError>
    void RaiseGuarded(OnError&& onError, Args... args) const {
        try {
            Raise(args...);
        } catch (...) {
            onError(*CurrentException());
        }
    }

private:
    struct TypedListener : detail::Listener {
        virtual void Call(Args... args) = 0;
    };
    template <class Callable>
    struct ListenerWith final : TypedListener {
        explicit ListenerWith(Callable&& callable) : handler(std::move(callable)) {}
        void Call(Args... args) override { static_cast<void>(handler(static_cast<Args&&>(args)...)); }
        Callable handler;
    };
};

/// Holds several subscriptions of one listener and ends them together.
class Subscriptions {
public:
    Subscriptions();
    Subscriptions(Subscriptions&&) noexcept;
    Subscriptions& operator=(Subscriptions&&) noexcept;
    ~Subscriptions();

    template <class... Args, class Handler>
    void Listen(Event<Args...>& event, Handler handler) {
        Add(event.Subscribe(std::move(handler)));
    }
    void Add(Subscription subscription);
    void Reset();

private:
    std::vector<Subscription> all_;
};

}  // namespace tessary
