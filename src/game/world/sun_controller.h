#pragma once

#include <string>
#include <vector>

#include "engine/scene_object.h"

namespace tessary::engine {
class Light;
struct Material;
}  // namespace tessary::engine

/// The day and night cycle. Each device has its own clock; nothing is replicated.
namespace tessary::game {

/// Rotates the sun with the time of day. At night it dims the sun and switches on the lamps.
class SunController : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;
    void OnUpdate() override;

    bool IsNight() const { return time >= 18 || time <= 5.5f; }

    engine::Ref<engine::Light> sun;
    engine::Ref<engine::Material> toChange;  ///< glows at night, on every object that uses it
    float speed = 5;                         ///< hours per second
    float time = 0;                          ///< the hour, from 0 up to 24
    std::vector<engine::Ref<engine::SceneObject>> nightlights;

private:
    void SetGlow(bool isOn) const;
    void SwitchNightlights() const;

    float awakeY_ = 0, sunIntensity_ = 1;
};

/// Requests a background track at nightfall, and the initial track at daybreak. Put it next to a SunController.
class NightMusic : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;
    void OnUpdate() override;

    std::string track = "Night";

private:
    engine::Ref<SunController> sun_;
    bool wasNight_ = false;
};

}  // namespace tessary::game
