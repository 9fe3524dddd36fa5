#pragma once

#include <string>
#include <vector>

#include "engine/scene_object.h"
#include "engine/stored_event.h"

/// Lua expressions of the content with what they set off. One that fails is logged once and counts as false.
namespace tessary::game {

/// Its events come at every evaluation, not only when the answer changes: they must be harmless to repeat.
struct Condition {
    static const engine::ClassInfo& Class();

    std::string condition;
    engine::StoredEvent<> events, onFalse;
    float delay = 0, falseDelay = 0;
};

/// Holds conditions for the scene's GvlDialogueSync, which gathers them when it starts.
struct GvlConditionObserver : engine::Component {
    static const engine::ClassInfo& Class();

    std::vector<Condition> conditions;
};

/// Conditions that are evaluated when somebody asks, with their events at once.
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
