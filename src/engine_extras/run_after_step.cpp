/*
 * Edits a copy of the frame loop and installs it last, so an unknown step name throws before the
 * engine's loop has changed.
 */
#include "engine_extras/run_after_step.h"

#include "engine/engine.h"

namespace tessary::engine {

void RunAfterStep(Engine& engine, std::string_view subLoop, std::string_view step, FrameStep work) {
    const auto find = [](FrameLoop& steps, std::string_view name) {
        const auto found = FindStep(steps, name);
        if (found == steps.end()) throw InvalidOperationException(Format("The frame loop has no step {0}", name));
        return found;
    };
    FrameLoop loop = engine.GetFrameLoop();
    FrameLoop& steps = find(loop, subLoop)->steps;
    // Work added later for the same step runs before earlier work.
    steps.insert(find(steps, step) + 1, std::move(work));
    engine.SetFrameLoop(std::move(loop));
}

}  // namespace tessary::engine
