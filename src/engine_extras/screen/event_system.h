#pragma once

#include <span>

#include "engine/component.h"
#include "engine_extras/input.h"
#include "foundation/vectors.h"

namespace tessary::engine {

class Control;
struct ScreenElement;

/// Delivers pointer and key input to the UI before the game's own updates. Nothing can be clicked without an event
/// system; if there are several, the first one is used. A click is a press and a release over the same control. Tab
/// focuses the next control, and Enter clicks the marked one. In a text field, Enter moves to the next field, or clicks
/// the button after the last field. Keys do not reach a control whose centre is covered. The second click of a
/// double-click does not reach a control that the first one has shown or renewed.
class EventSystem : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;
    void OnUpdate() override;

    /// Returns the first active event system, or none.
    static Ref<EventSystem> Current(Engine& engine);

    /// Returns the control that has the focus: Enter clicks it, or it receives the typed text.
    const Ref<Control>& Reached() const { return reached_; }
    void Reach(const Ref<Control>& control);
    /// Whether the control has the focus or is under the pointer.
    bool IsMarked(const Control& control) const;

    /// Whether a text field uses the keys, so that they must not control the game.
    bool IsTyping() const;
    /// Whether the pointer is over an element, so that it must not control the game. A drag keeps the answer with which
    /// it began.
    bool HasPointer() const { return hasPointer_; }

private:
    using Elements = std::span<const ScreenElement>;

    void FollowPointer(const Input& input);
    void FollowKeys(const Input& input);
    /// Returns whether the pointer has dragged a list by a row.
    bool Scroll(Elements elements, const Input& input);
    bool BeginsSecondClick(const Input& input) const;
    void Tab(int direction);
    Ref<Control> NextControl(int direction) const;
    Ref<Control> ControlAfter(const Ref<Control>& control, int direction) const;
    void Strike(const Ref<Control>& control, Key key);
    void Release(Ref<SceneObject>& held);
    Elements LayOut() const;

    Ref<SceneObject> hovered_, pressed_, struck_;  ///< the objects with the targets
    Key strikingKey_ = Key::None;
    Ref<Control> reached_;
    Vector2 lastPointer_ = Input::Nowhere;
    Vector2 grip_{0, 0};  ///< where the pointer was pressed, or last scrolled a list
    Vector2 clickPlace_{0, 0};
    double clickTime_ = -1;
    bool hasPointer_ = false;
    bool showsHover_ = false;  ///< whether the pointer has moved since the last Tab and is not a finger
    ListPlace listPlace_;
};

}  // namespace tessary::engine
