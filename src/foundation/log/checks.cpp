#include "foundation/log/checks.h"

#include <cmath>
#include <limits>

namespace tessary {

void Bounds::SanitizeNanAndInfinity(float& value, bool& hasNanOrInfinity) {
    if (std::isfinite(value)) return;
    hasNanOrInfinity = true;
    value = std::isnan(value) ? 0 : std::copysign(std::numeric_limits<float>::max(), value);
}

void Bounds::CheckPositionForNanAndInfinity(Vector3& position, const Logger& logger) {
    const Vector3 before = position;
    bool isInvalid = false;
    for (int i = 0; i < 3; ++i) SanitizeNanAndInfinity(position[i], isInvalid);
    if (isInvalid) logger.Warning(Warning::BoundsPositionInvalid, {{"position", before}});
}

}  // namespace tessary
