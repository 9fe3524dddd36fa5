/*
 * Plays a whole game at random and checks it against a ledger kept by the test itself. Play opens
 * a server world, lets four clients in, and gives them goals and key taps while RunFrame advances
 * the games in uneven frames. WorkKeys turns goals and taps into key states just before a client's
 * frame; each tapped order becomes a Press, which CheckAnswers expects to see answered in time.
 * Listeners on the server's creatures feed hits and deaths to the ledger. At the end the players
 * stop, Unrest must become empty, and the experience in the records and on the companions must
 * match the ledger.
 */
#include <nlohmann/json.hpp>

#include "engine_extras/input.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/terrain.h"
#include "engine_extras/screen/controls.h"
#include "foundation/files.h"
#include "foundation/fixed_text.h"
#include "foundation/platform.h"
#include "foundation/random.h"
#include "foundation/settings/prefs.h"
#include "game/creatures/ai_states.h"
#include "game/creatures/grovlin_controller.h"
#include "game/creatures/gvl_spawner.h"
#include "game/creatures/move.h"
#include "game/find.h"
#include "game/level.h"
#include "game/screen/notifications.h"
#include "game/service_commands.h"
#include "packages/animals/ai_brain.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/damageable.h"
#include "packages/camera_rig.h"
#include "packages/dice.h"
#include "tests/support/game_fixture.h"
#include "tests/support/seed_count.h"
#include "tests/support/world.h"

namespace tessary::game {
namespace {

using engine::Key;
using engine::Ref;
using engine::SceneObject;
using Creature = Ref<GrovlinController>;

constexpr double tickSeconds = 1.0 / 60, secondsOfPlay = 90, mostSecondsToCalm = 150, secondsForAnswer = 3;
constexpr int32_t lastProtectedLevel = 9;
constexpr float lossRate = 0.1f, radiusOfHome = 15;

/// Four players around the gate and the meadow, who use nothing but their keys, over a network that loses packets.
class RandomGame : public GameTest, public testing::WithParamInterface<int> {
protected:
    // The member dataPath_ is initialised before this body runs, so it holds the earlier path,
    // which the destructor puts back.
    RandomGame() {
        Platform::Current().persistentDataPath = Folder() / "device";
        Prefs::SetImplementation(std::make_unique<DummyPrefs>());  // the players would share one remembered sign-in

        // Grass and the woods on the horizon would take most of the time.
        Json land = Json::parse(ReadFile(Folder() / "templates/Land.json"));
        // Erasing a key that an object does not have does nothing, so all components can be
        // treated alike.
        for (Json& component : land["components"])
            for (const char* const scenery : {"grass", "patches", "islands"}) component.erase(scenery);
        WriteContent("templates/Land", land.dump());
    }
    ~RandomGame() override {
        Prefs::ResetPoolInOrvel();
        Platform::Current().persistentDataPath = dataPath_;
    }

