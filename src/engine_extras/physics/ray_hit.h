#pragma once

#include "engine/object.h"
#include "foundation/vectors.h"

namespace tessary::engine {

class Collider;

/// The result of a raycast: the collider, point and normal at which the ray hit a surface.
struct RayHit {
    Ref<Collider> collider;  ///< none if the ray hit nothing
    Vector3 point{0, 0, 0};
    Vector3 normal{0, 0, 0};
};

}  // namespace tessary::engine
