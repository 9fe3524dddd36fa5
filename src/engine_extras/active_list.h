#pragma once

#include "engine/walked_list.h"

namespace tessary::engine {

class Engine;

/// Lists the active components of one class, so that no code has to search a scene during a frame:
/// engine.Get<ActiveList<Light>>(). A component adds itself when it is enabled and removes itself when it is disabled.
template <class T>
struct ActiveList : WalkedList<T> {
    explicit ActiveList(Engine&) {}

    /// Returns the component that has been active for longest, or null.
    T* First() {
        T* first = nullptr;
        this->Walk([&](T& each) { first = first ? first : &each; });
        return first;
    }
    /// Returns the component that was enabled last, or null.
    T* Last() {
        T* last = nullptr;
        this->Walk([&](T& each) { last = &each; });
        return last;
    }
};

}  // namespace tessary::engine
