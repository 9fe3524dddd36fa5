#pragma once

#include "engine/scene_object.h"

namespace tessary::game {

class GrovlinController;

/// Creates the effects of a creature's moves and fires its shots. It is apart from GrovlinController because nothing
/// else needs the last effect, or the time at which a hit has interrupted the shots.
class MoveEffects {
public:
    using SceneRef = engine::Ref<engine::SceneObject>;

    explicit MoveEffects(GrovlinController& creature) : creature_(creature) {}
    MoveEffects(const MoveEffects&) = delete;

    /// Creates the effect at the anchor, and applies the current move to the creature's target.
    engine::Routine ActivateEffect(SceneRef effect, SceneRef anchor);
    /// Fires after the delay, unless the creature is hit, dies or is called back before.
    engine::Routine FireProjectile(float delay);
    void InterruptShots();
    /// Leaps in a random direction, after the delay of the last effect.
    engine::Routine Transport();
    /// Marks the effect or shot as made by the creature.
    void TakeOwnership(engine::SceneObject& made) const;

private:
    void Affect(const SceneRef& target) const;

    GrovlinController& creature_;
    SceneRef currentEffect_;
    int64_t lastDamage_ = 0;  ///< the file time of the last interruption
};

}  // namespace tessary::game
