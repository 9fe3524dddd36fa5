#pragma once

#include <string>
#include <vector>

#include "engine/scene_object.h"

namespace tessary::engine {
class Light;
struct Material;
}  // namespace tessary::engine

/// Day and night. Each device has a clock of its own; nothing of it travels.
namespace tessary::game {

/// Turns the sun by the hour, dims it at night, and then lets the lamps shine.
class SunController : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;
    void OnUpdate() override;

    bool IsNight() const { return time >= 18 || time <= 5.5f; }

    engine::Ref<engine::Light> sun;
    engine::Ref<engine::Material> toChange;  ///< glows at night, for all who share it
    float speed = 5;                         ///< hours per second
    float time = 0;                          ///< the hour, from 0 up to 24
    std::vector<engine::Ref<engine::SceneObject>> nightlights;

private:
    void SetGlow(bool isOn) const;
    void SwitchNightlights() const;

    float awakeY_ = 0, sunIntensity_ = 1;
};

/// Beside a SunController: asks the background music for a track at nightfall, and for its first one at daybreak. A
/// battle would refuse them, so it waits for the end of that.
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
