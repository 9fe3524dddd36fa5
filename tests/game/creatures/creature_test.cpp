/*
 * Tests the creatures through their public orders and hits, in a running game with a recording
 * trainer and service. A typical test places a companion and a dummy or a real foe, gives an
 * order, lets time pass, and then compares health, AI state and the recorded lines. TakeHeard
 * empties the list, so each comparison covers the time since the last one. Shots and effects are
 * found by their Owner part. Time limits often lie just before and just after the moment at which
 * something should happen.
 */
#include "engine_extras/looks/animator.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/rigidbody.h"
#include "engine_extras/screen/text_label.h"
#include "game/creatures/effect_parts.h"
#include "game/creatures/move.h"
#include "game/creatures/owner.h"
#include "game/find.h"
#include "game/level.h"
#include "packages/animals/ai_brain.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/attack_trigger.h"
#include "packages/animals/thrower.h"
#include "tests/game/creatures/arena.h"

namespace tessary::game {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using testing::StartsWith;

class CreatureTest : public ArenaTest {
protected:
    // Positions in the creature's list of moves, as AttackNow expects them.
    static constexpr int32_t spark = 1, seedShot = 2;
    static constexpr const char* following = "Follow Custom Player";

    /// A wild one that never hits back.
    Creature AddDummy(const Vector3& position = {0, 0, 2.5f}) {
        const Creature dummy = Add("Mossback", position);
        // Without its brain it takes damage and can be given a target, but does not act on it.
        dummy->AIBrain->SetEnabled(false);
        return dummy;
    }
    /// Along x, too long to walk around.
    void AddFence(float z) {
        engine::Collider& fence = game->engine->Create("Fence").Add<engine::Collider>();
        // The object stays at the origin, so the collider's centre is also its place in the world.
        // It reaches from -100 to 100 along x.
        fence.center = {0, 0.5f, z};
        fence.size = {200, 1, 0.12f};
    }
    static float DistanceOf(const engine::Component& a, const engine::Component& b) {
        return glm::distance(a.GetTransform().Position(), b.GetTransform().Position());
    }
};

// Level.

TEST_F(CreatureTest, TheLevelScalesTheInitialValues) {
    const Creature sprig = AddCompanion({0, 0, 1}, 2);
    std::vector<std::string> lines;
    // The listener writes into a local list, so it is removed right after the one call of
    // interest.
    subscriptions.Listen(onConsoleLine, [&](std::string_view line) { lines.emplace_back(line); });
    sprig->SetExp(27);
    subscriptions.Reset();
    EXPECT_THAT(lines, ElementsAre(testing::EndsWith("] Level 3 | Modified: Health x1.20, Mana x1.20, Damage Received "
                                                     "x0.90, Projectile Damage x1.20, Melee Damage x1.20")));
    // Each level above the first adds a tenth of the initial value: 100 becomes 120 at level 3,
    // and a melee damage of 14 becomes 16.8.
    EXPECT_FLOAT_EQ(sprig->maxHealth, 120);
    EXPECT_FLOAT_EQ(sprig->maxMana, 120);
    EXPECT_FLOAT_EQ(FindAround<engine::Thrower>(sprig->GetObject())->damageMultiplier, 1.2f);
    EXPECT_FLOAT_EQ(FindAround<engine::AttackTrigger>(sprig->GetObject())->damage.modifier.maximum, 16.8f);
    // SetExp does not announce a new level, although this call went from level 2 to 3. AddExp
    // does.
    EXPECT_THAT(TakeHeard(), ElementsAre("exp 27 False"));

    // Each level above the first takes 5 % off received damage: 2 levels leave 9 of 10, and 18
    // levels leave 1. Beyond that a hit of 10 still costs 1, so the reduction never turns into
    // healing.
    for (const auto& [level, health] : {std::pair{3, 91}, {19, 99}, {21, 99}, {100, 99}}) {
        const Creature creature = Add("Mossback", {9, 0, 9}, level);
        Hit(creature, 10);
        EXPECT_NEAR(creature->Health(), health, 1e-4) << level;
    }
}

TEST_F(CreatureTest, ExperienceRaisesTheLevelOfACompanionAndNeverLowersIt) {
    const Creature sprig = AddCompanion({0, 0, 1}, 3), wild = AddDummy();
    Set(sprig, "Health", 40);
    // Level 4 begins at 64, so 30 is too little and 64 is enough. The last two values are tiny and
    // negative and must not take the level back.
    for (const int32_t exp : {30, 64, 1, INT32_MIN}) {
        sprig->AddExp(exp);
        wild->AddExp(exp);
    }
    EXPECT_THAT(TakeHeard(), ElementsAre("exp 30 False", "exp 64 True", "exp 1 False", "exp -2147483648 False"));
    EXPECT_EQ(ChildAt(sprig->GetObject(), "Internal Components/Name/lvl")->Get<engine::TextLabel>()->text, "lvl. 4");
    EXPECT_FLOAT_EQ(sprig->maxHealth, 130);
    EXPECT_FLOAT_EQ(FindAround<engine::AttackTrigger>(sprig->GetObject())->damage.modifier.maximum, 14 * 1.3f);
    EXPECT_EQ(sprig->Health(), 40) << "a new level neither heals nor hurts";
    // A wild creature ignores experience and keeps that of level 1.
    EXPECT_EQ(wild->exp, 1);
}

// Orders and rounds.

TEST_F(CreatureTest, AFirstFightTakesTenSecondsAndLeavesSixtyHealth) {
    const Creature sprig = AddCompanion(), foe = Add("Mossback", {0, 0, 2.5f});
    int starts = 0, wins = 0;
    sprig->Listen(sprig->onBattleStart, [&] { ++starts; });
    sprig->Listen(sprig->onBattleWon, [&] { ++wins; });
    sprig->AttackNow();
    Pass(1);
    // Both fighters share one battle state, so the same object must be found on both sides.
    EXPECT_TRUE(sprig->BattleState && sprig->BattleState == foe->BattleState);
    ASSERT_TRUE(PassUntil([&] { return foe->IsDead(); }));
    EXPECT_NEAR(game->engine->clock.Time(), 10, 1.5);
    EXPECT_NEAR(sprig->Health(), 60, 8);
    Pass(2);
    // Waiting on after the death shows that neither event is raised a second time.
    EXPECT_EQ(std::pair(starts, wins), std::pair(1, 1));
    EXPECT_FALSE(sprig->BattleState);
    EXPECT_EQ(StateOf(sprig), following);
}

TEST_F(CreatureTest, ARefusedOrderSaysWhy) {
    const Creature sprig = AddCompanion({0, 0, 1}, 2);
    const auto answer = [&] {
        // Drops what earlier steps have caused, so that the answer belongs to this order alone.
        TakeHeard();
        sprig->AttackNow();
        return tessary::Join(TakeHeard(), ", ");
    };
    // None of the three can be attacked: one is dead, one is on the same team, and the last is 30
    // m from the companion.
    const Creature corpse = AddDummy(), friendly = AddDummy();
    Hit(corpse, 100);
    friendly->team = sprig->team = "green";
    AddDummy({0, 0, 31});
    EXPECT_EQ(answer(), "No Grovlin to attack nearby...");
    engine::DestroyNow(corpse->GetObject());
    // Now there is someone to attack, but a companion of level 9 is too strong for one of level 2.
    AddCompanion({3, 0, 0}, 9);
    EXPECT_EQ(answer(), "Low level trainer Grovlin... You can't attack");
    sprig->GetTransform().SetPosition({330, 0, 555});
    EXPECT_EQ(answer(), "You can't attack now, you are in a Safe Zone...");
    // A foe that already has the companion as its target may be fought even in a safe zone.
    const Creature pursuer = Add("Mossback", {332, 0, 553});
    pursuer->SetGrovlinTarget(sprig->GetObject());
    EXPECT_EQ(answer(), "Health Mossback 100");
    engine::DestroyNow(pursuer->GetObject());

    // From here the dummy at 31 is 11 m away, so the order finds a foe and the refusal must come
    // from the low Health.
    sprig->GetTransform().SetPosition({0, 0, 20});
    Set(sprig, "Health", 9);
    EXPECT_EQ(answer(), "Health Mossback 100");
    // The order is accepted at first. The refusal follows once the brain has run, and it ends the
    // battle display too.
    Pass(0.2);
    EXPECT_THAT(TakeHeard(), ElementsAre("peace", "Your Grovlin can't fight. It needs more rest..."));
    EXPECT_EQ(StateOf(sprig), following);
    Pass(140);
    // Level 2 has a maximum of 110, and 60 % of it is 66.
    EXPECT_FLOAT_EQ(sprig->Health(), 66) << "rest heals 60 %";
}

TEST_F(CreatureTest, ATiredCompanionRecoversHoweverOftenItIsOrderedToAttack) {
    // With 60 s the companion recovers before the first order, which gives the undisturbed case to
    // compare with.
    for (const double secondsBetweenOrders : {60.0, 4.0, 0.7, 0.1}) {
        SCOPED_TRACE(secondsBetweenOrders);
        Open(1);
        const Creature sprig = AddCompanion();
        AddDummy();
        Set(sprig, "Health", 1);
        const auto canFight = [&] { return sprig->Health() >= 10; };
        while (game->engine->clock.Time() < 40 && !PassUntil(canFight, secondsBetweenOrders)) sprig->AttackNow();
        // From 1 it climbs to 5, 9 and 13, so it passes the 10 that it needs to fight after 15 s.
        EXPECT_NEAR(game->engine->clock.Time(), 15, 3) << "it gains 4 Health every 5 s";
    }
}

TEST_F(CreatureTest, AMoveTypeHasTheWeightOneByDefault) {
    const engine::Ref<Move> move = game->engine->assets.Load<Move>("Moves/Seed Shot");
    EXPECT_EQ(move->GetWeight(), 1);
    EXPECT_TRUE(move->GetRules().empty());
}

TEST_F(CreatureTest, ASpecialMoveCostsManaOnceAndCoolsDown) {
    const Creature sprig = AddCompanion(), dummy = AddDummy();
    sprig->AttackNow(seedShot);
    Pass(1);
    // Seed Shot costs 15 Mana.
    EXPECT_EQ(sprig->Mana(), 85);
    EXPECT_NEAR(dummy->Health(), 78, 2);
    // Enough Health to survive all further attacks. The maximum is raised along with it so that
    // the value fits.
    Set(dummy, "Health", 1e6);
    dummy->GetObject().Get<engine::Stats>()->Find("Health")->maximum = 1e6;
    sprig->AttackNow(seedShot);
    // At 4.9 s the second shot is still cooling down and its Mana unspent. By 6.4 s it has been
    // fired, and the order is gone from the queue.
    Pass(3.9);
    EXPECT_EQ(sprig->Mana(), 85);
    Pass(1.5);
    EXPECT_EQ(sprig->Mana(), 70);
    EXPECT_TRUE(sprig->Orders().NextMoves().empty());
    EXPECT_EQ(service->statReports, 3 + std::ranges::count_if(trainer->heard, testing::Matches(StartsWith("hit"))));
}

TEST_F(CreatureTest, AnOrderWithoutEnoughManaSaysSoAndRestRestoresIt) {
    const Creature sprig = AddCompanion({0, 0, 1}, 10);
    AddDummy();
    // One less than the shot costs. The companion must complain and use Tackle instead of standing
    // still.
    Set(sprig, "Mana", 14);
    sprig->AttackNow(seedShot);
    Pass(1);
    EXPECT_THAT(TakeHeard(),
                testing::IsSupersetOf({"Sprig has too little Mana for Seed Shot...", "move Neutral Sprig Tackle"}));
    Pass(6);
    // Moves that the companion picks by itself must not produce the message, however long the Mana
    // is short.
    EXPECT_THAT(TakeHeard(), testing::Not(testing::Contains(HasSubstr("too little")))) << "only an order";
    Set(sprig, "Mana", 0);
    sprig->SetPlayerTargetAndFollow();
    Pass(35);
    EXPECT_EQ(sprig->Mana(), sprig->maxMana);
}

TEST_F(CreatureTest, RepeatedOrdersDoNotSpeedUpAttacks) {
    const Creature sprig = AddCompanion();
    AddDummy();
    // Twelve orders in 4.8 s must give the four hits of the normal pace. An order that restarted
    // the round would change the number.
    for (int i = 0; i < 12; ++i) {
        sprig->AttackNow();
        Pass(0.4);
    }
    EXPECT_EQ(std::ranges::count_if(trainer->heard, testing::Matches(StartsWith("hit"))), 4);
}

TEST_F(CreatureTest, ARoundWaitingForManaEndsWithItsState) {
    const Creature sprig = AddCompanion();
    AddDummy();
    // With Seed Shot as its one move and 14 Mana, the companion has nothing to fall back on and
    // must wait.
    sprig->Moves = {sprig->Moves[seedShot]};
    Set(sprig, "Mana", 14);
    for (int i = 0; i < 3; ++i) {
        sprig->AttackNow();
        Pass(1);
    }
    EXPECT_FALSE(sprig->currentMove);
    sprig->SetPlayerTargetAndFollow();
    // The Mana arrives after the recall. A round that was still waiting would now fire at the new
    // target, the trainer.
    Set(sprig, "Mana", 100);
    Pass(2);
    EXPECT_FALSE(sprig->currentMove) << "it has attacked its own master";

    Set(sprig, "Mana", 14);
    for (int i = 0; i < 3; ++i) {
        sprig->AttackNow();
        Pass(1);
    }
    Set(sprig, "Mana", 100);
    Pass(1);
    // Three orders were given while it waited, but just one shot of 15 is paid for.
    EXPECT_EQ(sprig->Mana(), 85) << "one round makes one move";
}

TEST_F(CreatureTest, AFoeGoesHomeAfterACompanionEscapes) {
    // The creature comes from a spawner because that gives it a home to return to.
    const auto spawner = AddSpawner({0, 0, 5});
    spawner->Spawn();
    const Creature foe = All<GrovlinController>().at(0), sprig = AddCompanion();
    sprig->AttackNow();
    ASSERT_TRUE(PassUntil([&] { return sprig->Health() < 100; }));
    // The trainer is moved far away so that the recalled companion runs out of the foe's reach.
    trainer->GetTransform().SetPosition({0, 0, -150});
    Pass(0.5);
    sprig->SetPlayerTargetAndFollow();
    ASSERT_TRUE(PassUntil([&] { return StateOf(foe) == "Go Home"; }));
    // The foe gives up beyond 40 m. The margin covers the distance run until it notices.
    EXPECT_NEAR(DistanceOf(*foe, *sprig), 43, 3);
    EXPECT_THAT(TakeHeard(), Contains("peace"));
    // Giving up is one-sided: the companion still has its battle state while the foe has dropped
    // its own.
    EXPECT_TRUE(sprig->BattleState && !foe->BattleState);
    ASSERT_TRUE(PassUntil([&] { return DistanceOf(*foe, *spawner) < 4 && DistanceOf(*sprig, *trainer) < 2; }));
    Set(foe, "Health", 1);
    Pass(55);
    EXPECT_EQ(foe->Health(), 100) << "at home it recovers";
    Hit(foe, 1, sprig->GetObject());
    EXPECT_EQ(StateOf(foe), "In Fight");
}

TEST_F(CreatureTest, OnlyAWildCreatureGivesUpAFoeBeyondFortyMetres) {
    // One metre on either side of the limit of 40. The two pairs stand 9 m apart along x, so both
    // run in the same game.
    for (const float distance : {39.0f, 41.0f}) {
        Open(1);
        const Creature wild = Add("Mossback", {0, 0, 0}), sprig = AddCompanion({9, 0, 0});
        const Creature foeOfWild = AddCompanion({0, 0, distance}), foeOfSprig = AddDummy({9, 0, distance});
        // The target must not walk, or the distance would change before the check.
        foeOfWild->AIBrain->SetEnabled(false);
        wild->SetGrovlinTarget(foeOfWild->GetObject());
        sprig->SetGrovlinTarget(foeOfSprig->GetObject());
        Pass(0.1);
        EXPECT_EQ(bool(wild->BattleState), distance < 40);
        EXPECT_TRUE(sprig->BattleState) << distance;
    }
}

TEST_F(CreatureTest, ACompanionDoesNotBiteAFoeThatAnotherHasJustKilled) {
    const Creature sprig = AddCompanion(), dummy = AddDummy({0, 0, 5});
    sprig->AttackNow();
    // The state Tackle begins before the bite itself, which leaves a moment in which another can
    // kill the foe.
    ASSERT_TRUE(PassUntil([&] { return StateOf(sprig) == "Tackle"; }, 1));
    Hit(dummy, 1000, AddCompanion()->GetObject());
    EXPECT_FALSE(PassUntil([&] { return sprig->Animal->IsAttacking(); }, 0.5));
    EXPECT_EQ(StateOf(sprig), following);
}

TEST_F(CreatureTest, CompanionsThatAttackTheSameFoeDoNotStandInOnePlace) {
    AddDummy()->SetExp(ExperienceOf(21));  // no hit hurts it
    // All three start at exactly the same point, so they must move apart by themselves.
    const std::vector<Creature> sprigs{AddCompanion(), AddCompanion(), AddCompanion()};
    for (const Creature& sprig : sprigs) sprig->AttackNow();
    Pass(5);
    // The remainder closes the circle, so the pairs are 0-1, 1-2 and 2-0.
    for (const int i : {0, 1, 2}) EXPECT_GT(DistanceOf(*sprigs[i], *sprigs[(i + 1) % 3]), 0.9f) << i;
}

TEST_F(CreatureTest, EveryEndOfAFightClearsTheScreenOnce) {
    // Four different ways to leave a fight, each in a fresh game.
    for (const auto leave : {&GrovlinController::EatFood, &GrovlinController::SetPlayerTargetAndFollow,
                             &GrovlinController::StopMoving, &GrovlinController::GrovlinDefaultState}) {
        Open(1);
        const Creature sprig = AddCompanion();
        AddDummy({0, 0, 20});
        sprig->AttackNow();
        Pass(2);
        EXPECT_THAT(TakeHeard(), testing::AllOf(Contains("battle"), Not(Contains("peace"))));
        (*sprig.*leave)();
        Pass(2);
        // The whole list must be this one line, so a second "peace" would fail as well.
        EXPECT_THAT(TakeHeard(), ElementsAre("peace"));
    }
}

TEST_F(CreatureTest, ARecallCancelsAShotThatIsBeingAimed) {
    const Creature sprig = AddCompanion();
    AddDummy();
    sprig->AttackNow(seedShot);
    // The move is set while the creature aims, before a shot exists. This is the moment to recall
    // it.
    ASSERT_TRUE(PassUntil([&] { return bool(sprig->currentMove); }));
    sprig->SetPlayerTargetAndFollow();
    EXPECT_FALSE(PassUntil([&] { return !All<Owner>().empty(); }, 1));
}

TEST_F(CreatureTest, AnAttackInProgressDoesNotCancelARecall) {
    const Creature sprig = AddCompanion({0, 0, 20}), foe = Add("Mossback", {0, 0, 22});
    sprig->AttackNow();
    // The foe's bite has begun but not landed, so it hits a companion that is already recalled.
    ASSERT_TRUE(PassUntil([&] { return foe->Animal->IsAttacking(); }));
    sprig->SetPlayerTargetAndFollow();
    ASSERT_TRUE(PassUntil([&] { return sprig->Health() < 100; }, 0.5));
    EXPECT_EQ(StateOf(sprig), following);
    // It defends itself again once it is back, hence the check that it is close to the trainer.
    ASSERT_TRUE(PassUntil([&] { return StateOf(sprig) == "In Fight"; }));
    EXPECT_LT(DistanceOf(*sprig, *trainer), 2);

    sprig->SetPlayerTargetAndFollow();
    Hit(sprig, 1000, AddCompanion()->GetObject());
    // The line holds the level of the dead creature, the yield and whether it was wild.
    EXPECT_THAT(service->payments, ElementsAre("1 9 False")) << "a fatal blow still pays";
}

TEST_F(CreatureTest, ADuelEndsForBothIfTheAttackedOneRetreatsOrReachesSafety) {
    const struct {
        const char* what;
        std::function<void(GrovlinController&, GrovlinController&)> act;
        bool endsForBoth;
    } cases[] = {
        {"the attacked one retreats", [](auto&, auto& attacked) { attacked.SetPlayerTargetAndFollow(); }, true},
        {"the attacker retreats", [](auto& attacker, auto&) { attacker.SetPlayerTargetAndFollow(); }, false},
        {"one is safe",
         [](auto& attacker, auto&) {
             // The zone covers both fighters but is given to the attacker alone. That must be
             // enough to end the duel for both.
             attacker.safeZones = {{-50, -50, 50, 50}};
         },
         true}};
    for (const auto& it : cases) {
        SCOPED_TRACE(it.what);
        Open(1);
        const Creature attacker = AddCompanion({0, 0, 9}, 10), attacked = AddCompanion({3, 0, 9}, 10);
        const auto rival = AddTrainer({3, 0, 0});
        // AddCompanion gives each creature to the main trainer, so the rival has to take this one
        // over.
        attacked->player = rival->GetObject();
        attacker->AttackNow();
        // Waits until the attacked one has struck back and done more harm than it took, so that
        // both are truly in the fight.
        ASSERT_TRUE(PassUntil([&] { return attacker->Health() < attacked->Health() && attacked->IsFighting(); }));
        EXPECT_THAT(rival->heard, Contains(StartsWith("hit Sprig"))) << "each trainer sees both";
        it.act(*attacker, *attacked);
        Pass(3.5);
        // If the attacker retreats, the other may go on, so at least one of them must still be
        // fighting.
        EXPECT_EQ(!attacker->IsFighting() && !attacked->IsFighting(), it.endsForBoth);
    }
}

TEST_F(CreatureTest, AllAttackersOfACompanionReceiveItsHealthUntilItsRecall) {
    constexpr const char* calledBack = "The other Grovlin has been called back...";
    const Creature attacked = AddCompanion({0, 0, 9}, 10);
    std::vector<Creature> attackers;
    std::vector<engine::Ref<ListeningTrainer>> trainers;
    for (const Vector3 place : {Vector3(-2, 0, 9), Vector3(2, 0, 9), Vector3(0, 0, 11)}) {
        attackers.push_back(AddCompanion(place, 10));
        trainers.push_back(AddTrainer(place));
        attackers.back()->player = trainers.back()->GetObject();
    }
    const Creature falling = attackers[0], eating = attackers[1], late = attackers[2];
    falling->AttackNow();
    eating->AttackNow();
    // Removes the lines caused by the orders, so that the next lists hold the results of one hit.
    for (const auto& each : trainers) each->heard.clear();
    TakeHeard();
    Hit(attacked, 20, falling->GetObject());
    // At level 10 a hit of 20 loses 45 %, so 11 arrives and 100 falls to 89.
    EXPECT_THAT(TakeHeard(), ElementsAre("hit Sprig 11", "Health Sprig 89"));
    EXPECT_THAT(trainers[0]->heard, ElementsAre("hit Sprig 11", "Health Sprig 89"));
    // This trainer's creature did not strike, so the number of the hit is missing and just the new
    // Health arrives.
    EXPECT_THAT(trainers[1]->heard, ElementsAre("Health Sprig 89"));

    AddFood({3, 1, 9});
    // The three attackers are now in different situations: one eats, one is dead and one has just
    // joined. The recall must cope with all of them.
    eating->EatFood();
    Hit(falling, 1000, attacked->GetObject());
    late->AttackNow();
    Pass(0.1);
    attacked->SetPlayerTargetAndFollow();
    EXPECT_THAT(trainers[1]->heard, Contains(calledBack));
    EXPECT_THAT(trainers[2]->heard, Contains(calledBack));

    engine::DestroyNow(eating->GetObject());
    // The roles change here: the former target starts the fight, so its recall no longer ends it
    // for the other.
    attacked->AttackNow();
    ASSERT_TRUE(PassUntil([&] { return late->IsFighting(); }, 5));
    attacked->SetPlayerTargetAndFollow();
    EXPECT_TRUE(late->IsFighting()) << "this time it is the attacked one";
}

TEST_F(CreatureTest, BothTrainersSeeTheNumberOfAShotThatLandsAfterARecall) {
    const Creature shooter = AddCompanion({0, 0, 9}, 10), attacked = AddCompanion({9, 0, 9}, 10);
    const auto rival = AddTrainer({9, 0, 0});
    attacked->player = rival->GetObject();
    attacked->AIBrain->SetEnabled(false);  // or it would walk out of the way
    shooter->AttackNow(seedShot);
    // The shot is in the air before the recall, so it cannot be cancelled any more.
    ASSERT_TRUE(PassUntil([&] { return !All<Owner>().empty(); }));
    shooter->SetPlayerTargetAndFollow();
    ASSERT_TRUE(PassUntil([&] { return attacked->Health() < 100; }, 2));
    EXPECT_THAT(TakeHeard(), Contains(StartsWith("hit Sprig")));
    EXPECT_THAT(rival->heard, Contains(StartsWith("hit Sprig")));
}

TEST_F(CreatureTest, ADeadCompanionDisappearsEvenWithoutItsTrainer) {
    const Creature sprig = AddCompanion();
    Pass(0.1);
    engine::DestroyNow(trainer->GetObject());
    Hit(sprig, 1000);
    // The reference turns false once the creature is destroyed.
    EXPECT_TRUE(PassUntil([&] { return !sprig; }));
}

TEST_F(CreatureTest, NoOrderMakesACreatureIdleForEver) {
    AddSpawner({0, 0, 9})->Spawn();
    // The wild one is fetched first, while it is still the sole creature in the game. The order of
    // these declarations matters.
    const Creature wild = All<GrovlinController>().at(0), mate = AddDummy({50, 0, 0}), sprig = AddCompanion();
    // Two useless targets: one is no creature at all, and the other carries an Owner that names
    // nobody.
    const ObjectRef stone = game->engine->Create("Stone"), stray = game->engine->Create("Stray");
    stray->Add<Owner>();
    const std::function<void(GrovlinController&)> orders[] = {
        [&](auto& it) { it.SetGrovlinTarget(nullptr); },
        [&](auto& it) { it.SetGrovlinTarget(stone); },
        [&](auto& it) { it.SetGrovlinTarget(stray); },
        [&](auto& it) { it.SetGrovlinTarget(ChildAt(it.GetObject(), "Body")); },
        [&](auto& it) {
            it.SetGrovlinTarget(stone);
            it.SetPlayerTarget();
        },
        [&](auto& it) {
            it.SetGrovlinTarget(mate->GetObject());
            it.SetPlayerTarget();
        },
        [&](auto& it) { it.SetPlayerTargetAndFollow(); },
        [&](auto& it) { it.EatFood(); },
        [&](auto& it) { it.DestroyGrovlin(INFINITY); }};
    for (const auto& order : orders) {
        SCOPED_TRACE(&order - orders);
        order(*wild);
        order(*sprig);
        Pass(1);
        // Whatever the order was, one second later the wild one heads home and the companion
        // follows its trainer.
        EXPECT_EQ(std::pair(StateOf(wild), StateOf(sprig)),
                  (std::pair<std::string, std::string>("Go Home", following)));
        EXPECT_TRUE(wild->AIControl->IsFollowing() && sprig->AIControl->IsFollowing());
    }
    // A delay that is not a number or is negative removes the creature at once instead of never.
    sprig->DestroyGrovlin(NAN);
    wild->DestroyGrovlin(-1);
    Pass(0.1);
    EXPECT_FALSE(sprig || wild);
}

TEST_F(CreatureTest, ACompanionReachesATinyFoe) {
    AddDummy({4, 0, 0})->GetTransform().SetLocalScale(Vector3(0.05f));
    const Creature sprig = AddCompanion();
    sprig->AttackNow();
    EXPECT_TRUE(PassUntil([&] { return sprig->Animal->IsAttacking(); }, 5));
}

TEST_F(CreatureTest, CreaturesCrossFencesToReachTheirGoals) {
    AddFence(5);
    const auto spawner = AddSpawner({12, 0, 20});
    spawner->Spawn();
    const Creature wild = All<GrovlinController>().at(0);
    // The creature is put on the far side of the fence from its home.
    wild->Animal->Teleport({0, 0, -5});
    EXPECT_TRUE(PassUntil([&] { return DistanceOf(*wild, *spawner) < 4; }, 20));

    const Creature sprig = AddCompanion();
    const ObjectRef food = AddFood({-3, 1, 6});
    sprig->EatFood();
    // The food lies behind the fence, so its disappearance shows that the companion crossed over
    // and ate it.
    EXPECT_TRUE(PassUntil([&] { return !food; }, 8));
    EXPECT_TRUE(PassUntil([&] { return DistanceOf(*sprig, *trainer) < 2; }, 8));
    // The trainer now stands half a metre from the fence.
    trainer->GetTransform().SetPosition({0, 0, 4.5f});
    Pass(3);
    EXPECT_EQ(sprig->Animal->inputAxis, Vector2(0, 0)) << "its place beside the trainer is behind the fence";
    trainer->GetTransform().SetPosition({0, 0, 20});
    trainer->GetObject().Get<engine::AnimalController>()->inputAxis = {1, 0};
    EXPECT_TRUE(PassUntil([&] { return sprig->GetTransform().Position().z > 5; }, 3)) << "it slides along the fence";

    // The wild one must stay where it is, so that the companion has to come to it.
    wild->AIBrain->SetEnabled(false);
    sprig->AttackNow();
    EXPECT_TRUE(PassUntil([&] { return wild->Health() < 100; }, 15));
}

TEST_F(CreatureTest, ACreatureWithMissingPartsStillDies) {
    // One loss per game: the moves, the stats, or the child object with the inner parts.
    const std::function<void(GrovlinController&)> losses[] = {
        [](auto& it) { it.Moves = {nullptr}; },
        [](auto& it) { engine::DestroyNow(it.GetObject().template Get<engine::Stats>()); },
        [](auto& it) { engine::DestroyNow(ChildAt(it.GetObject(), "Internal Components")); }};
    for (const auto& lose : losses) {
        SCOPED_TRACE(&lose - losses);
        Open(1);
        const Creature sprig = AddCompanion(), dummy = AddDummy();
        lose(*sprig);
        // A change of level touches the moves, stats and labels, of which one is now missing.
        sprig->SetExp(8);
        sprig->AttackNow(seedShot);
        Pass(3);
        engine::Destroy(dummy->GetObject());
        EXPECT_TRUE(PassUntil([&] { return StateOf(sprig) == following; }, 2));
    }
    // The problems of all three games are collected here. The missing move is the only one worth a
    // message.
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("has no move")));
}

