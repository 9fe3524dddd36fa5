#pragma once

#include <optional>

#include "engine/component.h"
#include "engine_extras/looks/material.h"
#include "engine_extras/looks/terrain.h"
#include "foundation/random.h"
#include "game/world/instanced_mesh.h"

namespace tessary::game {

/// A simple grass renderer. It scatters `count` single blades whenever it is enabled, and draws them all every frame.
class DrawGrass : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnEnabled() override;
    void OnUpdate() override;
    void OnDisabled() override { buffers_.reset(); }

    int32_t count = 0;
    float range = 0;  ///< x and z are between 0 and this
    engine::Ref<engine::Terrain> terrain;
    engine::Ref<engine::Material> material;
    engine::ShadowCastingMode castShadows = engine::ShadowCastingMode::Off;
    bool receiveShadows = true;
    std::unique_ptr<IRandom> random = std::make_unique<SystemRandom>();

private:
    struct Buffers {
        Buffers(engine::GpuDevice& device, const std::vector<glm::mat4>& blades);
        GpuBuffer matrices;
        InstancedMesh blade;
    };

    std::vector<glm::mat4> blades_;
    std::optional<Buffers> buffers_;
};

}  // namespace tessary::game
