/*
 * Keeps the timed samples of one member in a ring of slots that grows when it is full, and
 * measures the gaps between them. PushFront overwrites the newest sample or opens a slot after it,
 * and both paths end in SetLast. Samples are addressed by age through operator[], so of the
 * functions here only GrowBuffer arranges the slots themselves.
 */
#include "interpolation/sample_buffer.h"

#include <algorithm>

#include "foundation/log/log.h"
#include "foundation/net/simulation_frame.h"
#include "foundation/numbers.h"
#include "interpolation/interpolation_settings.h"

namespace tessary {
namespace {

void WarnOfEmptyBuffer() { Log::GetLogger("SampleBuffer").Warning(Warning::InterpolationSampleBufferJitter); }

template <class T>
std::string SampleValueText(const T& value) {
    return ToText(value);
}
std::string SampleValueText(const std::vector<uint8_t>& octets) { return Format("[{0}]", Join(octets, ", ")); }

}  // namespace

template <class T>
int64_t Sample<T>::Frame() const {
    return SaturateCast<int64_t>(Time * InterpolationSettings::SimulationFramesPerSecond);
}

template <class T>
std::string Sample<T>::ToString() const {
    return Format("Value: {0}, Stopped: {1} Time: {2}", SampleValueText(Value), Stopped, Time);
}

template <class T>
SampleBuffer<T>::SampleBuffer() : data_(new Sample<T>[InitialCapacity]) {}

template <class T>
void SampleBuffer<T>::PushFront(const T& value, bool stopped, double time) {
    // Keeps pushed times strictly increasing: with the newest at 2.0, a push at 1.9 changes that
    // sample but leaves its time at 2.0.
    if (const Sample<T>* last = Last(); last && time <= last->Time) return SetLast(value, stopped, last->Time);
    const auto outgrown = count_ == capacity_ ? GrowBuffer() : nullptr;  // kept, because the value may be in it
    ++count_;
    SetLast(value, stopped, time);
}

template <class T>
void SampleBuffer<T>::SetLast(const T& value, bool stopped, double time) {
    count_ = std::max(count_, 1);
    Sample<T>& last = *Last();
    last.Value = value;
    last.Stopped = stopped;
    last.Time = time;
}

template <class T>
std::optional<Sample<T>> SampleBuffer<T>::PopBack() {
    if (count_ == 0) return std::nullopt;
    Sample<T> oldest = std::move((*this)[0]);
    DropOldest();
    return oldest;
}

template <class T>
std::optional<double> SampleBuffer<T>::TryMeasureMaxSampleInterval() const {
    constexpr int64_t invalid = AbsoluteSimulationFrame::Invalid.Frame;
    int64_t maxGap = 0;
    const int first = std::max(count_ - SampleCountForMeasuringInterval, 0);
    // Looks at up to four gaps between the five newest samples: with 8 samples, i runs from 6 down
    // to 3. It ends at an older sample that is stopped, so a rest does not count as an interval.
    for (int i = count_ - 2; i >= first && !(*this)[i].Stopped; --i) {
        const int64_t older = (*this)[i].Frame(), newer = (*this)[i + 1].Frame();
        if (older != invalid && newer != invalid) maxGap = std::max(maxGap, SaturateSubtract(newer, older));
    }
    if (maxGap == 0) return std::nullopt;
    return maxGap / InterpolationSettings::SimulationFramesPerSecond;
}

template <class T>
std::unique_ptr<Sample<T>[]> SampleBuffer<T>::GrowBuffer() {
    std::unique_ptr<Sample<T>[]> grown(new Sample<T>[capacity_ + InitialCapacity]);
    // Must read before capacity_ and tail_ change: with 20 slots and tail_ 5, index 17 lies in
    // slot 2, but a capacity of 40 would give slot 22, past the end.
    for (int i = 0; i < count_; ++i) grown[i] = (*this)[i];
    capacity_ += InitialCapacity;
    tail_ = 0;
    return std::exchange(data_, std::move(grown));
}

template <class T>
auto SampleBuffer<T>::ReportEmpty() -> AdjecentSamplesResult {
    // Static, because the result still refers to it after the function has returned.
    static const Sample<T> none;
    WarnOfEmptyBuffer();
    return {none, none, -1, true};
}

#define TESSARY_INSTANTIATE(T, Name) \
    template struct Sample<T>;       \
    template class SampleBuffer<T>;
TESSARY_FOR_EACH_INTERPOLATED_TYPE(TESSARY_INSTANTIATE)
#undef TESSARY_INSTANTIATE

}  // namespace tessary
