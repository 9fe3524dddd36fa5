/*
 * Runs the work of the bridges as extra steps of the engine's frame loop. A table says which stage
 * goes where, Inject turns its rows into steps, and each step runs its stage on the bridges that
 * BridgeList has resolved. Bridges added or removed meanwhile wait in queues until the next step
 * starts. A failure is logged with the failing bridge's logger and does not leave the step.
 */
#include "toolkit/bridge/frame_stages.h"

#include <algorithm>

#include "core/payload/payload_writer.h"
#include "engine/engine.h"
#include "toolkit/bridge/tessary_bridge.h"

namespace tessary {
namespace {

/// A step of the frame that is run for each bridge.
struct Stage {
    std::string_view marker;  ///< the name of its steps in the frame loop
    Error failure;
    void (*run)(TessaryBridge& bridge, InterpolationLoop loop);
};

constexpr Stage receiveStage{"TessaryReceiver", Error::ToolkitPlayerLoopReceiveException,
                             [](TessaryBridge& bridge, InterpolationLoop) { bridge.ReceiveFromNetwork(); }};
// Both calls share one guarded run, so a failure in Interpolate skips this bridge's callbacks,
// too.
constexpr Stage interpolateStage{"TessaryInterpolation", Error::ToolKitPlayerLoopInterpolationException,
                                 [](TessaryBridge& bridge, InterpolationLoop loop) {
                                     bridge.Interpolate(loop);
                                     bridge.InvokeCallbacks(loop);
                                 }};
constexpr Stage sampleStage{"TessarySampler", Error::ToolkitPlayerLoopSamplerException,
                            [](TessaryBridge& bridge, InterpolationLoop loop) { bridge.Sample(loop); }};
constexpr Stage sendStage{"TessarySender", Error::ToolkitPlayerLoopSendException,
                          [](TessaryBridge& bridge, InterpolationLoop) { bridge.SyncAndSend(); }};

struct StagePlace {
    const Stage& stage;
    InterpolationLoop loop;
    enum Side { Before, After } side;
    std::string_view step;
};

// Inject works through the rows from top to bottom, so their order matters. Receive and
// Interpolate both go directly before the same step, which puts the later row closer to it:
// Receive, Interpolate, ComponentUpdate. The Send row is last because it is placed after the
// Sample step of the late update, which must exist by then.
constexpr StagePlace stagePlaces[] = {
    {receiveStage, InterpolationLoop::Update, StagePlace::Before, engine::FrameSteps::ComponentUpdate},
    {receiveStage, InterpolationLoop::FixedUpdate, StagePlace::Before, engine::FrameSteps::ComponentFixedUpdate},
    {interpolateStage, InterpolationLoop::Update, StagePlace::Before, engine::FrameSteps::ComponentUpdate},
    {interpolateStage, InterpolationLoop::FixedUpdate, StagePlace::Before, engine::FrameSteps::ComponentFixedUpdate},
    {interpolateStage, InterpolationLoop::LateUpdate, StagePlace::Before, engine::FrameSteps::ComponentLateUpdate},
    {sampleStage, InterpolationLoop::Update, StagePlace::After, engine::FrameSteps::DelayedTasks},
    {sampleStage, InterpolationLoop::FixedUpdate, StagePlace::After, engine::FrameSteps::DelayedFixedWork},
    {sampleStage, InterpolationLoop::LateUpdate, StagePlace::After, engine::FrameSteps::ComponentLateUpdate},
    {sendStage, InterpolationLoop::LateUpdate, StagePlace::After, sampleStage.marker},
};

std::string_view SubLoopOf(InterpolationLoop loop) {
    if (loop == InterpolationLoop::Update) return engine::FrameSteps::Update;
    return loop == InterpolationLoop::FixedUpdate ? engine::FrameSteps::FixedUpdate : engine::FrameSteps::PreLateUpdate;
}

void InsertStage(engine::FrameLoop& frame, const StagePlace& place, std::function<void()> run) {
    const std::string_view name = SubLoopOf(place.loop);
    const auto subLoop = engine::FindStep(frame, name);
    if (subLoop == frame.end() || engine::FindStep(subLoop->steps, place.step) == subLoop->steps.end())
        throw ArgumentException(Format("PlayerLoop does not contain {0}", name));
    engine::FrameLoop& steps = subLoop->steps;
    // A marker that is already there is kept, so a loop that got its stages earlier does not run
    // them twice.
    if (engine::FindStep(steps, place.stage.marker) != steps.end()) return;
    const auto step = engine::FindStep(steps, place.step);
    steps.insert(place.side == StagePlace::After ? step + 1 : step, {place.stage.marker, std::move(run)});
}

/// Runs a stage for all bridges. If it fails for one, the remaining bridges are skipped until the next run.
void RunStage(const StagePlace& place, BridgeList& bridges) {
    for (const BridgeList::Bridge& listed : bridges.Resolve()) {
        if (!listed) continue;
        TessaryBridge& bridge = *listed;
        try {
            place.stage.run(bridge, place.loop);
        } catch (const SerializerException& exception) {
            // This exception names the entity, so the log can include the name of its object, or
            // an empty one if no object is bound.
            const auto object = bridge.EntityIdToGameObject(exception.EntityId);
            return bridge.Logger().Error(Error::ToolkitPlayerLoopSendSerializerException,
                                         exception.ToStringEx(object ? object->Name() : ""));
        } catch (...) {
            return bridge.Logger().Error(place.stage.failure, CurrentException()->ToString());
        }
    }
}

}  // namespace

void BridgeList::QueueAdd(const Bridge& bridge) {
    if (std::ranges::count(bridges_, bridge)) return;
    toAdd_.push_back(bridge);
    // Each accepted request cancels the opposite one, so no bridge waits in both queues.
    std::erase(toRemove_, bridge);
}

void BridgeList::QueueRemove(const Bridge& bridge) {
    toRemove_.push_back(bridge);
    std::erase(toAdd_, bridge);
}

// Applies removals before additions. A bridge that was queued twice is still listed once.
const std::vector<BridgeList::Bridge>& BridgeList::Resolve() {
    for (const Bridge& bridge : toRemove_) std::erase(bridges_, bridge);
    for (const Bridge& bridge : toAdd_)
        if (!std::ranges::count(bridges_, bridge)) bridges_.push_back(bridge);
    toRemove_.clear();
    toAdd_.clear();
    return bridges_;
}

void TessaryLoop::Inject() {
    bridges_.Clear();
    // The stages go into a copy that is installed last. If a row finds no place and throws, the
    // engine keeps its present loop.
    engine::FrameLoop frame = engine_.GetFrameLoop();
    if (frame.empty()) frame = engine_.DefaultFrameLoop();
    // Each step keeps a reference to its row, which lives as long as the program, and to this
    // object, which must outlive the installed loop.
    for (const StagePlace& place : stagePlaces)
        InsertStage(frame, place, [this, &place] { RunStage(place, bridges_); });
    engine_.SetFrameLoop(std::move(frame));
}

}  // namespace tessary