// Meals.

TEST_F(CreatureTest, OnlyAFinishedMealHeals) {
    const Creature sprig = AddCompanion(), rival = AddCompanion({4, 0, 5});
    const ObjectRef food = AddFood({4, 1, 1}), farFood = AddFood({40, 1, 0});
    Set(sprig, "Health", 30);
    Set(rival, "Health", 30);
    sprig->EatFood();
    ASSERT_TRUE(PassUntil([&] { return sprig->Animal->PlayingMode(); }));
    sprig->SetPlayerTargetAndFollow();
    // The recall has ended the meal, so this late call must neither heal nor consume the food or
    // the trainer it now follows.
    sprig->DoneEating();
    Pass(3);
    EXPECT_TRUE(trainer && food);
    EXPECT_EQ(sprig->Health(), 30);

    // Both now stand at the same place and go for the same food.
    rival->GetTransform().SetPosition(sprig->GetTransform().Position());
    sprig->EatFood();
    rival->EatFood();
    Pass(4);
    EXPECT_TRUE(!food && farFood);
    // One of them is healed from 30 to 100 and the other stays at 30, because one food feeds one
    // creature.
    EXPECT_EQ(sprig->Health() + rival->Health(), 130);
    EXPECT_THAT(TakeHeard(), Contains("Health Sprig 100"));
    EXPECT_EQ(StateOf(sprig) + StateOf(rival), std::string(following) + following);
}

