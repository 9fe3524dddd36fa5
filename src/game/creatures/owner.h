#pragma once

#include "engine/scene_object.h"

namespace tessary::game {

/// Records the object that caused an effect. It is replicated only if this component is on the template.
class Owner : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    /// Runs on every device until the owner is known, which then turns the particles of its shot.
    void OnUpdate() override;

    engine::Ref<engine::SceneObject> owner;
};

}  // namespace tessary::game
