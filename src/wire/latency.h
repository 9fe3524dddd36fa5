#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "foundation/log/log.h"
#include "foundation/net/connection_settings.h"

namespace tessary {

/// Keeps the most recent latency samples of a connection. The connection starts an empty collection for every
/// handshake.
class LatencyCollection {
public:
    explicit LatencyCollection(const PingSettings& settings);

    void AddLatency(uint16_t milliseconds);  ///< the latency in one direction
    tessary::Ping Ping() const;

private:
    size_t size_;
    int32_t minSamplesForStability_;
    int32_t maxStableDeviation_;
    std::vector<uint16_t> latencies_;  // the oldest first
};

/// Measures the send rate, and logs an error if it exceeds the expected rate. Any thread may call it.
class SendRateCounter {
public:
    explicit SendRateCounter(const Logger& logger) : logger_(logger.With<SendRateCounter>()) {}

    void Bump(double expectedSendRate, TimeSpan now);  ///< counts one send; the rate is per second
    void Reset();

private:
    Logger logger_;
    std::mutex lock_;
    int32_t sendCount_ = 0;
    TimeSpan lastValidationTime_{};
};

}  // namespace tessary
