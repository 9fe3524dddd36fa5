#pragma once

#include <limits>

#include "foundation/event.h"
#include "foundation/log/log.h"
#include "foundation/vectors.h"

namespace tessary {

class ClientCore;
class EntitiesManager;

inline Vector3d ToVector3d(const Vector3& vector) { return {vector.x, vector.y, vector.z}; }

struct FloatingOriginShiftArgs {
    Vector3d OldOrigin, NewOrigin;
    Vector3d Delta() const { return NewOrigin - OldOrigin; }
};

/// Moves the origin of one bridge's positions, and shifts objects so that they keep their place in the world. The
/// client stores the origin, even across connections. The bridge owns this manager.
class FloatingOriginManager {
public:
    /// Half the range of a float, so that the way from one origin to another is a float too.
    static constexpr float WorldPositionMaxRange = std::numeric_limits<float>::max() / 2;
    static constexpr double FloatingOriginPreciseRange = 1e13;  ///< within it, positions are finer than a millimetre

    using ShiftEvent = Event<const FloatingOriginShiftArgs&>;

    FloatingOriginManager(ClientCore& client, EntitiesManager& entities, const Logger& logger);

    /// False while not connected. Fails, and changes nothing, outside WorldPositionMaxRange.
    bool SetFloatingOrigin(const Vector3d& newOrigin);

    ShiftEvent OnFloatingOriginShifted;       ///< the objects have been shifted
    ShiftEvent OnAfterFloatingOriginShifted;  ///< right after that

private:
    void ShiftObjects(const Vector3d& delta);

    ClientCore& client_;
    EntitiesManager& entities_;
    const Logger logger_;
};

}  // namespace tessary
