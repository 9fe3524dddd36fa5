#pragma once

#include <string_view>

#include "engine/frame_loop.h"

namespace tessary::engine {

class Engine;

/// Lets work run directly behind a step of the engine's frame loop, from the next frame on. The step itself stays free
/// for whatever must come first: a window reads its devices in "Input" and draws in "Drawing".
void RunAfterStep(Engine& engine, std::string_view subLoop, std::string_view step, FrameStep work);

}  // namespace tessary::engine
