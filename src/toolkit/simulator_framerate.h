#pragma once

#include "engine/component.h"
#include "foundation/log/log.h"

namespace tessary {

/// Limits the frame rate of a simulator, which has no viewer and shares its machine. It lives as long as the game.
class SimulatorFramerateLimiter : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    void OnWake() override;
    void OnEnabled() override { loop_ = StartRoutine(ForceEveryFrame()); }
    void OnDisabled() override { loop_.Stop(); }

private:
    engine::Routine ForceEveryFrame();
    void ForceTargetFrameRate();

    const Logger logger_ = Log::GetLogger<SimulatorFramerateLimiter>();
    engine::RoutineHandle loop_;
    bool hasWarned_ = false;
};

namespace SimulatorFramerate {

/// Called before the first scene loads. Does nothing in a process that is no simulator.
void Init(engine::Engine& engine);

}  // namespace SimulatorFramerate

}  // namespace tessary
