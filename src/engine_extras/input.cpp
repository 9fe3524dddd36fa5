#include "engine_extras/input.h"

#include <algorithm>
#include <utility>

#include "engine_extras/frame_work.h"

namespace tessary::engine {

template <class Button>
void Buttons<Button>::Report(const Button& button, bool isHeld) {
    State& next = states_[button].next;
    if (std::exchange(next.isHeld, isHeld) == isHeld) return;
    (isHeld ? next.wentDown : next.wentUp) = true;
}

template <class Button>
bool Buttons<Button>::IsHeld(const Button& button) const {
    return Now(button).isHeld;
}

template <class Button>
bool Buttons<Button>::WentDown(const Button& button) const {
    return Now(button).wentDown;
}

template <class Button>
bool Buttons<Button>::WentUp(const Button& button) const {
    return Now(button).wentUp;
}

template <class Button>
bool Buttons<Button>::IsAnyHeld() const {
    return std::ranges::any_of(states_, [](const auto& entry) { return entry.second.now.isHeld; });
}

template <class Button>
bool Buttons<Button>::DidAnyGoDown() const {
    return std::ranges::any_of(states_, [](const auto& entry) { return entry.second.now.wentDown; });
}

template <class Button>
typename Buttons<Button>::State Buttons<Button>::Now(const Button& button) const {
    const auto found = states_.find(button);
    return found == states_.end() ? State() : found->second.now;
}

template <class Button>
void Buttons<Button>::BeginFrame() {
    for (auto& [button, states] : states_) states.now = std::exchange(states.next, {.isHeld = states.next.isHeld});
}

template class Buttons<Key>;
template class Buttons<int32_t>;
template class Buttons<std::string>;

Input::Input(Engine& engine) {
    RunAfterStep(engine, FrameSteps::FrameStart, FrameSteps::Input, {"TakeReports", [this] { BeginFrame(); }});
}

void Input::ReportKey(Key key, bool isHeld) {
    keys.Report(key, isHeld);
    if (isHeld) nextStrokes_.push_back({.key = key});
}

void Input::BeginFrame() {
    keys.BeginFrame();
    mouse.BeginFrame();
    named.BeginFrame();
    pointer = std::exchange(nextPointer_, {}).value_or(pointer);
    wheel = std::exchange(nextWheel_, 0);
    strokes.swap(nextStrokes_);
    nextStrokes_.clear();
}

}  // namespace tessary::engine
