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

    /// Does nothing for a bridge that is in the list, not even when its removal is queued.
    void QueueAdd(const Bridge& bridge);
    void QueueRemove(const Bridge& bridge);
    void Clear() { bridges_.clear(); }  ///< what is queued stays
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

    /// Acts from the next frame on. Fails, and changes nothing, when the engine's loop lacks one of its usual steps.
    void Inject();
    void AddBridge(const BridgeList::Bridge& bridge) { bridges_.QueueAdd(bridge); }
    void RemoveBridge(const BridgeList::Bridge& bridge) { bridges_.QueueRemove(bridge); }

private:
    engine::Engine& engine_;
    BridgeList bridges_;
};

}  // namespace tessary
