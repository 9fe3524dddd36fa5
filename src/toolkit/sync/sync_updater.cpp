/*
 * Carries one entity's state between its object and the server. With state authority,
 * SampleBindings and SyncAndSend report the parent first, then the tag, then the unique id and the
 * members. On a remote copy, ApplyUpdate takes in the received records, InterpolateBindings
 * applies the parent before the members, and InvokeCallbacks reports what changed. Several steps
 * can run game code that ends the binding, so they watch its epoch and stop once it has ended. The
 * lastSerialized fields hold what the server already knows, which keeps received values from being
 * sent back.
 */
#include "toolkit/sync/sync_updater.h"

#include "core/client_core.h"
#include "engine/engine.h"
#include "schema/definition.h"
#include "schema/registry.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/impl.h"
#include "toolkit/input/tessary_input.h"
#include "toolkit/scenes/scene_manager.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {
namespace {

constexpr double minTimeBetweenAdoptionRequests = 0.5;

// A type of its own, so that Engine::Get can find the one list that the objects of an engine
// share.
struct QueuedUpdates : RecordList {
    explicit QueuedUpdates(engine::Engine&) {}
};

// Evaluated at compile time, so that the ids can serve as case labels in ApplyInternalUpdate.
consteval uint32_t TypeIdOf(std::string_view component) { return FindComponent(component).id; }

}  // namespace

TessarySyncUpdater::TessarySyncUpdater(TessarySync& sync) : sync_(sync), members_(sync.bindings, sync), parent_(sync) {}

// Needs a bridge, because the pointer is dereferenced without a check. Now and CanSendUpdates
// therefore test for it first.
ClientCore& TessarySyncUpdater::Client() const { return *sync_.TessaryBridge()->Client(); }

StageTime TessarySyncUpdater::Now() const {
    if (!sync_.TessaryBridge()) return {};
    const NetworkTime& clock = Client().NetworkTime();
    return {clock.TimeAsDouble(), clock.ClientSimulationFrame()};
}

bool TessarySyncUpdater::CanSendUpdates() const {
    return sync_.EntityState() && sync_.TessaryBridge() && Client().CanSendUpdates(sync_.EntityID());
}

void TessarySyncUpdater::Reset() {
    queuedUpdates_ = sync_.EntityState() ? &sync_.GetEngine().Get<QueuedUpdates>() : nullptr;
    // With this empty, a tag that the object already has differs from it, so the first SendTag
    // sends it.
    lastSerializedTag_.clear();
    lastSerializedTessaryUUID_ =
        sync_.EntityState() ? sync_.EntityState()->TessaryUUID : "";  // the entity was created with it
    // Until these are set again, SyncAndSend takes a sample if none exists and forces a complete
    // first send.
    initialSampleDone_ = initialSyncDone_ = false;
    scenesBeforeTransfer_ = 0;
    members_.Restart();
    parent_.Reset();
}

void TessarySyncUpdater::OnStateGained() {
    // Applying the parent can end the binding, and the remaining steps would then work on an
    // object without this entity.
    const Epoch::Watch binding(sync_.binding_);
    parent_.Apply();  // because the newest position is relative to the newest parent
    if (binding.HasEnded()) return;
    parent_.OnStateGained();
    members_.ResetLastSentData();
    sync_.ResetInterpolation(true);
}

void TessarySyncUpdater::OnStateLost() {
    sync_.ResetInterpolation(false);
    members_.KeepSentReferences();
    parent_.OnStateLost();
}

// Receiving.

void TessarySyncUpdater::ApplyUpdate(const ComponentChanges& changes, uint32_t lod) {
    const Epoch::Watch binding(sync_.binding_);
    ApplyComponentChanges(changes);
    if (binding.HasEnded() || !sync_.UsesLODsAtRuntime()) return;
    try {
        sync_.SetObservedLodLevel(static_cast<int32_t>(lod));
    } catch (...) {
        sync_.LogException("OnLODChanged", *CurrentException());
    }
}

void TessarySyncUpdater::ApplyComponentChanges(const ComponentChanges& changes) {
    if (changes.Count() == 0) return;
    // Authority may arrive before the object, or before the last changes of the former owner.
    const bool isOwn = sync_.HasStateAuthority();
    // For an owner, the received values replace the current ones. Interpolation is reset before
    // they are applied, and OnStateGained runs after the last record, so that this peer continues
    // from them.
    if (isOwn) sync_.ResetInterpolation(false);
    const Epoch::Watch binding(sync_.binding_);
    for (const uint32_t componentType : changes.Destroys()) ApplyComponentDestroy(componentType);
    for (const ComponentRecord& record : changes.Updates()) {
        // Caught for each record, so that one failing record does not keep the others from being
        // applied.
        try {
            ApplySingleUpdate(record, changes.FloatingOriginDelta);
        } catch (...) {
            sync_.LogException("ApplyComponentUpdates", *CurrentException());
        }
        // Stands after the catch, so that it also stops the loop if the record that threw has
        // ended the binding.
        if (binding.HasEnded()) return;
    }
    initialSampleDone_ = true;
    if (isOwn) OnStateGained();
}

