#pragma once

#include <array>
#include <optional>

#include "engine_extras/looks/view_volume.h"

namespace tessary::engine {

/// The per-frame uniforms that all shaders share. The layout matches content/shaders/common.glsl.
struct FrameValues {
    static constexpr size_t MostLamps = 8;

    glm::mat4 worldToClip, clipToWorld, worldToShadow;  ///< clipToWorld has the eye at the origin
    Vector4 eye, eyeRight, eyeUp;
    Vector4 towardsLight, towardsDisc;
    Vector4 sunLight, skyLight, groundLight, horizon, zenith, glow;
    float time, fogPerMetre, stars, padding;
    std::array<Vector4, MostLamps> lampPlaces, lampLights;
};

/// Shaders add up light in this form.
inline Vector3 Squared(const Color& c) { return {c.r * c.r, c.g * c.g, c.b * c.b}; }

/// The view data that the painters use for culling and for choosing a level of detail.
struct FrameView {
    Vector3 eye;
    float focalPixels;  ///< the size in pixels of a metre at a distance of one metre
    float time;
    float foreground;  ///< as in Camera
    ViewVolume seen;
    std::optional<ViewVolume> shadowed;  ///< none without shadows

    bool IsShadowed(const Vector3& centre, float radius) const {
        return shadowed && shadowed->TouchesBall(centre, radius);
    }
};

}  // namespace tessary::engine
