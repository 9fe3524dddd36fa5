#pragma once

#include <string>
#include <vector>

#include "engine/asset.h"
#include "foundation/vectors.h"

/// Poses describe how the parts of a body swing in each state and mode of its animator. They affect only the drawing,
/// never a transform, so they cost nothing on a server and are not replicated.
namespace tessary::engine {

struct Swing {
    static const ClassInfo& Class();

    std::string part;
    Vector3 shift{0, 0, 0}, turn{0, 0, 0};  ///< at full swing; metres and degrees
    float perSecond = 1;
};

struct Pose {
    static const ClassInfo& Class();

    int32_t state = 0, mode = 0;
    std::vector<Swing> swings;
    std::string flag;  ///< a bool parameter of the animator; if set, the pose is shown exactly while that is true
};

struct Poses : Asset {
    static const ClassInfo& Class();

    std::vector<Pose> all;
};

}  // namespace tessary::engine
