/*
 * Describes the condition types to the engine under fixed names, and evaluates the conditions that
 * are run on demand. A Class function builds its description at the first call and returns the
 * same one afterwards. TryConditions is the one evaluation here: it runs its entries as Lua
 * through the engine's dialogue and raises one of two events for each.
 */
#include "game/trainer/conditions.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "foundation/log/console.h"
#include "packages/dialogue/dialogue.h"

namespace tessary::game {

const engine::ClassInfo& Condition::Class() {
    static const engine::ClassInfo info = engine::Describe<Condition>("Harvell.Controller.AI.Condition")
                                              .Field<&Condition::condition>("condition")
                                              .Field<&Condition::events>("events")
                                              .Field<&Condition::delay>("delay")
                                              .Field<&Condition::onFalse>("onFalse")
                                              .Field<&Condition::falseDelay>("falseDelay");
    return info;
}

const engine::ClassInfo& GvlConditionObserver::Class() {
    static const engine::ClassInfo info = engine::Describe<GvlConditionObserver, Component>("GvlConditionObserver")
                                              .Field<&GvlConditionObserver::conditions>("conditions");
    return info;
}

const engine::ClassInfo& GvlGeneralConditions::Entry::Class() {
    static const engine::ClassInfo info = engine::Describe<Entry>("GvlGeneralConditions.Entry")
                                              .Field<&Entry::condition>("condition")
                                              .Field<&Entry::onTrue>("onTrue")
                                              .Field<&Entry::onFalse>("onFalse");
    return info;
}

const engine::ClassInfo& GvlGeneralConditions::Class() {
    static const engine::ClassInfo info = engine::Describe<GvlGeneralConditions, Component>("GvlGeneralConditions")
                                              .Field<&GvlGeneralConditions::conditions>("conditions")
                                              .Method<&GvlGeneralConditions::TryConditions>("TryConditions");
    return info;
}

void GvlGeneralConditions::TryConditions() {
    EngineConsole::Log("trying conditions! ");
    engine::Dialogue& dialogue = GetEngine().Get<engine::Dialogue>();
    // The text of a condition is a bare expression, and the prefix makes it a chunk that returns
    // its value: "x > 2" runs as "return x > 2". The entries run in order and each event is raised
    // before the next condition runs, so a later condition sees what earlier handlers have
    // changed. The handlers must not change this list, because the loop is still walking through
    // it.
    for (const Entry& entry : conditions)
        (engine::IsTrue(dialogue.TryRun("return " + entry.condition)) ? entry.onTrue : entry.onFalse).Raise();
}

}  // namespace tessary::game
