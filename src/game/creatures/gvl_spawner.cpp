/*
 * Creates creatures from a template and links them to their spawner, so that each can request its
 * successor when it dies. Spawn prepares the new object completely, with spawner, drop table,
 * level and full stats, and activates it last. The two Class functions describe the components to
 * the engine under fixed names.
 */
#include "game/creatures/gvl_spawner.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "game/creatures/grovlin_controller.h"
#include "game/level.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/stats.h"

namespace tessary::game {

const engine::ClassInfo& GvlSpawner::Class() {
    // Built on the first call and then shared. Spawn is described along with the fields, so that a
    // stored event can name it.
    static const engine::ClassInfo info = engine::Describe<GvlSpawner, Component>("GvlSpawner")
                                              .Field<&GvlSpawner::templateToSpawn>("templateToSpawn")
                                              .Field<&GvlSpawner::level>("level")
                                              .Field<&GvlSpawner::wayPoint1>("wayPoint1")
                                              .Field<&GvlSpawner::items>("items")
                                              .Method<&GvlSpawner::Spawn>("Spawn");
    return info;
}

void GvlSpawner::Spawn() {
    EngineConsole::Log("Spawning...");
    if (!templateToSpawn) return EngineConsole::Error(Format("The spawner {0} has no template.", Name()));
    // The spawner's own rotation is ignored; only its position counts.
    engine::SceneObject& made = engine::Instantiate(templateToSpawn, {GetTransform().Position(), engine::noRotation});
    if (const auto creature = made.Get<GrovlinController>()) {
        // This link is what the creature's MakeRoom uses to call Spawn again.
        creature->spawner = *this;
        creature->items = items;
        // The level is set by way of the experience that belongs to it, so that the two agree.
        creature->SetExp(ExperienceOf(level));
    }
    // After SetExp, because the level changes the maxima.
    if (const auto stats = made.Get<engine::Stats>())
        for (const int32_t id : {engine::Stat::Health, engine::Stat::Mana})
            if (engine::Stat* const stat = stats->Find(id)) stat->Change(engine::StatChange::Set, stat->maximum);
    // The template may also be an item, which keeps the same link.
    if (const auto item = made.Get<GrovlinItem>()) item->spawner = *this;
    if (const auto animal = made.Get<engine::AnimalController>()) animal->Reset();
    // Comes last, so that the object becomes active with everything above already in place.
    made.SetActive(true);
}

const engine::ClassInfo& SceneStart::Class() {
    static const engine::ClassInfo info =
        engine::Describe<SceneStart, Component>("SceneStart").Field<&SceneStart::onStarted>("onStarted");
    return info;
}

}  // namespace tessary::game
