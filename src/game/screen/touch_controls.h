#pragma once

#include "engine/scene_object.h"
#include "engine_extras/screen/controls.h"

namespace tessary::engine {
class AnimalInput;
struct Rectangle;
}  // namespace tessary::engine

/// The controls for touch screens. All of them except the stick are plain buttons.
namespace tessary::game {

/// A disc on the screen that steers while the pointer holds it.
class TouchStick : public engine::Component, public engine::PointerTarget {
public:
    static const engine::ClassInfo& Class();
    void OnUpdate() override;
    void OnDisabled() override { OnPointerUp(); }
    void OnPointerDown() override { isHeld_ = true; }
    void OnPointerUp() override;

    engine::Ref<engine::AnimalInput> input;
    engine::Ref<engine::Rectangle> knob;
    float travel = 40;  ///< the largest distance of the knob from the centre, in units; there the walk is at full speed

private:
    void Tilt(const Vector2& axis);

    bool isHeld_ = false;
};

/// On the first touch of a finger, shows the stick, and hides the key hint and the labels "Key" below its object.
class TouchControls : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnUpdate() override;

    engine::Ref<engine::SceneObject> stick;
    engine::Ref<engine::SceneObject> keyHint;  ///< shown in place of the stick until then
};

}  // namespace tessary::game
