#pragma once

#include <vector>

#include "engine/object.h"

namespace tessary {

class TessaryBridge;

/// The bridges that the frame stages update, in the order in which they were added. Additions and removals take effect
/// at the next Resolve, so both are safe during iteration.
class BridgeList {
public:
    using Bridge = engine::Ref<TessaryBridge>;

    /// Does nothing if the bridge is in the list, even if its removal is queued.
    void QueueAdd(const Bridge& bridge);
    void QueueRemove(const Bridge& bridge);
    void Clear() { bridges_.clear(); }  ///< keeps queued additions and removals
    const std::vector<Bridge>& Resolve();

private:
    std::vector<Bridge> bridges_, toAdd_, toRemove_;
};

/// Adds the stages of all bridges to the engine's frame. Get it with engine.Get<TessaryLoop>().
///
///     each fixed step   Receive, Interpolate, the components, physics and routines, Sample
///     update            Receive, Interpolate, the components and routines, Sample
///     late update       Interpolate, the components, Sample, Send
class TessaryLoop {
public:
    explicit TessaryLoop(engine::Engine& engine) : engine_(engine) {}

    /// Adds the stages from the next frame on. Throws, and changes nothing, if the engine's loop lacks a usual step.
    void Inject();
    void AddBridge(const BridgeList::Bridge& bridge) { bridges_.QueueAdd(bridge); }
    void RemoveBridge(const BridgeList::Bridge& bridge) { bridges_.QueueRemove(bridge); }

private:
    engine::Engine& engine_;
    BridgeList bridges_;
};

}  // namespace tessary