    // The order matters: random_ must be seeded before OpenWorld draws from it, and OpenWorld sets
    // server_, on whose clock Now() depends. Every choice of the players comes from this one
    // generator, so a seed names one sequence of draws.
    void Play(uint64_t seed) {
        random_ = SystemRandom(seed);
        OpenWorld(seed);
        for (Player& player : players_) Enter(player);
        // One player acts per turn. The pause is 0.05 s in a third of the turns and otherwise 0 to
        // 0.55 s, so orders of several players can fall close together or overlap.
        for (const double end = Now() + secondsOfPlay; Now() < end;) {
            Act(players_[Draw(players_.size())]);
            Run(Draw(3) == 0 ? 0.05 : Draw(12) * 0.05);
        }
        // Without goals WorkKeys releases the movement keys. Taps that still wait are worked off
        // during the next seconds, and their presses still need an answer.
        for (Player& player : players_) player.goal.reset();
        Run(5);
        // Waiting ends as soon as nothing is restless, or after 150 s at the latest. The two
        // seconds after it make sure that the calm lasts and was not just one lucky moment.
        for (const double end = Now() + mostSecondsToCalm; Now() < end && !Unrest().empty();) Run(1);
        Run(2);
        EXPECT_THAT(Unrest(), testing::IsEmpty());
        // Guards against a run in which nobody fought, where the checks of the ledger would pass
        // without having tested anything.
        EXPECT_GT(hits_, 0);
        CheckExperience();

        // A report may name the companion of a player who leaves while it travels.
        std::vector<std::string> problems = TakeProblems();
        if (hasVeterans_) std::erase(problems, "[AddStat] Failed to find gvl object");
        EXPECT_THAT(problems, testing::IsEmpty());
    }

private:
    /// An order that a player has given by a key, and that has had neither an effect nor a notice so far.
    struct Press {
        Key key = Key::None;
        double time = 0;              ///< or the end of the move's cooldown, or the start of the other move
        Ref<engine::Transform> goal;  ///< the companion's at that time
    };
    // What the test knows of one player, across leaving and entering again. The game is null while
    // the player is away, whereas the experience, the companion and the newest notice are kept.
    struct Player {
        std::string email;
        int32_t experience = 0;  ///< by the ledger
        int32_t shown = 0;       ///< lags when a companion from a connection that has not timed out yet is paid
        Creature companion;      ///< the newest, on the game server
        TestGame* game = nullptr;
        std::optional<Vector2> goal;
        Vector3 right{0, 0, 1};  ///< of the camera, when it was last behind the trainer
        // Keys still to be tapped, oldest first. Each takes two frames of the game, one to press
        // and one to release.
        std::vector<Key> taps;
        std::vector<Press> presses;
        int64_t newestNotice = 0;
    };

    // From 0 up to but not including the bound, which the indexing by Draw(players_.size()) relies
    // on.
    int32_t Draw(size_t bound) { return random_.NextInteger(0, static_cast<int32_t>(bound)); }
    double Now() const { return server_->engine->clock.Time(); }
    /// On either side of the fence, and often right at it.
    Vector2 Somewhere() { return {Draw(3) == 0 ? 471 + Draw(5) : 462 + Draw(42), 450 + Draw(30)}; }
    // Uses the server's terrain, so server_ must be set. The second coordinate of the place is z
    // in the world.
    Vector3 OnTheGround(const Vector2& place) const {
        return {place.x, server_->engine->scenes.FindFirst<engine::Terrain>()->Height(place.x, place.y), place.y};
    }

    void OpenWorld(uint64_t seed) {
        std::vector<std::string> records;
        // A third of the worlds have veterans, and half of those, a sixth of all, are set up for
        // duels.
        hasVeterans_ = Draw(3) == 0;
        const bool hasDuels = hasVeterans_ && Draw(2) == 0;
        for (Player& player : players_) {
            player.email = Format("player{0}@x", records.size());
            // Level 10 is one above lastProtectedLevel, so such a companion may be attacked by
            // others. With duels all four have it, with mere veterans each has it by an even
            // chance, and the rest start at level 1 to 5.
            player.experience = ExperienceOf(hasDuels || (hasVeterans_ && Draw(2) == 0) ? 10 : Draw(5) + 1);
            services.AddAccount(player.email, "secret");
            // The braces of the JSON object are passed as arguments, because in the pattern itself
            // they would be read as placeholders.
            records.push_back(Format(R"("{0}":{1}"pos":[{2},1,465],"items":["apple1:99"],"companion.exp":{3}{4})",
                                     player.email, "{", 470 + Draw(20), player.experience, "}"));
        }
        services.AddSnapshot("{" + tessary::Join(records, ",") + "}");
        server_ = &StartGameServer();
        server_->engine->Get<engine::Dice>().Seed(seed);
        server_->Lose(lossRate, seed);

        // Taken before any other spawner is created, so that it is the one from the land's own
        // content.
        const Ref<GvlSpawner> meadow = server_->engine->scenes.FindFirst<GvlSpawner>();
        if (hasDuels) {  // which begin only where no wild creature is near
            for (const Creature& creature : server_->engine->scenes.FindAll<GrovlinController>())
                if (creature->spawner == meadow) engine::DestroyNow(creature->GetObject());
            // The spawner must go along with its creatures, since Unrest expects as many wild
            // creatures as there are spawners.
            engine::DestroyNow(meadow->GetObject());
        }
        // Up to two more spawners, with creatures of level 1 to 4. A world for duels gets none, as
        // wild creatures would keep the duels from starting.
        for (int32_t more = hasDuels ? 0 : Draw(3); more > 0; --more) {
            GvlSpawner& spawner = server_->engine->Create("Spawner").Add<GvlSpawner>();
            spawner.GetTransform().SetPosition(OnTheGround({478 + Draw(20), 450 + Draw(30)}));
            spawner.templateToSpawn = meadow->templateToSpawn;
            spawner.level = Draw(4) + 1;
            spawner.wayPoint1 = spawner.GetObject();
            spawner.Spawn();
        }
    }

