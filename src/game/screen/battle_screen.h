#pragma once

#include "engine/scene_object.h"

namespace tessary::engine {
class Damageable;
}

namespace tessary::game {

class MPlayerController;

/// Displays a trainer's battle: the plate of the foe in the trainer's stat set, and damage numbers beside the creatures
/// in the damageable set. Put it on an object that stays active.
class BattleScreen : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnStart() override;
    void OnUpdate() override;

    engine::Ref<MPlayerController> trainer;
    engine::Ref<engine::SceneObject> foePlate;    ///< has the children "Name", "Level" and "Health", a bar
    engine::Ref<engine::Component> questTracker;  ///< disabled during a battle

private:
    engine::Ref<engine::SceneObject> Foe() const;
    void Introduce(engine::SceneObject& foe);
    void ShowHitsOf(const engine::Ref<engine::Damageable>& victim);
    engine::Routine RaiseNumber(Vector3 from, float amount, bool isCritical);

    engine::Ref<engine::SceneObject> shownFoe_;
    bool wasBattle_ = false;
};

}  // namespace tessary::game
