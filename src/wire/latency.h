#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "foundation/log/log.h"
#include "foundation/net/connection_settings.h"

namespace tessary {

/// The newest latency samples of a connection, which makes an empty collection for every handshake.
class LatencyCollection {
public:
    explicit LatencyCollection(const PingSettings& settings);

    void AddLatency(uint16_t milliseconds);  ///< one way
    tessary::Ping Ping() const;

private:
    size_t size_;
    int32_t minSamplesForStability_;
    int32_t maxStableDeviation_;
    std::vector<uint16_t> latencies_;  // the oldest first
};

/// Compares the rate of sends with an expected one and logs when it is exceeded. Any thread.
class SendRateCounter {
public:
    explicit SendRateCounter(const Logger& logger) : logger_(logger.With<SendRateCounter>()) {}

    void Bump(double expectedSendRate, TimeSpan now);  ///< sends per second
    void Reset();

private:
    Logger logger_;
    std::mutex lock_;
    int32_t sendCount_ = 0;
    TimeSpan lastValidationTime_{};
};

}  // namespace tessary
