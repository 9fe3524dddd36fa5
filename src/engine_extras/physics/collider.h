#pragma once

#include "engine/component.h"
#include "engine/stored_event.h"
#include "foundation/enums.h"

namespace tessary::engine {

struct HeightGrid;

/// A sphere is as wide as the largest side of its size. A capsule stands along y.
TESSARY_ENUM(ColliderShape, int32_t, Box, Sphere, Capsule)

/// The room that an object takes up. It belongs to the nearest body on its object or above it; without one it is
/// scenery. A trigger notices another collider when at least one of the two belongs to a body, and not both to the
/// same.
class Collider : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;
    /// Not null for ground, which is solid at these heights and has no other shape.
    virtual std::shared_ptr<const HeightGrid> Heights() const { return nullptr; }

    ColliderShape shape = ColliderShape::Box;
    Vector3 size{1, 1, 1};    ///< scaled with the object
    Vector3 center{0, 0, 0};  ///< likewise
    bool isTrigger = false;   ///< touches without pushing
    /// Of a trigger: who came, who went. Whoever came also goes, be it by being switched off or destroyed; the
    /// reference then reads as none, and still tells its InstanceId.
    StoredEvent<Ref<Collider>> onEntered, onLeft;

private:
    friend class Physics;
    bool isListed_ = false;  ///< Physics has an entry for it
};

}  // namespace tessary::engine
