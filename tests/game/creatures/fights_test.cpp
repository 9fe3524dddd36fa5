/*
 * Checks fights in two ways. The networked fixture runs a server and a client, sends requests from
 * the client's copy of the companion and compares what the trainer hears with the server's state,
 * partly while messages are being lost. The seeded fixture plays random actions in a single game,
 * counts deaths, payments and drops by itself, lets the world settle and then compares its counts
 * with the game's. In the first, copy and sprig are the same companion on the client and on the
 * server, so a test must pick the side it means.
 */
#include "engine_extras/looks/animator.h"
#include "foundation/random.h"
#include "game/creatures/owner.h"
#include "game/trainer/dialogue_sync.h"
#include "game/trainer/requests.h"
#include "packages/animals/ai_brain.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/stats.h"
#include "packages/dice.h"
#include "tests/game/creatures/arena.h"

namespace tessary::game {
namespace {

/// The real game server with its scene, and a signed-in trainer near the first spawner.
class NetworkedFight : public ListeningTest {
protected:
    using Creature = engine::Ref<GrovlinController>;

    void Begin(std::string_view record) {
        services.AddAccount("anna@x", "secret");
        // The outer braces are passed as arguments because Format reads braces in its pattern as
        // placeholders.
        services.AddSnapshot(Format("{0}\"anna@x\":{1}{2}", "{", record, "}"));
        server = &StartGameServer();
        server->engine->Get<engine::Dice>().Seed(1);
        client = &Join();
        client->engine->Create("Dialogue").Add<GvlDialogueSync>();
        trainer = client->Spawn(templates::trainer, {492, 0.6f, 466})->GetObject().Get<ListeningTrainer>();
        trainer->GetObject().Get<engine::AnimalController>()->SetEnabled(false);  // the trainer has no ground
        // The login goes through the client's service, so it has to be ready before the request is
        // sent.
        ASSERT_TRUE(RunUntil([&] { return ServiceOf(*client) && ServiceOf(*client)->isReady; }));
        AskService<&PlayerHandler::PlayerLogin>(*client->engine, trainer->GetObject(), "anna@x", "secret");
        ASSERT_TRUE(Hears("in"));
        CallCompanion();
    }
    void CallCompanion() {
        // Cleared first, so that the wait below ends with the new companion and not at once with
        // the previous one.
        trainer->companion = nullptr;
        AskService<&PlayerHandler::SpawnCompanion>(*client->engine, trainer->GetObject());
        ASSERT_TRUE(RunUntil([&] { return bool(trainer->companion); }));
        copy = trainer->companion->Get<GrovlinController>();
        sprig = CopyOf(SyncOf(copy), *server)->GetObject().Get<GrovlinController>();
    }
    void Attack(int32_t move) {
        // The cast selects the AttackNow that takes a move, since a template argument needs one
        // definite member function.
        SendToAuthority<static_cast<void (GrovlinController::*)(int32_t)>(&GrovlinController::AttackNow)>(copy, move);
    }
    bool Hears(const std::string& line) {
        // Searches everything heard since the last clear, so a line that came earlier satisfies it
        // at once. Clear the list first when a fresh one is meant.
        return RunUntil([&] { return std::ranges::count(trainer->heard, line) > 0; }, 40);
    }
    Creature WildOne(int32_t level) const {
        // Searches the server's world. Asking for a spawner leaves out companions, and the result
        // is null when no wild creature has this level.
        for (const Creature& creature : server->engine->scenes.FindAll<GrovlinController>())
            if (creature->spawner && creature->level == level) return creature;
        return nullptr;
    }

