#pragma once

#include "engine/transform.h"
#include "engine_extras/physics/body.h"

namespace tessary::engine {

/// A rigid body that is constrained to its x-y plane: it keeps its z and rotates only about z. It does not derive from
/// Rigidbody.
class Rigidbody2D : public Body {
public:
    static const ClassInfo& Class();
    BodyType Type() const override { return bodyType; }
    PhysicsSpace Space() const override { return PhysicsSpace::Flat; }

    Vector2 Position() const { return Vector2(GetTransform().Position()); }
    float Angle() const { return GetTransform().EulerAngles().z; }  ///< degrees, from 0 up to 360
    void SetPosition(const Vector2& position) { PlaceAt(InPlane(position)); }
    void SetAngle(float degrees) { TurnTo(FromEulerAngles({0, 0, degrees})); }
    // These take effect in the next physics step. Only the z angle of a rotation counts.
    void MovePosition(const Vector2& position) { asked_.position = InPlane(position); }
    void MoveRotation(const Quaternion& rotation) {
        asked_.rotation = FromEulerAngles({0, 0, ToEulerAngles(rotation).z});
    }

    Vector2 Velocity() const { return Vector2(velocity_); }
    void SetVelocity(const Vector2& velocity) { velocity_ = Vector3(velocity, 0); }
    void AddForce(const Vector2& force) { asked_.force += Vector3(force, 0); }

    BodyType bodyType = BodyType::Dynamic;

private:
    Vector3 InPlane(const Vector2& position) const { return Vector3(position, GetTransform().Position().z); }
};

}  // namespace tessary::engine
