#include "toolkit/sync/prefab_sync_group.h"

#include "engine/describe.h"
#include "foundation/random.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/entities/entities_manager.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/instantiation_scope.h"
#include "wire/streams/octet_streams.h"

namespace tessary {
namespace {

/// Returns an id such as "01-2A-FF-00".
std::string IdOfChild(Octets ids, size_t index) {
    return InOctetStream(ids.subspan(index * PrefabSyncGroup::IdByteLen, PrefabSyncGroup::IdByteLen)).ToString();
}

/// Whether the child still exists and is still below its group.
bool IsHere(const engine::Ref<TessarySync>& child) { return child && child->IsChildFromSyncGroup(); }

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
    Listen(sync_->onNetworkedInstantiation, [this](const auto&) { OnRootBound(); });
}

void PrefabSyncGroup::OnEnabled() {
    if (!childTessarySyncs_) {
        childTessarySyncs_ = GetObject().GetAll<TessarySync>(engine::Where::Children, engine::Inactive::Include);
        std::erase(*childTessarySyncs_, sync_);
        for (const engine::Ref<TessarySync>& child : *childTessarySyncs_) {
            child->group_ = *this;
            child->unsyncedNetworkEntityPriority = UnsyncedNetworkEntityPriority::UniqueId;
            child->uniquenessType = UniquenessType::NoDuplicates;
        }
    }
    MakeIds();
}

/// Clears the ids of the children, because another object may become the next copy of the same group, and its children
/// need these ids.
void PrefabSyncGroup::OnDisabled() {
    if (GetObject().IsActive()) return;
    for (const engine::Ref<TessarySync>& child : *childTessarySyncs_)
        if (GivesIdTo(child)) child->SetManualUniqueId({});
}

/// Generates new ids if the root has a new entity, because the other peers create a new copy for it. With the old ids,
/// the children of the old copy, which still exists, would take the entities that are meant for those of the new one.
/// Besides, a child may have been elsewhere, and missed its id, when the group was enabled without a connection.
///
/// If a unique group becomes the copy of another peer's, it gives up its own children at once. Otherwise, game code
/// could still move one of them out of the group, which would then lack that child.
void PrefabSyncGroup::OnRootBound() {
    const NetworkEntityState* const state = sync_ ? sync_->EntityState().get() : nullptr;
    if (!IsActive() || !state) return;
    if (state->NetworkInstantiated) return AdoptIds();
    MakeIds();
}

void PrefabSyncGroup::MakeIds() {
    ids.resize(childTessarySyncs_->size() * IdByteLen);
    SystemRandom random;
    for (uint8_t& octet : ids) octet = static_cast<uint8_t>(random.NextDouble() * 256);
    AdoptIds();
    StartEnabling(true);
}

void PrefabSyncGroup::OnReceivedIds(const std::vector<uint8_t>&, const std::vector<uint8_t>& newIds) {
    const size_t count = newIds.size() / IdByteLen, expected = childTessarySyncs_ ? childTessarySyncs_->size() : 0;
    if (count > expected)
        return (sync_ ? sync_->GetLogger().With<PrefabSyncGroup>() : Log::GetLogger<PrefabSyncGroup>())
            .Error(Error::ToolkitPrefabSyncGroupIDs, {{"got", count}, {"expected", expected}});
    if (count > 0) AdoptIds();
}

/// Gives the children their ids. A child whose id changes belongs to another entity, so it is switched off first.
void PrefabSyncGroup::AdoptIds() {
    if (ids.size() / IdByteLen > childTessarySyncs_->size()) return;  // OnReceivedIds has logged that
    for (size_t i = 0; i < ids.size() / IdByteLen; ++i) {
        const engine::Ref<TessarySync> child = (*childTessarySyncs_)[i];
        const std::string id = IdOfChild(ids, i);
        if (!GivesIdTo(child) || child->ManualUniqueId() == id) continue;
        if (child->IsEnabled()) SwitchOff(*child);
        child->SetManualUniqueId(id);
    }
}

/// Whether the child gets its id from this group. The parts of a group within this one get theirs from that one.
bool PrefabSyncGroup::GivesIdTo(const engine::Ref<TessarySync>& child) const {
    return IsHere(child) && &*child->group_ == this;
}

void PrefabSyncGroup::SwitchOff(TessarySync& child) {
    child.Updater().TaggedForNetworkedDestruction = true;
    child.SetEnabled(false);
    child.SetManualUniqueId({});
    if (routine_.IsDone()) StartEnabling(false);
}

bool PrefabSyncGroup::IsReusable(const engine::SceneObject& object) {
    const engine::Ref<PrefabSyncGroup> group = object.Get<PrefabSyncGroup>();
    return !group || group->IsComplete();
}

bool PrefabSyncGroup::IsComplete() const {
    return !childTessarySyncs_ || std::ranges::all_of(*childTessarySyncs_, [](const engine::Ref<TessarySync>& child) {
        return IsHere(child) && child->GetObject().IsActiveSelf() && !child->GetObject().IsDoomed();
    });
}

void PrefabSyncGroup::StartEnabling(bool hasNewIds) {
    routine_.Stop();
    if (IsAlive() && GetObject().IsActive()) routine_ = StartRoutine(EnableChildren(hasNewIds));
}

bool PrefabSyncGroup::IsFromNetwork() const {
    const auto& state = sync_->EntityState();
    return state && state->NetworkInstantiated && !state->IsMyClientConnection();
}

/// Enables each child as soon as its entity has arrived. Only the peer that generated the ids creates the entities, and
/// only once.
engine::Routine PrefabSyncGroup::EnableChildren(bool hasNewIds) {
    for (bool someWait = true; someWait; hasNewIds = false) {
        co_await engine::NextFrame();
        if (!sync_ || sync_->Updater().TaggedForNetworkedDestruction || GetObject().IsDoomed()) continue;
        // OnReceivedIds is not enough, because it is not called while this peer owns the root.
        AdoptIds();
        const bool makesEntities = hasNewIds && !IsFromNetwork();
        someWait = false;
        for (size_t i = 0; sync_ && i < childTessarySyncs_->size(); ++i) {
            const engine::Ref<TessarySync> child = (*childTessarySyncs_)[i];
            const engine::Ref<TessaryBridge> bridge = sync_->TessaryBridge();
            if (!IsHere(child) || child->IsEnabled()) continue;
            if (!makesEntities &&
                !(bridge && bridge->EntitiesManager()->IsWaitingForUniqueId(child->ManualUniqueId()))) {
                someWait = true;
                continue;
            }
            // The root may be in a scene without a bridge, for instance if it is a connection object.
            std::optional<InstantiationScope> scope;
            if (bridge) scope.emplace(*bridge, bridge->InstantiationScene());
            child->SetEnabled(true);
        }
    }
}

}  // namespace tessary
