#pragma once

#include "engine/scene_object.h"

namespace tessary::game {

/// Who has caused an effect. It travels only when this component stands on the template.
class Owner : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    engine::Ref<engine::SceneObject> owner;
};

}  // namespace tessary::game
