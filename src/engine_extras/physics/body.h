#pragma once

#include <optional>

#include "engine/component.h"
#include "foundation/enums.h"
#include "foundation/vectors.h"

namespace tessary::engine {

TESSARY_ENUM(BodyInterpolation, int32_t, None, Interpolate, Extrapolate)
/// A dynamic body is moved by forces and contacts. A kinematic one is moved only by scripts and pushes others. A static
/// one does not move.
TESSARY_ENUM(BodyType, int32_t, Dynamic = 0, Kinematic = 1, Static = 2)
enum class PhysicsSpace : int32_t { Flat = 1, Solid = 2 };  ///< the bits of Scene::LocalPhysicsMode

/// The base class of Rigidbody and Rigidbody2D. The transform holds the body's position and rotation, and all other
/// state is in plain members, so a body can be used before it wakes. Physics reads and writes both in each step.
class Body : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    virtual BodyType Type() const = 0;
    virtual PhysicsSpace Space() const = 0;

    /// Subtracts this from the goal of a requested move, for a shift of the origin.
    void ShiftMove(const Vector3& delta) {
        if (asked_.position) *asked_.position -= delta;
    }

    float mass = 1;
    bool usesGravity = true;
    bool isRotationFrozen = false;  ///< whether contacts cannot rotate it
    /// Has no effect.
    BodyInterpolation interpolation = BodyInterpolation::None;

protected:
    // These replace a move that was requested earlier.
    void PlaceAt(const Vector3& position);
    void TurnTo(const Quaternion& rotation);

    /// Requests for the next physics step.
    struct Asked {
        std::optional<Vector3> position;
        std::optional<Quaternion> rotation;
        Vector3 force{0, 0, 0};
    } asked_;
    Vector3 velocity_{0, 0, 0};
    Vector3 spin_{0, 0, 0};  ///< radians a second about each axis

private:
    friend class Physics;
    bool isListed_ = false;  ///< whether Physics has an entry for it
};

}  // namespace tessary::engine
