/*
 * Turns elapsed time into numbered client frames and fixed ticks, and keeps the frame count close
 * to the server's. Step moves the time scale towards its target, adds the time to two accumulators
 * and takes whole intervals out of them. SetServerSimulationFrame feeds the other side: the first
 * report or a large gap makes the clock jump, and a smaller gap only changes the target that later
 * steps follow. Handlers run in the middle of both methods and may disconnect or release the
 * owner, so state is updated before they are called.
 */
#include "core/network_time.h"

#include <algorithm>
#include <cmath>

#include "foundation/numbers.h"

namespace tessary {
namespace {

constexpr double frameSeconds = 1.0 / 60;
constexpr double frameMilliseconds = 1000.0 / 60;
constexpr double tolerance = 1e-6;
constexpr int64_t resyncThreshold = 256;
constexpr int64_t holdBand = 3;

// The smoothing works in double precision with constants of single precision; peers tuned their pace to these values.
constexpr double smoothingTime = 0.33f;
constexpr double smoothingSpeedLimit = 2;

// Moves a value like a critically damped spring, where decay approximates exp(-x). The velocity
// carries over between calls, so the caller must keep it. A delta of 0 leaves the velocity as it
// is.
double SmoothDamp(double from, double to, double& velocity, double delta) {
    const double omega = 2 / smoothingTime;
    const double x = omega * delta;
    const double decay = 1 / (1 + x + double{0.48f} * x * x + double{0.235f} * x * x * x);
    const double limit = smoothingTime * smoothingSpeedLimit;
    const double change = std::clamp(from - to, -limit, limit);
    const double step = (velocity + omega * change) * delta;
    velocity = decay * (velocity - omega * step);
    return to + decay * (change + step);
}

/// Subtracts one interval. If only a rounding error remains, sets the time to 0.
void Consume(double& accumulated, double interval) {
    // The loops in Step accept a time that is short by up to the tolerance, so this difference can
    // be slightly negative.
    accumulated -= interval;
    if (accumulated < tolerance) accumulated = 0;
}

}  // namespace

void NetworkTime::Step(double currentTime) {
    const auto self = weak_from_this().lock();  // because handlers may release the client that owns this object
    double delta = currentTime - previousTime_;
    if (MaximumDeltaTime > 0) delta = std::min(delta, MaximumDeltaTime);
    // This also happens while paused, so paused time is not made up later. Time cut off by
    // MaximumDeltaTime is lost in the same way.
    previousTime_ = currentTime;
    if (Pause) return;
    // The negated comparison also catches NaN, which would otherwise stay in the accumulators.
    if (!(delta > tolerance)) delta = 0;

    UpdateTimeScale(delta);
    if (MultiClientMode) delta *= double{NetworkTimeScale()};
    accumulatedTime_ += delta;
    accumulatedSyncTime_ += delta;

    // For example, 0.05 seconds on an empty accumulator gives three frames.
    while (accumulatedTime_ + tolerance >= frameSeconds) {
        Consume(accumulatedTime_, frameSeconds);
        ++clientFrame_;
    }
    // FixedTimeStep is read again on each pass because a handler may change it; setting it to 0
    // ends the loop.
    while (FixedTimeStep > 0 && FixedTimeStep <= accumulatedSyncTime_ + tolerance) {
        ++clientFixedFrame_;
        Consume(accumulatedSyncTime_, FixedTimeStep);
        RaiseGuarded(OnFixedNetworkUpdate, "OnFixedNetworkUpdate");
        RaiseGuarded(OnLateFixedNetworkUpdate, "OnLateFixedNetworkUpdate");
    }
}

void NetworkTime::UpdateTimeScale(double delta) {
    timeScale_ = SmoothTimeScaleChange ? SmoothDamp(NetworkTimeScale(), targetTimeScale_, timeScaleVelocity_, delta)
                                       : targetTimeScale_;
}

void NetworkTime::SetServerSimulationFrame(AbsoluteSimulationFrame frame, const Ping& ping) {
    serverFrame_ = frame;
    const int64_t gap = SaturateSubtract(clientFrame_.Frame, frame.Frame);
    // With the client at 1000 and the server at 700, the gap is 300 and the clock jumps to 700. A
    // gap of exactly 256 only changes the speed.
    if (!isTimeSynced_ || gap > resyncThreshold || gap < -resyncThreshold) {
        Reset(frame, false);
        const Epoch::Watch watch(epoch_);
        RaiseGuarded(OnTimeReset, "OnTimeReset");
        if (watch.HasEnded()) return;  // a handler has ended the connection
    }
    // Reset has cleared the flag, so a jump also sets a new connection frame and restarts the
    // session time.
    if (!isTimeSynced_) {
        connectionFrame_ = frame;
        isTimeSynced_ = true;
    }
    targetTimeScale_ = ComputeTargetTimeScale(ping);
    OnServerSimulationFrameReceived.Raise(serverFrame_, clientFrame_);
}

double NetworkTime::ComputeTargetTimeScale(const Ping& ping) const {
    int64_t serverNow = serverFrame_.Frame;
    if (AccountForPing) {
        if (!ping.IsStable) return 1;
        serverNow = SaturateAdd(serverNow, SaturateCast<int64_t>(ping.LatestLatencyMs / frameMilliseconds));
    }
    const int64_t ahead = SaturateSubtract(clientFrame_.Frame, serverNow);
    if (ahead >= -holdBand && ahead <= holdBand) return 1;
    // A client 10 frames ahead gets 0.9, and one that lags by 60 gets 1.5 instead of 1.6.
    return std::clamp((100 - static_cast<double>(ahead)) / 100, 0.5, 1.5);
}

void NetworkTime::Reset(AbsoluteSimulationFrame newClientAndServerFrame, bool notify) {
    isTimeSynced_ = false;
    clientFrame_ = serverFrame_ = newClientAndServerFrame;
    const double seconds = static_cast<double>(newClientAndServerFrame.Frame) * frameSeconds;
    // Frame 600 is 10 seconds, which is fixed frame 20 with a step of 0.5. The accumulators keep
    // their remainders.
    clientFixedFrame_ = FixedTimeStep > 0 ? SaturateCast<int64_t>(seconds / FixedTimeStep) : 0;
    if (notify) RaiseGuarded(OnTimeReset, "OnTimeReset");
}

void NetworkTime::HandleDisconnected() {
    // The epoch ends first, so that a SetServerSimulationFrame that is still raising OnTimeReset
    // returns without syncing again.
    epoch_.End();
    Reset(0, false);
}

double NetworkTime::TimeAsDouble() const {
    return accumulatedTime_ + static_cast<double>(clientFrame_.Frame) * frameSeconds;
}

double NetworkTime::SessionTimeAsDouble() const {
    if (!isTimeSynced_) return 0;
    const int64_t frames = SaturateSubtract(clientFrame_.Frame, connectionFrame_.Frame);
    return accumulatedTime_ + static_cast<double>(frames) * frameSeconds;
}

void NetworkTime::RaiseGuarded(const Event<>& event, std::string_view name) {
    event.RaiseGuarded([&](const Exception& exception) {
        logger_.Error(Error::CoreNetworkTimeExceptionInHandler, {{"caller", name}, {"exception", exception}});
    });
}

}  // namespace tessary
