#pragma once

#include <string>
#include <vector>

#include "engine/scene_object.h"
#include "engine/stored_event.h"

/// Lua conditions in the content, and the events that they raise. A condition that fails to run is logged once and
/// counts as false.
namespace tessary::game {

/// A condition that raises its events at every evaluation, not only on a change, so they must be safe to repeat.
struct Condition {
    static const engine::ClassInfo& Class();

    std::string condition;
    engine::StoredEvent<> events, onFalse;
    float delay = 0, falseDelay = 0;
};

/// Contains conditions for the scene's GvlDialogueSync, which collects them when it starts.
struct GvlConditionObserver : engine::Component {
    static const engine::ClassInfo& Class();

    std::vector<Condition> conditions;
};

/// Conditions that are evaluated on demand and raise their events immediately.
struct GvlGeneralConditions : engine::Component {
    struct Entry {
        static const engine::ClassInfo& Class();

        std::string condition;
        engine::StoredEvent<> onTrue, onFalse;
    };

    static const engine::ClassInfo& Class();
    void TryConditions();

    std::vector<Entry> conditions;
};

}  // namespace tessary::game
