/*
 * Creates the assets that configure interpolation and describes their classes to the engine, so
 * that content files can fill them in. New settings start from the field initializers of the
 * class, and only the empty ones overwrite them.
 */
#include "interpolation/interpolation_settings.h"

#include "engine/describe.h"
#include "engine/engine.h"

namespace tessary {
namespace {

// Keeps the settings that Empty hands out. The reference starts out null and is filled on first
// use.
struct SharedEmptySettings {
    explicit SharedEmptySettings(engine::Engine&) {}
    engine::Ref<InterpolationSettings> settings;
};

}  // namespace

InterpolationSettings& InterpolationSettings::CreateEmpty(engine::Engine& engine) {
    auto& settings = engine.assets.Create<InterpolationSettings>(std::string(EmptyInterpolationName));
    // A new asset starts with a linear interpolator, 0.05 s of smoothing and a latency factor of
    // 1, so all three are replaced here. maxDistance is already 0.
    settings.interpolator = std::make_unique<Interpolator>();
    settings.smoothing = SmoothingSettings::Empty;
    settings.latencySettings = LatencySettings::Empty;
    return settings;
}

InterpolationSettings& InterpolationSettings::CreateDefault(engine::Engine& engine) {
    return engine.assets.Create<InterpolationSettings>(std::string(DefaultInterpolationName));
}

InterpolationSettings& InterpolationSettings::Empty(engine::Engine& engine) {
    // Has to be a reference, so that the assignment below is kept. With a copy, each call would
    // create another asset.
    auto& shared = engine.Get<SharedEmptySettings>().settings;
    if (!shared) shared = CreateEmpty(engine);
    return *shared;
}

const engine::ClassInfo& InterpolationSettings::Class() {
    // Built on the first call and kept until the program ends, so the address given to
    // RegisterClasses stays valid. The field strings are the keys in content files, so changing
    // one breaks existing files.
    static const engine::ClassInfo info =
        engine::Describe<InterpolationSettings, Asset>("Tessary.Interpolation.InterpolationSettings")
            .Field<&InterpolationSettings::interpolator>("interpolator")
            .Field<&InterpolationSettings::smoothing>("smoothing")
            .Field<&InterpolationSettings::latencySettings>("latencySettings")
            .Field<&InterpolationSettings::maxDistance>("maxDistance");
    return info;
}

const engine::ClassInfo& SmoothingSettings::Class() {
    static const engine::ClassInfo info = engine::Describe<SmoothingSettings>("Tessary.Interpolation.SmoothingSettings")
                                              .Field<&SmoothingSettings::smoothTime>("smoothTime")
                                              .Field<&SmoothingSettings::maxSpeed>("maxSpeed");
    return info;
}

const engine::ClassInfo& LatencySettings::Class() {
    static const engine::ClassInfo info = engine::Describe<LatencySettings>("Tessary.Interpolation.LatencySettings")
                                              .Field<&LatencySettings::networkLatencyFactor>("networkLatencyFactor")
                                              .Field<&LatencySettings::additionalLatency>("additionalLatency");
    return info;
}

const engine::ClassInfo& Interpolator::Class() {
    static const engine::ClassInfo info = engine::Describe<Interpolator>("Tessary.Interpolation.Interpolator");
    return info;
}

const engine::ClassInfo& LinearInterpolator::Class() {
    static const engine::ClassInfo info =
        engine::Describe<LinearInterpolator, Interpolator>("Tessary.Interpolation.LinearInterpolator");
    return info;
}

const engine::ClassInfo& SplineInterpolator::Class() {
    // Both fields are inherited from Interpolator but described only here, for the one class that
    // sets them.
    static const engine::ClassInfo info =
        engine::Describe<SplineInterpolator, Interpolator>("Tessary.Interpolation.SplineInterpolator")
            .Field<&SplineInterpolator::curveType_>("curveType")
            .NotPublic()
            .Field<&SplineInterpolator::tension_>("tension")
            .NotPublic();
    return info;
}

void RegisterInterpolationClasses() {
    // SmoothingSettings and LatencySettings are left out: they are fields of
    // InterpolationSettings, and content files write them without a class key.
    engine::RegisterClasses({&InterpolationSettings::Class(), &Interpolator::Class(), &LinearInterpolator::Class(),
                             &SplineInterpolator::Class()});
}

}  // namespace tessary
