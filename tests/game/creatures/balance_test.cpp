/*
 * Plays seeded duels between a companion and each foe, and prints how often the companion wins on
 * its own and with orders. Fight sets up one game per seed and advances it in short random steps,
 * after each of which Order may react like a player who reads the screen. The private fields hold
 * what that player remembers during one fight, so Fight resets them each time. A Tally sums the
 * results for one cell of the table.
 */
#include "foundation/fixed_text.h"
#include "foundation/output.h"
#include "foundation/random.h"
#include "local/harness/foes.h"
#include "packages/animals/stats.h"
#include "tests/game/creatures/arena.h"
#include "tests/support/seed_count.h"

namespace tessary::game {
namespace {

struct Tally {
    std::string Text() const {
        // Also avoids dividing by zero below. Health left is averaged over the wins, but time over
        // all fights: one win with 0.6 left in two fights of 10 s and 20 s gives "50 %, 60 % left,
        // 15 s".
        if (won == 0) return "0 %";
        return Format("{0} %, {1} % left, {2} s", 100 * won / fights, ToFixed(100 * healthLeft / won, 0),
                      ToFixed(seconds / fights, 0));
    }

    int fights = 0, won = 0;
    double healthLeft = 0, seconds = 0;
};

/// Lets a companion fight each foe, without orders and with the fitting ones. This prints the whole table:
/// TESSARY_SEEDS=50 game_tests --gtest_filter='Balance*'
class Balance : public ArenaTest {
protected:
    Tally Fight(const Foe& foe, int32_t level, bool hasOrders) {
        Tally tally;
        // The number of the fight also gives the seed, so the runs with and without orders start
        // from the same seeds.
        for (; tally.fights < SeedCount(2); ++tally.fights) {
            Open(tally.fights + 1);
            random_ = SystemRandom(tally.fights + 1);
            const Creature sprig = AddCompanion({0, 0, 1}, level),
                           wild = Add(std::string(foe.kind), {0, 0, 9}, foe.level);
            // A higher level raises the maxima without filling them, so both fighters are filled
            // up here.
            for (const Creature& fighter : {sprig, wild})
                for (engine::Stat& stat : fighter->GetObject().Get<engine::Stats>()->all) stat.value = stat.maximum;
            sprig->AttackNow();
            // Spark is out of reach below level 2, hence a time that never comes.
            usableAt_ = {{spark, level < 2 ? INFINITY : 0}, {seedShot, 0}};
            backAt_ = 0;
            applesLeft_ = foe.apples;
            const auto isOver = [&] { return sprig->IsDead() || wild->IsDead(); };
            // The player reacts every 0.2 to 1.2 s. A fight still open after 180 s counts as not
            // won, but its time is added.
            while (!PassUntil(isOver, 0.2 + random_.NextDouble()) && game->engine->clock.Time() < 180)
                if (hasOrders) Order(*sprig, foe);
            tally.seconds += game->engine->clock.Time();
            if (!wild->IsDead()) continue;
            ++tally.won;
            tally.healthLeft += sprig->Health() / sprig->maxHealth;
        }
        return tally;
    }

private:
    /// Gives the order that a person would give after a look at the screen.
    void Order(GrovlinController& sprig, const Foe& foe) {
        constexpr double secondsOfBanner = 2.5, secondsOfButton = 5;
        const double now = game->engine->clock.Time();
        const std::string state = StateOf(sprig);
        const std::vector<std::string> heard = TakeHeard();
        // Every line ends with an empty text, so a foe without a dangerous move must be excluded
        // first.
        if (!foe.danger.empty() && std::ranges::any_of(heard, [&](auto& line) { return line.ends_with(foe.danger); })) {
            backAt_ = now + secondsOfBanner;
            sprig.SetPlayerTargetAndFollow();
        } else if (now < backAt_ || state == "Eat Food") {
            return;
        } else if (state == "Follow Custom Player") {
            sprig.AttackNow();
        } else if (applesLeft_ > 0 && sprig.Health() < sprig.maxHealth / 2) {
            --applesLeft_;
            // The apple is entered as the trainer's own food, which a companion prefers to a
            // nearer stranger's.
            trainer->food.emplace_back(AddFood({1, 1, 1}));
            sprig.EatFood();
        } else if (sprig.Orders().NextMoves().empty()) {
            // The map is ordered by move, so Spark is tried before Seed Shot when both are ready.
            const auto button = std::ranges::find_if(usableAt_, [&](const auto& it) { return it.second <= now; });
            if (button == usableAt_.end()) return;
            button->second = now + secondsOfButton;
            sprig.AttackNow(button->first);
        }
    }

    static constexpr int32_t spark = 1, seedShot = 2;

    SystemRandom random_;
    std::map<int32_t, double> usableAt_;  ///< the buttons of these moves
    double backAt_ = 0;
    int applesLeft_ = 0;
};

TEST_F(Balance, TheFittingOrdersWin) {
    Say("| foe | companion | no orders | orders |\n|---|---|---|---|");
    for (const Foe& foe : foes)
        for (const int32_t level : {foe.level - 2, foe.level, foe.level + 2}) {
            if (level < 1) continue;
            const Tally alone = Fight(foe, level, false), guided = Fight(foe, level, true);
            Say("| {0} {1} | {2} | {3} | {4} |", foe.kind, foe.level, level, alone.Text(), guided.Text());
            // Below the foe's level the results are just printed. From its level upwards, the
            // orders must win with every seed.
            if (level >= foe.level) {
                EXPECT_EQ(guided.won, guided.fights) << foe.kind;
            }
        }
}

}  // namespace
}  // namespace tessary::game
