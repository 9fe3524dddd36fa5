#pragma once

#include "engine/walked_list.h"

namespace tessary::engine {

class Engine;

/// Lists the active components of one class, so that no code has to search a scene during a frame:
/// engine.Get<OnStage<Light>>(). A component adds itself when it is enabled and removes itself when it is disabled.
template <class T>
struct OnStage : WalkedList<T> {
    explicit OnStage(Engine&) {}

    /// The one that has been active for longest; null when there is none.
    T* First() {
        T* first = nullptr;
        this->Walk([&](T& each) { first = first ? first : &each; });
        return first;
    }
    /// The one that was activated last.
    T* Last() {
        T* last = nullptr;
        this->Walk([&](T& each) { last = &each; });
        return last;
    }
};

}  // namespace tessary::engine
