#pragma once

#include <cstdint>
#include <string>

#include "bindings/synced_members.h"
#include "toolkit/bridge/interpolation_loop.h"
#include "toolkit/sync/parent_link.h"

namespace tessary {

class ClientCore;
class ComponentChanges;
class TessarySync;

/// Runs the frame stages for one networked object, and sends and applies the updates of its entity: members, parent,
/// tag and unique id. It is part of its TessarySync and has the same lifetime. The entities manager calls the stages
/// only while the object is bound, the bridge is connected and the tag below is clear.
class TessarySyncUpdater {
public:
    explicit TessarySyncUpdater(TessarySync& sync);

    bool TaggedForNetworkedDestruction = false;

    SyncedMembers& Members() { return members_; }
    ParentLink& Parent() { return parent_; }
    /// Bound, with state authority, and not in the middle of handing that over.
    bool CanSendUpdates() const;

    /// The object was bound or unbound: what was sent and received counts no longer.
    void Reset();
    /// The object goes on from what it has received, and sends none of that back.
    void OnStateGained();
    void OnStateLost();

    // The stages.

    /// What has arrived: removed components first, then changed ones, then the level of detail.
    void ApplyUpdate(const ComponentChanges& changes, uint32_t lod);
    void InterpolateBindings(const StageTime& time);
    void InvokeCallbacks();
    void SampleBindings(const StageTime& time);
    void SyncAndSend(const StageTime& time);

    // Outside the stages.

    void PerformInterpolationOnAllBindings();
    /// Brings the next holder of the authority up to date.
    void SendAllBeforeTransfer();
    void ManuallySendAllChanges(bool sampleValuesBeforeSending);
    /// Sends the position now, changed or not. False when it is not synced.
    bool TryFlushPosition(bool sampleValueBeforeSending);
    /// Position, rotation and scale mean something else from now on.
    void OnConnectedEntityChanged();

private:
    ClientCore& Client() const;
    StageTime Now() const;
    void ApplyComponentChanges(const ComponentChanges& changes);
    void ApplyComponentDestroy(uint32_t componentType);
    void ApplySingleUpdate(const ComponentRecord& record, const Vector3& floatingOriginDelta);
    bool ApplyInternalUpdate(const ComponentRecord& record);
    void SampleAllBindings(const StageTime& time);
    void SendComponentUpdates(const StageTime& time, bool force);
    void SendTag();
    void ProcessOrphanedBehavior();

    TessarySync& sync_;
    SyncedMembers members_;
    ParentLink parent_;
    RecordList* queuedUpdates_ = nullptr;  ///< the engine's one list
    std::string lastSerializedTag_;
    std::string lastSerializedTessaryUUID_;
    bool initialSampleDone_ = false;
    bool initialSyncDone_ = false;
};

}  // namespace tessary
