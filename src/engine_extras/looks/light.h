#pragma once

#include "engine/component.h"
#include "foundation/enums.h"
#include "foundation/vectors.h"

namespace tessary::engine {

TESSARY_ENUM(LightType, int32_t, Directional, Point)

/// A directional or point light. The first directional light is the sun, which shines along its forward axis. Its
/// elevation gives the hour, which determines the sky, the fog and the light colours. A point light is a lamp with a
/// glow around it.
class Light : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;

    /// Of the sun: from 0 up to 24. At 6 and 18 it lies at the horizon, at 12 it points straight down.
    float Hour() const;
    /// Turns the sun to that hour about x, and by yaw degrees about y.
    void SetHour(float hour, float yaw);

    LightType type = LightType::Directional;
    float intensity = 1;  ///< the look of the night counts on a sun of 0.5, so down to that nothing gets darker
    Color color{1, 1, 1, 1};
    float range = 7.5f;  ///< of a lamp, in metres

private:
    ListPlace placeOnStage_;
};

}  // namespace tessary::engine