TEST_F(CreatureTest, NeitherMoreFoodNorAHitNorAnOrderInVainInterruptsAMeal) {
    const Creature sprig = AddCompanion(), foe = AddDummy();
    sprig->AttackNow();
    AddFood({4, 1, 1});
    Set(sprig, "Health", 30);
    sprig->EatFood();
    // With the foe dead, the next order to attack finds nobody and must not take the companion off
    // its way to the food.
    Hit(foe, 1000);
    sprig->AttackNow();
    ASSERT_TRUE(PassUntil([&] { return sprig->IsEating(); }, 3));
    Pass(1);
    AddFood({3, 1, 1});
    sprig->EatFood();
    // The hit comes in the middle of the meal. The end value of 100 shows that the meal was
    // finished afterwards.
    Hit(sprig, 5, AddDummy()->GetObject());
    Pass(0.7);
    EXPECT_EQ(sprig->Health(), 100);
}

TEST_F(CreatureTest, ACompanionReturnsToItsFoodAfterAFight) {
    const Creature sprig = AddCompanion(), dummy = AddDummy({0, 0, 25});
    // The stranger's food is nearer, but the trainer's list holds the other one.
    const ObjectRef strangers = AddFood({1, 1, 2}), own = AddFood({-4, 1, 0});
    trainer->food = {own};
    Set(sprig, "Health", 30);
    sprig->EatFood();
    // This order comes before the meal, which is postponed until the dummy is dead.
    sprig->AttackNow();
    ASSERT_TRUE(PassUntil([&] { return dummy->IsDead(); }));
    EXPECT_TRUE(own);
    Pass(15);
    EXPECT_TRUE(!own && strangers);
    EXPECT_EQ(sprig->Health(), 100);
}

