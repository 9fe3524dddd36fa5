#pragma once

#include <string_view>
#include <vector>

#include "engine/component.h"
#include "engine_extras/looks/poses.h"

namespace tessary::engine {

class Animator;

/// Groups the renderers of the object's children into one animated body, with its feet at the object's position. The
/// pose follows the flags, "State" and "Mode" of the nearest animator on the object or above it. Only a window updates
/// a figure, so it costs nothing on a server.
class Figure : public Component {
public:
    static const ClassInfo& Class();

    static constexpr std::string_view WholeBody = "*";
    struct Offset {
        Vector3 shift{0, 0, 0}, turn{0, 0, 0};
    };

    /// Advances the movement and blending of the poses to the clock's time.
    void Advance();
    /// Returns the offset of a child, or of the whole body, from its normal position. A pose with 0 swings per second
    /// is static.
    Offset OffsetOf(std::string_view part) const;

    Ref<Poses> poses;  ///< used if the animator has none
    bool hasOutline = true;
    bool yieldsToCamera = false;  ///< whether it dissolves close to the camera, so as not to fill the picture
    float groundRadius = 0.5f;    ///< the radius of the soft shadow on the ground

private:
    struct Playing {
        float weight = 0;
        double seconds = 0;
    };
    size_t Choose(const Animator* animator) const;

    Ref<Poses> shown_;
    std::vector<Playing> playing_;  ///< one for each pose
    double time_ = 0;
};

}  // namespace tessary::engine
