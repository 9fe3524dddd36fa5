#include "toolkit/sync/sync_updater.h"

#include "core/client_core.h"
#include "engine/engine.h"
#include "schema/definition.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/impl.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {
namespace {

constexpr double minTimeBetweenAdoptionRequests = 0.5;

}  // namespace

void TessarySyncUpdater::Reset() { lastSerializedTag_.clear(); }

void TessarySyncUpdater::ApplyUpdate(const ComponentChanges& changes, uint32_t) {
    static const uint32_t tagType = Definition::FindComponentType("Tag")->id;
    if (!changes.Contains(tagType)) return;
    const ComponentRecord* const tag = changes.Find(tagType);
    sync_.tessaryTag = lastSerializedTag_ = tag ? Definition::ExtractTessaryTag(*tag) : "";
}

void TessarySyncUpdater::InterpolateBindings(const StageTime&) {}
void TessarySyncUpdater::InvokeCallbacks() {}
void TessarySyncUpdater::SampleBindings(const StageTime&) {}

void TessarySyncUpdater::SyncAndSend(const StageTime&) {
    if (sync_.HasStateAuthority()) SendTag();
    ProcessOrphanedBehavior();
}

void TessarySyncUpdater::SendAllBeforeTransfer() {
    SendTag();
    ManuallySendAllChanges(true);
}

void TessarySyncUpdater::SendTag() {
    if (sync_.tessaryTag == lastSerializedTag_) return;
    lastSerializedTag_ = sync_.tessaryTag;
    ClientCore& client = *sync_.TessaryBridge()->Client();
    if (lastSerializedTag_.empty()) return Impl::RemoveTag(client, sync_.EntityID());
    Impl::UpdateTag(client, sync_.EntityID(), lastSerializedTag_, client.NetworkTime().ClientSimulationFrame());
}

void TessarySyncUpdater::ProcessOrphanedBehavior() {
    if (!sync_.IsOrphaned() || sync_.orphanedBehavior != OrphanedBehavior::AutoAdopt) return;
    const double waited = sync_.GetEngine().clock.UnscaledTime() - sync_.EntityState()->LastTimeRequestedOrphanAdoption;
    if (waited > minTimeBetweenAdoptionRequests) sync_.Adopt();
}

}  // namespace tessary
