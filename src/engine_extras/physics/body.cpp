/*
 * Announces a body to Physics and places it directly on request. Enabling lists the body at once,
 * whereas disabling only leaves a note, and Physics drops the entry when it next takes over
 * changes. PlaceAt and TurnTo write to the transform, where Physics notices the difference.
 */
#include "engine_extras/physics/body.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine/transform.h"
#include "engine_extras/physics/physics.h"

namespace tessary::engine {

const ClassInfo& Body::Class() {
    static const ClassInfo info = Describe<Body, Component>("OrvelEngine.Body")
                                      .OnePerObject()
                                      .Field<&Body::mass>("mass")
                                      .Field<&Body::usesGravity>("usesGravity")
                                      .Field<&Body::isRotationFrozen>("isRotationFrozen")
                                      .Field<&Body::interpolation>("interpolation");
    return info;
}

void Body::OnEnabled() { GetEngine().Get<Physics>().Join(*this); }

void Body::OnDisabled() { GetEngine().Get<Physics>().NoteLeaving(); }

// Once it is to be destroyed, SetEnabled(true) makes it active again without a later OnDisabled.
void Body::OnDestroyed() { GetEngine().Get<Physics>().NoteLeaving(); }

void Body::PlaceAt(const Vector3& position) {
    // A pending move would otherwise override this placement in the next step. A requested
    // rotation stays pending.
    asked_.position.reset();
    GetTransform().SetPosition(position);
}

void Body::TurnTo(const Quaternion& rotation) {
    asked_.rotation.reset();
    GetTransform().SetRotation(rotation);
}

}  // namespace tessary::engine