TEST_F(CreatureTest, ACompanionSkipsFoodThatIsBeingRemoved) {
    const Creature sprig = AddCompanion();
    const ObjectRef removed = AddFood({1, 1, 2}), kept = AddFood({-14, 1, 0});
    trainer->food = {removed, kept};
    // An inactive food that is about to go still stands first in the list, and the companion must
    // pass on to the next.
    removed->SetActive(false);
    engine::Destroy(removed);
    sprig->EatFood();
    EXPECT_TRUE(PassUntil([&] { return !kept; }, 15)) << "it is too far away to be noticed without the order";
}

// Reports.

TEST_F(CreatureTest, TheTrainerReceivesTheHitsOfTheirCompanion) {
    const Creature sprig = AddCompanion(), wild = AddDummy(), other = Add("Sprig", {9, 0, 0});
    // This Sprig has no trainer, so its hit of 80 is reported to nobody. It leaves the foe at 20.
    Hit(wild, 80, other->GetObject());
    EXPECT_THAT(TakeHeard(), IsEmpty());
    // A hit without a source goes to the trainers of the possible attackers. An empty entry and a
    // creature without a trainer are skipped.
    wild->possibleAttackers = {nullptr, other->GetObject(), sprig->GetObject()};
    Hit(wild, 5);
    EXPECT_THAT(TakeHeard(), ElementsAre("hit Mossback 5", "Health Mossback 15"));
    wild->possibleAttackers.clear();
    // The source is a part of the companion, not its root, and must still be traced to it.
    Hit(wild, 30, ChildAt(sprig->GetObject(), "Body"));
    // The reported damage is the full 30 although just 15 Health was left.
    EXPECT_THAT(TakeHeard(), ElementsAre("hit Mossback 30", "Health Mossback 0", "spheres", "peace"));

    Pass(3);
    EXPECT_THAT(TakeHeard(), ElementsAre("Health Sprig 100", "Mana Sprig 100")) << "each second, what is new";
    // In spite of its name this moves the Mana, and gradually: half of the 40 is gone after 0.5 s.
    sprig->LerpHealth(-40);
    Pass(0.5);
    EXPECT_NEAR(sprig->Mana(), 80, 1);
    Pass(1);
    EXPECT_EQ(sprig->Mana(), 60);
}

