#include "game/creatures/owner.h"

#include "engine/describe.h"

namespace tessary::game {

const engine::ClassInfo& Owner::Class() {
    using Self = Owner;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("Owner").Field<&Self::owner>("owner");
    return info;
}

}  // namespace tessary::game