    TestGame *server = nullptr, *client = nullptr;
    engine::Ref<ListeningTrainer> trainer;
    Creature sprig, copy;
};

TEST_F(NetworkedFight, TheTrainerReceivesTheEventsOfAFightInOrder) {
    Begin(R"({"pos":[492,0.6,466]})");
    const Creature foe = WildOne(1);
    const size_t itemsBefore = client->engine->scenes.FindAll<GrovlinItem>().size();
    Run(3);
    trainer->heard.clear();
    // The fight runs on a lossy connection until Lose(0), yet the order of events has to hold.
    client->Lose(0.2f);

    Attack(-1);
    ASSERT_TRUE(Hears("move Neutral Mossback Tackle"));
    Attack(2);
    ASSERT_TRUE(Hears("Mana Sprig 85"));
    ASSERT_TRUE(Hears("exp 9 True"));
    ASSERT_TRUE(RunUntil([&] { return !foe; }));
    client->Lose(0);
    // Gives the last events time to arrive before the story is copied.
    Run(2);

    std::vector<std::string> story = trainer->heard;
    float shownHealth = 100;
    for (const std::string& line : story)
        if (line.starts_with("Health Mossback ")) {
            // The text starts at the last space, which stof skips. Each value may at most equal
            // the one before: 100, 60, 0 passes, while 100, 60, 80 fails at 80.
            const float health = std::stof(line.substr(line.rfind(' ')));
            EXPECT_LE(health, std::exchange(shownHealth, health)) << "the foe's bar jumps back";
        }
    // Taking three lines is possible because the waits above have already seen three different
    // ones.
    EXPECT_THAT(std::vector(story.begin(), story.begin() + 3),
                testing::ElementsAre("Health Mossback 100", "battle", "move Neutral Sprig Tackle"));
    auto at = story.begin();
    // Each search starts at the previous match, so other lines may lie between these but their
    // order is fixed. Afterwards at points to "peace", and the next check finds any battle that
    // restarts behind it.
    for (const char* line : {"move Neutral Mossback Tackle", "move Nature Sprig Seed Shot", "Mana Sprig 85",
                             "Health Mossback 0", "exp 9 True", "spheres", "peace"})
        ASSERT_NE(at = std::find(at, story.end(), line), story.end()) << line << " in " << tessary::Join(story, ", ");
    EXPECT_EQ(std::count(at, story.end(), "battle"), 0);
    EXPECT_EQ(std::ranges::count(story, "spheres"), 1);

    EXPECT_EQ(copy->level, 2);
    EXPECT_EQ(client->engine->scenes.FindAll<GrovlinItem>().size(), itemsBefore + 1);
    EXPECT_TRUE(client->engine->scenes.FindAll<Owner>().empty());
    ASSERT_TRUE(WildOne(1));
    EXPECT_EQ(client->All(templates::mossback).size(), 4u);
}

TEST_F(NetworkedFight, AReportArrivesAfterTheFoeThatItNames) {
    Begin(R"({"pos":[492,0.6,466]})");
    Run(3);
    const Creature old = WildOne(1);
    // The client misses both the new foe and the end of the old one, so the report below can
    // concern a creature that it has not yet been told about.
    server->Lose(1);
    // The replacement comes first because the spawner is reached through the old creature.
    old->spawner->Spawn();
    engine::DestroyNow(old->GetObject());
    Run(0.1);
    server->Lose(0);
    trainer->heard.clear();
    sprig->AttackNow();
    Run(1);
    EXPECT_THAT(trainer->heard, testing::Contains("Health Mossback 100"));
}

TEST_F(NetworkedFight, ACompanionCanRetreatAndRespawns) {
    Begin(R"({"pos":[570,-1.4,466],"companion.exp":8})");
    trainer->GetTransform().SetPosition({570, -1.4f, 466});
    const Creature foe = WildOne(12);
    std::vector<std::string> modes;
    // Sized before listening, so that the index equals the mode and no later growth moves the
    // events that are listened to.
    copy->remoteEvents.resize(3);
    for (const int32_t mode : {1, 2}) {
        copy->remoteEvents[mode].modeId = mode;
        copy->Listen(copy->remoteEvents[mode].onEnter, [&, mode] { modes.push_back(Format("enter {0}", mode)); });
        copy->Listen(copy->remoteEvents[mode].onExit, [&, mode] { modes.push_back(Format("exit {0}", mode)); });
    }

    Attack(1);
    ASSERT_TRUE(RunUntil([&] { return bool(client->engine->scenes.FindFirst<Owner>()); }));
    EXPECT_EQ(client->engine->scenes.FindFirst<Owner>()->owner, trainer->companion);
    EXPECT_EQ(CopyOf(SyncOf(foe), *client)->GetTransform().LocalScale().x, 1.5f);
    // Moves the trainer 130 units away, so following him draws the companion out of the fight.
    trainer->GetTransform().SetPosition({440, 1, 466});
    SendToAuthority<&GrovlinController::SetPlayerTargetAndFollow>(copy);
    ASSERT_TRUE(Hears("peace"));
    ASSERT_TRUE(RunUntil([&] { return !foe->BattleState; }, 40));
    // An exact list: mode 2 is entered and left once, and mode 1 is never entered.
    EXPECT_THAT(modes, testing::ElementsAre("enter 2", "exit 2"));
    EXPECT_EQ(sprig->Health(), 100);

    sprig->Animal->Teleport(foe->GetTransform().Position() + Vector3(3, 1, 0));
    // Lowered on the server so that the companion loses the second fight.
    sprig->GetObject().Get<engine::Stats>()->Find("Health")->value = 25;
    sprig->AttackNow();
    ASSERT_TRUE(Hears("Health Sprig 0"));
    ASSERT_TRUE(RunUntil([&] { return copy->IsDead(); }));
    ASSERT_TRUE(Hears("died"));
    // The client's copy must be gone before CallCompanion() points copy at the next one.
    ASSERT_TRUE(RunUntil([&] { return !copy; }));
    CallCompanion();
    EXPECT_EQ(sprig->Health(), 1);
    EXPECT_EQ(sprig->level, 2);
    EXPECT_FALSE(foe->BattleState);
}

/// Two trainers, their companions and two spawners. Anything may happen to them at any moment.
class SeededFights : public ArenaTest, public testing::WithParamInterface<int> {
protected:
    void Play(uint64_t seed) {
        Open(seed);
        // One generator drives the whole round, so the seed alone repeats its draws. The books are
        // emptied for each seed, but deaths keeps adding up over the shard.
        random_ = SystemRandom(seed);
        frameSeconds = 0.05;
        known_.clear();
        drops_.clear();
        lastMoves_.clear();
        paymentsDue_ = dropsDue_ = 0;
        trainers_ = {trainer, AddTrainer({6, 0, 0})};
        spawners_ = {AddSpawner({0, 0, 6}, Draw(3) + 1), AddSpawner({7, 0, 7}, Draw(12) + 1)};
        for (const auto& spawner : spawners_) spawner->Spawn();

        while (game->engine->clock.Time() < 25) {
            GiveCompanions();
            // Half of the waits last a single frame, which puts actions close together; the others
            // last 0 to 0.95 s.
            Watch(Draw(2) == 0 ? 0.05 : Draw(20) * 0.05);
            Meddle();
        }
        // Nobody interferes any more. Looking goes on, because creatures that appear now still
        // need a listener and late drops must be counted. Reaching the limit is no failure here;
        // Judge() decides about those that are not at rest.
        PassUntil(
            [&] {
                Look();
                return IsCalm();
            },
            100);
        Watch(1);
        Judge();
    }

