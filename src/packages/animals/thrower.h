#pragma once

#include "engine/component.h"
#include "engine/stored_event.h"

namespace tessary::engine {

/// Throws copies of a projectile from its object, either at the target of the animal's AI control or straight ahead.
class Thrower : public Component {
public:
    static const ClassInfo& Class();

    /// The copy's rigid body gets the speed; its attack triggers get the multiplier, and this object as their damager,
    /// and hit the target alone. Nothing without a projectile.
    void Fire();

    float power = 30;  ///< metres a second
    float damageMultiplier = 1;
    float aimHeight = 0.5f;  ///< above the target's feet
    float lifetime = 5;      ///< of a copy that hits nothing
    Ref<SceneObject> projectile;
    StoredEvent<Ref<SceneObject>> onThrown;  ///< the copy, before it is active
};

}  // namespace tessary::engine
