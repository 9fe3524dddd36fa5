#pragma once

#include <array>
#include <optional>

#include "engine_extras/looks/view_volume.h"

namespace tessary::engine {

/// What every shader knows, laid out as in content/shaders/common.glsl.
struct FrameValues {
    static constexpr size_t MostLamps = 8;

    glm::mat4 worldToClip, clipToWorld, worldToShadow;  ///< the second with the eye at the origin
    Vector4 eye, eyeRight, eyeUp;
    Vector4 towardsLight, towardsDisc;
    Vector4 sunLight, skyLight, groundLight, horizon, zenith, glow;
    float time, fogPerMetre, stars, lampCount;
    std::array<Vector4, MostLamps> lampPlaces, lampLights;
};

/// What the painters need to choose what they draw, and how finely.
struct FrameView {
    Vector3 eye;
    float focalPixels;  ///< how large a metre is at the distance of one
    float time;
    ViewVolume seen;
    std::optional<ViewVolume> shadowed;  ///< none without shadows

    bool IsShadowed(const Vector3& centre, float radius) const {
        return shadowed && shadowed->TouchesBall(centre, radius);
    }
};

}  // namespace tessary::engine