    size_t deaths = 0;

private:
    int32_t Draw(size_t bound) { return random_.NextInteger(0, static_cast<int32_t>(bound)); }
    Vector3 Somewhere() { return {Draw(20) - 10, 0, Draw(20) - 10}; }
    void Watch(double seconds) {
        PassUntil(
            [&] {
                // Never true, so the full time passes with a look at each step.
                Look();
                return false;
            },
            seconds);
    }

    void GiveCompanions() {
        const auto all = All<GrovlinController>();
        for (auto& master : trainers_) {
            if (!master) master = AddTrainer(Somewhere());
            // A dead companion still counts while its object exists, so its successor comes only
            // after it has been removed.
            if (std::ranges::any_of(all, [&](const Creature& it) { return it->player == master->GetObject(); }))
                continue;
            const Creature companion = Add("Sprig", Somewhere(), Draw(12) + 1);
            companion->player = master->GetObject();
            Set(companion, "Health", static_cast<float>(Draw(100) + 1));
        }
    }

    /// Keeps the books, apart from the creatures' own.
    void Look() {
        // Items are remembered by id, so one that is seen often counts once and one that
        // disappears stays counted.
        for (const auto& item : All<GrovlinItem>()) drops_.insert(item.InstanceId());
        for (const Creature& creature : All<GrovlinController>()) {
            if (creature->Animal->IsAttacking()) lastMoves_[creature.InstanceId()] = game->engine->clock.Time();
            // Only a first sighting gets past this line. A second listener on the same creature
            // would book its death twice.
            if (!known_.insert(creature.InstanceId()).second) continue;
            creature->Listen(creature->Animal->onDied, [this, creature] {
                // The killer is taken to be the creature's target at the moment of death. A
                // payment is due only if that target is a creature with a player, so a kill by a
                // wild one adds 0.
                const auto target = creature->AIControl->target;
                const auto killer = target ? target->GetObject().Get<GrovlinController>() : nullptr;
                paymentsDue_ += killer && killer->player;
                dropsDue_ += !creature->items.empty();
                ++deaths;
            });
        }
    }

    void Meddle() {
        const auto creatures = All<GrovlinController>();
        const auto objects = All<engine::SceneObject>();
        const Creature one = creatures[Draw(creatures.size())], other = creatures[Draw(creatures.size())];
        const auto master = trainers_[Draw(2)];
        // Of 24 equal draws, 15 are single actions, three are hits and the remaining six are
        // attacks, so a quarter of the moves keeps the fights going.
        switch (Draw(24)) {
            case 0:
                return one->SetPlayerTargetAndFollow();
            case 1:
                return one->SetGrovlinTarget(objects[Draw(objects.size())]);
            case 2:
                return one->SetPlayerTarget();
            case 3:
                AddFood(Somewhere());
                return one->EatFood();
            case 4:
                return one->DoneEating();
            case 5:
                return one->ActivateEffectOnTarget(Template("Spark"));
            case 6:
                return one->FireProjectile(static_cast<float>(Draw(3)));
            case 7:
                return one->AddExp(Draw(2000));
            case 8:
                return one->Transport();
            case 9:
                return Set(one, "Mana", 0);
            case 10:
                // Four times the usual range, from -40 to 36 on either axis, which can pull a
                // trainer far from his companion.
                return master->GetTransform().SetPosition(Somewhere() * 4.0f);
            case 11:
                return Leave(*master);
            case 12:
                return Remove(*one);
            case 13:
                return engine::Destroy(game->engine->scenes.FindByName("Food"));
            case 14:
                // The second spawner can disappear for the rest of the round, so later uses of the
                // list check for an empty reference.
                if (Draw(4) == 0) engine::Destroy(spawners_[1]);
                return;
            case 15:
            case 16:
            case 17:
                return Hit(one, static_cast<float>(Draw(300)), other->GetObject());
            default:
                return one->AttackNow(Draw(5) - 1);
        }
    }

