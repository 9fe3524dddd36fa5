/*
 * Finds the first step with exactly this name, ignoring nested lists.
 */
#include "engine/frame_loop.h"

#include <algorithm>

namespace tessary::engine {

FrameLoop::iterator FindStep(FrameLoop& steps, std::string_view name) {
    return std::ranges::find(steps, name, &FrameStep::name);
}

}  // namespace tessary::engine
