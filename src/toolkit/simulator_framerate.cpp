/*
 * Holds a simulator process at a fixed frame rate. Init adds the limiter to a hidden object that
 * is kept across scene loads. The limiter sets the rate when it wakes and then checks it once a
 * frame, so a change by other code lasts only until the next check.
 */
#include "toolkit/simulator_framerate.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "foundation/platform.h"
#include "foundation/settings/simulator.h"

namespace tessary {
namespace {

constexpr int32_t targetFrameRate = 30;

}  // namespace

const engine::ClassInfo& SimulatorFramerateLimiter::Class() {
    static const engine::ClassInfo info =
        engine::Describe<SimulatorFramerateLimiter, engine::Component>("Tessary.SimulatorFramerateLimiter");
    return info;
}

void SimulatorFramerateLimiter::OnWake() {
    logger_.Info(Format("Forcing simulator target frame rate to {0}", targetFrameRate));
    Platform::Current().targetFrameRate = targetFrameRate;
}

engine::Routine SimulatorFramerateLimiter::ForceEveryFrame() {
    for (;;) {
        // Waits first, since OnWake has already set the rate by the time the loop starts.
        co_await engine::NextFrame();
        ForceTargetFrameRate();
    }
}

void SimulatorFramerateLimiter::ForceTargetFrameRate() {
    int32_t& frameRate = Platform::Current().targetFrameRate;
    if (frameRate == targetFrameRate) return;
    // The flag limits the warning to the first change; later ones are corrected without a message.
    if (!std::exchange(hasWarned_, true))
        logger_.Warning(Warning::SimulatorFrameRateChanged,
                        Format("Detected target frame rate {0}.\nSimulators target frame rate is forced to {1} every "
                               "frame.",
                               frameRate, targetFrameRate));
    frameRate = targetFrameRate;
}

void SimulatorFramerate::Init(engine::Engine& engine) {
    if (!SimulatorUtility::IsSimulator()) return;
    engine::SceneObject& object = engine.Create("SimulatorFramerate");
    object.hideFlags = engine::SceneObject::HiddenInHierarchy;
    engine.scenes.KeepAcrossLoads(object);
    object.Add<SimulatorFramerateLimiter>();
}

}  // namespace tessary
