#include "game/creatures/owner.h"

#include "engine/describe.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"

namespace tessary::game {

const engine::ClassInfo& Owner::Class() {
    using Self = Owner;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("Owner").Field<&Self::owner>("owner");
    return info;
}

void Owner::OnUpdate() {
    if (!owner) return;
    if (const auto creature = PartOf<GrovlinController>(owner)) creature->TurnParticles(GetObject());
    SetEnabled(false);
}

}  // namespace tessary::game
