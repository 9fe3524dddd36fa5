/*
 * Animates panels, pictures, buttons and bars over time, and adds two small helpers for the frame
 * rate and for debugging. The animated components share one pattern: an event such as enabling, a
 * press or a new goal starts a Motion, and each frame advances it by the clock's DeltaTime and
 * applies its Share. RectTransformLerp does this in a routine, the others in OnUpdate. Once a
 * Motion is over, Advance returns false, and the component leaves its target alone until the next
 * event.
 */
#include "game/screen/effects.h"

#include "engine/describe.h"
#include "engine_extras/input.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/rectangle.h"
#include "foundation/platform.h"
#include "game/find.h"

namespace tessary::game {
namespace {

// Compares the squared length, so a position counts as set from a length of about 0.00001. (0,
// 0.001, 0) gives 0.000001 and is set.
bool IsSet(const Vector3& position) { return glm::dot(position, position) >= 1e-10f; }

}  // namespace

const engine::ClassInfo& RectTransformLerp::Class() {
    using Self = RectTransformLerp;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("RectTransformLerp")
                                              .Field<&Self::targetRectTransform>("targetRectTransform")
                                              .Field<&Self::basePosition>("basePosition")
                                              .Field<&Self::firstTargetPosition>("firstTargetPosition")
                                              .Field<&Self::secondTargetPosition>("secondTargetPosition")
                                              .Field<&Self::lerpDuration>("lerpDuration")
                                              .Field<&Self::lerpDuration2>("lerpDuration2")
                                              .Field<&Self::delayBeforeSecondLerp>("delayBeforeSecondLerp")
                                              .Field<&Self::deactivateOnComplete>("deactivateOnComplete");
    return info;
}

void RectTransformLerp::OnEnabled() {
    // Without a rectangle from either source no slide starts, so Slide can use it unchecked up to
    // its first wait.
    if (!targetRectTransform) targetRectTransform = GetObject().Get<engine::Rectangle>();
    if (targetRectTransform) sliding_ = StartRoutine(Slide());
}

engine::Routine RectTransformLerp::Slide() {
    if (IsSet(basePosition)) targetRectTransform->anchoredPosition = basePosition;
    // Read after the jump to the base. Without a base, the slide starts wherever the panel stands,
    // for example where OnDisabled stopped it.
    const Vector3 start = targetRectTransform->anchoredPosition;
    co_await engine::NextFrame();
    // Unlike the other two positions, the first target is not tested with IsSet, so zero is a real
    // goal here. With a duration of 1 and frames of 0.4 seconds, the shares are 0.4, 0.8 and 1.
    for (Motion in(lerpDuration); Step(in, start, firstTargetPosition);) co_await engine::NextFrame();
    if (IsSet(secondTargetPosition)) {
        co_await engine::Seconds(delayBeforeSecondLerp);
        for (Motion out(lerpDuration2); Step(out, firstTargetPosition, secondTargetPosition);)
            co_await engine::NextFrame();
    }
    // Hides the component's own object, even if the rectangle belongs to another. Without a second
    // position this follows the first arrival at once, because the delay belongs to the second
    // slide.
    if (deactivateOnComplete) GetObject().SetActive(false);
}

/// Moves the panel by one frame. Returns false when it has arrived.
bool RectTransformLerp::Step(Motion& motion, const Vector3& from, const Vector3& to) const {
    motion.Advance(GetEngine().clock.DeltaTime());
    // Checked again because the rectangle may be gone after a wait. Time still advances, so the
    // routine ends either way.
    if (targetRectTransform) targetRectTransform->anchoredPosition = glm::mix(from, to, motion.Share());
    return !motion.IsOver();
}

const engine::ClassInfo& ImageFadeOverTime::Class() {
    using Self = ImageFadeOverTime;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("ImageFadeOverTime")
                                              .Field<&Self::fadeTime>("fadeTime")
                                              .Field<&Self::image>("image");
    return info;
}

void ImageFadeOverTime::OnEnabled() {
    fade_ = Motion(fadeTime);
    if (image) image->color.a = 0;
}

void ImageFadeOverTime::OnUpdate() {
    // Advance comes first, so time runs even without an image. With a fadeTime of 5, alpha is 0.4
    // after 2 seconds.
    if (fade_.Advance(GetEngine().clock.DeltaTime()) && image) image->color.a = fade_.Share();
}

const engine::ClassInfo& ButtonClickEffect::Class() {
    using Self = ButtonClickEffect;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("ButtonClickEffect")
                                              .Field<&Self::scaleAmount>("scaleAmount")
                                              .Field<&Self::animationDuration>("animationDuration");
    return info;
}

// The scale found here is the one the button returns to, so a later change from outside is lost at
// the next press or disabling.
void ButtonClickEffect::OnWake() { restScale_ = GetTransform().LocalScale(); }

/// Resets the button, because a button that hides itself must not look pressed when it is shown again.
void ButtonClickEffect::OnDisabled() {
    isPressed_ = false;
    motion_ = {};
    GetTransform().SetLocalScale(restScale_);
}

void ButtonClickEffect::OnUpdate() {
    if (!motion_.Advance(GetEngine().clock.DeltaTime())) return;
    const Vector3 goal = isPressed_ ? restScale_ * scaleAmount : restScale_;
    // Mixes from the current scale, not from a stored start, so a release halfway through a press
    // turns back without a jump. With a duration of 0.1, a goal of 0.95 and frames of 0.04
    // seconds, the scale goes 1, 0.98, 0.956, 0.95.
    GetTransform().SetLocalScale(glm::mix(GetTransform().LocalScale(), goal, motion_.Share()));
}

void ButtonClickEffect::OnPointerDown() {
    isPressed_ = true;
    motion_ = Motion(animationDuration);
    PlaySound(GetObject(), "SFX/press");
}

void ButtonClickEffect::OnPointerUp() {
    isPressed_ = false;
    motion_ = Motion(animationDuration);
}

const engine::ClassInfo& GlidingBar::Class() {
    // SetGoal and OnUpdate use the slider without a check and rely on this requirement.
    static const engine::ClassInfo info = engine::Describe<GlidingBar, Component>("GlidingBar")
                                              .Requires<engine::Slider>()
                                              .Field<&GlidingBar::seconds>("seconds")
                                              .Method<&GlidingBar::SetGoal>("SetGoal", "value");
    return info;
}

void GlidingBar::SetGoal(float value) {
    // Lets callers repeat the same goal each frame; otherwise each call would restart the glide.
    if (!motion_.IsOver() && value == goal_) return;
    // Starts from where the bar stands. If a glide from 100 to 40 has reached 70 when a goal of 20
    // arrives, it continues from 70 and takes the full time again.
    from_ = GetObject().Get<engine::Slider>()->Value();
    goal_ = value;
    if (from_ != goal_ || !motion_.IsOver()) motion_ = Motion(seconds);
}

void GlidingBar::OnUpdate() {
    if (motion_.Advance(GetEngine().clock.DeltaTime()))
        GetObject().Get<engine::Slider>()->SetValue(glm::mix(from_, goal_, motion_.Share()));
}

const engine::ClassInfo& ApplicationFPS60::Class() {
    static const engine::ClassInfo info = engine::Describe<ApplicationFPS60, Component>("ApplicationFPS60")
                                              .Field<&ApplicationFPS60::targetFPS>("targetFPS");
    return info;
}

// The rate belongs to the platform, not to this object, so the last such component to wake
// decides. Later changes to targetFPS are not applied.
void ApplicationFPS60::OnWake() { Platform::Current().targetFrameRate = targetFPS; }

const engine::ClassInfo& DebugToggle::Class() {
    static const engine::ClassInfo info = engine::Describe<DebugToggle, Component>("test")
                                              .Field<&DebugToggle::objects>("objects")
                                              .Field<&DebugToggle::enabled>("enabled");
    return info;
}

void DebugToggle::OnUpdate() {
    if (GetEngine().Get<engine::Input>().keys.WentDown(engine::Key::Space)) enabled = !enabled;
    // Applied each frame, so this overrides whatever other code does to the visibility of these
    // objects.
    for (const auto& object : objects) Show(object, enabled);
}

}  // namespace tessary::game
