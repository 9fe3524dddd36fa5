#pragma once

#include <string>

#include "engine/component.h"
#include "engine/stored_event.h"
#include "engine_extras/key.h"

/// The UI controls: buttons, toggles and text fields. An EventSystem delivers pointer and key input to them.
namespace tessary::engine {

class Input;
struct TextLabel;

/// An interface for components that receive pointer events. A target is notified when the topmost element under the
/// pointer is its object or a descendant, unless an object between the two has its own target or control.
struct PointerTarget {
    virtual ~PointerTarget() = default;
    virtual void OnPointerDown() {}
    virtual void OnPointerUp() {}  ///< once for each down, wherever the pointer is by then
    virtual void OnPointerLeft() {}
};

/// The base class of elements that can be clicked, and focused with Tab.
class Control : public Component {
public:
    static const ClassInfo& Class();

    bool IsUsable() const { return isInteractable && IsActive(); }
    /// As by the player: nothing happens unless the control is usable.
    void Click();

    bool isInteractable = true;
    Key key = Key::None;  ///< clicks it, except while a text field is reached

protected:
    virtual void OnClick() = 0;
};

class Button : public Control {
public:
    static const ClassInfo& Class();

    StoredEvent<> onClicked;

private:
    void OnClick() override { onClicked.Raise(); }
};

class ToggleGroup;

class Toggle : public Control {
public:
    static const ClassInfo& Class();
    void OnWake() override;

    bool IsOn() const { return isOn_; }
    /// Switching on first switches the others of the group off.
    void SetOn(bool isOn);

    Ref<ToggleGroup> group;  ///< counts when the toggle wakes or is switched on
    StoredEvent<bool> onChanged;

private:
    void OnClick() override { SetOn(!isOn_); }

    bool isOn_ = false;
};

/// Of the toggles that name it, at most one is on.
class ToggleGroup : public Component {
public:
    static const ClassInfo& Class();

    void SwitchAllOff();

private:
    friend class Toggle;
    Ref<Toggle> chosen_;
};

/// One line that the player writes while the field is reached.
class TextField : public Control {
public:
    static const ClassInfo& Class();
    static constexpr size_t MostOctets = 256;
    void OnLateUpdate() override;

    /// Takes what was typed in this frame, and the keys that erase or move the caret.
    void Edit(const Input& input);

    std::string text;
    bool isSecret = false;  ///< shows dots
    Ref<TextLabel> label;   ///< where the text is shown
    StoredEvent<> onEdited;

private:
    void OnClick() override;
    bool Strikes(Key struck, const Input& input);

    size_t behindCaret_ = 0;  ///< in octets; counted from the end, it stays there when the game sets a text
    Key repeating_ = Key::None;
    double repeatsAt_ = 0;
};

}  // namespace tessary::engine
