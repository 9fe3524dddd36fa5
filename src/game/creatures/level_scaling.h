#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/scene_object.h"

namespace tessary::engine {
class AttackTrigger;
class Thrower;
}  // namespace tessary::engine

namespace tessary::game {

class GrovlinController;

/// Scales the stats and weapons of a creature to its level, and shows the level on its label. It is apart from
/// GrovlinController because it keeps the values of the template, which nothing else may use: each level scales these,
/// and never the result of another level.
class LevelScaling {
public:
    explicit LevelScaling(GrovlinController& creature) : creature_(creature) {}
    LevelScaling(const LevelScaling&) = delete;

    /// Health and Mana keep their values, unless they exceed the new maxima.
    void Apply();
    void UpdateLevelText() const;

private:
    void ScaleStats(std::vector<std::string>& changes);
    void ScaleWeapons(std::vector<std::string>& changes);

    GrovlinController& creature_;
    std::optional<float> baseHealth_, baseMana_, baseDamageMultiplier_;
    std::unordered_map<engine::Ref<engine::Thrower>, float> baseDamageMultipliers_;
    std::unordered_map<engine::Ref<engine::AttackTrigger>, std::pair<float, float>> baseDamages_;
};

}  // namespace tessary::game
