#pragma once

#include "engine/class_info.h"
#include "foundation/event.h"

namespace tessary::engine {

/// A listener that a content file declares: a call to a described method. The method receives the "argument" or the
/// list of "arguments" from the file. Without those, it receives as many of the event's arguments as it takes.
struct StoredCall {
    Ref<Object> target;
    const Method* method = nullptr;
    std::shared_ptr<void> argument;  ///< the arguments in the file; their type is internal to stored_event.cpp
};
using StoredCalls = std::vector<StoredCall>;

StoredCalls LoadCalls(const Json& json, const ContentReader& reader, std::span<const ValueType* const> eventTypes);
StoredCalls CopyCalls(const StoredCalls& calls, const ObjectMap& copies);
/// Runs the calls, except those whose target has been destroyed.
void RunCalls(const StoredCalls& calls, std::span<const Argument> eventArguments);

/// An event of a component or asset whose initial listeners are declared in its content file:
///
///     "onOpened": [{"target": "Yard/Lamp:Lamp", "method": "Switch", "argument": true}]
///
/// Pass objects as Ref, so that described methods can receive them.
template <class... Args>
class StoredEvent : public Event<Args...> {
public:
    void Load(const Json& json, const ContentReader& reader) {
        const std::array<const ValueType*, sizeof...(Args)> types{&valueType<std::remove_cvref_t<Args>>...};
        SetCalls(LoadCalls(json, reader, types));
    }
    void CopyFrom(const StoredEvent& other, const ObjectMap& copies) {
        SetCalls(other.calls_ ? CopyCalls(*other.calls_, copies) : StoredCalls());
    }

private:
    void SetCalls(StoredCalls calls) {
        subscription_.Reset();
        calls_ = calls.empty() ? nullptr : std::make_shared<StoredCalls>(std::move(calls));
        if (!calls_) return;
        subscription_ = this->Subscribe([calls = calls_](const Args&... args) {
            const std::array<Argument, sizeof...(Args)> arguments{
                Argument(valueType<std::remove_cvref_t<Args>>, &args)...};
            RunCalls(*calls, arguments);
        });
    }

    std::shared_ptr<const StoredCalls> calls_;  ///< null when there are none
    Subscription subscription_;
};

}  // namespace tessary::engine
