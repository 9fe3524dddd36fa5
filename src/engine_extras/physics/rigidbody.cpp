/*
 * Describes the 3D body by name: its kinematic flag, velocity and AddForce, but not its position
 * or the Move methods.
 */
#include "engine_extras/physics/rigidbody.h"

#include "engine/describe.h"

namespace tessary::engine {

const ClassInfo& Rigidbody::Class() {
    // Built once, on the first call; later calls return the same object.
    static const ClassInfo info = Describe<Rigidbody, Body>("OrvelEngine.Rigidbody")
                                      .Field<&Rigidbody::isKinematic>("isKinematic")
                                      .Property<&Rigidbody::Velocity, &Rigidbody::SetVelocity>("velocity")
                                      .Stored()
                                      .Method<&Rigidbody::AddForce>("AddForce", "force");
    return info;
}

}  // namespace tessary::engine
