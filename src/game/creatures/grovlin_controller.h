#pragma once

#include "engine/stored_event.h"
#include "engine_extras/looks/particle_system.h"
#include "game/creatures/level_scaling.h"
#include "game/creatures/move_effects.h"
#include "game/creatures/move_orders.h"
#include "game/creatures/rules.h"
#include "game/creatures/trainer_reports.h"
#include "game/items/grovlin_item.h"
#include "game/world/trigger_replay.h"

namespace tessary::engine {
class AIBrain;
class AIControl;
struct AIState;
class AnimalController;
struct Stat;
struct Stats;
}  // namespace tessary::engine

namespace tessary::game {

/// The participants of one fight. They all share this record.
struct BattleState : std::enable_shared_from_this<BattleState> {
    void AddCompanion(const engine::Ref<engine::SceneObject>& object);
    void AddEnemy(const engine::Ref<engine::SceneObject>& object);
    std::string ToString() const;

    std::vector<engine::Ref<engine::SceneObject>> Companions, Enemies;
};

/// The events that remote copies raise when a mode of the creature begins and ends.
struct RemoteEvent {
    static const engine::ClassInfo& Class();

    int32_t modeId = 0;
    engine::StoredEvent<> onEnter, onExit;
};

/// Controls a creature, wild or companion. The game server has authority over all creatures; remote copies show the
/// replicated state. The current behaviour is a state of the AI brain (ai_states.h). A dead creature takes no orders,
/// performs no moves and does not eat.
class GrovlinController : public engine::Component, public engine::ParticleTarget {
public:
    using SceneRef = engine::Ref<engine::SceneObject>;

    static const engine::ClassInfo& Class();
    void OnWake() override;
    void OnUpdate() override;
    void OnParticleHit(engine::SceneObject& source) override;

    // Synced. Writing them has no other effect: a new exp does not change the level.

    int32_t expYield = 9;  ///< the factor of the experience for defeating it
    int32_t level = 1;
    int32_t exp = 0;  ///< the total experience
    float maxHealth = 100, maxMana = 100;
    engine::Ref<engine::Transform> currentTarget;  ///< the target of its last move

    // From the template.

    std::string grovlinName;    ///< if empty, OnWake sets it to the first word of the object's name
    std::string team;           ///< creatures of one team never fight each other
    int32_t safeDistance = 40;  ///< the distance beyond which a wild creature gives up its foe
    std::vector<SafeZone> safeZones{{330, 410, 473, 555}};
    std::vector<engine::Ref<Move>> Moves;
    std::vector<MoveCondition> moveConditions;
    engine::Ref<engine::AIState> DefaultState;  ///< played after a fight or a meal
    std::vector<GvlItem> items;                 ///< its drop table
    std::vector<RemoteEvent> remoteEvents;
    engine::StoredEvent<> onBattleStart, onBattleWon;

    // Set only on the peer with authority.

    SceneRef player;  ///< its trainer; none for a wild creature
    engine::Ref<GvlSpawner> spawner;
    std::shared_ptr<game::BattleState> BattleState;  ///< the running fight
    std::vector<SceneRef> possibleAttackers;         ///< the creatures that have chosen it as their target
    engine::Ref<Move> currentMove;
    double nextRoundAt = 0;  ///< kept when an order restarts the fight state, so that orders cannot speed up attacks
    double restsSince = 0;   ///< kept when an order is refused, so that a tired companion recovers all the same

    // The other components of the creature. They are looked up at their first use, because commands may arrive before
    // OnWake.

    engine::Ref<TessarySync> sync;
    engine::Ref<engine::Animator> animator;
    engine::Ref<engine::AnimalController> Animal;
    engine::Ref<engine::AIControl> AIControl;
    engine::Ref<engine::AIBrain> AIBrain;

    // Commands. Not every template binds all of them. Any object argument may arrive as none.

    virtual void AttackNow();
    virtual void AttackNow(int32_t modeId);
    virtual void AttackNow(SceneRef obj);
    /// Targets the object, or the creature that it is a part or an effect of, and starts to fight if that is a
    /// creature.
    virtual void SetGrovlinTarget(SceneRef target);
    virtual void SetPlayerTarget();
    virtual void SetPlayerTargetAndFollow();
    virtual void DestroyGrovlin(float time);
    /// Sets the total experience. The level may rise, and with it the maxima of Health and Mana, and the damage.
    virtual void AddExp(int32_t newExp);

