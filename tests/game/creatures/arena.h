#pragma once

#include "game/creatures/grovlin_controller.h"
#include "game/creatures/gvl_spawner.h"
#include "tests/support/game_fixture.h"

namespace tessary::game {

/// A passive trainer that records the commands it receives: "Health Mossback 88", "battle", "exp 9 True".
struct ListeningTrainer : MPlayerController {
    using Text = const std::string&;
    using SyncRef = engine::Ref<TessarySync>;
    static const engine::ClassInfo& Class();

    void OnWake() override {}
    void OnStart() override {}
    void OnUpdate() override {}
    void LoginSuccess(Text, Text, Text) override { heard.push_back("in"); }
    void TakeItemSuccess(Text, Text, int32_t, bool) override {}
    void AssignCompanion(ObjectRef creature) override { companion = creature; }
    void CompanionDied(const Vector3&) override { heard.push_back("died"); }
    void SetBattleUI() override { heard.push_back("battle"); }
    void ClearBattleUI(bool) override { heard.push_back("peace"); }
    void Notify(Text text) override { heard.push_back(text); }
    void AddStat(SyncRef, Text stat, float value, ObjectRef creature) override;
    void NewDamageEvent(SyncRef creature, float damage, bool) override;
    void UpdateCompanionExp(int32_t exp, bool isNewLevel) override;
    void SendFloatingSpheresToCompanionExpUI(SyncRef) override { heard.push_back("spheres"); }
    void SendBattleMoveNotification(Text element, Text creature, Text move) override;

    std::vector<std::string> heard;
};

/// A player service without players. It records the commands it receives, and removes dead companions.
struct ListeningService : PlayerHandler {
    static const engine::ClassInfo& Class();

    void OnStart() override {}
    void UpdateGrovlinStats(engine::Ref<engine::SceneObject>) override { ++statReports; }
    void AddGvlExp(engine::Ref<TessarySync>, int32_t level, int32_t expYield, bool isWild) override;
    void KillGrovlin(engine::Ref<engine::SceneObject> grovlin) override;

    std::vector<std::string> payments;  ///< "3 9 True"
    int statReports = 0, kills = 0;
};

/// A game fixture in which all trainers are ListeningTrainers.
class ListeningTest : public GameTest {
protected:
    ListeningTest();
};

/// The real creatures on level ground, in one game that is not connected, with a trainer at the origin.
class ArenaTest : public ListeningTest {
protected:
    using Creature = engine::Ref<GrovlinController>;
    using ObjectRef = engine::Ref<engine::SceneObject>;

    ArenaTest();
    /// Starts a new game.
    void Open(uint64_t seed);

    engine::Ref<ListeningTrainer> AddTrainer(const Vector3& position);
    Creature Add(const std::string& kind, const Vector3& position, int32_t level = 1);
    Creature AddCompanion(const Vector3& position = {0, 0, 1}, int32_t level = 1);
    /// Adds a spawner of Mossbacks that drop coins, with two way points. It has not spawned yet.
    engine::Ref<GvlSpawner> AddSpawner(const Vector3& position, int32_t level = 1);
    ObjectRef AddFood(const Vector3& position);
    ObjectRef Template(const std::string& name) const;

    void Pass(double seconds);
    bool PassUntil(const std::function<bool()>& condition, double seconds = 30);

    static void Hit(const Creature& victim, float damage, const ObjectRef& damager = {});
    static void Set(const Creature& creature, std::string_view stat, float value);
    /// Returns the name of the creature's AI state, such as "In Fight".
    static std::string StateOf(const Creature& creature);
    template <class T>
    std::vector<engine::Ref<T>> All() const {
        return game->engine->scenes.FindAll<T>();
    }
    std::vector<std::string> TakeHeard() { return std::exchange(trainer->heard, {}); }

    TestGame* game = nullptr;
    engine::Ref<ListeningTrainer> trainer;
    engine::Ref<ListeningService> service;
    double frameSeconds = 0.02;
};

}  // namespace tessary::game
