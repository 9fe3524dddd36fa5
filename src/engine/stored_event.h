#pragma once

#include "engine/class_info.h"
#include "foundation/event.h"

namespace engine {

/// A listener from a content file: a described method with at most one parameter. Without an argument of its own it
/// gets the event's first.
struct StoredCall {
    Ref<Object> target;
    const Method* method = nullptr;
    std::shared_ptr<void> argument;
};
using StoredCalls = std::vector<StoredCall>;

StoredCalls LoadCalls(const tessary::Json& json, const ContentReader& reader, const ValueType* eventArgument);
StoredCalls CopyCalls(const StoredCalls& calls, const ObjectMap& copies);
/// Skips listeners that were destroyed.
void RunCalls(const StoredCalls& calls, const void* eventArgument);

/// An event of a component or asset whose first listeners stand in its content file:
///
///     "onOpened": [{"target": "Yard/Lamp:Lamp", "method": "Switch", "argument": true}]
template <class... Args>
class StoredEvent : public tessary::Event<Args...> {
public:
    void Load(const tessary::Json& json, const ContentReader& reader) {
        const ValueType* types[] = {&valueType<std::remove_cvref_t<Args>>..., nullptr};
        SetCalls(LoadCalls(json, reader, types[0]));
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
            const void* values[] = {&args..., nullptr};
            RunCalls(*calls, values[0]);
        });
    }

    std::shared_ptr<const StoredCalls> calls_;  ///< null when there are none
    tessary::Subscription subscription_;
};

}  // namespace engine
