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
    bool Stopped = false;  ///< the value stopped changing at this sample
    double Time = 0;       ///< seconds of network time

    int64_t Frame() const;  ///< the frame of Time, truncated
    std::string ToString() const;
};

/// A growing ring buffer of the recent samples of one member, oldest first. A BindingInterpolator owns it. Slots are
/// reused together with the memory of their strings. A reference to a sample is valid until the buffer next changes.
template <class T>
class SampleBuffer {
public:
    static constexpr int InitialCapacity = 20;  ///< also the number of slots by which the buffer grows
    static constexpr int SampleCountForMeasuringInterval = 5;

    struct AdjecentSamplesResult {
        const Sample<T>& Sample1;  ///< the last sample up to the time, but not the newest of several
        const Sample<T>&
            Sample2;        ///< the next sample; the same as Sample1 if that is the only one or is after the time
        int Sample1Index;   ///< -1 for an empty buffer
        bool IsLastSample;  ///< whether Sample2 is the newest
    };

    /// An iterator from the oldest to the newest sample. It sees changes made during the iteration.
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
    /// Returns the newest sample, or null if there is none.
    Sample<T>* Last() { return count_ > 0 ? &(*this)[count_ - 1] : nullptr; }
    const Sample<T>* Last() const { return count_ > 0 ? &(*this)[count_ - 1] : nullptr; }
    Iterator begin() { return {this, 0}; }
    std::default_sentinel_t end() { return {}; }

    /// Adds a sample. If it is not later than the newest one, only replaces the value and the flag of that one.
    void PushFront(const T& value, bool stopped, double time);
    /// Overwrites the newest sample, including its time, or adds the first.
    void SetLast(const T& value, bool stopped, double time);
    std::optional<Sample<T>> PopBack();
    /// Drops the samples that a blend at this time or later does not need.
    void RemoveOutdatedSamples(double time, int numberOfSamplesToStayBehind) {
        const int n = numberOfSamplesToStayBehind;
        while (count_ > n + 1 && (n == 0 || (*this)[n].Time <= time)) DropOldest();
    }
    void RemoveAllButLastSample() { RemoveOutdatedSamples(0, 0); }
    void Reset() { count_ = tail_ = 0; }

    /// Returns the samples to blend at this time. Logs a warning and returns default values if the buffer is empty.
    AdjecentSamplesResult GetAdjacentSamples(double time) const {
        if (count_ == 0) return ReportEmpty();
        const Sample<T>& oldest = (*this)[0];
        if (count_ == 1 || time < oldest.Time) return {oldest, oldest, 0, count_ == 1};
        // A linear search, because there are few samples and SetLast may have changed their order.
        int i = 0;
        while (i < count_ - 2 && !(time < (*this)[i + 1].Time)) ++i;
        return {(*this)[i], (*this)[i + 1], i, i == count_ - 2};
    }
    /// Returns the longest interval between the newest samples since the value last rested, in seconds, or none if
    /// there is none.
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