    void Leave(ListeningTrainer& master) {
        // The companions are found by comparing with the trainer's object, so this has to happen
        // before that object is destroyed.
        for (const Creature& creature : All<GrovlinController>())
            if (creature->player == master.GetObject()) creature->DestroyGrovlin(static_cast<float>(Draw(3)));
        engine::DestroyNow(master.GetObject());
    }

    void Remove(GrovlinController& creature) {
        // A death with items was booked as a due drop. Removing the body takes that 1 back, while
        // a living creature changes nothing; a payment stays due in both cases.
        dropsDue_ -= creature.IsDead() && !creature.items.empty();
        // Copied first, because the creature must not be touched once it is destroyed.
        const auto spawner = creature.spawner;
        engine::DestroyNow(creature.GetObject());
        if (spawner) spawner->Spawn();
    }

    static bool IsAtRest(const Creature& creature) {
        return creature->AIBrain->Playing() == creature->DefaultState && creature->Animal->topSpeedIndex == 3;
    }
    bool IsCalm() const { return std::ranges::all_of(All<GrovlinController>(), IsAtRest) && All<Owner>().empty(); }

    void Judge() {
        // A creature that was set on a trainer or a stone is still attacking it.
        for (const Creature& creature : All<GrovlinController>()) {
            SCOPED_TRACE(creature->grovlinName + " in " + StateOf(creature));
            EXPECT_FALSE(creature->IsDead());
            if (!IsAtRest(creature)) {
                // A creature never seen attacking reads as 0 here, which fails, since the clock is
                // past 25 by now and the move must be under 5 s old.
                EXPECT_GT(lastMoves_[creature.InstanceId()], game->engine->clock.Time() - 5) << "it stands still";
            } else if (creature->player || creature->spawner) {
                EXPECT_TRUE(creature->AIControl->IsFollowing());
            }
        }
        for (const auto& spawner : spawners_)
            if (spawner) {
                // Exactly one: none means that a respawn was missed, two that a death was answered
                // twice.
                EXPECT_EQ(std::ranges::count(All<GrovlinController>(), spawner, [](auto it) { return it->spawner; }),
                          1);
            }
        EXPECT_EQ(service->payments.size(), paymentsDue_);
        EXPECT_EQ(drops_.size(), dropsDue_);
    }

    SystemRandom random_;
    std::vector<engine::Ref<ListeningTrainer>> trainers_;
    std::vector<engine::Ref<GvlSpawner>> spawners_;
    std::set<int64_t> known_, drops_;
    std::map<int64_t, double> lastMoves_;
    size_t paymentsDue_ = 0, dropsDue_ = 0;
};

// More of them: --gtest_filter='*SeededFights*' --gtest_shuffle --gtest_repeat=100
TEST_P(SeededFights, EachDeathIsRewardedExactlyOnce) {
    constexpr int seedsOfShard = 10;
    // Without shuffling the seeds stay the same in every run; with it, a repeated run gets new
    // ones from the random seed of the test program.
    const int64_t round = GTEST_FLAG_GET(shuffle) ? testing::UnitTest::GetInstance()->random_seed() : 0;
    for (int i = 0; i < seedsOfShard && !HasFailure(); ++i) {
        // Shard 2 in round 7 starts at 7020, so its fourth seed is 7023. Four shards of ten use 40
        // of the 1000 numbers in a round, so rounds do not overlap.
        const uint64_t seed = round * 1000 + GetParam() * seedsOfShard + i;
        SCOPED_TRACE(Format("seed {0}", seed));
        Play(seed);
    }
    // Guards against passing because hardly anybody died: ten seeds must bring at least eleven
    // deaths.
    EXPECT_GT(deaths, size_t{seedsOfShard});
}
INSTANTIATE_TEST_SUITE_P(Shards, SeededFights, testing::Range(0, 4));

}  // namespace
}  // namespace tessary::game
