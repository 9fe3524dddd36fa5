#pragma once

#include <vector>

#include "engine/scene_object.h"
#include "engine_extras/screen/controls.h"
#include "game/screen/motion.h"

namespace tessary::engine {
struct Image;
struct Rectangle;
}  // namespace tessary::engine

/// Small effect components for panels, images and buttons. Each works independently, on its own object.
namespace tessary::game {

/// Whenever it is enabled, slides a panel to a first position, and after a delay to a second one. A position of zero
/// counts as not set.
class RectTransformLerp : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override { sliding_.Stop(); }

    engine::Ref<engine::Rectangle> targetRectTransform;  ///< if none, that of its object
    Vector3 basePosition{0, 0, 0}, firstTargetPosition{0, 0, 0}, secondTargetPosition{0, 0, 0};
    float lerpDuration = 1, lerpDuration2 = 1, delayBeforeSecondLerp = 1;
    bool deactivateOnComplete = true;

private:
    engine::Routine Slide();
    bool Step(Motion& motion, const Vector3& from, const Vector3& to) const;

    engine::RoutineHandle sliding_;
};

/// Whenever it is enabled, fades a picture in.
class ImageFadeOverTime : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnEnabled() override;
    void OnUpdate() override;

    float fadeTime = 5;
    engine::Ref<engine::Image> image;

private:
    Motion fade_;
};

/// Shrinks a button while it is pressed.
class ButtonClickEffect : public engine::Component, public engine::PointerTarget {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;
    void OnDisabled() override;
    void OnUpdate() override;
    void OnPointerDown() override;
    void OnPointerUp() override;

    float scaleAmount = 0.95f, animationDuration = 0.1f;

private:
    Vector3 restScale_{1, 1, 1};
    Motion motion_;
    bool isPressed_ = false;
};

/// Moves the slider of its object smoothly to a new value.
class GlidingBar : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnUpdate() override;

    void SetGoal(float value);

    float seconds = 0.3f;

private:
    float from_ = 0, goal_ = 0;
    Motion motion_;
};

class ApplicationFPS60 : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;

    int32_t targetFPS = 60;
};

/// For developers: the space key shows and hides some objects. In content files, its class is called "test".
class DebugToggle : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnUpdate() override;

    std::vector<engine::Ref<engine::SceneObject>> objects;
    bool enabled = false;  ///< whether the objects are shown; in content, it hides the component's own `enabled`
};

}  // namespace tessary::game
