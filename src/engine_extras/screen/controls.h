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
    virtual void OnPointerUp() {}  ///< once for each OnPointerDown, wherever the pointer is then
    virtual void OnPointerLeft() {}
};

/// The base class of elements that can be clicked, and focused with Tab.
class Control : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override { Renew(); }

    bool IsUsable() const { return isInteractable && IsActive(); }
    /// Clicks the control like a player. Does nothing if the control is not usable.
    void Click();
    /// Call this when a click begins to do something else, so that a double-click does not do both.
    void Renew();

    bool isInteractable = true;
    Key key = Key::None;  ///< clicks the control, unless a text field has the focus

protected:
    virtual void OnClick() = 0;

private:
    friend class EventSystem;
    double newSince_ = 0;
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
    /// Sets the toggle. Switching it on first switches off the others of its group.
    void SetOn(bool isOn);

    Ref<ToggleGroup> group;  ///< takes effect when the toggle wakes or is switched on
    StoredEvent<bool> onChanged;

private:
    void OnClick() override { SetOn(!isOn_); }

    bool isOn_ = false;
};

/// At most one of the toggles that refer to the same group is on.
class ToggleGroup : public Component {
public:
    static const ClassInfo& Class();

    void SwitchAllOff();

private:
    friend class Toggle;
    Ref<Toggle> chosen_;
};

/// A field for one line of text, which the player types while the field has the focus.
class TextField : public Control {
public:
    static const ClassInfo& Class();
    static constexpr size_t MostOctets = 256;
    void OnLateUpdate() override;

    /// Applies the text typed in this frame and the keys that delete or move the caret, in their order.
    void Edit(const Input& input);

    std::string text;
    bool isSecret = false;  ///< whether it shows dots instead of the text
    Ref<TextLabel> label;   ///< shows the text
    StoredEvent<> onEdited;

private:
    void OnClick() override;

    /// Octets after the caret. Counted from the end, so that the caret stays there if the game sets a text.
    size_t behindCaret_ = 0;
};

}  // namespace tessary::engine
