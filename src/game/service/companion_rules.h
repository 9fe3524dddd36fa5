#pragma once

#include <cstdint>

#include "foundation/vectors.h"

/// The player service's rules for companions, as functions over plain data.
namespace tessary::game {

class PlayerRecord;

/// The last two are islands 300 m below the land, and nothing leads back from them. While the story's `main.progress`
/// is 4 to 8, players whose companion falls come back there.
inline constexpr Vector3 spawnSpots[] = {{420, 1.98f, 465}, {203, -300, 20}, {788, -300, 11}};

/// Returns where a trainer spawns at this point of the story, also after the companion's death. Logs its choice.
Vector3 getPlayerSpawnPoint(const PlayerRecord& record);

/// Returns the experience for defeating a creature, before it is truncated to an integer.
float ExperienceGain(int32_t level, int32_t expYield, bool isWild);

struct CompanionWhereabouts {
    bool isTrainerGrounded = true, isGrounded = true, isInBattle = false, isDead = false;
    float heightAboveTrainer = 0;
};
/// Whether the companion has fallen or strayed, and must be teleported back to its trainer.
bool IsLost(const CompanionWhereabouts& companion);

}  // namespace tessary::game