    // The players.

    void Enter(Player& player) {
        // The sign-in fields are filled before Login reads them. The player gets the game only at
        // the very end, so frames that run earlier neither press keys for it nor look for answers.
        TestGame& game = AddGameIn("Client");
        const Ref<MPlayerController> trainer = TrainerOf(game);
        trainer->emailInput->Get<engine::TextField>()->text = player.email;
        trainer->passwordInput->Get<engine::TextField>()->text = "secret";
        game.network->Seed(Draw(1'000'000));
        game.network->Lose(lossRate, Draw(3) * 0.05f);
        Connect(game);
        trainer->Login(game.bridge);
        player.game = &game;
    }

    void Act(Player& player) {
        if (!player.game) {
            if (Draw(4) == 0) Enter(player);
            return;
        }
        // The first and the third move key are listed twice, so each is drawn in 2 of 7 cases and
        // the other keys in 1 of 7.
        constexpr Key orders[] = {Key::Digit1, Key::Digit1, Key::Digit2, Key::Digit3, Key::Digit3, Key::F, Key::Q};
        // Of 100 rolls, one stops the game, one kills it, 28 choose a new place to walk to, and 70
        // tap one or two keys.
        const int32_t roll = Draw(100);
        if (roll == 0) {
            // The exchange clears player.game before the game goes down, so that no frame run
            // meanwhile works with a game that is ending.
            Stop(*std::exchange(player.game, nullptr));
        } else if (roll == 1) {
            Kill(*std::exchange(player.game, nullptr));
        } else if (roll < 30) {
            player.goal = Somewhere();
        } else {
            for (int32_t count = Draw(2) + 1; count > 0; --count)
                player.taps.push_back(orders[Draw(std::size(orders))]);
        }
    }

    /// Before each frame of that player's game.
    void WorkKeys(Player& player) {
        engine::Engine& engine = *player.game->engine;
        auto& keys = engine.Get<engine::Input>().keys;
        // A key that is up is pressed and noted, and stays at the front. In the next frame it is
        // found held, is released and leaves the list. So the same key twice in a row gives two
        // separate presses.
        if (!player.taps.empty()) {
            const Key key = player.taps.front();
            if (keys.IsHeld(key)) {
                player.taps.erase(player.taps.begin());
            } else {
                NotePress(player, key);
            }
            keys.Report(key, !keys.IsHeld(key));
        }
        // While the camera swings back its direction changes constantly, so the last settled one
        // is kept for steering.
        if (!FindOne<engine::CameraRig>(engine)->isRecentring) player.right = engine::Camera::Main(engine)->Right();
        const Vector3 place = FindOne<MPlayerController>(engine)->GetTransform().Position();
        const Vector2 way = player.goal ? *player.goal - Vector2(place.x, place.z) : Vector2(0);
        // The way is projected on the camera's right and on the direction ahead of it. With right
        // at (0, 0, 1) and a goal 4 units along x, across is 0 and ahead is 4, so only W is held.
        // Within half a unit on both axes, or without a goal, all four keys are up.
        const float across = way.x * player.right.x + way.y * player.right.z;
        const float ahead = way.x * player.right.z - way.y * player.right.x;
        keys.Report(Key::D, across > 0.5f);
        keys.Report(Key::A, across < -0.5f);
        keys.Report(Key::W, ahead > 0.5f);
        keys.Report(Key::S, ahead < -0.5f);
    }

