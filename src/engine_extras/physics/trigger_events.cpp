/*
 * Turns the touches of a step into events by comparing two lists sorted by instance ids. BeginStep
 * must come first, as it clears the list that the step fills. Raise then keeps that list for the
 * next comparison.
 */
#include "engine_extras/physics/trigger_events.h"

#include <algorithm>

#include "engine/guarded_call.h"

namespace tessary::engine {
namespace {

std::pair<int64_t, int64_t> KeyOf(const Touch& touch) { return {touch.trigger.InstanceId(), touch.other.InstanceId()}; }

bool Holds(const std::vector<Touch>& sorted, const Touch& touch) {
    return std::ranges::binary_search(sorted, KeyOf(touch), {}, KeyOf);
}

bool TakesPart(const Ref<Collider>& collider) { return collider && collider->IsActive(); }

void Tell(const Touch& touch, StoredEvent<Ref<Collider>> Collider::*event, std::string_view name) {
    Collider& trigger = *touch.trigger;
    try {
        (trigger.*event).Raise(touch.other);
    } catch (...) {
        ReportFailure(trigger, name);
    }
}

}  // namespace

void TriggerEvents::Raise() {
    std::ranges::sort(found_, {}, KeyOf);
    for (const Touch& touch : known_)
        if (touch.trigger && !Holds(found_, touch)) Tell(touch, &Collider::onLeft, "onLeft");
    for (Touch& touch : found_) {
        if (Holds(known_, touch)) continue;
        if (TakesPart(touch.trigger) && TakesPart(touch.other)) {
            Tell(touch, &Collider::onEntered, "onEntered");
        } else {
            // Clearing the trigger may upset the order of found_, but this loop searches only
            // known_.
            touch.trigger = nullptr;  // an earlier handler has removed it, so neither event is raised for it
        }
    }
    // A dropped pair is unknown to the next step, so it can still get onEntered if found again.
    std::erase_if(found_, [](const Touch& touch) { return !touch.trigger; });
    known_.swap(found_);
}

}  // namespace tessary::engine
