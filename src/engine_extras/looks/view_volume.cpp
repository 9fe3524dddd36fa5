/*
 * Extracts six planes from a matrix and rejects a shape only if it lies entirely behind one of
 * them.
 */
#include "engine_extras/looks/view_volume.h"

#include <algorithm>

namespace tessary::engine {

ViewVolume::ViewVolume(const glm::mat4& worldToClip) {
    const glm::mat4 rows = glm::transpose(worldToClip);
    for (int i = 0; i < 6; ++i) {
        // A point is inside if each of its clip coordinates lies between -w and w, so the sum and
        // the difference of row 3 and each other row give two opposite planes. Dividing by the
        // normal's length turns plane values into distances.
        const Vector4 plane = rows[3] + (i % 2 ? -rows[i / 2] : rows[i / 2]);
        planes_[i] = plane / glm::length(Vector3(plane));
    }
}

bool ViewVolume::TouchesBall(const Vector3& centre, float radius) const {
    return std::ranges::all_of(planes_,
                               [&](const Vector4& p) { return glm::dot(Vector3(p), centre) + p.w >= -radius; });
}

bool ViewVolume::TouchesBox(const Vector3& centre, const Vector3& size) const {
    return std::ranges::all_of(planes_, [&](const Vector4& p) {
        // The right side is half the box's extent along the normal.
        return glm::dot(Vector3(p), centre) + p.w >= -glm::dot(glm::abs(Vector3(p)), size) / 2;
    });
}

}  // namespace tessary::engine
