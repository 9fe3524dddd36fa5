#pragma once

#include <cmath>

#include "bindings/lod_data.h"

namespace tessary {

/// Limits how many times a second a member is checked for changes, on a fixed schedule. Missed samples are skipped.
class SampleGate {
public:
    explicit SampleGate(double rate = 0) : interval_(1 / (rate > 0 ? rate : BindingArchetypeData::DefaultSampleRate)) {}

    bool IsReadyToSample(double time) {
        const double passed = time - lastSampledTime_;
        if (!(passed >= interval_)) return false;
        lastSampledTime_ = time - (passed < 2 * interval_ ? passed - interval_ : std::fmod(passed, interval_));
        return true;
    }
    void ClearSampleTime() { lastSampledTime_ = 0; }
    /// Returns when the next sample is due, apart from rounding errors.
    double NextTime() const { return lastSampledTime_ + interval_; }

private:
    double interval_;
    double lastSampledTime_ = 0;
};

}  // namespace tessary
