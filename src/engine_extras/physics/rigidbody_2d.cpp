/*
 * Describes the flat body by name, with a full body type instead of a kinematic flag.
 */
#include "engine_extras/physics/rigidbody_2d.h"

#include "engine/describe.h"

namespace tessary::engine {

const ClassInfo& Rigidbody2D::Class() {
    // The velocity goes through its accessors, which convert between two components and the stored
    // Vector3.
    static const ClassInfo info = Describe<Rigidbody2D, Body>("OrvelEngine.Rigidbody2D")
                                      .Field<&Rigidbody2D::bodyType>("bodyType")
                                      .Property<&Rigidbody2D::Velocity, &Rigidbody2D::SetVelocity>("velocity")
                                      .Stored()
                                      .Method<&Rigidbody2D::AddForce>("AddForce", "force");
    return info;
}

}  // namespace tessary::engine
