/*
 * Advances a clock and derives the state of the scene from it in each frame: the angle and
 * intensity of the sun, the glow of a material, and the lamps. IsNight decides all of these except
 * the angle, so the time has to be updated first. NightMusic watches the same IsNight after the
 * controller has run, and requests a track only when the answer changes.
 */
#include "game/world/sun_controller.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/looks/light.h"
#include "engine_extras/looks/material.h"
#include "game/find.h"
#include "game/screen/motion.h"
#include "game/world/background_music.h"

namespace tessary::game {
namespace {

constexpr float hoursPerDay = 24, dayLevel = 1, nightLevel = 0.5f, dimmingPerHour = 10;
constexpr std::string_view glowKeyword = "_EMISSION";

/// Returns the hour from 0 up to 24, even if the clock runs backwards. NaN counts as midnight.
float HourOfDay(float hours) {
    // An hour of -1 becomes 23. A tiny negative remainder plus 24 can round to exactly 24, which
    // the next line turns into 0.
    const float remainder = std::fmod(hours, hoursPerDay), hour = remainder < 0 ? remainder + hoursPerDay : remainder;
    return hour < hoursPerDay ? hour : 0;
}

}  // namespace

const engine::ClassInfo& SunController::Class() {
    static const engine::ClassInfo info = engine::Describe<SunController, Component>("SunController")
                                              .Field<&SunController::sun>("sun")
                                              .Field<&SunController::toChange>("toChange")
                                              .Field<&SunController::speed>("speed")
                                              .Field<&SunController::time>("time")
                                              .Field<&SunController::nightlights>("nightlights");
    return info;
}

void SunController::OnWake() {
    // Comes before the check for a sun, so that the material starts without glow even if there is
    // none.
    SetGlow(false);
    if (!sun) return;
    awakeY_ = sun->GetTransform().EulerAngles().y;
    // The base for both levels. If OnUpdate multiplied the current intensity instead, the sun
    // would get darker with every frame of the night.
    sunIntensity_ = sun->intensity;
}

void SunController::OnUpdate() {
    const float hours = GetEngine().clock.DeltaTime() * speed;
    time = HourOfDay(time + hours);
    if (sun) {
        sun->SetHour(time, awakeY_);
        const float level = sunIntensity_ * (IsNight() ? nightLevel : dayLevel);
        // The step must be positive even if speed is negative. From 1 to 0.5 the change takes 0.05
        // hours on this clock.
        sun->intensity = MoveTowards(sun->intensity, level, std::abs(hours) * dimmingPerHour);
    }
    SetGlow(IsNight());
    SwitchNightlights();
}

void SunController::SetGlow(bool isOn) const {
    if (!toChange) return;
    // Erasing first keeps the keyword from piling up, because this is called in each frame.
    std::erase(toChange->keywords, glowKeyword);
    if (isOn) toChange->keywords.emplace_back(glowKeyword);
}

/// Switches the lamps if necessary. Checks only the first one that still exists, because all have the same state.
void SunController::SwitchNightlights() const {
    const auto first = std::ranges::find_if(nightlights, [](const auto& light) { return bool(light); });
    if (first == nightlights.end() || (*first)->IsActiveSelf() == IsNight()) return;
    for (const auto& light : nightlights) Show(light, IsNight());
}

const engine::ClassInfo& NightMusic::Class() {
    static const engine::ClassInfo info = engine::Describe<NightMusic, Component>("NightMusic")
                                              .ExecutionOrder(1)  // after the SunController
                                              .Requires<SunController>()
                                              .Field<&NightMusic::track>("track");
    return info;
}

void NightMusic::OnWake() { sun_ = GetObject().Get<SunController>(); }

void NightMusic::OnUpdate() {
    if (!sun_ || sun_->IsNight() == wasNight_) return;
    const engine::Ref<GvlBackgroundMusic> music = GvlBackgroundMusic::instance(GetEngine());
    // Leaves wasNight_ unchanged, so the request is tried again in the next frame until there is
    // music. As wasNight_ starts as false, a scene that starts at night requests the track, and
    // one that starts by day requests nothing.
    if (!music) return;
    wasNight_ = sun_->IsNight();
    music->PlayMusic(wasNight_ ? track : music->initialMusicFile);
}

}  // namespace tessary::game
