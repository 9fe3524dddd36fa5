#pragma once

#include "engine/component.h"
#include "engine/stored_event.h"
#include "foundation/enums.h"

namespace tessary::engine {

struct HeightGrid;

/// The diameter of a sphere is the largest side of its size. A capsule is parallel to the y axis.
TESSARY_ENUM(ColliderShape, int32_t, Box, Sphere, Capsule)

/// The collision shape of an object. It belongs to the nearest body on its object or above it; without a body it is
/// static scenery. A trigger detects another collider if at least one of the two belongs to a body, unless both belong
/// to the same body.
class Collider : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;
    void OnDestroyed() override;
    /// Returns the heights of a terrain, which replace the shape, or null.
    virtual std::shared_ptr<const HeightGrid> Heights() const { return nullptr; }

    ColliderShape shape = ColliderShape::Box;
    Vector3 size{1, 1, 1};    ///< in units of the object's scale
    Vector3 center{0, 0, 0};  ///< also in units of the object's scale
    bool isTrigger = false;   ///< whether it detects other colliders without pushing them
    /// Raised on a trigger when another collider enters or leaves it. A collider also leaves when it is disabled or
    /// destroyed. The reference to a destroyed collider tests false, but still has its InstanceId.
    StoredEvent<Ref<Collider>> onEntered, onLeft;

private:
    friend class Physics;
    bool isListed_ = false;  ///< whether Physics has an entry for it
};

}  // namespace tessary::engine
