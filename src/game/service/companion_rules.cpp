/*
 * Decides where trainers spawn, how much experience a victory gives and when a companion must come
 * back; the functions keep no state.
 */
#include "game/service/companion_rules.h"

#include <cmath>

#include "foundation/log/console.h"
#include "foundation/numbers.h"
#include "game/service/player_records.h"

namespace tessary::game {

Vector3 getPlayerSpawnPoint(const PlayerRecord& record) {
    const auto use = [](std::string_view reason, size_t spot) {
        EngineConsole::Log(
            Format("[getPlayerSpawnPoint] {0}, using spawn spot {1}: {2}", reason, spot, spawnSpots[spot]));
        return spawnSpots[spot];
    };
    const auto progress =
        ParseInteger<int32_t>(Trim(record.Value(PlayerRecord::Quests, "var#main.progress").value_or("")));
    if (!progress) return use("No progress", 0);
    // The checks rely on their rising order: a progress of 5 passes this one and ends at spot 1,
    // and 8 ends at spot 2.
    if (*progress < 4) return use("Progress < 4", 0);
    if (*progress < 6) return use("Progress < 6", 1);
    if (*progress < 9) return use("Progress < 9", 2);
    return use("Progress >= 9", 0);
}

float ExperienceGain(int32_t level, int32_t expYield, bool isWild) {
    // The product is formed in 64 bits and then capped: 100000 * 50000 gives 2147483647 instead of
    // overflowing.
    return (isWild ? 1.0f : 1.5f) * static_cast<float>(SaturateCast<int32_t>(int64_t{level} * expYield));
}

bool IsLost(const CompanionWhereabouts& companion) {
    const float distance = std::abs(companion.heightAboveTrainer);
    if (!companion.isTrainerGrounded || companion.isDead) return false;
    // A grounded companion 6 m above or below is lost outside a battle, but not in one. An
    // airborne one outside a battle is lost at any height.
    return !(companion.isGrounded && distance <= 5) && !(companion.isInBattle && distance <= 50);
}

}  // namespace tessary::game
