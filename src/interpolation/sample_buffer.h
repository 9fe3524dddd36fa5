#pragma once

#include <iterator>
#include <memory>
#include <optional>
#include <string>

#include "interpolation/value_traits.h"

namespace tessary {

/// A member's value at one moment.
template <class T>
struct Sample {
    T Value{};
    bool Stopped = false;  ///< the value ceased to change here
    double Time = 0;       ///< seconds of network time

    int64_t Frame() const;  ///< cut off, not rounded
    std::string ToString() const;
};

/// A growing ring buffer of the recent samples of one member, oldest first. A BindingInterpolator owns it. Slots are
/// reused together with the memory of their strings. A reference to a sample is valid until the buffer next changes.
template <class T>
class SampleBuffer {
public:
    static constexpr int InitialCapacity = 20;  ///< also the step by which it grows
    static constexpr int SampleCountForMeasuringInterval = 5;

    struct AdjecentSamplesResult {
        const Sample<T>& Sample1;  ///< the last one up to the time, but not the newest of several
        const Sample<T>& Sample2;  ///< the next one; Sample1 again when that is alone or lies after the time
        int Sample1Index;          ///< -1 for an empty buffer
        bool IsLastSample;         ///< Sample2 is the newest
    };

    /// A place in the walk from oldest to newest. It sees changes that are made on the way.
    struct Iterator {
        SampleBuffer* buffer;
        int index;

        Sample<T>& operator*() const { return (*buffer)[index]; }
        void operator++() { ++index; }
        bool operator==(std::default_sentinel_t) const { return index >= buffer->Count(); }
    };

    SampleBuffer();

    int Count() const { return count_; }
    int Capacity() const { return capacity_; }
    Sample<T>& operator[](int index) { return data_[Slot(index)]; }
    const Sample<T>& operator[](int index) const { return data_[Slot(index)]; }
    /// The newest sample; null when there is none.
    Sample<T>* Last() { return count_ > 0 ? &(*this)[count_ - 1] : nullptr; }
    const Sample<T>* Last() const { return count_ > 0 ? &(*this)[count_ - 1] : nullptr; }
    Iterator begin() { return {this, 0}; }
    std::default_sentinel_t end() { return {}; }

    /// Adds the newest sample. One that is no later than the newest gives that its value and flag instead.
    void PushFront(const T& value, bool stopped, double time);
    /// Overwrites the newest sample, time and all, or adds the first.
    void SetLast(const T& value, bool stopped, double time);
    std::optional<Sample<T>> PopBack();
    /// Drops what a blend at this time or later does not need.
    void RemoveOutdatedSamples(double time, int numberOfSamplesToStayBehind) {
        const int n = numberOfSamplesToStayBehind;
        while (count_ > n + 1 && (n == 0 || (*this)[n].Time <= time)) DropOldest();
    }
    void RemoveAllButLastSample() { RemoveOutdatedSamples(0, 0); }
    void Reset() { count_ = tail_ = 0; }

    /// The pair to blend at this time. An empty buffer warns, and gives samples of default values.
    AdjecentSamplesResult GetAdjacentSamples(double time) const {
        if (count_ == 0) return ReportEmpty();
        const Sample<T>& oldest = (*this)[0];
        if (count_ == 1 || time < oldest.Time) return {oldest, oldest, 0, count_ == 1};
        // One by one: there are few, and SetLast may have broken their order.
        int i = 0;
        while (i < count_ - 2 && !(time < (*this)[i + 1].Time)) ++i;
        return {(*this)[i], (*this)[i + 1], i, i == count_ - 2};
    }
    /// The longest gap between the newest samples since the last rest, in seconds; none when there is no gap.
    std::optional<double> TryMeasureMaxSampleInterval() const;

private:
    int Slot(int index) const { return tail_ + index < capacity_ ? tail_ + index : tail_ + index - capacity_; }
    void DropOldest() {
        tail_ = Slot(1);
        --count_;
    }
    std::unique_ptr<Sample<T>[]> GrowBuffer();  ///< returns the old storage
    static AdjecentSamplesResult ReportEmpty();

    std::unique_ptr<Sample<T>[]> data_;
    int capacity_ = InitialCapacity;
    int tail_ = 0;  ///< the slot of the oldest sample
    int count_ = 0;
};

}  // namespace tessary