    /// Each game has frames of its own, of one to six ticks, and now and then a long one.
    void RunFrame() override {
        world->Run(tickSeconds / 2);
        for (const auto& game : games) {
            // A game not seen before gets an entry of length 1, so its first frame comes at once.
            // After that a frame covers the ticks gathered since the last: up to 6, which is 0.1
            // s, or 18 in one of 200 cases, which is 0.3 s.
            Frame& frame = frames_[game->engine.get()];
            if (++frame.ticks < frame.length) continue;
            for (Player& player : players_)
                if (player.game == game.get()) WorkKeys(player);
            game->engine->RunFrame(frame.ticks * tickSeconds);
            frame = {.length = Draw(200) == 0 ? 18 : Draw(6) + 1};
            // Follows directly on the server's frame, so that new creatures have their listeners
            // before the server runs another one.
            if (game.get() == server_) WatchNewCreatures();
        }
        for (Player& player : players_) CheckAnswers(player);
        AwaitServices();
    }

    // The answers.

    void NotePress(Player& player, Key key) {
        // After a defeat, the game server has the new companion before the player, whose orders may be lost until then.
        if (!player.companion || !TrainerOf(*player.game)->companion) return;
        // A press counts only if a usable control has that key. Otherwise no effect is due, and
        // waiting for one would report a false failure.
        const auto controls = player.game->engine->scenes.FindAll<engine::Control>();
        if (std::ranges::none_of(controls, [&](const auto& it) { return it->key == key && it->IsUsable(); })) return;
        // An order that ends the fight replaces those to fight, and the other way round.
        const auto isFight = [](Key it) { return it != Key::F && it != Key::Q; };
        // Orders to fight pile up, while F and Q stand alone. After 1 and 3 both are awaited; a
        // following F leaves only itself, and a 1 after that removes the F.
        std::erase_if(player.presses, [&](const Press& it) { return !isFight(key) || !isFight(it.key); });
        player.presses.push_back({key, Now(), player.companion->AIBrain->target});
    }

    void CheckAnswers(Player& player) {
        // Without a living companion nobody can carry out the orders, so they are dropped and not
        // reported.
        if (!player.game || !player.companion || player.companion->IsDead()) return player.presses.clear();
        const engine::Transform& notices = FindOne<Notifications>(*player.game->engine)->GetTransform();
        const size_t count = notices.ChildCount();
        // The last child is taken as the newest notice. Comparing ids relies on later objects
        // having greater ones, also across the games of a player who comes back, since
        // newestNotice is not reset. A new notice answers everything that is pending.
        const int64_t newest = count > 0 ? notices.Child(count - 1).GetObject().InstanceId() : 0;
        if (newest > player.newestNotice) {
            player.newestNotice = newest;
            player.presses.clear();
        }
        // A late press is reported once and then removed, or it would fail again in each following
        // tick. Lateness is judged by the time that HasEffect may have moved forward in earlier
        // ticks.
        std::erase_if(player.presses, [&](Press& press) {
            const bool isLate = Now() > press.time + secondsForAnswer;
            if (isLate)
                ADD_FAILURE() << player.email << " has pressed " << EnumName(press.key) << " in vain at "
                              << ToFixed(press.time, 1) << " s";
            return isLate || HasEffect(press, *player.companion);
        });
    }

