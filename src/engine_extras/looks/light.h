#pragma once

#include "engine/component.h"
#include "foundation/enums.h"
#include "foundation/vectors.h"

namespace tessary::engine {

class Figure;

TESSARY_ENUM(LightType, int32_t, Directional, Point)

/// A directional or point light. The first directional light is the sun, which shines along its forward axis. Its
/// elevation gives the hour, which determines the sky, the fog and the light colours. A point light is a lamp with a
/// glow around it.
class Light : public Component {
public:
    static const ClassInfo& Class();
    void OnWake() override;
    void OnEnabled() override;
    void OnDisabled() override;

    /// Returns the hour of the sun, from 0 to below 24. At 6 and 18 it is at the horizon, at 12 it points straight
    /// down.
    float Hour() const;
    /// Rotates the sun about x according to the hour, and about y by yaw degrees.
    void SetHour(float hour, float yaw);

    LightType type = LightType::Directional;
    float intensity = 1;  ///< a sun dims the scene only below 0.5, the value for which nights are designed
    Color color{1, 1, 1, 1};
    float range = 7.5f;  ///< the range of a lamp, in metres
    /// The figure in which the light woke, if any. The glow dissolves with it, even once the light has another parent.
    Ref<Figure> figure;

private:
    ListPlace listPlace_;
};

}  // namespace tessary::engine