// Death.

TEST_F(CreatureTest, AWildCreatureIsRewardedAndReplacedOnce) {
    const auto spawner = AddSpawner({0, 0, 5}, 12);
    spawner->Spawn();
    const Creature wild = All<GrovlinController>().at(0), sprig = AddCompanion();
    // The cube of level 12.
    EXPECT_EQ(wild->exp, 1728);
    // A spawned creature starts full, unlike one from Add: 210 of each at level 12.
    EXPECT_FLOAT_EQ(wild->Health() + wild->Mana(), 420);
    Hit(wild, 1000, sprig->GetObject());
    // More blows and a direct call after the death must not pay a second time.
    Hit(wild, 1000, sprig->GetObject());
    wild->OnDie();
    EXPECT_THAT(service->payments, ElementsAre("12 9 True"));
    // Just before the 4 s at which the body goes, nothing has been dropped or replaced yet.
    Pass(3.9);
    EXPECT_TRUE(wild && All<GrovlinItem>().empty());
    Pass(0.2);
    EXPECT_FALSE(wild);
    // The companion and the replacement, which comes last because it is the newest.
    ASSERT_THAT(All<GrovlinController>(), SizeIs(2));
    EXPECT_LT(DistanceOf(*All<GrovlinController>()[1], *spawner), 0.5f);
    ASSERT_THAT(All<GrovlinItem>(), SizeIs(1));
    EXPECT_THAT(All<GrovlinItem>()[0]->amount, testing::AnyOf(2, 3, 4, 5));
    // The drop lies there for about 50 s and then disappears.
    Pass(49.5);
    EXPECT_THAT(All<GrovlinItem>(), SizeIs(1));
    Pass(1);
    EXPECT_THAT(All<GrovlinItem>(), IsEmpty());
}

