#pragma once

#include <string>

#include "packages/animals/stats.h"

namespace tessary::engine {

struct Damage {
    static const ClassInfo& Class();

    StatModifier modifier;
    Vector3 direction{0, 0, 0};
    Ref<SceneObject> damager;
    bool isCritical = false;  ///< for display only, because the modifier already contains the full amount
    bool isReacting = true;
    bool isPure = false;   ///< whether the receiver's multiplier is ignored
    std::string reaction;  ///< the ability of the mode Hurt that plays; by default the first
    int32_t element = 0;
};

/// Lets its object take damage. Put it on the same object as the stats and the animal controller; the colliders may be
/// on that object or below it.
class Damageable : public Component {
public:
    static const ClassInfo& Class();

    /// Raises onHit and onReceived, then changes the stat. Then the animal dies if it has no Health left, or flinches
    /// unless it is attacking. A negative amount counts as 0. A disabled Damageable shows the hit but does not change
    /// the stats. Does nothing if the animal is dead.
    void Receive(const Damage& damage);

    float multiplier = 1;
    float lastAmount = 0;
    bool wasLastCritical = false;
    Ref<SceneObject> lastDamager;
    StoredEvent<Ref<SceneObject>> onHit;  ///< the argument is the damager
    StoredEvent<float> onReceived;
};

}  // namespace tessary::engine
