#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "engine/asset.h"
#include "interpolation/interpolator.h"

namespace tessary {

/// Configures the spring with which the displayed value follows the interpolated value.
struct SmoothingSettings {
    static const engine::ClassInfo& Class();
    static const SmoothingSettings Default, Empty;

    float smoothTime = 0;  ///< the lag in seconds; 0 for no smoothing
    float maxSpeed = 0;    ///< the limit for each component per second, in degrees for rotations; 0 for none
};
inline constexpr SmoothingSettings SmoothingSettings::Default{0.05f, 0}, SmoothingSettings::Empty{};

/// Configures how the age of received samples affects the interpolation delay.
struct LatencySettings {
    static const engine::ClassInfo& Class();
    static const LatencySettings Default, Empty;

    float networkLatencyFactor = 0;
    float additionalLatency = 0;  ///< seconds
};
inline constexpr LatencySettings LatencySettings::Default{1, 0}, LatencySettings::Empty{};

/// An asset that configures how synced members are interpolated. Many members can share one. In a content file:
///
///     {"class": "Tessary.Interpolation.InterpolationSettings", "maxDistance": 10,
///      "interpolator": {"class": "Tessary.Interpolation.SplineInterpolator", "curveType": "Chordal"},
///      "smoothing": {"smoothTime": 0.1}, "latencySettings": {"additionalLatency": 0.02}}
class InterpolationSettings final : public engine::Asset {
public:
    static constexpr std::string_view EmptyInterpolationName = "None", DefaultInterpolationName = "Interpolation";
    static constexpr double SimulationFramesPerSecond = 60;
    static constexpr float DefaultSampleRate = 20;

    static const engine::ClassInfo& Class();
    static InterpolationSettings& CreateEmpty(engine::Engine& engine);
    static InterpolationSettings& CreateDefault(engine::Engine& engine);
    /// Returns the shared settings "None". Creates them again if they were destroyed. Members without settings have
    /// none; they do not share these.
    static InterpolationSettings& Empty(engine::Engine& engine);

    /// Whether the name switches interpolation off, regardless of the fields. The first result is kept.
    bool IsInterpolationNone() const {
        if (!isInterpolationNone_) isInterpolationNone_ = Name() == EmptyInterpolationName;
        return *isInterpolationNone_;
    }

    /// May be replaced by another one at any time, but not by null.
    std::unique_ptr<Interpolator> interpolator = std::make_unique<LinearInterpolator>();
    SmoothingSettings smoothing = SmoothingSettings::Default;
    LatencySettings latencySettings = LatencySettings::Default;
    /// The distance between two samples that counts as a teleport, in degrees for rotations; 0 for never.
    float maxDistance = 0;

private:
    mutable std::optional<bool> isInterpolationNone_;
};

/// Registers the settings and the interpolators for content files.
void RegisterInterpolationClasses();

}  // namespace tessary
