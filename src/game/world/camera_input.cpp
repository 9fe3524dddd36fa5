/*
 * Feeds the engine's camera axes from a stored value instead of the mouse. OnStart installs a
 * MappedAxes as the provider; each query for a named axis then goes to GetInputAxis, which reads
 * delta.
 */
#include "game/world/camera_input.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "packages/camera_rig.h"

namespace tessary::game {
namespace {

struct MappedAxes {
    float operator()(std::string_view axis) const { return mapper ? mapper->GetInputAxis(axis) : 0; }
    engine::Ref<CameraInputMapper> mapper;
};

}  // namespace

const engine::ClassInfo& CameraInputMapper::Class() {
    static const engine::ClassInfo info = engine::Describe<CameraInputMapper, Component>("CameraInputMapper")
                                              .Field<&CameraInputMapper::TouchXInputMapTo>("TouchXInputMapTo")
                                              .Field<&CameraInputMapper::TouchYInputMapTo>("TouchYInputMapTo")
                                              .Field<&CameraInputMapper::delta>("delta")
                                              .Method<&CameraInputMapper::CameraInput>("CameraInput", "value");
    return info;
}

void CameraInputMapper::OnStart() { GetEngine().Get<engine::CameraAxes>().provider = MappedAxes{*this}; }

void CameraInputMapper::OnDestroyed() {
    auto& provider = GetEngine().Get<engine::CameraAxes>().provider;
    // A provider of another type, or one that holds another mapper, is left in place; only this
    // mapper's own is taken out.
    if (const auto* axes = provider.target<MappedAxes>(); axes && axes->mapper.OrNull() == this) provider = nullptr;
}

float CameraInputMapper::GetInputAxis(std::string_view axisName) const {
    // Other axis names read 0. If both mapped names are equal, the x part wins.
    return axisName == TouchXInputMapTo ? delta.x : axisName == TouchYInputMapTo ? delta.y : 0;
}

}  // namespace tessary::game