TEST_F(CreatureTest, ADeadCreatureDisappearsEvenIfItsDropFails) {
    const auto spawner = AddSpawner({0, 0, 5});
    // The drop now has no item, which must be reported without stopping the removal and the
    // replacement.
    spawner->items[0].item = nullptr;
    spawner->Spawn();
    Hit(All<GrovlinController>().at(0), 100);
    Pass(4.1);
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("has no item")));
    ASSERT_THAT(All<GrovlinController>(), SizeIs(1));
    const Creature next = All<GrovlinController>()[0], byHand = AddDummy();
    EXPECT_FALSE(next->IsDead());

    next->items.clear();
    Hit(next, 100);
    Hit(byHand, 100);
    engine::Destroy(spawner->GetObject());
    Pass(4.1);
    // With its spawner gone, the spawned one disappears without a successor. The one placed by
    // hand has neither spawner nor trainer, and its body remains.
    EXPECT_THAT(All<GrovlinController>(), ElementsAre(byHand));
    // Neither hit had a source, so there is nobody to pay.
    EXPECT_THAT(service->payments, IsEmpty());
}

TEST_F(CreatureTest, ADeadCompanionDoesNothingAndIsReportedAfterTwoSeconds) {
    const Creature sprig = AddCompanion({0, 0, 1}, 3), killer = AddCompanion({0, 0, 9});
    const ObjectRef food = AddFood({0, 1, 1});
    // Gives the companion something to drop, to show at the end that companions leave nothing
    // behind.
    sprig->items = {{Template("Coins"), 1}};
    Hit(sprig, 1000, killer->GetObject());
    EXPECT_THAT(service->payments, ElementsAre("3 9 False"));
    // With a foe and food in reach, each of the following calls would have an effect on a living
    // companion.
    AddDummy();
    sprig->EatFood();
    sprig->DoneEating();
    sprig->RegenerateHealth(5);
    sprig->AttackNow();
    sprig->AddExp(64);
    sprig->SetPlayerTargetAndFollow();
    sprig->ActivateEffect(Template("Spark"));
    Pass(1.9);
    // The death is reported to the service after 2 s, and until then nothing may have changed.
    EXPECT_TRUE(food && sprig->Health() == 0 && sprig->level == 3 && service->kills == 0 && service->statReports == 0);
    EXPECT_EQ(StateOf(sprig), "");
    Pass(0.2);
    EXPECT_EQ(service->kills, 1);

    Hit(killer, 1000);
    // Without the service nobody answers the second death, so the creature has to remove itself.
    engine::Destroy(service->GetObject());
    Pass(7.2);
    EXPECT_FALSE(sprig || killer) << "also without a service";
    EXPECT_THAT(All<GrovlinItem>(), IsEmpty());
}

