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

    float smoothTime = 0;  ///< seconds that it lags behind; 0 for no smoothing
    float maxSpeed = 0;    ///< of each component per second, for rotations in degrees; 0 for no limit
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
    /// The "None" that all members without settings share; a new one when the last was destroyed.
    static InterpolationSettings& Empty(engine::Engine& engine);

    /// Whether the name switches interpolation off, whatever the fields hold. The first answer stays.
    bool IsInterpolationNone() const {
        if (!isInterpolationNone_) isInterpolationNone_ = Name() == EmptyInterpolationName;
        return *isInterpolationNone_;
    }

    std::unique_ptr<Interpolator> interpolator = std::make_unique<LinearInterpolator>();
    SmoothingSettings smoothing = SmoothingSettings::Default;
    LatencySettings latencySettings = LatencySettings::Default;
    /// Two samples this far apart are a teleport, for rotations in degrees; 0 for never.
    float maxDistance = 0;

private:
    mutable std::optional<bool> isInterpolationNone_;
};

/// Lets content files name the settings and the interpolators.
void RegisterInterpolationClasses();

}  // namespace tessary
