#pragma once

#include "engine_extras/looks/animator.h"

namespace tessary::game {

/// Sets the triggers of a remote copy's animator when its replicated integer parameters change, because triggers
/// themselves are not replicated.
class TriggerReplay {
public:
    static constexpr int32_t StateOn = engine::HashName("StateOn"), ModeOn = engine::HashName("ModeOn");
    struct Step {
        bool IsChange() const { return from != to; }
        int32_t from = 0, to = 0;
    };

    /// Must be called once per frame.
    void Update(engine::Animator& animator) {
        if (std::exchange(animatorId_, animator.InstanceId()) != animator.InstanceId()) state_ = mode_ = nullptr;
        if (!state_) state_ = animator.Find<int32_t>(engine::HashName("State"));
        if (!mode_) mode_ = animator.Find<int32_t>(engine::HashName("Mode"));
        state = {state.to, state_ ? *state_ : 0};
        mode = {mode.to, mode_ ? *mode_ : 0};
        if (state.IsChange()) animator.SetTrigger(StateOn);
        if (mode.IsChange()) animator.SetTrigger(ModeOn);
    }

    Step state, mode;  ///< the changes in the last update

private:
    int64_t animatorId_ = 0;
    const int32_t *state_ = nullptr, *mode_ = nullptr;  ///< parameters of that animator
};

}  // namespace tessary::game
