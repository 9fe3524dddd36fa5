/*
 * Turns clicks and keystrokes into changes of state and raised events. Click passes through
 * IsUsable to the virtual OnClick, which raises an event, flips a toggle or gives a text field the
 * focus. Toggles of one group coordinate through its chosen_ reference. The EventSystem passes
 * input to Edit of the focused field, and OnLateUpdate then copies the result to the label. Carets
 * are octet offsets, kept at the beginning of a UTF-8 character.
 */
#include "engine_extras/screen/controls.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/input.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/text_label.h"

namespace tessary::engine {
namespace {

constexpr std::string_view secretDot = "\u2022";

/// Returns the start of the character that contains this octet.
size_t CharacterAt(std::string_view text, size_t place) {
    while (place > 0 && place < text.size() && !BeginsCharacter(text[place])) --place;
    return place;
}

// The octet before a character's start belongs to the previous character, so CharacterAt finds
// that one's start.
size_t CharacterBefore(std::string_view text, size_t place) { return place > 0 ? CharacterAt(text, place - 1) : 0; }

// Moves at least one octet, then on to the next start or the end of the text.
size_t CharacterAfter(std::string_view text, size_t place) {
    while (place < text.size() && ++place < text.size() && !BeginsCharacter(text[place])) continue;
    return place;
}

// The text may have changed since the caret was stored. A count beyond its length gives 0, and a
// place within a character moves back to its start. With 5 octets, 2 behind gives 3 and 9 behind
// gives 0.
size_t CaretIn(std::string_view text, size_t behind) {
    return CharacterAt(text, text.size() - std::min(behind, text.size()));
}

}  // namespace

const ClassInfo& Control::Class() {
    static const ClassInfo info = Describe<Control, Component>("OrvelEngine.Control")
                                      .Requires<Rectangle>()
                                      .Field<&Control::isInteractable>("isInteractable")
                                      .Field<&Control::key>("key")
                                      .Method<&Control::Click>("Click");
    return info;
}

void Control::Click() {
    if (IsUsable()) OnClick();
}

void Control::Renew() { newSince_ = GetEngine().clock.FrameUnscaledTime(); }

const ClassInfo& Button::Class() {
    static const ClassInfo info =
        Describe<Button, Control>("OrvelEngine.Button").Field<&Button::onClicked>("onClicked");
    return info;
}

const ClassInfo& Toggle::Class() {
    // The field isOn is bound to the member, not to SetOn, so a toggle can wake switched on
    // without its group knowing. OnWake makes up for that.
    static const ClassInfo info = Describe<Toggle, Control>("OrvelEngine.Toggle")
                                      .Field<&Toggle::isOn_>("isOn")
                                      .Field<&Toggle::group>("group")
                                      .Field<&Toggle::onChanged>("onChanged")
                                      .Method<&Toggle::SetOn>("SetOn", "isOn");
    return info;
}

// Of two toggles stored as on, the one that wakes later stays on. It raises no onChanged for
// itself, but the one it replaces does.
void Toggle::OnWake() {
    if (!isOn_ || !group || group->chosen_.OrNull() == this) return;
    group->SwitchAllOff();
    group->chosen_ = *this;
}

void Toggle::SetOn(bool isOn) {
    // Setting the same value raises nothing, which also ends calls that listeners send back here.
    if (isOn == isOn_) return;
    if (isOn && group) {
        group->SwitchAllOff();
        // A listener of the previous toggle may have chosen another one.
        if (!group || (group->chosen_ && group->chosen_->isOn_)) return;
        group->chosen_ = *this;
    }
    // Set before the event, so that listeners already see the new state.
    isOn_ = isOn;
    onChanged.Raise(isOn);
}

const ClassInfo& ToggleGroup::Class() {
    static const ClassInfo info =
        Describe<ToggleGroup, Component>("OrvelEngine.ToggleGroup").Method<&ToggleGroup::SwitchAllOff>("SwitchAllOff");
    return info;
}

void ToggleGroup::SwitchAllOff() {
    // The group forgets the toggle before its listeners run, so a choice that they make is not
    // erased afterwards.
    if (const Ref<Toggle> former = std::exchange(chosen_, {})) former->SetOn(false);
}

const ClassInfo& TextField::Class() {
    static const ClassInfo info = Describe<TextField, Control>("OrvelEngine.TextField")
                                      .Field<&TextField::text>("text")
                                      .Field<&TextField::isSecret>("isSecret")
                                      .Field<&TextField::label>("label")
                                      .Field<&TextField::onEdited>("onEdited");
    return info;
}

void TextField::OnClick() {
    behindCaret_ = 0;
    if (const Ref<EventSystem> events = EventSystem::Current(GetEngine())) events->Reach(*this);
}

// Works with an offset from the start, and converts it back to a count from the end when all
// strokes are applied.
void TextField::Edit(const Input& input) {
    size_t caret = CaretIn(text, behindCaret_);
    bool hasChanged = false;
    const auto replace = [&](size_t from, size_t to, std::string_view with) {
        // Backspace at the start and Delete at the end replace nothing, so they do not count as an
        // edit.
        if (from == to && with.empty()) return;
        text.replace(from, to - from, with);
        caret = from + with.size();
        hasChanged = true;
    };
    for (const auto& [key, typed] : input.strokes) {
        for (size_t from = 0, to; from < typed.size(); from = to) {
            to = CharacterAfter(typed, from);
            const std::string_view character = std::string_view(typed).substr(from, to - from);
            // Without the cast, octets above 127 would be negative where char is signed, and
            // accented letters would be dropped as control characters.
            const bool isPrintable = static_cast<uint8_t>(character[0]) >= ' ' && IsValidUtf8(character);
            // The limit counts octets, and a character is inserted whole or not at all. At 255
            // octets, one of two octets is skipped, but a following "a" still fits.
            if (isPrintable && text.size() + character.size() <= MostOctets) replace(caret, caret, character);
        }
        if (key == Key::Backspace) replace(CharacterBefore(text, caret), caret, {});
        if (key == Key::Delete) replace(caret, CharacterAfter(text, caret), {});
        if (key == Key::LeftArrow) caret = CharacterBefore(text, caret);
        if (key == Key::RightArrow) caret = CharacterAfter(text, caret);
        if (key == Key::Home) caret = 0;
        if (key == Key::End) caret = text.size();
    }
    // Stored before the event, because a listener may replace the text.
    behindCaret_ = text.size() - caret;
    if (hasChanged) onEdited.Raise();
}

void TextField::OnLateUpdate() {
    if (!label) return;
    size_t caret = CaretIn(text, behindCaret_);
    if (isSecret) {
        label->text.clear();
        for (const char octet : text)
            if (BeginsCharacter(octet)) label->text += secretDot;
        // Each character before the caret becomes one dot of several octets. In "añb" with the
        // caret at octet 3, two characters precede it, so it moves behind the second dot.
        caret = secretDot.size() * std::count_if(text.begin(), text.begin() + caret, BeginsCharacter);
    } else {
        label->text = text;
    }
    const Ref<EventSystem> events = EventSystem::Current(GetEngine());
    label->caret = events && events->Reached().OrNull() == this ? std::optional(caret) : std::nullopt;
}

}  // namespace tessary::engine
