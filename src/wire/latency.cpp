/*
 * Judges a connection by its recent latencies and by how fast it sends. AddLatency fills a bounded
 * window of samples, and Ping computes the average, the stability verdict and the newest sample
 * from it on every call. The send counter works in periods: Bump counts sends and, once more than
 * three seconds have passed, compares the rate with the expected one and starts again. The sample
 * window has no lock, whereas the counter guards its count and period start with one.
 */
#include "wire/latency.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace tessary {

// The window holds at least one sample, so AddLatency never erases from an empty vector. The
// stability minimum is capped at the window size, or it could never be reached: with MaxSamples 10
// and MinSamplesForStability 20, 10 samples are enough.
LatencyCollection::LatencyCollection(const PingSettings& settings)
    : size_(static_cast<size_t>(std::max(settings.MaxSamples, 1))),
      minSamplesForStability_(std::min(settings.MinSamplesForStability, std::max(settings.MaxSamples, 1))),
      maxStableDeviation_(settings.MaxStablePingDeviation) {}

void LatencyCollection::AddLatency(uint16_t milliseconds) {
    if (latencies_.size() == size_) latencies_.erase(latencies_.begin());
    latencies_.push_back(milliseconds);
}

static uint16_t Average(const std::vector<uint16_t>& samples) {
    const uint64_t sum = std::accumulate(samples.begin(), samples.end(), uint64_t{0});
    return samples.empty() ? 0 : static_cast<uint16_t>(sum / samples.size());
}

/// Returns the standard deviation in whole milliseconds.
static uint16_t Deviation(const std::vector<uint16_t>& samples, uint16_t average) {
    if (samples.empty()) return 0;
    uint64_t squares = 0;
    for (const int64_t sample : samples) squares += static_cast<uint64_t>((sample - average) * (sample - average));
    return static_cast<uint16_t>(
        std::sqrt(static_cast<double>(static_cast<float>(squares) / static_cast<float>(samples.size()))));
}

Ping LatencyCollection::Ping() const {
    const uint16_t average = Average(latencies_);
    const bool hasEnough = std::cmp_greater_equal(latencies_.size(), minSamplesForStability_);
    return {average, hasEnough && Deviation(latencies_, average) <= maxStableDeviation_,
            latencies_.empty() ? 0 : latencies_.back()};
}

void SendRateCounter::Bump(double expectedSendRate, TimeSpan now) {
    constexpr TimeSpan validationPeriod = std::chrono::seconds(3);
    constexpr double errorMargin = 1.05;

    std::unique_lock guard(lock_);
    const int32_t count = sendCount_++;
    // After a Reset the period starts at time zero. If now is already more than three seconds, the
    // next Bump only closes that period, with a count of 0.
    const TimeSpan elapsed = now - lastValidationTime_;
    if (elapsed <= validationPeriod) return;
    sendCount_ = 0;
    lastValidationTime_ = now;
    // The rest uses only local values, so other threads need not wait for the logging.
    guard.unlock();

    const double period = std::chrono::duration<double>(elapsed).count();
    const double currentRate = count / period;
    // With an expected rate of 60 the limit is 63, so 200 sends in 3.1 seconds, about 64.5 per
    // second, are logged.
    if (currentRate > expectedSendRate * errorMargin)
        logger_.Error(Error::KestinSendRateExceeded, {{"expectedRate", expectedSendRate},
                                                      {"currentRate", currentRate},
                                                      {"sendCount", count},
                                                      {"period", period}});
}

void SendRateCounter::Reset() {
    const std::lock_guard guard(lock_);
    sendCount_ = 0;
    lastValidationTime_ = {};
}

}  // namespace tessary
