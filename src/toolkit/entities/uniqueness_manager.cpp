/*
 * Keeps one holder object per unique id in a map, and a queue of ids for objects that have yet to
 * join. Registration decides which of two objects with the same id survives, a received entity may
 * take over the current holder, and the end of an object clears its entry. Registration rejects an
 * empty id, so it never becomes a key and a lookup with it finds nothing.
 */
#include "toolkit/entities/uniqueness_manager.h"

#include "engine/scene_object.h"
#include "toolkit/sync/prefab_sync_group.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {

void UniquenessManager::RegisterUniqueId(std::string uniqueId) {
    if (!uniqueId.empty()) registeredUniqueIds_.push_back(std::move(uniqueId));
}

std::string UniquenessManager::GetUniqueId() {
    if (registeredUniqueIds_.empty()) return {};
    std::string oldest = std::move(registeredUniqueIds_.front());
    registeredUniqueIds_.pop_front();
    return oldest;
}

engine::Ref<TessarySync> UniquenessManager::TryGetUniqueObject(const std::string& uniqueId) const {
    const auto found = holders_.find(uniqueId);
    return found == holders_.end() ? nullptr : found->second;
}

bool UniquenessManager::RegisterUniqueTessarySyncAndDestroyIfDuplicate(TessarySync& sync, const std::string& uniqueId) {
    if (!sync.IsUnique()) return false;
    if (uniqueId.empty()) {
        logger_.Error(
            Error::ToolkitUniquenessUUIDInvalid,
            Format("A unique object for {0} has null/empty UUID, so it can't be registered as a unique object. "
                   "You can register a runtime unique ID by calling the method "
                   "TessaryBridge.UniquenessManager.RegisterUniqueId",
                   sync.Name()));
        return false;
    }
    engine::Ref<TessarySync>& holder = holders_[uniqueId];
    if (holder && holder.OrNull() != &sync) {
        // A remote copy is detached from a carrier that is about to be destroyed.
        const bool isCopy = holder->TessaryBridge() && !holder->HasStateAuthority();
        // An inactive holder gives way to the newcomer. An active one stays unless it is doomed,
        // and an active remote copy stays even then.
        const bool holderStays = holder->GetObject().IsActive() && (isCopy || !holder->GetObject().IsDoomed());
        (holderStays ? sync : *holder).DestroyAsDuplicate();
        if (holderStays) return true;
    }
    holder = sync;
    return false;
}

bool UniquenessManager::FindUniqueObjectForNewRemoteNetworkEntity(const SpawnInfo& info) {
    const engine::Ref<TessarySync> holder = TryGetUniqueObject(info.uniqueId);
    // A holder with another template or one that is doomed is left alone. Only a holder that
    // matches but cannot be reused is destroyed below.
    if (!holder || holder->AssetId() != info.assetId || holder->GetObject().IsDoomed()) return false;
    if (!PrefabSyncGroup::IsReusable(holder->GetObject())) {
        holder->DestroyAsDuplicate();
        return false;
    }
    holder->InitializeReplacedUniqueObject(info);
    return true;
}

void UniquenessManager::OnUniqueObjectDestroyed(const TessarySync& sync, const std::string& uniqueId) {
    // If a newcomer has already taken the entry, the end of the former holder must not erase it.
    if (TryGetUniqueObject(uniqueId).OrNull() == &sync) holders_.erase(uniqueId);
}

}  // namespace tessary
