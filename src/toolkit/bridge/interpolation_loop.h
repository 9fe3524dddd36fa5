#pragma once

#include <cstdint>

#include "foundation/enums.h"
#include "foundation/net/simulation_frame.h"

namespace tessary {

/// Flags that select the parts of a frame in which an object is interpolated and sampled.
TESSARY_ENUM(InterpolationLoop, int32_t, Update = 1, LateUpdate = 2, FixedUpdate = 4, UpdateAndFixedUpdate = 5,
             LateUpdateAndFixedUpdate = 6)

/// The network's clock, read once for all objects of a stage.
struct StageTime {
    double seconds = 0;
    AbsoluteSimulationFrame frame;  ///< the client's simulation frame
};

}  // namespace tessary
