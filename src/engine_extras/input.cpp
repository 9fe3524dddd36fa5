/*
 * Collects input reports and turns them into a state that holds still for one frame. Reports
 * change only the "next" values; BeginFrame, run behind the loop's Input step, moves them to the
 * current ones and clears what lasts a single frame. Named buttons are then built from the fresh
 * keys and mouse buttons.
 */
#include "engine_extras/input.h"

#include <algorithm>
#include <utility>

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/run_after_step.h"

namespace tessary::engine {

// If Space stays held while W is tapped, "Jump" is just held, without a new press. The order of
// the calls does not matter.
void ButtonState::Add(const ButtonState& other) {
    const auto isHeldAllTheTime = [](const ButtonState& s) { return s.isHeld && !s.wentDown && !s.wentUp; };
    if (isHeldAllTheTime(*this)) return;
    *this = isHeldAllTheTime(other)
                ? other
                : ButtonState{isHeld || other.isHeld, wentDown || other.wentDown, wentUp || other.wentUp};
}

template <class Button>
void Buttons<Button>::Report(const Button& button, bool isHeld) {
    ButtonState& next = states_[button].next;
    // Stores the new state and compares the old one, so only a change sets a flag. A press and
    // release within one frame leave isHeld false and both flags true.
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
ButtonState Buttons<Button>::Now(const Button& button) const {
    // Unlike operator[], find adds no entry for a button that is merely asked about.
    const auto found = states_.find(button);
    return found == states_.end() ? ButtonState() : found->second.now;
}

template <class Button>
void Buttons<Button>::BeginFrame() {
    for (auto& [button, states] : states_) {
        const bool wasHeld = states.now.isHeld;
        // A held button stays held without further reports, but its wentDown lasts one frame.
        states.now = std::exchange(states.next, {.isHeld = states.next.isHeld});
        // AddToNamed writes only to "now", so a name held by Space looks released here in each
        // frame. If Space is still held, Add replaces this state; if the settings no longer list
        // Space, wentUp remains.
        if (wasHeld && !states.now.isHeld) states.now.wentUp = true;  // also if only the settings had it held
    }
}

// The templates are defined in this file, so another type of button needs its own line here.
template class Buttons<Key>;
template class Buttons<int32_t>;
template class Buttons<std::string>;

const ClassInfo& InputSettings::Class() {
    static const ClassInfo info = Describe<InputSettings, Asset>("OrvelEngine.InputSettings")
                                      .Field<&InputSettings::keys>("keys")
                                      .Field<&InputSettings::mouse>("mouse");
    return info;
}

Input::Input(Engine& engine) : settings(engine.assets.Load<InputSettings>("settings/input")) {
    // The step keeps this pointer, so the Input must outlive the last run of the step.
    RunAfterStep(engine, FrameSteps::FrameStart, FrameSteps::Input, {"TakeReports", [this] { BeginFrame(); }});
}

void Input::ReportKey(Key key, bool isHeld) {
    keys.Report(key, isHeld);
    // Repeats add a stroke each time, although Report ignores them.
    if (isHeld) nextStrokes_.push_back({.key = key});
}

template <class Button>
void Input::AddToNamed(const std::map<std::string, std::vector<Button>>& names, const Buttons<Button>& buttons) {
    for (const auto& [name, sources] : names)
        for (const Button& source : sources) named.states_[name].now.Add(buttons.Now(source));
}

void Input::BeginFrame() {
    // These three must come before AddToNamed, which reads the new key and mouse states and would
    // lose its results to a later named.BeginFrame().
    keys.BeginFrame();
    mouse.BeginFrame();
    named.BeginFrame();
    if (settings) {
        AddToNamed(settings->keys, keys);
        AddToNamed(settings->mouse, mouse);
    }
    pointer = std::exchange(nextPointer_, {}).value_or(pointer);
    wheel = std::exchange(nextWheel_, 0);
    // After the swap, nextStrokes_ holds the previous frame's strokes, which must be cleared
    // before new reports arrive.
    strokes.swap(nextStrokes_);
    nextStrokes_.clear();
}

}  // namespace tessary::engine
