#pragma once

#include "foundation/vectors.h"

namespace tessary::engine {

/// The light and sky colours at one hour of the day. They are squared, because the shaders add them in this form.
struct Daylight {
    static Daylight At(float hour);

    Vector3 sun, sky, ground;  ///< light from the sun or the moon, from above and from below
    Vector3 horizon, zenith, glow;
    float fogPerMetre, stars;
};

/// The directions towards the light and towards the visible disc of the sun or moon.
struct SunPlace {
    /// Returns the directions at an hour. The sun rotates about the axis.
    static SunPlace At(float hour, const Vector3& towardsSun, const Vector3& axis);

    Vector3 light;  ///< higher and further to the side than the disc, so that shadows are neither too long nor missing
    Vector3 disc;
    bool isMoon;
};

}  // namespace tessary::engine