    // Looks at the server's companion for what the key should bring about, and moves press.time
    // forward while there is a good reason for the delay.
    bool HasEffect(Press& press, const GrovlinController& companion) const {
        const Ref<engine::AIState>& state = companion.AIBrain->Playing();
        // A hit in the same frame can already have stopped it on the way to its food.
        const Ref<engine::Transform>& goal = companion.AIBrain->target;
        // Food counts only if it is a new goal since the press, so food that was already being
        // approached does not answer a later order.
        const bool isFed =
            dynamic_cast<EatState*>(state.OrNull()) || (goal && goal != press.goal && goal->GetObject().tag == foodTag);
        if (press.key == Key::F) return isFed;
        if (press.key == Key::Q) return isFed || state == companion.DefaultState;

        const Ref<engine::Transform> target = companion.AIControl->target;
        // The reference still carries an id but its object is gone, so the order had a target that
        // can no longer be fought.
        if (target.InstanceId() != 0 && !target) return true;  // its foe's trainer has left
        if (press.key == Key::Digit1) {
            const Creature foe = target ? target->GetObject().Get<GrovlinController>() : nullptr;
            return companion.IsFighting() && foe && !foe->IsDead();
        }

        // Digit2 stands for the move at index 1 and Digit3 for the one at index 2; 3 - index gives
        // the other of the two.
        const size_t index = press.key == Key::Digit2 ? 1 : 2;
        const Move &move = *companion.Moves[index], &other = *companion.Moves[3 - index];
        const double readyAt = companion.Orders().ReadyAt(move);
        // ReadyAt less the cooldown is when the move last started. Pressed at 20 s and started at
        // 21 s with a cooldown of 5 s, it is ready at 26 s, and 26 - 5 is not before 20.
        if (readyAt - move.Cooldown >= press.time) return true;
        // Of two moves that are ordered at once, the other may come first.
        const double startOfOther = companion.Orders().ReadyAt(other) - other.Cooldown;
        // The time to answer begins when the move is ready. Pressed at 20 s and ready at 24 s, the
        // time follows the clock up to 24 and stays there, so the press is late only after 27 s.
        press.time = std::max({press.time, std::min(readyAt, Now()), startOfOther});
        return false;
    }

    // The ledger.

    void WatchNewCreatures() {
        for (const Creature& creature : server_->engine->scenes.FindAll<GrovlinController>()) {
            // The emplace fails for a creature that is already known, so each gets its listeners
            // once; a second set would count its hits and its death twice.
            if (!lastAttackers_.try_emplace(creature.InstanceId()).second) continue;
            if (Player* const player = PlayerOf(creature)) {
                player->companion = creature;
                // A new companion starts from the experience it was created with, which can differ
                // from the ledger.
                player->shown = creature->exp;
            }
            creature->Listen(creature->GetObject().Get<engine::Damageable>()->onHit,
                             [this, creature](const Ref<SceneObject>& damager) { NoteHit(creature, damager); });
            creature->Listen(creature->Animal->onDied, [this, creature] { NoteDeath(creature); });
        }
    }

    void NoteHit(const Creature& victim, const Ref<SceneObject>& damager) {
        ++hits_;
        const Creature attacker = FindAround<GrovlinController>(damager);
        if (!attacker) return;  // it has left while its shot was in the air
        // Each hit replaces the attacker before it, because the one who strikes last is paid for
        // the whole victim.
        lastAttackers_[victim.InstanceId()] = attacker;
        if (victim->player && attacker->player && victim->level <= lastProtectedLevel)
            ADD_FAILURE() << "at " << Now() << " s a companion of level " << victim->level << " is hurt by another";
    }

    void NoteDeath(const Creature& victim) {
        for (Player& other : players_)  // an order to attack it needs no other answer
            if (other.companion && other.companion->AIControl->target == victim->GetTransform()) other.presses.clear();
        const Creature killer = lastAttackers_[victim.InstanceId()];
        Player* const player = PlayerOf(killer);
        // Nobody is paid if the killer is wild, is dead itself, or belongs to a trainer who has
        // left the network. The test for a player comes first, as the killer may be null.
        if (!player || killer->IsDead() || HasLeftTheNetwork(*killer->player->Get<TessarySync>())) return;
        // A wild creature of level 3 gives 27. A companion gives 13.5 per level without the
        // fraction, so level 10 gives 135 and level 11 gives 148.
        player->experience += victim->spawner ? victim->level * 9 : victim->level * 27 / 2;
        // If an older companion of the player made the kill, only the ledger grows. The next kill
        // by the newest one brings shown up to date.
        if (killer == player->companion) player->shown = player->experience;
    }

