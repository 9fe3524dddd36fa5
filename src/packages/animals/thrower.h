#pragma once

#include "engine/component.h"
#include "engine/stored_event.h"

namespace tessary::engine {

/// Throws copies of a projectile from its object, either at the target of the animal's AI control or straight ahead.
class Thrower : public Component {
public:
    static const ClassInfo& Class();

    /// Throws a copy of the projectile. Its attack triggers get the multiplier and this object as their damager, and
    /// hit only the target. Does nothing without a projectile.
    void Fire();

    float power = 30;  ///< the speed in metres per second
    float damageMultiplier = 1;
    float aimHeight = 0.5f;  ///< the height above the target's feet at which it aims
    float lifetime = 5;      ///< seconds until a copy that hits nothing is destroyed
    Ref<SceneObject> projectile;
    StoredEvent<Ref<SceneObject>> onThrown;  ///< the argument is the copy, which is not active yet
};

}  // namespace tessary::engine