void TessarySyncUpdater::ApplyComponentDestroy(uint32_t componentType) {
    if (componentType == TypeIdOf("ConnectedEntity")) return parent_.Receive(nullptr);
    if (componentType == TypeIdOf("Tag")) {
        // Both are cleared together. Otherwise, SendTag would see a difference and report the
        // removal again if this peer gained authority.
        sync_.tessaryTag = lastSerializedTag_ = "";
        return;
    }
    sync_.GetLogger().Warning(
        Warning::ToolkitSyncUpdateDestroyNotSupported,
        Format("Destroy component is not supported: {0} ComponentType: {1}", sync_.Name(), componentType));
}

void TessarySyncUpdater::ApplySingleUpdate(const ComponentRecord& record, const Vector3& floatingOriginDelta) {
    if (ApplyInternalUpdate(record)) return;
    // The link comes first in an update, and a position under a parent entity does not depend on the origin.
    const Vector3 delta = parent_.LinkedEntity().IsValid() ? Vector3(0) : floatingOriginDelta;
    if (members_.Receive(record, Now().frame, delta)) return;
    if (record.GetComponentType() == TypeIdOf("WorldPosition")) return;  // every entity has one, synced or not
    sync_.GetLogger().Warning(
        Warning::ToolkitSyncUpdateMissingComponent,
        Format("We can't find any binding for component '{0}' when receiving a component update.", record.Type().name));
}

bool TessarySyncUpdater::ApplyInternalUpdate(const ComponentRecord& record) {
    switch (record.GetComponentType()) {
        case TypeIdOf("ConnectedEntity"):
            parent_.Receive(&record);
            return true;
        case TypeIdOf("UniqueID"):
            // An empty mask means that the record carries no value, so the present one is kept.
            if (record.FieldsMask)
                sync_.EntityState()->TessaryUUID = lastSerializedTessaryUUID_ = Definition::ExtractTessaryUUID(record);
            return true;
        case TypeIdOf("Tag"):
            if (record.FieldsMask) sync_.tessaryTag = lastSerializedTag_ = Definition::ExtractTessaryTag(record);
            return true;
        case TypeIdOf("Scene"):
            // ApplyComponentChanges catches and logs this, then goes on with the next record.
            throw Exception("Scene updates should be filtered out by the replication server.");
        // These need no action here. Returning true keeps them from the search for a binding and
        // from the warning that follows it.
        case TypeIdOf("ArchetypeComponent"):
        case TypeIdOf("Connection"):
        case TypeIdOf("Persistence"):
        case TypeIdOf("ConnectionScene"):
        case TypeIdOf("Global"):
        case TypeIdOf("PreserveChildren"):
        case TypeIdOf("GlobalQuery"):
        case TypeIdOf("TagQuery"):
        case TypeIdOf("WorldPositionQuery"):
            return true;
        default:
            return false;
    }
}

void TessarySyncUpdater::InterpolateBindings(const StageTime& time) {
    if (sync_.HasStateAuthority()) return;
    // Must precede the interpolation, because a change of parent converts the samples of position
    // and rotation to the new space.
    parent_.Apply();
    if (!sync_.HasStateAuthority()) members_.Interpolate(time.seconds);  // game code may have run
}

void TessarySyncUpdater::PerformInterpolationOnAllBindings() { InterpolateBindings(Now()); }

void TessarySyncUpdater::InvokeCallbacks() {
    if (sync_.HasStateAuthority()) return;
    members_.InvokeCallbacks();
    // Taking the flag clears it, so several changes of parent since the last call cause one
    // notification, with the latest parent.
    if (parent_.TakeDidChangeParent())
        sync_.Notify(sync_.OnConnectedEntityChanged, "OnConnectedEntityChanged", parent_.ConnectedEntity());
}

// Sending.

void TessarySyncUpdater::SampleBindings(const StageTime& time) {
    if (!sync_.HasStateAuthority()) return;
    parent_.SendConnectedEntity();
    SampleAllBindings(time);
}

void TessarySyncUpdater::SampleAllBindings(const StageTime& time) {
    if (!sync_.EntityState() || !sync_.HasStateAuthority()) return;
    initialSampleDone_ = true;
    members_.Sample(time.seconds);
}

void TessarySyncUpdater::OnConnectedEntityChanged() {
    for (const PlacementPart part : {PlacementPart::Position, PlacementPart::Rotation, PlacementPart::Scale})
        members_.MarkAsReadyToSend(part);
    SampleAllBindings(Now());
}

