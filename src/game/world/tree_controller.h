#pragma once

#include <vector>

#include "engine/stored_event.h"
#include "game/items/grovlin_item.h"

namespace tessary::engine {
class Collider;
}

namespace tessary::game {

/// A fruit tree that grows, and bursts when an animal slides into it. Each peer has its own tree and nothing is
/// replicated, so only the game server's tree may drop networked items.
class TreeController : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;
    void OnEnabled() override;
    void OnStart() override;
    void OnUpdate() override;

    /// Starts a growth step, unless all are done or pending. The steps run one after the other.
    void Grow();
    void DropFruits();
    void DropItems();
    void SlideExplode(engine::Ref<engine::Collider> collider);
    /// Raises onExplodeReset after a delay, because content files cannot raise an event themselves.
    void ResetAfter(float seconds);

    /// Scales the object, but ends one frame short of the goal. Then counts a step.
    engine::Routine ScaleToOverTime(engine::Ref<engine::SceneObject> objectToScale, Vector3 scaleTo, float seconds);
    engine::Routine AnimateLeafs();

    float scaleMultiplier = 2;
    int32_t currentScales = 0, maxScales = 1;
    engine::Ref<engine::SceneObject> fruits;
    bool animated = false;
    std::vector<int32_t> matIndexes;  ///< the materials whose texture drifts
    bool isExploded = false;
    engine::StoredEvent<> onExplode, onExplodeReset;
    std::vector<GvlItem> items;

private:
    engine::Routine GrowAsPlanned();
    engine::Routine RaiseReset(float seconds);

    std::vector<engine::Ref<engine::Collider>> visitors_;  ///< the colliders inside its trigger
    int32_t plannedScales_ = 0;
    engine::RoutineHandle growth_, drift_;
};

}  // namespace tessary::game
