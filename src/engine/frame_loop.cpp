#include "engine/frame_loop.h"

#include <algorithm>

namespace engine {

FrameLoop::iterator FindStep(FrameLoop& steps, std::string_view name) {
    return std::ranges::find(steps, name, &FrameStep::name);
}

}  // namespace engine
