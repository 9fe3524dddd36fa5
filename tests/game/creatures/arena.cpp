/*
 * Builds a small repeatable world for creature tests, with recorders in place of the trainer and
 * the player service. Open seeds the dice and then creates the ground, the service and the
 * trainer, on which the Add functions rely. Commands from the creatures end up as short text lines
 * in heard and payments, so that a test can compare whole sequences. Time advances through Pass
 * and PassUntil in frames of frameSeconds, while Hit, Set and StateOf act between frames.
 */
#include "tests/game/creatures/arena.h"

#include "engine/describe.h"
#include "engine_extras/looks/terrain.h"
#include "foundation/files.h"
#include "foundation/fixed_text.h"
#include "game/find.h"
#include "game/level.h"
#include "game/trainer/dialogue_sync.h"
#include "packages/animals/ai_brain.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/damageable.h"
#include "packages/dice.h"

namespace tessary::game {
namespace {

std::string KindOfCreature(const engine::Ref<engine::SceneObject>& object) {
    const auto creature = PartOf<GrovlinController>(object);
    return creature ? creature->grovlinName : "nobody";
}

}  // namespace

const engine::ClassInfo& ListeningTrainer::Class() {
    static const engine::ClassInfo info = engine::Describe<ListeningTrainer, MPlayerController>("Listening.Trainer");
    return info;
}

void ListeningTrainer::AddStat(SyncRef, Text stat, float value, ObjectRef creature) {
    heard.push_back(Format("{0} {1} {2}", stat, KindOfCreature(creature), ToFixed(value, 0)));
}

void ListeningTrainer::NewDamageEvent(SyncRef creature, float damage, bool) {
    // The sync is tested before its object is taken, so a hit without a creature is recorded as
    // "nobody".
    heard.push_back(
        Format("hit {0} {1}", KindOfCreature(creature ? &creature->GetObject() : nullptr), ToFixed(damage, 0)));
}

void ListeningTrainer::UpdateCompanionExp(int32_t exp, bool isNewLevel) {
    heard.push_back(Format("exp {0} {1}", exp, isNewLevel));
}

void ListeningTrainer::SendBattleMoveNotification(Text element, Text creature, Text move) {
    heard.push_back(Format("move {0} {1} {2}", element, creature, move));
}

const engine::ClassInfo& ListeningService::Class() {
    static const engine::ClassInfo info = engine::Describe<ListeningService, PlayerHandler>("Listening.Service");
    return info;
}

void ListeningService::AddGvlExp(engine::Ref<TessarySync>, int32_t level, int32_t expYield, bool isWild) {
    payments.push_back(Format("{0} {1} {2}", level, expYield, isWild));
}

void ListeningService::KillGrovlin(engine::Ref<engine::SceneObject> grovlin) {
    // The count rises as soon as the report arrives, but the creature stays for another 5 s.
    ++kills;
    grovlin->Get<GrovlinController>()->DestroyGrovlin(5);
}

ListeningTest::ListeningTest() {
    // The registered name must equal the one written into the template below, which refers to its
    // classes by name.
    engine::RegisterClasses({&ListeningTrainer::Class()});
    std::string text = ReadFile(Folder() / "templates/Trainer.json");
    const std::string& real = MPlayerController::Class().fullName;
    // The search restarts at the beginning each time, so the loop ends because the new name does
    // not contain the old one.
    for (size_t at; (at = text.find(real)) != std::string::npos;) text.replace(at, real.size(), "Listening.Trainer");
    WriteContent("templates/Trainer", text);
}

ArenaTest::ArenaTest() { Open(1); }

void ArenaTest::Open(uint64_t seed) {
    // A test may call this again for a fresh game. References into the stopped game must not be
    // used afterwards, and the recorded lines and counts start from nothing.
    if (game) Stop(*game);
    game = &AddGame();
    engine::Engine& engine = *game->engine;
    engine.Get<engine::Dice>().Seed(seed);
    engine.Create("Ground").Add<engine::Terrain>().size = {400, 1, 400};
    engine.Create("Dialogue").Add<GvlDialogueSync>();
    service = engine.Create("Service").Add<ListeningService>();
    trainer = AddTrainer({0, 0, 0});
}

engine::Ref<ListeningTrainer> ArenaTest::AddTrainer(const Vector3& position) {
    return engine::Instantiate(Template("Trainer"), {position}).Get<ListeningTrainer>();
}

ArenaTest::Creature ArenaTest::Add(const std::string& kind, const Vector3& position, int32_t level) {
    const Creature creature = engine::Instantiate(Template(kind), {position}).Get<GrovlinController>();
    // Levels are set through experience, the cube of the level: 27 gives level 3. This raises the
    // maximum of Health but not its value, which stays at 100.
    creature->SetExp(ExperienceOf(level));
    return creature;
}

ArenaTest::Creature ArenaTest::AddCompanion(const Vector3& position, int32_t level) {
    const Creature creature = Add("Sprig", position, level);
    // The owner is set after the experience, so the trainer does not hear an "exp" line for the
    // creation.
    creature->player = trainer->GetObject();
    return creature;
}

engine::Ref<GvlSpawner> ArenaTest::AddSpawner(const Vector3& position, int32_t level) {
    const auto addAt = [&](const Vector3& place) -> engine::SceneObject& {
        engine::SceneObject& object = game->engine->Create("Place");
        object.GetTransform().SetPosition(place);
        return object;
    };
    engine::WayPoint &first = addAt(position + Vector3(3, 0, 0)).Add<engine::WayPoint>(),
                     &second = addAt(position + Vector3(0, 0, 5)).Add<engine::WayPoint>();
    // The two points form a ring, so the spawner needs to know just the first.
    first.next = second.GetTransform();
    second.next = first.GetTransform();
    GvlSpawner& spawner = addAt(position).Add<GvlSpawner>();
    spawner.templateToSpawn = Template("Mossback");
    spawner.level = level;
    spawner.wayPoint1 = first.GetObject();
    spawner.items = {{Template("Coins"), 1, 2, 5}};
    return spawner;
}

ArenaTest::ObjectRef ArenaTest::AddFood(const Vector3& position) {
    return engine::Instantiate(Template("Food"), {position});
}

ArenaTest::ObjectRef ArenaTest::Template(const std::string& name) const {
    return game->engine->assets.Load<engine::SceneObject>("templates/" + name);
}

void ArenaTest::Pass(double seconds) {
    PassUntil([] { return false; }, seconds);
}

bool ArenaTest::PassUntil(const std::function<bool()>& condition, double seconds) {
    // Starting half a frame in keeps rounding errors from adding or losing a frame: 0.1 s gives
    // the times 0.01 to 0.09, thus 5 frames. A condition that already holds runs none.
    for (double time = frameSeconds / 2; time < seconds && !condition(); time += frameSeconds)
        game->engine->RunFrame(frameSeconds);
    // Asked once more because the last frame may have fulfilled it. The condition must therefore
    // bear being called twice in the same state.
    return condition();
}

void ArenaTest::Hit(const Creature& victim, float damage, const ObjectRef& damager) {
    // The damage is what is sent, not what is lost: a creature of level 3 loses 9 of 10.
    if (const auto damageable = victim->GetObject().Get<engine::Damageable>())
        damageable->Receive({.modifier = {.minimum = damage}, .damager = damager});
}

void ArenaTest::Set(const Creature& creature, std::string_view stat, float value) {
    // Changes the value and leaves the maximum alone. The creature must have the stat.
    creature->GetObject().Get<engine::Stats>()->Find(stat)->value = value;
}

std::string ArenaTest::StateOf(const Creature& creature) {
    const auto state = creature->GetObject().Get<engine::AIBrain>()->Playing();
    // Relies on state names that contain "- " and returns what follows it. With no state playing,
    // as in a dead creature, the result is empty.
    return state ? state->Name().substr(state->Name().find("- ") + 2) : "";
}

}  // namespace tessary::game
