#pragma once

#include "engine/walked_list.h"

namespace tessary::engine {

class Engine;

/// The active components of one class, so that nobody walks a scene in a frame: engine.Get<OnStage<Light>>(). They
/// join when they are enabled and leave when they are disabled.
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
