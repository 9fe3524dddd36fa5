/*
 * Carries button presses and releases from rendered frames over to fixed steps, which may run more
 * or less often. Update samples the watched buttons and counts their presses and releases, and
 * FixedUpdate takes at most one of these per button and step to set its status. A button is
 * watched from its first query on.
 */
#include "toolkit/input/fixed_update_input.h"

#include "engine/engine.h"
#include "engine_extras/input.h"

namespace tessary {
namespace {

bool TakeButtonEvent(int32_t& count) { return count > 0 && count--; }

// Lets the first call at a given time through and rejects repeats at the same time.
bool HasTimeMovedOn(double& last, double now) {
    const bool hasMovedOn = now > last;
    if (hasMovedOn) last = now;
    return hasMovedOn;
}

}  // namespace

void FixedUpdateInput::ButtonState::Update(bool isHeld, bool wentDown, int64_t frame) {
    // A button is also sampled at its first query, so one frame may report the same press twice.
    const bool isNewPress = std::exchange(lastUpdateFrame_, frame) != frame && wentDown;
    // A new press while the button counts as held implies a release in between, so both are
    // counted.
    if (wasHeld_ && (!isHeld || isNewPress)) ++ups_;
    if (isNewPress) ++downs_;
    // A tap within one frame arrives as wentDown without isHeld. It still counts as held here, so
    // that the next sample adds the release.
    wasHeld_ = isNewPress || (wasHeld_ && isHeld);
}

// Only a release can end a press, and only a press can follow a release. A tap counted between two
// steps thus shows as Down, then Up, then None.
void FixedUpdateInput::ButtonState::FixedUpdate() {
    using enum ButtonStatus;
    if (IsPressed()) {
        status_ = TakeButtonEvent(ups_) ? Up : Pressed;
    } else {
        status_ = TakeButtonEvent(downs_) ? Down : None;
    }
}

FixedUpdateInput::FixedUpdateInput(engine::Engine& engine)
    : clock_(engine.clock), input_(engine.Get<engine::Input>()) {}

template <class Source, class Entry>
void FixedUpdateInput::Sample(const Source& source, Entry& entry) const {
    entry.second.Update(source.IsHeld(entry.first), source.WentDown(entry.first), clock_.FrameCount());
}

template <class Button, class Source, class Name>
auto FixedUpdateInput::Watch(States<Button>& states, const Source& source, const Name& name) -> const ButtonState& {
    auto found = states.find(name);
    // Samples at once, so that a press in the current frame is not lost. The status follows with
    // the next FixedUpdate.
    if (found == states.end()) Sample(source, *(found = states.try_emplace(Button(name)).first));
    return found->second;
}

engine::Key FixedUpdateInput::KeyNamed(std::string_view name) {
    // Built at the first call. Lower-case names on both sides make the lookup ignore case.
    static const auto keyCodeByName = [] {
        std::map<std::string, engine::Key> keys;
        for (const EnumEntry& key : EnumEntries(engine::Key{})) keys[ToLower(key.name)] = engine::Key(key.value);
        return keys;
    }();
    const auto found = keyCodeByName.find(ToLower(name));
    if (found == keyCodeByName.end()) throw ArgumentOutOfRangeException("name", Format("Unsupported key: {0}", name));
    return found->second;
}

auto FixedUpdateInput::KeyState(engine::Key key) -> const ButtonState& {
    if (const auto code = static_cast<int32_t>(key); code < 0 || code >= engine::keyCount)
        throw ArgumentOutOfRangeException("key", Format("Unsupported key: {0}", code));
    return Watch(keyStates_, input_.keys, key);
}

auto FixedUpdateInput::MouseState(int32_t button) -> const ButtonState& {
    if (button < 0 || button > 2)
        throw ArgumentOutOfRangeException("button", Format("Unsupported button: {0}", button));
    return Watch(mouseStates_, input_.mouse, button);
}

auto FixedUpdateInput::NamedState(std::string_view name) -> const ButtonState& {
    return Watch(buttonStates_, input_.named, name);
}

void FixedUpdateInput::Update(bool force) {
    // A forced call leaves the stored time alone, so a normal call may still follow in the same
    // frame. The frame number keeps it from counting a press twice.
    if (!force && !HasTimeMovedOn(lastUpdateTime_, clock_.FrameUnscaledTime())) return;
    for (auto& entry : keyStates_) Sample(input_.keys, entry);
    for (auto& entry : mouseStates_) Sample(input_.mouse, entry);
    for (auto& entry : buttonStates_) Sample(input_.named, entry);
}

void FixedUpdateInput::FixedUpdate(bool force) {
    // Without this check, a second call in the same step would take another event and skip a
    // status.
    if (!force && !HasTimeMovedOn(lastFixedUpdateTime_, clock_.FixedUnscaledTime())) return;
    for (auto& [key, state] : keyStates_) state.FixedUpdate();
    for (auto& [button, state] : mouseStates_) state.FixedUpdate();
    for (auto& [name, state] : buttonStates_) state.FixedUpdate();
}

}  // namespace tessary
