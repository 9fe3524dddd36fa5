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
    /// Whether the object is bound, and this peer has state authority and is not transferring it.
    bool CanSendUpdates() const;

    /// Forgets all sent and received data. Called after the object was bound or unbound.
    void Reset();
    /// Continues from the received state without sending it back.
    void OnStateGained();
    void OnStateLost();

    // The stages.

    /// Applies a received update: removed components first, then changed ones, then the level of detail.
    void ApplyUpdate(const ComponentChanges& changes, uint32_t lod);
    void InterpolateBindings(const StageTime& time);
    void InvokeCallbacks();
    void SampleBindings(const StageTime& time);
    void SyncAndSend(const StageTime& time);

    // Outside the stages.

    void PerformInterpolationOnAllBindings();
    /// Sends the current state, so that the next owner continues from it.
    void SendAllBeforeTransfer();
    void ManuallySendAllChanges(bool sampleValuesBeforeSending);
    /// Requests an orphan, at most every half second. Does nothing for other objects.
    void AdoptOrphan();
    /// Marks position, rotation and scale to be sent again, because they are now relative to another parent.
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
    RecordList* queuedUpdates_ = nullptr;  ///< shared by all objects of the engine
    std::string lastSerializedTag_;
    std::string lastSerializedTessaryUUID_;
    uint32_t scenesBeforeTransfer_ = 0;  ///< how many scenes the bridge had reported at the last transfer
    bool initialSampleDone_ = false;
    bool initialSyncDone_ = false;
};

}  // namespace tessary
