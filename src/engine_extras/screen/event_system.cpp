#include "engine_extras/screen/event_system.h"

#include <ranges>

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine/guarded_call.h"
#include "engine_extras/active_list.h"
#include "engine_extras/input.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/screen.h"

namespace tessary::engine {
namespace {

const ScreenElement* TopmostAt(std::span<const ScreenElement> elements, const Vector2& point) {
    for (const ScreenElement& element : elements | std::views::reverse) {
        const bool isSolid = element.wantsPointer || (element.image && element.image->color.a > 0);
        if (isSolid && element.takesInput && element.box.Contains(point)) return &element;
    }
    return nullptr;
}

/// Returns the nearest object with a control or a target, starting with the element's own.
Ref<SceneObject> ReceiverOf(const ScreenElement* element) {
    Ref<Transform> above = element ? &element->object->GetTransform() : nullptr;
    while (above && !above->GetObject().Get<Control>() && !above->GetObject().Get<PointerTarget>())
        above = above->Parent();
    return above ? &above->GetObject() : nullptr;
}

Ref<Control> ControlOf(const Ref<SceneObject>& object) { return object ? object->Get<Control>() : nullptr; }

bool IsOpenToKeys(std::span<const ScreenElement> elements, const ScreenElement& element) {
    return element.control && element.control->isInteractable &&
           ReceiverOf(TopmostAt(elements, element.box.middle)).OrNull() == element.object;
}

template <auto callback>
void TellTargets(const Ref<SceneObject>& object, std::string_view name) {
    // By index, and with a new check each time, because a target may add components or destroy the object.
    for (size_t i = 0; object && i < object->Components().size(); ++i) {
        Component& component = *object->Components()[i];
        auto* const target = dynamic_cast<PointerTarget*>(&component);
        try {
            if (target && component.IsEnabled()) (target->*callback)();
        } catch (...) {
            ReportFailure(component, name);
        }
    }
}

void ClickGuarded(const Ref<Control>& control) {
    if (control) RunCallback<&Control::Click>(*control, "Click");
}

}  // namespace

const ClassInfo& EventSystem::Class() {
    static const ClassInfo info =
        Describe<EventSystem, Component>("OrvelEngine.EventSystem").OnePerObject().ExecutionOrder(-1000);
    return info;
}

void EventSystem::OnEnabled() {
    GetEngine().Get<Screen>();
    GetEngine().Get<ActiveList<EventSystem>>().Add(*this, listPlace_);
}

void EventSystem::OnDisabled() {
    GetEngine().Get<ActiveList<EventSystem>>().Remove(listPlace_);
    Release(pressed_);
    Release(struck_);
    reached_ = nullptr;
}

Ref<EventSystem> EventSystem::Current(Engine& engine) { return engine.Get<ActiveList<EventSystem>>().First(); }

void EventSystem::Reach(const Ref<Control>& control) {
    reached_ = control;
    showsHover_ = false;
}

bool EventSystem::IsMarked(const Control& control) const {
    const bool isHovered = showsHover_ && hovered_.OrNull() == &control.GetObject();
    return control.isInteractable && (isHovered || reached_.OrNull() == &control);
}

bool EventSystem::IsTyping() const { return dynamic_cast<TextField*>(reached_.OrNull()) != nullptr; }

EventSystem::Elements EventSystem::LayOut() const { return GetEngine().Get<Screen>().LayOut(); }

void EventSystem::OnUpdate() {
    if (Current(GetEngine()).OrNull() != this) return;
    const Input& input = GetEngine().Get<Input>();
    if (reached_ && !reached_->IsUsable()) reached_ = nullptr;
    FollowPointer(input);
    FollowKeys(input);
}

void EventSystem::FollowPointer(const Input& input) {
    const Elements elements = LayOut();
    const bool hasDragged = Scroll(elements, input);
    const ScreenElement* const topmost = TopmostAt(elements, input.pointer);
    const Ref<SceneObject> receiver = ReceiverOf(topmost);
    if (input.mouse.WentDown(0) || !input.mouse.IsHeld(0)) hasPointer_ = topmost != nullptr;
    if (const Vector2 last = std::exchange(lastPointer_, input.pointer); last != input.pointer) {
        showsHover_ = last != Input::Nowhere && !input.hasTouch;
        // So that only one control is marked.
        if (showsHover_ && ControlOf(receiver) && !IsTyping()) reached_ = nullptr;
    }
    if (receiver != hovered_)
        TellTargets<&PointerTarget::OnPointerLeft>(std::exchange(hovered_, receiver), "OnPointerLeft");

    if (hasDragged) Release(pressed_);  // a drag is not a click

    const auto letGo = [&] {
        const bool isClick = pressed_ && pressed_ == receiver;
        Release(pressed_);
        if (!isClick) return;
        clickPlace_ = input.pointer;
        clickTime_ = GetEngine().clock.FrameUnscaledTime();
        ClickGuarded(ControlOf(receiver));
    };
    // The button may have been released and pressed again between two frames, or the reverse.
    if (input.mouse.WentUp(0)) letGo();
    if (input.mouse.WentDown(0)) {
        const Ref<Control> control = ControlOf(receiver);
        const bool isSecondClick = BeginsSecondClick(input);
        // A press beside all controls may begin a drag of the camera, so it takes the focus only from a text field.
        const bool takesFocus = control ? control != reached_ : IsTyping();
        if (takesFocus && !isSecondClick) reached_ = nullptr;  // the first click may have reached it
        if (!control || (control->IsUsable() && !(isSecondClick && control->newSince_ >= clickTime_)))
            TellTargets<&PointerTarget::OnPointerDown>(pressed_ = receiver, "OnPointerDown");
    }
    if (!input.mouse.IsHeld(0)) letGo();
}

/// Whether a press would begin the second click of a double-click.
bool EventSystem::BeginsSecondClick(const Input& input) const {
    constexpr double longestPause = 0.5;
    constexpr float largestDistance = 32;  // in units, because a finger never hits the same pixel twice
    return GetEngine().clock.FrameUnscaledTime() < clickTime_ + longestPause &&
           glm::distance(input.pointer, clickPlace_) < largestDistance * GetEngine().Get<Screen>().PixelsPerUnit();
}

bool EventSystem::Scroll(Elements elements, const Input& input) {
    const bool isDragging = input.mouse.IsHeld(0) && !input.mouse.WentDown(0);
    if (!isDragging) grip_ = input.pointer;
    for (const ScreenElement& element : elements | std::views::reverse) {
        Rows* const rows = element.rows;
        if (!rows || rows->shownRows == rows->allRows || !element.takesInput || !element.box.Contains(grip_)) continue;
        rows->firstRow -= input.wheel;
        const float dragged = input.pointer.y - grip_.y;
        if (std::abs(dragged) < element.box.size.y / rows->shownRows / 2) return false;
        rows->firstRow += dragged > 0 ? 1 : -1;
        grip_.y = input.pointer.y;
        return true;
    }
    return false;
}

void EventSystem::FollowKeys(const Input& input) {
    if (!input.keys.IsHeld(strikingKey_)) Release(struck_);
    if (auto* const field = dynamic_cast<TextField*>(reached_.OrNull())) field->Edit(input);
    if (!input.keys.DidAnyGoDown()) return;

    const auto& keys = input.keys;
    const Key enter = keys.WentDown(Key::KeypadEnter) ? Key::KeypadEnter : Key::Return;
    if (keys.WentDown(Key::Escape) && reached_) return Reach({});
    if (keys.WentDown(Key::Tab)) return Tab(keys.IsHeld(Key::LeftShift) || keys.IsHeld(Key::RightShift) ? -1 : 1);
    if (IsTyping()) {
        if (!keys.WentDown(enter)) return;
        Reach(NextControl(1));
        if (dynamic_cast<Button*>(reached_.OrNull())) Strike(reached_, enter);
        return;
    }

    // Click only one control in a frame, because the key that opens a panel may also close it.
    const Elements elements = LayOut();
    const Ref<Control> marked = !reached_ && showsHover_ ? ControlOf(hovered_) : reached_;
    for (const ScreenElement& element : elements | std::views::reverse) {
        if (!element.control) continue;
        const Key key = element.control == marked.OrNull() && keys.WentDown(enter) ? enter : element.control->key;
        if (keys.WentDown(key) && IsOpenToKeys(elements, element)) return Strike(element.control, key);
    }
}

void EventSystem::Tab(int direction) {
    const auto rowsOf = [](const Ref<Control>& control) {
        return control ? control->GetObject().Get<Rows>(Where::Parents) : nullptr;
    };
    // Before the focus leaves a list, scroll through its hidden rows.
    const Ref<Rows> rows = rowsOf(reached_);
    if (rows && rowsOf(ControlAfter(reached_, direction)) != rows) rows->firstRow += direction;
    Reach(NextControl(direction));
}

/// Returns the next control after the reached one, and the first one after the last.
Ref<Control> EventSystem::NextControl(int direction) const {
    const Ref<Control> next = ControlAfter(reached_, direction);
    return next ? next : ControlAfter({}, direction);
}

/// Returns the next control in the order of the layout, or none after the last. Starts with the first if none is given.
Ref<Control> EventSystem::ControlAfter(const Ref<Control>& control, int direction) const {
    const Elements elements = LayOut();
    const auto count = std::ssize(elements);
    auto i = direction > 0 ? -1 : count;
    if (control) i = std::ranges::find(elements, control.OrNull(), &ScreenElement::control) - elements.begin();
    for (i += direction; i >= 0 && i < count; i += direction)
        if (IsOpenToKeys(elements, elements[i])) return elements[i].control;
    return {};
}

void EventSystem::Strike(const Ref<Control>& control, Key key) {
    const Ref<Control> target = control;  // a copy, because the argument may be a member that a listener changes
    Release(struck_);
    if (!target) return;
    strikingKey_ = key;
    TellTargets<&PointerTarget::OnPointerDown>(struck_ = target->GetObject(), "OnPointerDown");
    ClickGuarded(target);
}

void EventSystem::Release(Ref<SceneObject>& held) {
    TellTargets<&PointerTarget::OnPointerUp>(std::exchange(held, {}), "OnPointerUp");
}

}  // namespace tessary::engine
