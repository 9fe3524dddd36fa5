#pragma once

#include <vector>

#include "engine_extras/physics/simulation.h"

namespace tessary::engine {

/// Remembers who is in which trigger, and turns what a step found into onLeft and onEntered. Physics owns it.
class TriggerEvents {
public:
    /// Where a step collects its touches. It begins with those of triggers that the step does not look at.
    template <class Predicate>
    std::vector<Touch>& BeginStep(Predicate isElsewhere) {
        found_.clear();
        for (const Touch& touch : known_)
            if (touch.trigger && touch.trigger->IsActive() && isElsewhere(*touch.trigger)) found_.push_back(touch);
        return found_;
    }
    /// First who left, then who entered, each in the order in which the colliders were made. Handlers may destroy, move
    /// and switch off whatever they like; what they throw is reported.
    void Raise();

private:
    std::vector<Touch> known_, found_;
};

}  // namespace tessary::engine
