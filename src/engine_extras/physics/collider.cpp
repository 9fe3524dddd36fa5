/*
 * Describes the collider's fields and tells Physics when it comes and goes. Physics reads the
 * fields again whenever it plans its actors, so a new shape, size or trigger setting needs no call
 * from here.
 */
#include "engine_extras/physics/collider.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/physics/physics.h"

namespace tessary::engine {

const ClassInfo& Collider::Class() {
    static const ClassInfo info = Describe<Collider, Component>("OrvelEngine.Collider")
                                      .Field<&Collider::shape>("shape")
                                      .Field<&Collider::size>("size")
                                      .Field<&Collider::center>("center")
                                      .Field<&Collider::isTrigger>("isTrigger")
                                      .Field<&Collider::onEntered>("onEntered")
                                      .Field<&Collider::onLeft>("onLeft");
    return info;
}

void Collider::OnEnabled() { GetEngine().Get<Physics>().Join(*this); }

// The entry stays until Physics next sorts out who has left. A collider that is active again by
// then keeps it.
void Collider::OnDisabled() { GetEngine().Get<Physics>().NoteLeaving(); }

// Once it is to be destroyed, SetEnabled(true) makes it active again without a later OnDisabled.
void Collider::OnDestroyed() { GetEngine().Get<Physics>().NoteLeaving(); }

}  // namespace tessary::engine
