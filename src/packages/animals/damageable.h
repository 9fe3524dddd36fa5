#pragma once

#include <string>

#include "packages/animals/stats.h"

namespace tessary::engine {

struct Damage {
    static const ClassInfo& Class();

    StatModifier modifier;
    Vector3 direction{0, 0, 0};
    Ref<SceneObject> damager;
    bool isCritical = false;  ///< only tells so: the modifier has the whole amount
    bool isReacting = true;
    bool isPure = false;   ///< not multiplied by the receiver's multiplier
    std::string reaction;  ///< the name of an ability of the mode Hurt; else its first one plays
    int32_t element = 0;
};

/// Lets its object take damage. Put it on the same object as the stats and the animal controller; the colliders may be
/// on that object or below it.
class Damageable : public Component {
public:
    static const ClassInfo& Class();

    /// Raises onHit, then onReceived, then changes the stat. Then the animal dies, when no Health is left, or flinches,
    /// unless it is attacking. A negative amount counts as 0. Switched off, it shows the hit and leaves the stats
    /// alone. The dead are not hit.
    void Receive(const Damage& damage);

    float multiplier = 1;
    float lastAmount = 0;
    bool wasLastCritical = false;
    StoredEvent<Ref<SceneObject>> onHit;  ///< with the damager
    StoredEvent<float> onReceived;
};

}  // namespace tessary::engine
