#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

#include "foundation/numbers.h"
#include "foundation/text.h"

namespace tessary {

/// These settings decide when the measured latency counts as stable.
struct PingSettings {
    int32_t MinSamplesForStability = 3;
    int32_t MaxStablePingDeviation = 17;  ///< milliseconds
    int32_t MaxSamples = 10;
};

/// The settings of one connection. Set them before connecting: the connection copies them and then only reads them.
class ConnectionSettings {
public:
    static constexpr uint16_t DEFAULT_MTU = 1280;

    bool UseDebugStreams = false;  ///< whether each value on the wire is preceded by a tag with its type
    PingSettings Ping;
    uint16_t Mtu = DEFAULT_MTU;

    float DisconnectTimeoutMilliseconds() const { return disconnectTimeoutMs_; }
    void SetDisconnectTimeoutMilliseconds(float value) { disconnectTimeoutMs_ = std::max(value, 0.0f); }

    TimeSpan DisconnectTimeout() const {
        return TimeSpan(SaturateCast<int64_t>(double{disconnectTimeoutMs_} * 10'000));
    }
    /// Sets the timeout. With a negative one, the connection times out at once.
    void SetDisconnectTimeout(TimeSpan value) { disconnectTimeoutMs_ = static_cast<float>(value.count() / 10'000.0); }

private:
    float disconnectTimeoutMs_ = 5000;
};

/// The latency that a connection reports.
struct Ping {
    int32_t AverageLatencyMs = 0;  ///< one way
    bool IsStable = false;
    int32_t LatestLatencyMs = 0;  ///< one way

    int32_t AverageRoundTripMs() const { return SaturateAdd(AverageLatencyMs, AverageLatencyMs); }
    explicit operator int32_t() const { return AverageRoundTripMs(); }
    std::string ToString() const {
        return Format("AverageRoundTripMs: {0}, IsStable: {1}", AverageRoundTripMs(), IsStable);
    }
};

}  // namespace tessary
