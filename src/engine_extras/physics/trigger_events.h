#pragma once

#include <vector>

#include "engine_extras/physics/simulation.h"

namespace tessary::engine {

/// Tracks which colliders are inside each trigger, and raises onLeft and onEntered for the changes that a step finds.
/// Physics owns it.
class TriggerEvents {
public:
    /// Returns the list in which a step collects its touches. It starts with those of the triggers that this step
    /// skips.
    template <class Predicate>
    std::vector<Touch>& BeginStep(Predicate isElsewhere) {
        found_.clear();
        for (const Touch& touch : known_)
            if (touch.trigger && touch.trigger->IsActive() && isElsewhere(*touch.trigger)) found_.push_back(touch);
        return found_;
    }
    /// Raises all onLeft events and then all onEntered events, each in the order in which the colliders were created.
    /// Handlers may destroy, move or disable any object. Their exceptions are reported.
    void Raise();

private:
    std::vector<Touch> known_, found_;
};

}  // namespace tessary::engine
