#include "engine_extras/physics/collider.h"

#include "engine/describe.h"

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

}  // namespace tessary::engine
