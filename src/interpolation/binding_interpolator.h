#pragma once

#include <limits>
#include <memory>
#include <string>

#include "foundation/net/simulation_frame.h"
#include "interpolation/interpolation_settings.h"
#include "interpolation/sample_buffer.h"
#include "interpolation/smoothing.h"

namespace tessary {

/// The samples and blend factor of one interpolation, with the timing estimates at that moment, for inspection.
template <class T>
struct InterpolationResult {
    Sample<T> sample0, sample1, sample2, sample3;
    float t = 0;  ///< 0 at sample1, 1 at sample2; -1 for an empty buffer
    double delay = 0;
    double targetDelay = 0;
    double networkLatency = 0;
    double measuredSampleInterval = 0;
    bool isStopped = false;

    const T& value0() const { return sample0.Value; }
    const T& value1() const { return sample1.Value; }
    const T& value2() const { return sample2.Value; }
    const T& value3() const { return sample3.Value; }
    std::string ToString() const;
};

/// Computes the value to show for one synced member from its sparse, late and irregular samples, by staying just far
/// enough behind the network time. On the owner, it provides the value for the frame that is being sent. The member's
/// binding owns it. Times are in seconds of network time, and T is one of the types in value_traits.h. A returned
/// reference is valid only until the next change, so copy the value before game code runs.
template <class T>
class BindingInterpolator {
public:
    /// For so many intervals the value runs on past the newest sample; then it goes back to it.
    static constexpr float MaxOvershootAllowed = 1.5f;
    /// A frame further behind or ahead of the local clock, in seconds, counts as none. Believing it would set a delay
    /// that takes as long to wear off, or make all samples until then look late.
    static constexpr double MaxSampleAge = 5, MaxSampleLead = 1;

    /// Takes the settings' interpolator as it is now; all else it reads on every use, also after their destruction.
    BindingInterpolator(InterpolationSettings& settings, double sampleRate);

    /// A received sample. One that is late gives its value to the newest.
    void AppendSample(const T& value, bool stopped, AbsoluteSimulationFrame sampleFrame,
                      AbsoluteSimulationFrame localFrame);
    /// An own sample. When localTime has gone back, all before it is forgotten.
    void AppendSample(const T& value, bool stopped, bool isSampleTimeValid, double sampleTime, double localTime);

    /// One stage of a remote copy: the value to show; currentValue while there is no sample. When the time has gone
    /// back, the newest value stays, at rest, and all estimates begin afresh.
    BlendResult<T> PerformInterpolation(const T& currentValue, double time);
    /// Whether further stages would only return the same value, so that the caller may leave them out.
    bool HasSettled() const { return hasSettled_; }
    /// Makes up for stages that were left out, the last of them at this time. Call it before the next sample, before
    /// samples are rewritten, and before the next stage when game code has changed the member.
    void Resume(const T& settledValue, double time);

    /// The value at exactly this time, without delay and smoothing.
    BlendResult<T> GetValueAt(double time);
    InterpolationResult<T> CalculateInterpolationPercentage(double time);
    void RemoveOutdatedSamples(double time);
    /// Forgets the samples and their interval. Delay, latency, IsStopped and the smoothing stay.
    void Reset();

    const Sample<T>* GetLastSample() const { return buffer_.Last(); }  ///< null when there is none
    /// Never for types other than those of CanTeleport.
    bool IsBeyondTeleportDistance(const T& a, const T& b) const;

    const InterpolationSettings& Settings() const { return *settings_; }
    bool IsInterpolationNone() const { return settings_->IsInterpolationNone(); }
    double SampleRate() const { return sampleRate_ > 0 ? sampleRate_ : InterpolationSettings::DefaultSampleRate; }
    void SetSampleRate(double sampleRate) { sampleRate_ = sampleRate; }  ///< the interval follows at the next Reset
    SampleBuffer<T>& Buffer() { return buffer_; }
    const SampleBuffer<T>& Buffer() const { return buffer_; }
    Smoothing* GetSmoothing() { return IsSmoothed<T> ? &smoothing_ : nullptr; }

    double Time() const { return time_; }  ///< the moment that the last stage showed
    double Delay() const { return delay_; }
    double TargetDelay() const;
    double NetworkLatency() const { return networkLatency_; }  ///< the age of the newest sample when it came
    double MeasuredSampleInterval() const { return measuredSampleInterval_; }
    bool IsStopped() const { return isStopped_; }

private:
    static constexpr float DelaySmoothTime = 0.5f;
    static constexpr double SettledDelayTolerance = 0.0001;
    static constexpr double Never = -std::numeric_limits<double>::infinity();

    /// An InterpolationResult that copies nothing.
    struct Segment {
        const Sample<T>&sample0, &sample1, &sample2, &sample3;
        float t;
        bool isStopped;
    };

    void Append(const T& value, bool stopped, bool isSampleTimeValid, double sampleTime, double localTime);
    void UpdateNetworkLatency(double remoteTime, double localTime);
    void StartOver(double time);
    double Step(double newTime);
    void UpdateDelay(double time);
    BlendResult<T> Smooth(const T& currentValue, const T& target, double time);
    Segment FindSegment(double time);

    std::shared_ptr<const InterpolationSettings> settings_;
    Interpolator interpolator_;
    SampleBuffer<T> buffer_;
    Smoothing smoothing_;
    double sampleRate_;
    double measuredSampleInterval_;
    double networkLatency_ = 0;
    double delay_ = 0;
    double delayVelocity_ = 0;
    double time_ = 0;
    double lastStageTime_ = Never;
    double lastOwnSampleTime_ = Never;
    bool hasDelay_ = false;  ///< false until the first stage after a reset, which takes the target delay at once
    bool isStopped_ = false;
    bool hasSettled_ = false;
    bool hasTeleported_ = false;  ///< since the last stage
};

}  // namespace tessary
