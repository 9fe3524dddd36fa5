#pragma once

#include <array>
#include <glm/mat4x4.hpp>

#include "foundation/vectors.h"

namespace tessary::engine {

/// The view frustum of a camera or light, as six planes. The tests are conservative: near an edge they may return true
/// for a shape that is outside.
class ViewVolume {
public:
    explicit ViewVolume(const glm::mat4& worldToClip);

    bool TouchesBall(const Vector3& centre, float radius) const;
    bool TouchesBox(const Vector3& centre, const Vector3& size) const;

private:
    std::array<Vector4, 6> planes_;  ///< normals of length 1 that point inwards
};

}  // namespace tessary::engine