    Player* PlayerOf(const Creature& creature) {
        if (!creature || !creature->player) return nullptr;
        // The tag lacks the end of the address: "user:player0" with "@x" added has to equal
        // "user:" and the email.
        for (Player& player : players_)
            if ("user:" + player.email == SyncOf(creature)->tessaryTag + "@x") return &player;
        return nullptr;
    }

    // The end.

    std::vector<std::string> Unrest() const {
        // Collects the reasons as text, so that the final check tells what is still going on.
        // Empty means calm.
        std::vector<std::string> found;
        for (const Player& player : players_) {
            if (!player.game) continue;
            const Ref<MPlayerController> trainer = TrainerOf(*player.game);
            if (trainer->isInBattle()) found.push_back(player.email + " is in battle mode");
            if (!trainer->cmMainTarget->IsActive()) found.push_back(player.email + " has the battle camera");
            const Creature companion = PartOf<GrovlinController>(trainer->companion);
            if (!companion || companion->IsDead()) found.push_back(player.email + " has no living companion");
        }
        engine::Engine& engine = *server_->engine;
        size_t wildOnes = 0;
        for (const Creature& creature : engine.scenes.FindAll<GrovlinController>()) {
            const Vector3 place = creature->GetTransform().Position();
            // Home is the spawner for a wild creature and the trainer for a companion. One whose
            // home no longer exists counts as restless.
            const Ref<SceneObject> home = creature->spawner ? creature->spawner->GetObject() : creature->player;
            wildOnes += bool(creature->spawner);
            if (!home || creature->AIBrain->Playing() != creature->DefaultState ||
                glm::distance(place, home->GetTransform().Position()) > radiusOfHome)
                found.push_back(Format("a {0} at {1} is not at home", creature->grovlinName, place));
        }
        if (wildOnes != engine.scenes.FindAll<GvlSpawner>().size()) found.push_back("a spawner has not one creature");
        for (const auto& game : games)
            if (!game->engine->scenes.FindByTag(foodTag).empty()) found.push_back("food lies around");
        return found;
    }

    void CheckExperience() const {
        for (const Player& player : players_) {
            SCOPED_TRACE(player.email);
            // The service's record must agree with the ledger for absent players too; the
            // companion can be checked only for those still in the game.
            const PlayerRecord& record = ServiceOf(*server_)->playerInfo.FindOrAdd(player.email);
            EXPECT_EQ(record.Integer(PlayerRecord::Experience), player.experience);
            if (!player.game) continue;
            const Creature own = PartOf<GrovlinController>(TrainerOf(*player.game)->companion);
            // A missing companion gives -1, so it shows up as a mismatch and is not passed over.
            EXPECT_EQ(own ? own->exp : -1, player.shown);
        }
    }

    // The ticks that the next frame of a game will cover, and those gathered for it so far.
    struct Frame {
        int32_t length = 1, ticks = 0;
    };

    const std::filesystem::path dataPath_ = Platform::Current().persistentDataPath;
    SystemRandom random_;
    TestGame* server_ = nullptr;
    std::array<Player, 4> players_;
    std::map<const engine::Engine*, Frame> frames_;
    std::map<int64_t, Creature> lastAttackers_;  ///< by victim; it has all creatures that are watched
    int hits_ = 0;
    bool hasVeterans_ = false;  ///< companions that others may attack
};

// More of them: TESSARY_SEEDS=100 game_tests --gtest_filter='*RandomGame*'
TEST_P(RandomGame, AnswersEachOrderAndAccountsForAllExperience) { Play(GetParam()); }
// Range leaves out its end, so a count of 4 gives the seeds 1 to 4.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomGame, testing::Range(1, 1 + SeedCount(4)));

}  // namespace
}  // namespace tessary::game
