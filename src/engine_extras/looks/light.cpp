/*
 * Lists the enabled lights in the engine and converts between the rotation of the sun and the
 * hour. Both directions count 15 degrees an hour, and Hour finds the direction of sunrise from the
 * light's own x axis, so the yaw does not affect it.
 */
#include "engine_extras/looks/light.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "engine_extras/looks/figure.h"

namespace tessary::engine {

const ClassInfo& Light::Class() {
    static const ClassInfo info = Describe<Light, Component>("OrvelEngine.Light")
                                      .Field<&Light::type>("type")
                                      .Field<&Light::intensity>("intensity")
                                      .Field<&Light::color>("color")
                                      .Field<&Light::range>("range");
    return info;
}

void Light::OnWake() { figure = GetObject().Get<Figure>(Where::Parents); }

void Light::OnEnabled() { GetEngine().Get<ActiveList<Light>>().Add(*this, listPlace_); }

void Light::OnDisabled() { GetEngine().Get<ActiveList<Light>>().Remove(listPlace_); }

float Light::Hour() const {
    const Quaternion rotation = GetTransform().Rotation();
    const Vector3 towardsSun = rotation * Vector3(0, 0, -1);
    const Vector3 sunrise = glm::cross(rotation * Vector3(1, 0, 0), Vector3(0, 1, 0));
    // The angle is 0 at sunrise and runs from -180 to 180. Adding 30 instead of 6 keeps the sum
    // positive for fmod: noon has 90 degrees, so 36, which becomes 12.
    const float aboveSunrise = glm::degrees(std::atan2(towardsSun.y, glm::dot(towardsSun, sunrise)));
    return std::fmod(30 + aboveSunrise / 15, 24.0f);
}

void Light::SetHour(float hour, float yaw) { GetTransform().SetEulerAngles({-(hour * 15 + 90), yaw, 0}); }

}  // namespace tessary::engine
