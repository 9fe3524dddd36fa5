/*
 * Plays seeded fights between a wild creature, a trainer and a companion, and checks that none of
 * them leaves the land. The fixture swaps the base game for one with the full scene, and Begin()
 * moves a drawn spawner's creature to a drawn place and sets the others beside it. The test then
 * alternates one random action with up to a second of play. Choices come from one generator seeded
 * with the test parameter, so adding or reordering a draw changes the fight that a seed stands
 * for.
 */
#include "foundation/random.h"
#include "game/world/land.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/dice.h"
#include "tests/game/creatures/arena.h"
#include "tests/support/seed_count.h"

namespace tessary::game {
namespace {

/// One fight in the real meadow, against any of its wild creatures, at a wall, at a fence or where the creature lives.
class FightsAtWalls : public ArenaTest, public testing::WithParamInterface<int> {
protected:
    FightsAtWalls() {
        Stop(*game);
        game = &AddGameIn("World");
        land_ = game->engine->scenes.FindFirst<Land>();
        // The game rolls its own dice, so they need the seed too, or a failing fight could not be
        // replayed.
        game->engine->Get<engine::Dice>().Seed(GetParam());
        frameSeconds = 0.05;
        Pass(0.1);
    }

    void Begin() {
        const auto spawners = All<GvlSpawner>();
        const auto spawner = spawners[Draw(spawners.size())];
        level_ = spawner->level;
        const auto all = All<GrovlinController>();
        // The result is dereferenced at once, so the drawn spawner must already have its creature;
        // the constructor lets 0.1 s pass before this.
        foe_ = *std::ranges::find(all, spawner, [](const Creature& it) { return it->spawner; });
        const Vector3 place = DrawPlace(spawner->GetTransform().Position());
        foe_->Animal->Teleport(place);
        trainer = AddTrainer(Near(place, 6));
        CallCompanion();
    }

    /// Each seed draws half of the actions.
    void Meddle() {
        constexpr int actions = 8;
        const int action = Draw(actions);
        // Bit n of allowed_ permits action n: with 5, binary 101, only actions 0 and 2 are played,
        // and the other draws become an attack with -1 to 2.
        if ((allowed_ >> action & 1) == 0) return sprig_->AttackNow(Draw(4) - 1);
        switch (action) {
            case 0:
                return sprig_->SetPlayerTargetAndFollow();
            case 1:
                trainer->GetObject().Get<engine::AnimalController>()->inputAxis = {Draw(3) - 1, Draw(3) - 1};
                return;
            case 2: {
                const engine::Transform& feet = trainer->GetTransform();
                AddFood(FreePlaceNear(trainer->GetObject(), feet.Position(), feet.Forward() * 1.5f) + Vector3(0, 1, 0));
                return sprig_->EatFood();
            }
            case 3:
                return Set(sprig_, "Health", static_cast<float>(Draw(100) + 1));
            case 4:
                // The foe can be gone after an earlier round, while the companion is renewed
                // before each call and needs no check.
                if (foe_) Set(foe_, "Health", static_cast<float>(Draw(100) + 1));
                return;
            case 5:
                return sprig_->Transport();
            case 6:
                // Clearing sprig_ here makes the next round call a new companion.
                return engine::Destroy(std::exchange(sprig_, nullptr)->GetObject());
            default:
                if (foe_) Hit(foe_, 1, sprig_->GetObject());
        }
    }

    /// Returns the name of a figure that has left the world, or an empty text.
    std::string FindFallen() const {
        const auto hasFallen = [&bounds = land_->bounds, this](const engine::Component& figure) {
            const Vector3 place = figure.GetTransform().Position();
            // The bounds hold least x, least z, greatest x, greatest z. A figure may sink one
            // unit: over ground at height 2, 1.0 still passes and 0.9 has fallen.
            return place.x < bounds[0] || place.z < bounds[1] || place.x > bounds[2] || place.z > bounds[3] ||
                   place.y < land_->At(place.x, place.z).y - 1;
        };
        for (const Creature& creature : All<GrovlinController>())
            if (hasFallen(*creature)) return creature->grovlinName;
        return hasFallen(*trainer) ? "the trainer" : "";
    }

    void CallCompanion() {
        const Vector3 feet = trainer->GetTransform().Position();
        sprig_ = AddCompanion(FreePlaceNear(trainer->GetObject(), feet, companionOffset), level_ + Draw(5));
    }

    Creature foe_, sprig_;

private:
    int Draw(size_t bound) { return random_.NextInteger(0, static_cast<int32_t>(bound)); }
    float DrawPart() { return static_cast<float>(random_.NextDouble()); }

    Vector3 DrawPlace(const Vector3& home) {
        const auto& bounds = land_->bounds;
        const float inside = 0.5f + 3 * DrawPart();
        // Both coordinates are drawn before the choice, which then replaces at most one, so a
        // figure can stand anywhere along the chosen wall. The distance from it lies between 0.5
        // and 3.5.
        float x = glm::mix(bounds[0] + 1, bounds[2] - 1, DrawPart()),
              z = glm::mix(bounds[1] + 1, bounds[3] - 1, DrawPart());
        switch (Draw(6)) {
            case 0:
                return home;
            case 1:
                x = land_->fences[0][0] + inside;
                break;
            case 2:
                x = bounds[0] + inside;
                break;
            case 3:
                x = bounds[2] - inside;
                break;
            case 4:
                z = bounds[1] + inside;
                break;
            default:
                z = bounds[3] - inside;
        }
        return land_->At(x, z);
    }
    /// Returns a place inside the bounds.
    Vector3 Near(const Vector3& place, float distance) {
        const auto& bounds = land_->bounds;
        // Either axis shifts by up to the distance, so a corner lies about 1.4 times as far away.
        const Vector2 way = (Vector2(DrawPart(), DrawPart()) * 2.0f - 1.0f) * distance;
        return land_->At(std::clamp(place.x + way.x, bounds[0] + 0.5f, bounds[2] - 0.5f),
                         std::clamp(place.z + way.y, bounds[1] + 0.5f, bounds[3] - 0.5f));
    }

    SystemRandom random_ = SystemRandom(GetParam());
    // Its initializer already draws from random_, which therefore has to be declared first.
    const int allowed_ = Draw(256);
    engine::Ref<Land> land_;
    int32_t level_ = 1;
};

TEST_P(FightsAtWalls, NobodyFallsOutOfTheWorld) {
    Begin();
    const std::string foe = foe_->grovlinName;
    for (int i = 0; i < 25; ++i) {
        if (!sprig_ || sprig_->IsDead()) CallCompanion();
        Meddle();
        // Stops in the frame where somebody falls, before a later frame can change the evidence.
        PassUntil([&] { return !FindFallen().empty(); }, 1);
        ASSERT_EQ(FindFallen(), "") << "in a fight with " << foe << " after " << i << " s";
    }
}
INSTANTIATE_TEST_SUITE_P(Seeds, FightsAtWalls, testing::Range(1, SeedCount(20) + 1));

}  // namespace
}  // namespace tessary::game