void TessarySyncUpdater::SyncAndSend(const StageTime& time) {
    const Epoch::Watch binding(sync_.binding_);
    if (sync_.HasStateAuthority()) {
        // If the parent has changed since the Sample stage, it must be sent before the position.
        parent_.SendConnectedEntity();
        if (binding.HasEnded()) return;
        SendTag();
        // True for an object that was bound after the Sample stage of this frame.
        if (!initialSampleDone_) SampleAllBindings(time);
        SendComponentUpdates(time, !initialSyncDone_);
    } else {
        parent_.ValidateConnectedEntity();
    }
    // Input authority is independent of state authority, so this applies to owners and remote
    // copies alike.
    if (!binding.HasEnded() && sync_.HasInput() && sync_.HasInputAuthority()) sync_.Input()->SendInputState();
    // If the object was bound anew, Reset has cleared initialSyncDone_. Setting it below would
    // skip the forced first send of the new entity.
    if (binding.HasEnded()) return;
    ProcessOrphanedBehavior();
    if (!std::exchange(initialSyncDone_, true)) members_.EndInitialSync();
}

void TessarySyncUpdater::SendComponentUpdates(const StageTime& time, bool force) {
    if (!sync_.EntityState()) return;
    const bool hasNewId = sync_.EntityState()->TessaryUUID != lastSerializedTessaryUUID_;
    // If sending is not possible now, a new id is not lost: lastSerializedTessaryUUID_ stays
    // unchanged, so the next call finds the difference again.
    if (!(force || hasNewId || members_.IsAnyDue(time.seconds)) || !CanSendUpdates()) return;
    // The fixed step samples before it moves the object, so the samples belong to the previous frame.
    const bool isBehind = sync_.InterpolationLocationConfig() == InterpolationLoop::FixedUpdate;
    // With FixedUpdate, isBehind counts as 1, so samples sent in frame 100 are labelled 99.
    // Otherwise they keep 100.
    const AbsoluteSimulationFrame frame = time.frame.Frame - isBehind;

    // A getter may make another object send, which uses the same list, or disconnect, which clears the pointer to it.
    RecordList& shared = *queuedUpdates_;
    RecordList updates = std::exchange(shared, {});
    // The list still holds the records of the previous send, perhaps those of another object.
    updates.Clear();
    if (hasNewId) {
        lastSerializedTessaryUUID_ = sync_.EntityState()->TessaryUUID;
        updates.Add(FindComponent("UniqueID")) = Definition::GenerateTessaryUUIDData(lastSerializedTessaryUUID_, frame);
    }
    members_.GetComponentUpdates(updates, time.seconds, frame, force);
    if (!updates.Records().empty()) Client().UpdateComponents(sync_.EntityID(), updates.Records());
    // Returns the list for the next send. It replaces any list that a nested send has left here.
    shared = std::move(updates);
}

void TessarySyncUpdater::SendAllBeforeTransfer() {
    if (!CanSendUpdates()) return;
    parent_.SendConnectedEntity();
    sync_.ResetInterpolation(false);  // so that the current values are sent, not those from the start of the frame
    SendTag();
    // After a change of scene, the server assumes that the object is lost until it receives a change of the entity.
    const uint32_t scenes = sync_.TessaryBridge()->SceneManager()->ReportedScenes;
    // If 2 scenes were reported at the last transfer and 3 are now, the position is sent even if
    // the object has not moved. With an equal count, it is not marked.
    if (std::exchange(scenesBeforeTransfer_, scenes) != scenes) members_.MarkAsReadyToSend(PlacementPart::Position);
    ManuallySendAllChanges(true);
}

void TessarySyncUpdater::ManuallySendAllChanges(bool sampleValuesBeforeSending) {
    const StageTime time = Now();
    if (sampleValuesBeforeSending) SampleAllBindings(time);
    // Forced, so members are sent without waiting until they are due.
    SendComponentUpdates(time, true);
}

void TessarySyncUpdater::SendTag() {
    // A tag that cannot be sent yet stays different from the last sent one, so a later call tries
    // again.
    if (sync_.tessaryTag == lastSerializedTag_ || !CanSendUpdates()) return;
    lastSerializedTag_ = sync_.tessaryTag;
    // An empty tag is sent as the removal of the component, which ApplyComponentDestroy turns back
    // into an empty tag on the other peers.
    if (lastSerializedTag_.empty()) return Impl::RemoveTag(Client(), sync_.EntityID());
    Impl::UpdateTag(Client(), sync_.EntityID(), lastSerializedTag_, Now().frame);
}

void TessarySyncUpdater::ProcessOrphanedBehavior() {
    if (sync_.orphanedBehavior == OrphanedBehavior::AutoAdopt) AdoptOrphan();
}

void TessarySyncUpdater::AdoptOrphan() {
    if (!sync_.IsOrphaned() || !sync_.TessaryBridge()) return;
    const double waited = sync_.GetEngine().clock.UnscaledTime() - sync_.EntityState()->LastTimeRequestedOrphanAdoption;
    // SyncAndSend may come here every frame, so the wait limits the requests: 0.3 seconds after
    // the last one nothing happens, after 0.6 the orphan is requested again.
    if (waited > minTimeBetweenAdoptionRequests) sync_.Adopt();
}

}  // namespace tessary
