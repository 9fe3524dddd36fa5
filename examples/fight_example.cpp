// Two creatures from content/ meet, without network or window. One is told to attack; everything else they decide for
// themselves. This program only listens.
#include "engine/engine.h"
#include "engine_extras/looks/terrain.h"
#include "foundation/fixed_text.h"
#include "foundation/output.h"
#include "foundation/platform.h"
#include "foundation/program.h"
#include "game/creatures/grovlin_controller.h"
#include "game/creatures/move.h"
#include "game/start.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/damageable.h"

using namespace tessary;
using namespace tessary::engine;
using game::GrovlinController;

// The template must carry both a GrovlinController and a Damageable, since both are used at once.
// The returned reference points into the created object, so it is valid only as long as that
// object is.
GrovlinController& Enter(Engine& engine, const std::string& kind, const Vector3& position, int32_t experience) {
    SceneObject& object = Instantiate(engine.assets.Load<SceneObject>("templates/" + kind), {position});
    GrovlinController& creature = *object.Get<GrovlinController>();
    creature.SetExp(experience);
    Say("{0} enters, at level {1}", kind, creature.level);

    // A creature that is hit targets its attacker, and is notified of the damage before its Health changes.
    creature.Listen(object.Get<Damageable>()->onReceived, [&creature, &engine](float damage) {
        const auto foe = creature.AIControl->target->GetObject().Get<GrovlinController>();
        // Health() still holds the value from before the hit, so the remainder is worked out here.
        // With 30 health, a damage of 12 prints 18 left, and a damage of 40 prints 0 instead of
        // -10.
        Say("{0} s: {1} uses {2}, {3} loses {4} and has {5} left", ToFixed(engine.clock.Time(), 1), foe->grovlinName,
            foe->currentMove->Name, creature.grovlinName, ToFixed(damage, 0),
            ToFixed(std::max(creature.Health() - damage, 0.0f), 0));
    });
    // Either creature can win, so each gets this listener. Quit ends the frame loop in Fight, and
    // is what turns its result into 0.
    creature.Listen(creature.onBattleWon, [&creature, &engine] {
        Say("{0} wins", creature.grovlinName);
        engine.Quit();
    });
    return creature;
}

int Fight() {
    // Set before the engine is built, so that entries from its start are filtered too. Plain log
    // entries are dropped and the others go to stderr, apart from the story.
    EngineConsole::SetSink([](const ConsoleEntry& entry) {
        if (entry.type != ConsoleEntryType::Log) WriteLine(stderr, entry.text);
    });
    Engine engine({.content = Platform::Current().contentPath});
    game::Start(engine);
    engine.scenes.Create("Arena");
    engine.Create("Ground").Add<Terrain>().size = {100, 1, 100};

    GrovlinController& sprig = Enter(engine, "Sprig", {0, 0, 0}, 8);
    Enter(engine, "Mossback", {6, 0, 0}, 64);
    sprig.AttackNow();
    while (engine.clock.Time() < 60 && engine.RunFrame(1.0 / 60)) continue;
    // Still running means that 60 seconds on the engine's clock passed without a winner, which
    // counts as failure.
    return engine.IsRunning() ? 1 : 0;
}

int main() { return Program("Two creatures fight, and each hit is printed.").Run(Fight); }