    // Orders and level: grovlin_controller.cpp

    std::string getGrovlinName() const;
    /// Whether it is networked and this peer has authority over it.
    bool HasAuthority();
    /// Whether another peer has authority over it.
    bool IsCopy();
    bool IsDead();
    /// Whether it was created so recently that other peers may not have received it yet.
    bool IsNew() const;
    /// Whether it was recalled a moment ago. Hits do not make it fight then, because they may have begun before the
    /// recall.
    bool IsRetreating() const;
    bool IsFighting() const;
    /// Whether it has reached its food. Then only an order or a fatal hit interrupts the meal.
    bool IsEating() const;
    const MoveOrders& Orders() const { return orders_; }
    /// Returns the AI target: its foe, its food, its trainer or a way point.
    SceneRef Target();
    /// Returns null if the creature has no such stat. Health and Mana then return 0.
    engine::Stat* FindStat(std::string_view name);
    float Health() { return ValueOf("Health"); }
    float Mana() { return ValueOf("Mana"); }
    /// Sets the experience of a new creature, and with it the level, the maxima of Health and Mana, and the damage.
    void SetExp(int32_t initExp);
    void StopMoving();
    void EatFood();
    void DoneEating();
    void RegenerateHealth(float amount);
    /// Adds to Mana, despite its name, over one second.
    void LerpHealth(float value);
    /// Adds to a stat without a report to the trainers, who receive the values when a battle begins.
    void AddTo(std::string_view stat, float amount);
    void GrovlinDefaultState();
    void ResetPatrolWayPoint();
    void SetActiveAfter(SceneRef obj, bool active, float seconds);
    void SetTimeMultiplier(float multiplier, float revertTime);
    void Evolve();
    void ClearBattleUIAfterDelay();

    // Effects of moves, which the states of the moves call: grovlin_controller.cpp

    virtual void ActivateEffect(SceneRef effect);
    virtual void ActivateEffectOnTarget(SceneRef effect);
    virtual void DestroyEffect(SceneRef effect);
    virtual void FireProjectile(float delay);
    void RotateToTarget();
    void Transport();

    // Fights: grovlin_controller_battle.cpp

    /// Returns the objects with one of the tags at these paths, except `avoid` and the creature's own team.
    std::vector<SceneRef> listObjectsWithTag(std::span<const std::string_view> tags, const SceneRef& avoid);
    bool IsInsideSafeZone(const Vector3& position) const { return IsInside(safeZones, position); }
    bool HasLivingTarget();
    /// Runs one round, which ends the fight or starts a move. The fight state calls it.
    engine::Routine BattleMakeDecision();
    void CastAttackEvent();

    // Death: grovlin_controller_death.cpp

    /// Has an effect only once in each life, and none on remote copies.
    void OnDie();
    void Respawn();
    void DropItems();

private:
    void FindNeighbours();
    float ValueOf(std::string_view stat);
    /// Plays a state. Every end of a fight except death calls it, so it also removes the battle from the trainer's
    /// screen.
    void Play(const engine::Ref<engine::AIState>& state);
    void Play(std::string_view statePath);

    void ListenToNeighbours();
    void RunConditions();
    void ReplayTriggers();
    void RaiseRemoteEvents(int32_t mode, engine::StoredEvent<> RemoteEvent::*event);
    void SetPace(float multiplier);
    engine::Routine RevertTimeMultiplier(float seconds);
    engine::Routine RefillMana(float amount);

    Fighter AsFighter();
    bool FindFoe();
    bool EndsFight();
    bool BeginsFight();
    void EndFight();
    void LeaveFight();
    void EndDuelWith(const GrovlinController& rival, const std::string& reason);
    void Perform(Move& move);

    void PayKiller();
    engine::Routine ReportDeath();
    engine::Routine MakeRoom();

    engine::Ref<engine::Stats> stats_;
    bool knowsNeighbours_ = false;
    TriggerReplay replay_;
    int32_t lastLevel_ = 1;
    bool hasDied_ = false;
    double wokeAt_ = 0, retreatsUntil_ = 0;
    engine::RoutineHandle revert_;

    MoveOrders orders_;
    LevelScaling scaling_{*this};
    MoveEffects effects_{*this};
    TrainerReports reports_{*this};
};

/// Registers the classes in game/creatures.
void RegisterCreatureClasses();

}  // namespace tessary::game
