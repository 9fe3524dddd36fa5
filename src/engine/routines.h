#pragma once

#include <vector>

#include "engine/routine.h"

namespace tessary::engine {

class Component;

/// Runs the routines of one engine. A routine ends when the component that started it is destroyed.
class Routines {
public:
    explicit Routines(const Clock& clock) : clock_(clock) {}

    RoutineHandle Start(Component& owner, Routine routine);
    void StopAll(Component& owner);
    /// Continues the routines whose wait ends in this step of the frame.
    void Run(RoutineWait::Step step);

private:
    const Clock& clock_;
    std::vector<std::shared_ptr<RoutineHandle::State>> routines_;  ///< in the order in which they started
};

}  // namespace tessary::engine
