#include "toolkit/sync/prefab_sync_group.h"

#include "engine/describe.h"
#include "foundation/random.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/entities/entities_manager.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_sync.h"
#include "wire/streams/octet_streams.h"

namespace tessary {
namespace {

/// "01-2A-FF-00"
std::string IdOfChild(Octets ids, size_t index) {
    return InOctetStream(ids.subspan(index * PrefabSyncGroup::IdByteLen, PrefabSyncGroup::IdByteLen)).ToString();
}

}  // namespace

const engine::ClassInfo& PrefabSyncGroup::Class() {
    static const engine::ClassInfo info =
        engine::Describe<PrefabSyncGroup, Component>("Tessary.Toolkit.PrefabSyncGroup")
            .ExecutionOrder(-955)
            .OnePerObject()
            .Requires<TessarySync>()
            .Field<&PrefabSyncGroup::ids>("ids")
            .Mark(SyncAttribute{})
            .Mark(OnValueSyncedAttribute{"OnReceivedIds"})
            .Method<&PrefabSyncGroup::OnReceivedIds>("OnReceivedIds", "oldIds", "newIds");
    return info;
}

void PrefabSyncGroup::OnWake() {
    sync_ = GetObject().Get<TessarySync>();
    Listen(sync_->onBeforeNetworkedInstantiation, [this](const auto&) { OnRootBound(); });
}

void PrefabSyncGroup::OnEnabled() {
    childTessarySyncs_ = GetObject().GetAll<TessarySync>(engine::Where::Children, engine::Inactive::Include);
    std::erase(childTessarySyncs_, sync_);
    wasBound_ = sync_ && sync_->IsSynchronizedWithNetwork();
    MakeIds();
}

/// A new entity of the root gets a new copy on the other peers. With the old ids, the children of the old copy, which
/// is still there, would take the entities that are meant for those of the new one.
void PrefabSyncGroup::OnRootBound() {
    const NetworkEntityState* const state = sync_ ? sync_->EntityState().get() : nullptr;
    if (std::exchange(wasBound_, true) && IsEnabled() && state && !state->NetworkInstantiated) MakeIds();
}

void PrefabSyncGroup::MakeIds() {
    ids.resize(childTessarySyncs_.size() * IdByteLen);
    SystemRandom random;
    for (uint8_t& octet : ids) octet = static_cast<uint8_t>(random.NextDouble() * 256);
    for (size_t i = 0; i < childTessarySyncs_.size(); ++i) {
        const engine::Ref<TessarySync> child = childTessarySyncs_[i];
        if (!child) continue;
        child->unsyncedNetworkEntityPriority = UnsyncedNetworkEntityPriority::UniqueId;
        child->uniquenessType = UniquenessType::NoDuplicates;
        child->SetManualUniqueId(IdOfChild(ids, i));
        child->SetEnabled(false);
    }
    StartEnabling();
}

void PrefabSyncGroup::OnReceivedIds(const std::vector<uint8_t>&, const std::vector<uint8_t>& newIds) {
    const size_t count = newIds.size() / IdByteLen;
    if (count > childTessarySyncs_.size())
        return (sync_ ? sync_->GetLogger().With<PrefabSyncGroup>() : Log::GetLogger<PrefabSyncGroup>())
            .Error(Error::ToolkitPrefabSyncGroupIDs, {{"got", count}, {"expected", childTessarySyncs_.size()}});
    for (size_t i = 0; i < count && i < childTessarySyncs_.size(); ++i) {
        const engine::Ref<TessarySync> child = childTessarySyncs_[i];
        const std::string id = IdOfChild(newIds, i);
        if (!child || child->ManualUniqueId() == id) continue;
        child->SetManualUniqueId(id);
        if (!child->IsEnabled()) continue;
        // The holder has enabled its group again, and its children have new entities.
        child->Updater().TaggedForNetworkedDestruction = true;
        child->SetEnabled(false);
        StartEnabling();
    }
}

bool PrefabSyncGroup::HasChild(const TessarySync& sync) const {
    return std::ranges::find(childTessarySyncs_, &sync, &engine::Ref<TessarySync>::OrNull) != childTessarySyncs_.end();
}

void PrefabSyncGroup::StartEnabling() {
    routine_.Stop();
    if (IsAlive() && GetObject().IsActive()) routine_ = StartRoutine(EnableChildren());
}

engine::Routine PrefabSyncGroup::EnableChildren() {
    for (bool someWait = true; someWait;) {
        co_await engine::NextFrame();
        someWait = false;
        for (size_t i = 0; sync_ && i < childTessarySyncs_.size(); ++i) {
            const engine::Ref<TessarySync> child = childTessarySyncs_[i];
            if (!child || child->IsEnabled()) continue;
            if (MayEnable(*child)) {
                child->SetEnabled(true);
            } else {
                someWait = true;
            }
        }
    }
}

bool PrefabSyncGroup::MayEnable(const TessarySync& child) const {
    if (sync_->HasStateAuthority()) return true;
    const auto& bridge = sync_->TessaryBridge();
    return bridge && bridge->EntitiesManager()->IsWaitingForUniqueId(child.ManualUniqueId());
}

bool TessarySync::IsChildFromSyncGroup() const {
    for (auto above = GetTransform().Parent(); above; above = above->Parent())
        if (const auto group = above->GetObject().Get<PrefabSyncGroup>(); group && group->HasChild(*this)) return true;
    return false;
}

}  // namespace tessary
