#pragma once

#include <string_view>

#include "engine/frame_loop.h"

namespace tessary::engine {

class Engine;

/// Adds work that runs directly after a step of the frame loop, starting with the next frame. The step itself stays
/// free for code that must run first: a window reads its devices in "Input" and draws in "Drawing".
void RunAfterStep(Engine& engine, std::string_view subLoop, std::string_view step, FrameStep work);

}  // namespace tessary::engine
