#pragma once

#include <limits>

#include "foundation/event.h"
#include "foundation/log/log.h"
#include "foundation/vectors.h"

namespace tessary {

class ClientCore;
class EntitiesManager;

struct FloatingOriginShiftArgs {
    Vector3d OldOrigin, NewOrigin;
    Vector3d Delta() const { return NewOrigin - OldOrigin; }
};

/// Moves the origin of one bridge's positions, and shifts objects so that they keep their place in the world. The
/// client stores the origin, even across connections. The bridge owns this manager.
class FloatingOriginManager {
public:
    /// Half the range of a float, so that the distance between two origins fits into a float, too.
    static constexpr float WorldPositionMaxRange = std::numeric_limits<float>::max() / 2;
    static constexpr double FloatingOriginPreciseRange = 1e13;  ///< within it, positions are finer than a millimetre

    using ShiftEvent = Event<const FloatingOriginShiftArgs&>;

    FloatingOriginManager(ClientCore& client, EntitiesManager& entities, const Logger& logger);

    /// Returns false if not connected. Throws, and changes nothing, if the origin is outside WorldPositionMaxRange.
    bool SetFloatingOrigin(const Vector3d& newOrigin);

    ShiftEvent OnFloatingOriginShifted;       ///< raised after the objects have been shifted
    ShiftEvent OnAfterFloatingOriginShifted;  ///< raised right after that event

private:
    void ShiftObjects(const Vector3d& delta);

    ClientCore& client_;
    EntitiesManager& entities_;
    const Logger logger_;
};

}  // namespace tessary