// Effects.

TEST_F(CreatureTest, ASlowedTargetRecoversEvenWithoutItsAttacker) {
    // Level 2 is the lowest at which the companion can use Spark.
    const Creature sprig = AddCompanion({0, 0, 1}, 2), dummy = AddDummy({0, 0, 9});
    sprig->AttackNow(spark);
    ASSERT_TRUE(PassUntil([&] { return dummy->Health() < 100; }, 1));
    EXPECT_EQ(sprig->Health(), 100);
    EXPECT_EQ(dummy->AIControl->target.OrNull(), &sprig->GetTransform());
    engine::Destroy(sprig->GetObject());
    // The slowing lasts about 2 s. It must end on time although the creature that caused it is
    // gone.
    Pass(1.8);
    EXPECT_EQ(dummy->Animal->topSpeedIndex, 1);
    Pass(0.3);
    EXPECT_EQ(dummy->Animal->topSpeedIndex, 3);
    EXPECT_THAT(All<Owner>(), IsEmpty());
}

TEST_F(CreatureTest, AnEffectEndsEvenIfPartsAreMissing) {
    const Creature sprig = AddCompanion(), dummy = AddDummy();
    const ObjectRef effect = game->engine->Create("Puff");
    effect->SetActive(false);
    effect->GetTransform().SetPosition({5, 0, 0});
    GvlExtras& extras = effect->Add<GvlExtras>();
    extras.delay = 0.5f;
    extras.addPosition = {0, 1, 0};
    sprig->ActivateEffect(effect);
    sprig->ActivateEffect(nullptr);
    // Without a target there is no place for this effect, so it must not appear.
    sprig->ActivateEffectOnTarget(effect);
    Pass(0.4);
    EXPECT_THAT(All<Owner>(), IsEmpty());
    Pass(0.2);
    ASSERT_THAT(All<Owner>(), SizeIs(1));
    // The place of the template plus addPosition, at the end of the delay of 0.5 s.
    EXPECT_EQ(All<Owner>()[0]->GetTransform().Position(), Vector3(5, 1, 0));
    EXPECT_EQ(All<Owner>()[0]->owner.OrNull(), &sprig->GetObject());

    // A harmless move tells the target which creature used it; its extras go while it waits.
    sprig->currentMove = game->engine->assets.Create<Move>("Taunt");
    sprig->currentMove->offensive = false;
    sprig->AIControl->SetTarget(dummy->GetTransform(), false);
    sprig->ActivateEffectOnTarget(effect);
    engine::Destroy(extras);
    Pass(6.8);
    EXPECT_EQ(dummy->AIControl->target.OrNull(), &sprig->GetTransform());
    // The first effect is still there, since an effect lives for about 7 s.
    EXPECT_THAT(All<Owner>(), SizeIs(2));
    Pass(0.8);
    EXPECT_THAT(All<Owner>(), IsEmpty());
}

TEST_F(CreatureTest, EachShotBelongsToItsShooterAndAHitSpoilsTheAim) {
    const Creature first = AddCompanion(), second = AddCompanion({1, 0, 0}), dummy = AddDummy({0, 0, 20});
    first->AttackNow(seedShot);
    second->AttackNow(seedShot);
    Pass(0.4);
    ASSERT_THAT(All<Owner>(), SizeIs(2));
    EXPECT_EQ(All<Owner>()[0]->owner.OrNull(), &first->GetObject());
    EXPECT_EQ(All<Owner>()[1]->owner.OrNull(), &second->GetObject());
    // The owner is written into each copy. In the template it would pass to all later shots.
    EXPECT_FALSE(Template("Seed")->Get<Owner>()->owner);

    // Lets the second shot hit directly, so the test does not depend on its flight.
    dummy->OnParticleHit(All<Owner>()[1]->GetObject());
    EXPECT_NEAR(dummy->Health(), 78, 2);
    EXPECT_EQ(dummy->AIControl->target.OrNull(), &second->GetTransform());

    // This hit comes before the aiming starts, so it does not prevent the shot.
    Hit(first, 1, dummy->GetObject());
    first->FireProjectile(0.1f);
    second->FireProjectile(0.1f);
    Pass(0.04);
    // Here the aim of 0.1 s has been running for 0.04 s, and the hit cancels it. The third shot is
    // therefore the first creature's.
    Hit(second, 1, dummy->GetObject());
    Pass(0.1);
    ASSERT_THAT(All<Owner>(), SizeIs(3));
    EXPECT_EQ(All<Owner>()[2]->owner.OrNull(), &first->GetObject());
}

