#pragma once

#include <cstdint>
#include <string>

#include "toolkit/bridge/interpolation_loop.h"

namespace tessary {

class ComponentChanges;
class TessarySync;

/// What one networked object does in the stages of a frame and with the updates of its entity. A part of its
/// TessarySync, which it lives as long as. The entities manager calls the stages only while the object is bound, the
/// bridge connected and the tag below clear.
class TessarySyncUpdater {
public:
    explicit TessarySyncUpdater(TessarySync& sync) : sync_(sync) {}

    bool TaggedForNetworkedDestruction = false;

    /// The object was bound or unbound: what was sent and received counts no longer.
    void Reset();
    /// What has arrived: removed components first, then changed ones, then the level of detail.
    void ApplyUpdate(const ComponentChanges& changes, uint32_t lod);
    void SyncAndSend(const StageTime& time);
    /// Brings the next holder of the authority up to date.
    void SendAllBeforeTransfer();

    // The work on synced members, of which objects have none yet.
    void InterpolateBindings(const StageTime& time);
    void InvokeCallbacks();
    void SampleBindings(const StageTime& time);
    void PerformInterpolationOnAllBindings() {}
    void ManuallySendAllChanges(bool /*sampleValuesBeforeSending*/) {}
    bool TryFlushPosition(bool /*sampleValueBeforeSending*/) { return false; }

private:
    void SendTag();
    void ProcessOrphanedBehavior();

    TessarySync& sync_;
    std::string lastSerializedTag_;
};

}  // namespace tessary
