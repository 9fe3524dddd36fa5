#pragma once

#include <cstdint>
#include <memory>

#include "foundation/epoch.h"
#include "foundation/event.h"
#include "foundation/log/log.h"
#include "foundation/net/connection_settings.h"
#include "foundation/net/simulation_frame.h"

namespace tessary {

/// The client's clock of simulation frames, 60 per second. It follows the server's frame: its time scale slows a client
/// that is ahead and speeds up one that lags, and it jumps if the gap is too large. It also runs the fixed network
/// ticks. The owner of the frame loop steps it. Main thread only.
class NetworkTime : public std::enable_shared_from_this<NetworkTime> {
public:
    explicit NetworkTime(const Logger& logger) : logger_(logger.With<NetworkTime>()) {}

    Event<> OnTimeReset;
    Event<> OnFixedNetworkUpdate;
    Event<> OnLateFixedNetworkUpdate;
    /// Raised after each received server frame, with the server's frame and the client's.
    Event<AbsoluteSimulationFrame, AbsoluteSimulationFrame> OnServerSimulationFrameReceived;

    double FixedTimeStep = 0;           ///< length of a fixed tick in seconds; 0 disables fixed ticks
    double MaximumDeltaTime = 0;        ///< longest step in seconds; 0 for no limit
    bool MultiClientMode = false;       ///< whether to scale the steps here, because the engine's time is not scaled
    bool AccountForPing = false;        ///< whether to compare with the frame that the server has reached by now
    bool SmoothTimeScaleChange = true;  ///< whether to move towards the target time scale instead of jumping to it
    bool Pause = false;

    /// Advances the clock to a time in seconds, which must never decrease.
    void Step(double currentTime);
    /// Sets the frame that the server had when it sent a packet.
    void SetServerSimulationFrame(AbsoluteSimulationFrame frame, const Ping& ping);
    void Reset(AbsoluteSimulationFrame newClientAndServerFrame, bool notify);
    /// Resets the clock because the connection has ended. If a handler of OnTimeReset disconnects, the clock stays
    /// unsynced.
    void HandleDisconnected();

    double TimeAsDouble() const;         ///< seconds of network time
    double SessionTimeAsDouble() const;  ///< seconds since the clock was synced; 0 while it is not
    float SessionTime() const { return static_cast<float>(SessionTimeAsDouble()); }
    double NetworkTimeScaleAsDouble() const { return timeScale_; }
    float NetworkTimeScale() const { return static_cast<float>(timeScale_); }
    double TargetTimeScale() const { return targetTimeScale_; }
    bool IsTimeSynced() const { return isTimeSynced_; }
    AbsoluteSimulationFrame ClientSimulationFrame() const { return clientFrame_; }
    AbsoluteSimulationFrame ClientFixedSimulationFrame() const { return clientFixedFrame_; }
    AbsoluteSimulationFrame ServerSimulationFrame() const { return serverFrame_; }
    /// The server's frame at which the clock last became synced.
    AbsoluteSimulationFrame ConnectionSimulationFrame() const { return connectionFrame_; }

private:
    void UpdateTimeScale(double delta);
    double ComputeTargetTimeScale(const Ping& ping) const;
    void RaiseGuarded(const Event<>& event, std::string_view name);

    Logger logger_;
    double timeScale_ = 1;
    double targetTimeScale_ = 1;
    double timeScaleVelocity_ = 0;
    double accumulatedTime_ = 0;      // less than one client frame
    double accumulatedSyncTime_ = 0;  // less than one fixed tick
    double previousTime_ = 0;
    bool isTimeSynced_ = false;
    Epoch epoch_;  // ends with each connection
    AbsoluteSimulationFrame clientFrame_, clientFixedFrame_, serverFrame_, connectionFrame_;
};

}  // namespace tessary