TEST_F(CreatureTest, ShotsAndEffectsHurtOnlyTheirTarget) {
    for (const int32_t move : {seedShot, spark}) {
        SCOPED_TRACE(move);
        Open(1);
        const Creature sprig = AddCompanion({0, 0, 1}, 2), dummy = AddDummy({0, 0, 9});
        // One bystander is in the line of fire and the other almost inside the foe. Both are
        // without brains so that they stay there.
        const Creature inTheWay = AddCompanion({0, 0, 5}), besideTheFoe = AddCompanion({0.3f, 0, 9});
        inTheWay->AIBrain->SetEnabled(false);
        besideTheFoe->AIBrain->SetEnabled(false);
        sprig->AttackNow(move);
        ASSERT_TRUE(PassUntil([&] { return !All<Owner>().empty(); }));
        // Forces a contact with the bystander, which a lucky path could otherwise avoid.
        inTheWay->OnParticleHit(All<Owner>()[0]->GetObject());
        Pass(1);
        EXPECT_LT(dummy->Health(), 100);
        EXPECT_EQ(inTheWay->Health(), 100);
        EXPECT_EQ(besideTheFoe->Health(), 100);
    }
}

TEST_F(CreatureTest, ItLeapsAndTemporarilyChangesItsSpeed) {
    const Creature dummy = AddDummy({0, 0, 0});
    dummy->Transport();
    // The leap goes 10 to 29 m in either direction along x and along z, hence the absolute value.
    for (const int axis : {0, 2}) EXPECT_NEAR(std::abs(dummy->GetTransform().Position()[axis]), 19.5f, 9.5f);
    dummy->SetTimeMultiplier(0.5f, 1);
    Pass(0.6);
    // The second change starts before the first has ended. The end of the first, at 1 s, must not
    // cut it short.
    dummy->SetTimeMultiplier(2, 1);
    Pass(0.9);
    EXPECT_EQ(dummy->Animal->timeMultiplier, 2);
    Pass(0.2);
    // It returns to the normal speed, not to the 0.5 that was in force when the second change
    // began.
    EXPECT_EQ(dummy->Animal->timeMultiplier, 1);
}

TEST_F(CreatureTest, ContentCanHideAPartAndChangeTheSpeed) {
    WriteContent("templates/Shy", R"({"name": "Shy", "template": "templates/Mossback", "components": [
        {"class": "SceneStart", "onStarted": [
            {"target": "Shy:Harvell.Controller.AI.GrovlinController", "method": "SetActiveAfter",
             "arguments": ["Shy/Body", false, 1]},
            {"target": "Shy:Harvell.Controller.AI.GrovlinController", "method": "SetTimeMultiplier",
             "arguments": [0.5, 1]}]}]})");
    // The content is written first, so that the new game can load it.
    Open(1);
    const Creature shy = Add("Shy", {0, 0, 5});
    // Both calls take 1 s, so this is just before their end: the part is still shown and the speed
    // still halved.
    Pass(0.9);
    EXPECT_TRUE(ChildAt(shy->GetObject(), "Body")->IsActive());
    EXPECT_EQ(shy->Animal->timeMultiplier, 0.5f);
    Pass(0.2);
    EXPECT_FALSE(ChildAt(shy->GetObject(), "Body")->IsActive());
    EXPECT_EQ(shy->Animal->timeMultiplier, 1);
}

TEST_F(CreatureTest, ASpawnerCreatesItsBatchesForItsOwner) {
    const ObjectRef part = game->engine->Create("Part");
    part->Add<Owner>();
    part->Add<MoveToTarget>();
    GvlMultiObjectMake& maker = game->engine->Create("Maker").Add<GvlMultiObjectMake>();
    maker.GetTransform().SetPosition({9, 0, 0});
    part->Add<engine::AttackTrigger>();
    // The empty entry is skipped, so each batch holds two objects.
    maker.templates = {part, nullptr, part};
    maker.owner = trainer->GetObject();
    maker.moveTarget = trainer->GetTransform();
    maker.m_startDelay = 1;
    maker.m_makeCount = 3;
    maker.m_makeDelay = 0.2f;
    maker.m_randomPos = {0, 0, 2};
    // Batches are due at 1, 1.2 and 1.4 s, and the checks fall at 0.9, 1.1, 1.3 and 4.3 s. The
    // long last step shows that no fourth batch follows.
    for (const auto& [seconds, made] : {std::pair{0.9, 0u}, {0.2, 2u}, {0.2, 4u}, {3.0, 6u}}) {
        Pass(seconds);
        EXPECT_EQ(maker.GetTransform().ChildCount(), made);
    }
    for (const auto& child : maker.GetTransform().Children()) {
        EXPECT_EQ(child->GetObject().Get<Owner>()->owner.OrNull(), &trainer->GetObject());
        EXPECT_EQ(child->GetObject().Get<engine::AttackTrigger>()->damage.damager.OrNull(), &trainer->GetObject());
        // The objects start scattered along z, but each one moves on to the trainer.
        EXPECT_LT(DistanceOf(*child, *trainer), 0.01f);
    }

    game->engine->Create("Cleaner").Add<DeleteComponents>().cleanedTemplate = part;
    part->GetTransform().SetPosition({0, 50, 0});
    part->Add<engine::Rigidbody>().usesGravity = false;
    part->Add<PhysicsApplier>().ApplyForceY(500);
    Pass(0.1);
    EXPECT_FALSE(part->Get<Owner>());
    // The force acts for one frame: 500 for 0.02 s gives a mass of 1 the speed 10. Without gravity
    // it then stays the same.
    EXPECT_NEAR(part->Get<engine::Rigidbody>()->Velocity().y, 10, 0.1);
}

}  // namespace
}  // namespace tessary::game
