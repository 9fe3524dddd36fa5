/*
 * Turns a held pointer into a walking direction, and switches the screen to touch controls. While
 * the stick is held, each update turns the pointer's position into an axis for the input and the
 * knob; releasing or disabling it centres both. The switch waits for touch input, does its work
 * once and disables itself.
 */
#include "game/screen/touch_controls.h"

#include "engine/describe.h"
#include "engine_extras/input.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/screen.h"
#include "game/find.h"
#include "packages/animals/animal_input.h"

namespace tessary::game {

const engine::ClassInfo& TouchStick::Class() {
    static const engine::ClassInfo info = engine::Describe<TouchStick, Component>("TouchStick")
                                              .Requires<engine::Rectangle>()
                                              .Field<&TouchStick::input>("input")
                                              .Field<&TouchStick::knob>("knob")
                                              .Field<&TouchStick::travel>("travel");
    return info;
}

void TouchStick::OnUpdate() {
    if (!isHeld_) return;
    const engine::ScreenBox box = GetEngine().Get<engine::Screen>().BoxOf(*GetObject().Get<engine::Rectangle>());
    // With a travel of 40 and a scale of 2, a pointer 40 to the right of the middle gives a pull
    // of 0.5.
    const Vector2 pull = (GetEngine().Get<engine::Input>().pointer - box.middle) / (box.scale * travel);
    // Shortens only pulls longer than 1, so (3, 4) becomes (0.6, 0.8). The minimum of 1 also
    // avoids a division by zero in the centre.
    Tilt(pull / std::max(glm::length(pull), 1.0f));
}

void TouchStick::OnPointerUp() {
    isHeld_ = false;
    // Without this, the input would keep the last axis, since OnUpdate writes nothing once the
    // stick is released.
    Tilt({0, 0});
}

void TouchStick::Tilt(const Vector2& axis) {
    if (input) input->stick = axis;
    if (knob) knob->anchoredPosition = Vector3(axis * travel, 0);
}

const engine::ClassInfo& TouchControls::Class() {
    static const engine::ClassInfo info = engine::Describe<TouchControls, Component>("TouchControls")
                                              .Field<&TouchControls::stick>("stick")
                                              .Field<&TouchControls::keyHint>("keyHint");
    return info;
}

void TouchControls::OnUpdate() {
    if (!GetEngine().Get<engine::Input>().hasTouch) return;
    Show(stick, true);
    Show(keyHint, false);
    for (const auto& control : GetObject().GetAll<engine::Control>(engine::Where::Children, engine::Inactive::Include))
        Show(ChildAt(control->GetObject(), "Key"), false);
    SetEnabled(false);
}

}  // namespace tessary::game
