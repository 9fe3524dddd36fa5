#pragma once

#include "engine_extras/looks/animator.h"

namespace tessary::game {

/// Triggers of an animator do not travel. So a copy sets them itself, when the integers change that do.
class TriggerReplay {
public:
    static constexpr int32_t StateOn = engine::HashName("StateOn"), ModeOn = engine::HashName("ModeOn");

    /// Once a frame. The places of the integers are looked up only until they are found.
    void Update(engine::Animator& animator) {
        if (std::exchange(animatorId_, animator.InstanceId()) != animator.InstanceId()) state_ = mode_ = nullptr;
        if (!state_) state_ = animator.Find<int32_t>(engine::HashName("State"));
        if (!mode_) mode_ = animator.Find<int32_t>(engine::HashName("Mode"));
        if (state_ && *state_ != std::exchange(lastState_, *state_)) animator.SetTrigger(StateOn);
        if (mode_ && *mode_ != std::exchange(lastMode_, *mode_)) animator.SetTrigger(ModeOn);
    }

private:
    int64_t animatorId_ = 0;
    const int32_t *state_ = nullptr, *mode_ = nullptr;
    int32_t lastState_ = 0, lastMode_ = 0;
};

}  // namespace tessary::game
