/*
 * Scatters blades as matrices on the CPU when enabled, then draws them as instances of one
 * triangle. The GPU buffers are made from the matrices at the first update that has a device, a
 * material and blades. Disabling drops them, so new values of count, range or terrain show up
 * after the component is disabled and enabled again.
 */
#include "game/world/draw_grass.h"

#include <glm/ext/matrix_transform.hpp>

#include "engine/describe.h"
#include "engine/engine.h"

namespace tessary::game {
namespace {

constexpr Vector3 bladeVertices[] = {{-0.25f, 0, 0}, {0.25f, 0, 0}, {0, 1, 0}};
constexpr uint32_t bladeTriangle[] = {2, 1, 0};

}  // namespace

const engine::ClassInfo& DrawGrass::Class() {
    static const engine::ClassInfo info = engine::Describe<DrawGrass, Component>("DrawGrass")
                                              .Field<&DrawGrass::count>("count")
                                              .Field<&DrawGrass::range>("range")
                                              .Field<&DrawGrass::terrain>("terrain")
                                              .Field<&DrawGrass::material>("material")
                                              .Field<&DrawGrass::castShadows>("castShadows")
                                              .Field<&DrawGrass::receiveShadows>("receiveShadows");
    return info;
}

DrawGrass::Buffers::Buffers(engine::GpuDevice& device, const std::vector<glm::mat4>& blades)
    : matrices(device, blades), blade(device, bladeVertices, bladeTriangle, blades.size()) {}

void DrawGrass::OnEnabled() {
    const auto between = [this](float a, float b) { return glm::mix(a, b, static_cast<float>(random->NextDouble())); };
    blades_.clear();
    for (int32_t i = 0; i < count; ++i) {
        // Each blade takes four random numbers in this order, so a generator with the same
        // sequence gives the same field.
        const float x = between(0, range), z = between(0, range), height = between(0.3f, 0.9f), yaw = between(0, 360);
        const glm::mat4 placed =
            glm::translate(glm::mat4(1), {x, (terrain ? terrain->Height(x, z) : 0) + height / 2, z});
        // A vertex is transformed from right to left: stretched, turned about the y axis, then
        // moved. The stretch and turn therefore act around the blade's own origin.
        blades_.push_back(glm::scale(glm::rotate(placed, glm::radians(yaw), {0, 1, 0}), {1, height, 1}));
    }
}

void DrawGrass::OnUpdate() {
    engine::GpuDevice* const device = GetEngine().Get<engine::Graphics>().device;
    if (!device || !material || blades_.empty()) return;
    if (!buffers_) buffers_.emplace(*device, blades_);
    // SetValue takes floats, so the flag is passed as 0 or 1.
    const float receives = receiveShadows;
    device->Bind("_PerInstanceData", buffers_->matrices.Id());
    device->SetValue("receiveShadows", {&receives, 1});
    buffers_->blade.Draw(*device, *material, castShadows);
}

}  // namespace tessary::game
