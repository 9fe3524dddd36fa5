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
    /// How many intervals the value may run past the newest sample before it returns to it.
    static constexpr float MaxOvershootAllowed = 1.5f;
    /// How far, in seconds, a frame may be behind or ahead of the local clock before it is ignored. Using it would
    /// cause a delay that takes as long to wear off, or make all samples until then seem late.
    static constexpr double MaxSampleAge = 5, MaxSampleLead = 1;

    /// The settings are read on every use, even after their destruction. So their interpolator can be exchanged.
    BindingInterpolator(InterpolationSettings& settings, double sampleRate);

    /// Adds a received sample. A late one only replaces the value of the newest.
    void AppendSample(const T& value, bool stopped, AbsoluteSimulationFrame sampleFrame,
                      AbsoluteSimulationFrame localFrame);
    /// Adds a local sample. Drops all others if localTime has gone back.
    void AppendSample(const T& value, bool stopped, bool isSampleTimeValid, double sampleTime, double localTime);

    /// Runs one stage of a remote copy. Returns the value to show, or currentValue if there is no sample. If the time
    /// has gone back, keeps the newest value and resets all estimates.
    BlendResult<T> PerformInterpolation(const T& currentValue, double time);
    /// Whether further stages would return the same value, so that the caller may skip them.
    bool HasSettled() const { return hasSettled_; }
    /// Catches up on skipped stages, the last of which was at this time. Call it before the next sample, before samples
    /// are rewritten, and before the next stage if game code has changed the member.
    void Resume(const T& settledValue, double time);

    /// Returns the value of the frame that is being sent: the value at exactly this time, without delay and smoothing.
    BlendResult<T> TakeValueAt(double time);
    // The same for inspection. These change nothing.
    BlendResult<T> GetValueAt(double time) const;
    InterpolationResult<T> CalculateInterpolationPercentage(double time) const;

    void RemoveOutdatedSamples(double time);
    /// Drops the samples and their interval. Keeps delay, latency, IsStopped and the state of the smoothing.
    void Reset();

    const Sample<T>* GetLastSample() const { return buffer_.Last(); }  ///< null if there is none
    /// Whether the distance is that of a teleport. Always false for types without CanTeleport.
    bool IsBeyondTeleportDistance(const T& a, const T& b) const;

    const InterpolationSettings& Settings() const { return *settings_; }
    bool IsInterpolationNone() const { return settings_->IsInterpolationNone(); }
    double SampleRate() const { return sampleRate_ > 0 ? sampleRate_ : InterpolationSettings::DefaultSampleRate; }
    void SetSampleRate(double sampleRate) { sampleRate_ = sampleRate; }  ///< the interval changes at the next Reset
    SampleBuffer<T>& Buffer() { return buffer_; }
    const SampleBuffer<T>& Buffer() const { return buffer_; }
    Smoothing* GetSmoothing() { return IsSmoothed<T> ? &smoothing_ : nullptr; }

    double Time() const { return time_; }  ///< the network time that the last stage displayed
    double Delay() const { return delay_; }
    double TargetDelay() const;
    double NetworkLatency() const { return networkLatency_; }  ///< the age of the newest sample on arrival
    double MeasuredSampleInterval() const { return measuredSampleInterval_; }
    bool IsStopped() const { return isStopped_; }

private:
    static constexpr float DelaySmoothTime = 0.5f;
    static constexpr double SettledDelayTolerance = 0.0001;
    static constexpr double Never = -std::numeric_limits<double>::infinity();

    /// An InterpolationResult that refers to the samples instead of copying them.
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
    Segment FindSegment(double time, bool& isStopped) const;
    BlendResult<T> Blend(const Segment& segment) const;

    std::shared_ptr<const InterpolationSettings> settings_;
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
    bool hasDelay_ = false;  ///< false until the first stage after a reset, which applies the target delay at once
    bool isStopped_ = false;
    bool hasSettled_ = false;
    bool hasTeleported_ = false;  ///< whether a teleport was received since the last stage
};

}  // namespace tessary
