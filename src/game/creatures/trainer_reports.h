#pragma once

#include <string>
#include <string_view>

#include "engine/scene_object.h"

namespace tessary::game {

class GrovlinController;

/// Reports a creature's stats, hits and fight to the trainers whose companions are involved, and its stats to the
/// player service. It is apart from GrovlinController because it only reads the creature, and changes nothing but its
/// own record of the last reported values.
class TrainerReports {
public:
    using SceneRef = engine::Ref<engine::SceneObject>;

    explicit TrainerReports(GrovlinController& creature) : creature_(creature) {}
    TrainerReports(const TrainerReports&) = delete;

    /// Reports Health and Mana to the creature's trainer whenever they have changed, until it dies.
    engine::Routine UpdateEveryXSeconds(float seconds);
    void ChangeHealthStat(const SceneRef& grovlin, std::string_view type, const std::string& stat,
                          const SceneRef& externalObj);
    void AddHealthStat(const SceneRef& grovlin) { ChangeHealthStat(grovlin, "add", "Health", nullptr); }
    void AddMPStat(const SceneRef& grovlin) { ChangeHealthStat(grovlin, "add", "Mana", nullptr); }
    void RemoveHealthStat(const SceneRef& grovlin) { ChangeHealthStat(grovlin, "remove", "Health", nullptr); }
    /// Lets the player service store the stats of a companion.
    void StoreStats();
    /// Must be called before Health changes.
    void SendDamageEvent(float dmg);
    void SetBattleUI();
    void ClearBattleUI();
    engine::Routine ClearBattleUIAfterDelay();
    void SendMoveNotification();
    void SendNotifToPlayer(const std::string& text);

private:
    void _SendDamageEvent(const SceneRef& grovlin, float damage, bool isCritical, const SceneRef& damager);

    GrovlinController& creature_;
    float lastHP_ = -1, lastMP_ = -1;
};

}  // namespace tessary::game
