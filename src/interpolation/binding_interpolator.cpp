/*
 * Turns samples of a value, which arrive at uneven times, into a smooth value for each stage.
 * Append stores the samples and estimates their interval and latency. From these
 * PerformInterpolation derives a delay, finds the samples around the delayed time, blends them
 * with the interpolator from the settings and smooths the result. Both sides share isStopped_: the
 * lookup sets it when the value comes to rest, and the next sample then begins a new movement.
 * Time should not decrease between stages; if it does, everything but the last value starts over.
 */
#include "interpolation/binding_interpolator.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "interpolation/interpolation_utils.h"

namespace tessary {
namespace {

constexpr double frameSeconds = 1 / InterpolationSettings::SimulationFramesPerSecond;

double TimeOfFrame(AbsoluteSimulationFrame frame) {
    return static_cast<double>(frame.Frame) / InterpolationSettings::SimulationFramesPerSecond;
}

// Widened first, because the difference can exceed int32_t: 2147483647 - (-1) is 2147483648.
bool LieApart(int32_t a, int32_t b, float distance) { return static_cast<float>(std::abs(int64_t{a} - b)) >= distance; }
bool LieApart(float a, float b, float distance) { return std::abs(a - b) >= distance; }
template <OneOf<Vector2, Vector3> T>
bool LieApart(const T& a, const T& b, float distance) {
    // Compares squares, which saves the root: an offset of (3, 4) gives 25 and reaches a distance
    // of 5.
    return glm::dot(a - b, a - b) >= distance * distance;
}
bool LieApart(const Quaternion& a, const Quaternion& b, float degrees) {
    // A quaternion and its negative describe the same rotation, so the sign is dropped.
    const float cosine = std::abs(glm::dot(a, b));
    // Rounding can lift the cosine above 1, where acos gives NaN, so values close to 1 count as an
    // angle of 0. That covers angles below about 0.16 degrees. A cosine of 0.7071 gives 2 * 45 =
    // 90 degrees.
    return (cosine > 0.999999f ? 0 : 2 * std::acos(cosine) * InterpolationUtils::DegreesPerRadian) >= degrees;
}

template <class T>
bool IsSameValue(const T& a, const T& b) {
    return a == b;
}
bool IsSameValue(Entity a, Entity b) { return a.Equals(b); }

}  // namespace

template <class T>
std::string InterpolationResult<T>::ToString() const {
    return Format(
        "1:{0} 2:{1} t:{2} delay:{3} targetDelay:{4} networkLatency{5} measuredSampleInterval:{6} isStopped:{7}",
        sample1.ToString(), sample2.ToString(), t, delay, targetDelay, networkLatency, measuredSampleInterval,
        isStopped);
}

template <class T>
BindingInterpolator<T>::BindingInterpolator(InterpolationSettings& settings, double sampleRate)
    : settings_(engine::KeepMemory(settings)), sampleRate_(sampleRate), measuredSampleInterval_(1 / SampleRate()) {
    // Checked once here, because the later steps use the interpolator without a check.
    if (!settings.interpolator)
        throw Exception(Format("Interpolator doesn't implement IInterpolator<T> for type: {0}", TypeName<T>()));
}

template <class T>
void BindingInterpolator<T>::AppendSample(const T& value, bool stopped, AbsoluteSimulationFrame sampleFrame,
                                          AbsoluteSimulationFrame localFrame) {
    const double localTime = TimeOfFrame(localFrame);
    const double age = localTime - TimeOfFrame(sampleFrame);
    if (!IsInterpolationNone() && (age > MaxSampleAge || age < -MaxSampleLead)) {
        // The sample loses its time but keeps its value, so it is still shown, though it no longer
        // affects the latency.
        sampleFrame = AbsoluteSimulationFrame::Invalid;
        // The local clock has stood still. Begin again, or the blend would run far past the newest sample.
        if (age < 0) stopped = isStopped_ = true;
    }
    Append(value, stopped, sampleFrame != AbsoluteSimulationFrame::Invalid, TimeOfFrame(sampleFrame), localTime);
}

template <class T>
void BindingInterpolator<T>::AppendSample(const T& value, bool stopped, bool isSampleTimeValid, double sampleTime,
                                          double localTime) {
    if (localTime < lastOwnSampleTime_) StartOver(localTime);
    // Must follow StartOver, which sets this member to Never.
    lastOwnSampleTime_ = localTime;
    Append(value, stopped, isSampleTimeValid, sampleTime, localTime);
}

template <class T>
void BindingInterpolator<T>::Append(const T& value, bool stopped, bool isSampleTimeValid, double sampleTime,
                                    double localTime) {
    hasSettled_ = false;
    if (IsInterpolationNone()) return buffer_.SetLast(value, stopped, sampleTime);

    if (buffer_.Last() && IsBeyondTeleportDistance(value, buffer_.Last()->Value)) {
        // Without the older samples, no blend can cross the gap. The flag lets the next stage skip
        // smoothing as well.
        Reset();
        hasTeleported_ = true;
    }
    if (Sample<T>* const last = buffer_.Last()) {
        // Example with an estimate of 0.05 s: a gap of 0.07 raises it to 0.07, a gap of 0.5 to no
        // more than 0.1, and a gap of 0.03 leaves it alone.
        if (isSampleTimeValid && sampleTime > last->Time) {
            // The sender has not stopped, so samples arrive less often than estimated. A single long gap may be an
            // outage.
            if (isStopped_ && !last->Stopped && last->Frame() != AbsoluteSimulationFrame::Invalid.Frame)
                measuredSampleInterval_ =
                    std::clamp(sampleTime - last->Time, measuredSampleInterval_, 2 * measuredSampleInterval_);
            // Comes after the new estimate and before isStopped_ is cleared, because it uses both.
            UpdateNetworkLatency(sampleTime, localTime);
        }
        if (isStopped_) {
            // The movement began one interval ago, not when the value stopped. The samples before the stop have been
            // shown, and blending from them again would pull the value back.
            buffer_.RemoveAllButLastSample();
            last->Stopped = true;
            // With a sample time of 10.0 and an interval of 0.05, the resting value is dated 9.95,
            // so the blend takes 0.05 s however long the rest was.
            last->Time = sampleTime - measuredSampleInterval_;
        } else if (buffer_.Count() == 1 && last->Frame() == AbsoluteSimulationFrame::Invalid.Frame) {
            buffer_.Reset();  // blending from a sample of unknown time would take as long as the room is old
        }
    }
    buffer_.PushFront(value, stopped, sampleTime);
    // If the buffer cannot measure an interval, the earlier estimate stays.
    measuredSampleInterval_ = buffer_.TryMeasureMaxSampleInterval().value_or(measuredSampleInterval_);
    isStopped_ = false;
}

template <class T>
void BindingInterpolator<T>::UpdateNetworkLatency(double remoteTime, double localTime) {
    // The two clocks may disagree, so a sample from the apparent future counts as having no
    // latency.
    networkLatency_ = std::max(localTime - remoteTime, 0.0);
    if (isStopped_) delay_ = std::max(delay_, TargetDelay());  // while the value rests, the jump in time is invisible
}

// Inlined, like the springs that it calls, because it runs for every moving member in every stage.
template <class T>
[[gnu::flatten]] BlendResult<T> BindingInterpolator<T>::PerformInterpolation(const T& currentValue, double time) {
    if (buffer_.Count() == 0) return currentValue;
    if (time < lastStageTime_) StartOver(time);
    // Must be read before Step, which moves lastStageTime_ to the new time.
    const bool hasTimePassed = time > lastStageTime_;

    BlendResult<T> target = TakeValueAt(Step(time));
    BlendResult<T> result = Smooth(currentValue, target, time);
    // Settled means that further stages would change nothing. Time must have passed, because a
    // repeated stage at the same time can return the same value even during a movement.
    hasSettled_ = isStopped_ && hasTimePassed && IsSameValue(result, currentValue) &&
                  std::abs(delay_ - TargetDelay()) <= SettledDelayTolerance;
    return result;
}

template <class T>
void BindingInterpolator<T>::Resume(const T& settledValue, double time) {
    // Runs one stage with the resting value, so that the time since the last stage is used up
    // here. Otherwise the next movement would begin with one huge time step.
    if (hasSettled_ && time != lastStageTime_) PerformInterpolation(settledValue, time);
    hasSettled_ = false;
}

template <class T>
void BindingInterpolator<T>::StartOver(double time) {
    // Keeps the last value, but dates it to the new time and marks it as stopped. Times from
    // before the jump cannot be compared with later ones, so the estimates derived from them go
    // too.
    buffer_.RemoveAllButLastSample();
    if (Sample<T>* const last = buffer_.Last()) {
        last->Stopped = true;
        last->Time = time;
    }
    smoothing_ = {};
    measuredSampleInterval_ = 1 / SampleRate();
    networkLatency_ = delay_ = delayVelocity_ = 0;
    lastStageTime_ = lastOwnSampleTime_ = Never;
    hasDelay_ = isStopped_ = false;
}

template <class T>
double BindingInterpolator<T>::Step(double newTime) {
    UpdateDelay(newTime);
    // At time 10 with a delay of 0.15, the value of 9.85 is shown. Samples are outdated relative
    // to that time, not to 10, so the removal comes last.
    time_ = newTime - delay_;
    RemoveOutdatedSamples(time_);
    return time_;
}

template <class T>
void BindingInterpolator<T>::UpdateDelay(double time) {
    constexpr double maxSpeed = 1;  // at a higher speed the displayed time would run backwards
    if (!hasDelay_) {
        // The first stage takes the target at once. Later ones approach it gradually, and a
        // repeated stage at the same time leaves the delay alone.
        delay_ = TargetDelay();
    } else if (time > lastStageTime_) {
        delay_ = InterpolationUtils::SmoothMixDouble(delay_, TargetDelay(), delayVelocity_, DelaySmoothTime, maxSpeed,
                                                     static_cast<float>(time - lastStageTime_));
    }
    hasDelay_ = true;
    lastStageTime_ = time;
}

template <class T>
double BindingInterpolator<T>::TargetDelay() const {
    const LatencySettings& latency = settings_->latencySettings;
    // For an interval of 0.05, 2 samples behind, a latency of 0.03 with factor 1 and nothing
    // additional, this is 0.1 + 0.03 = 0.13 s plus one frame.
    return measuredSampleInterval_ * settings_->interpolator->NumberOfSamplesToStayBehind() +
           networkLatency_ * latency.networkLatencyFactor + latency.additionalLatency + frameSeconds;
}

template <class T>
BlendResult<T> BindingInterpolator<T>::Smooth(const T& currentValue, const T& target, double time) {
    if constexpr (IsSmoothed<T>) {
        // A single sample is shown at once. So is a teleport, even if the next sample has arrived with it.
        const bool hasTeleported = std::exchange(hasTeleported_, false);
        // The exchange has already cleared the flag, so smoothing resumes with the following
        // stage.
        if (buffer_.Count() > 1 && !hasTeleported)
            return smoothing_.Smooth(settings_->smoothing, currentValue, target, time);
    }
    return target;
}

template <class T>
BlendResult<T> BindingInterpolator<T>::TakeValueAt(double time) {
    // Passes the member itself, so the lookup can record that the value has come to rest. The
    // const queries pass a copy and leave the state alone.
    return Blend(FindSegment(time, isStopped_));
}

template <class T>
BlendResult<T> BindingInterpolator<T>::GetValueAt(double time) const {
    bool isStopped = isStopped_;
    return Blend(FindSegment(time, isStopped));
}

template <class T>
BlendResult<T> BindingInterpolator<T>::Blend(const Segment& s) const {
    return settings_->interpolator->Interpolate(s.sample0.Value, s.sample1.Value, s.sample2.Value, s.sample3.Value,
                                                s.t);
}

template <class T>
InterpolationResult<T> BindingInterpolator<T>::CalculateInterpolationPercentage(double time) const {
    bool isStopped = isStopped_;
    const Segment s = FindSegment(time, isStopped);
    return {s.sample0,
            s.sample1,
            s.sample2,
            s.sample3,
            s.t,
            delay_,
            TargetDelay(),
            networkLatency_,
            measuredSampleInterval_,
            s.isStopped};
}

template <class T>
auto BindingInterpolator<T>::FindSegment(double time, bool& isStopped) const -> Segment {
    const auto [older, newer, index, isLast] = buffer_.GetAdjacentSamples(time);
    // Must return early: with an empty buffer, the neighbour lookup below would compute the index
    // Count() - 1 = -1.
    if (index < 0) {
        isStopped = true;
        return {older, older, older, older, -1, true};
    }

    float t = 0;
    bool isAtRest = isLast;
    // Equal times would divide by zero, so t stays 0 and the older sample is shown.
    if (newer.Time == older.Time) {
        isStopped = isAtRest;
    } else {
        // Between samples at 9.8 and 9.9, the time 9.85 gives 0.5. A time of 9.95 gives 1.5, which
        // runs past the newer sample.
        t = static_cast<float>((time - older.Time) / (newer.Time - older.Time));
        const bool hasArrived = newer.Stopped && t >= 1;
        // Past a sample that is not a stop, the value may run on for a limited stretch. Beyond
        // that it returns to the newer sample and counts as resting.
        const bool hasRunTooFar = !hasArrived && t > 1 + MaxOvershootAllowed;
        if (hasArrived || hasRunTooFar) t = 1;
        isAtRest = (hasArrived && isLast) || hasRunTooFar;
        // Only adds a stop. Once set, it holds until the next sample, even if a later lookup finds
        // movement.
        isStopped |= isAtRest;
    }
    // The outer neighbours are clamped to the ends of the buffer. With 3 samples and index 1 they
    // are samples 0 and min(3, 2) = 2.
    return {
        buffer_[std::max(index - 1, 0)], older, newer, buffer_[std::min(index + 2, buffer_.Count() - 1)], t, isAtRest};
}

template <class T>
void BindingInterpolator<T>::RemoveOutdatedSamples(double time) {
    buffer_.RemoveOutdatedSamples(time, settings_->interpolator->NumberOfSamplesToStayBehind());
}

template <class T>
void BindingInterpolator<T>::Reset() {
    // Unlike StartOver, this drops the last value too, but keeps the latency and the time of the
    // last stage, because the clock is still good.
    buffer_.Reset();
    measuredSampleInterval_ = 1 / SampleRate();
    time_ = delayVelocity_ = 0;
    hasDelay_ = hasSettled_ = false;
}

template <class T>
bool BindingInterpolator<T>::IsBeyondTeleportDistance(const T& a, const T& b) const {
    // A maxDistance of 0 or less turns teleporting off. For rotations the distance is in degrees.
    if constexpr (CanTeleport<T>) return settings_->maxDistance > 0 && LieApart(a, b, settings_->maxDistance);
    return false;
}

#define TESSARY_INSTANTIATE(T, Name)        \
    template struct InterpolationResult<T>; \
    template class BindingInterpolator<T>;
// The template bodies are in this source file, so other files can link only against the types in
// this list.
TESSARY_FOR_EACH_INTERPOLATED_TYPE(TESSARY_INSTANTIATE)
#undef TESSARY_INSTANTIATE

}  // namespace tessary
