#pragma once

#include "engine/transform.h"
#include "engine_extras/physics/body.h"

namespace tessary::engine {

/// A rigid body lets its object fall, push and be pushed, using the colliders on the object and below it. It also moves
/// if there are no colliders.
class Rigidbody : public Body {
public:
    static const ClassInfo& Class();
    BodyType Type() const override { return isKinematic ? BodyType::Kinematic : BodyType::Dynamic; }
    PhysicsSpace Space() const override { return PhysicsSpace::Solid; }

    Vector3 Position() const { return GetTransform().Position(); }
    Quaternion Rotation() const { return GetTransform().Rotation(); }
    void SetPosition(const Vector3& position) { PlaceAt(position); }
    void SetRotation(const Quaternion& rotation) { TurnTo(rotation); }
    // These take effect in the next physics step. A kinematic body carries along the bodies that lie on it.
    void MovePosition(const Vector3& position) { asked_.position = position; }
    void MoveRotation(const Quaternion& rotation) { asked_.rotation = rotation; }

    Vector3 Velocity() const { return velocity_; }
    void SetVelocity(const Vector3& velocity) { velocity_ = velocity; }
    /// Applies a force during the next physics step.
    void AddForce(const Vector3& force) { asked_.force += force; }

    bool isKinematic = false;
};

}  // namespace tessary::engine
