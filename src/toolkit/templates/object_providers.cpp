/*
 * Supplies templates in two ways: from an object that the provider refers to, or from the content
 * folder through the engine's assets. The second way caches the loaded template and counts the
 * LoadAsset calls against the Release calls, and drops the cache when the count returns to zero.
 * It takes its engine from Initialize, so a load before that call logs an error and yields null.
 */
#include "toolkit/templates/object_providers.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/sync_config.h"

namespace tessary {

const engine::ClassInfo& INetworkObjectProvider::Class() {
    static const engine::ClassInfo info =
        engine::Describe<INetworkObjectProvider>("Tessary.Toolkit.INetworkObjectProvider");
    return info;
}

const engine::ClassInfo& DirectReferenceProvider::Class() {
    static const engine::ClassInfo info =
        engine::Describe<DirectReferenceProvider, INetworkObjectProvider>("Tessary.Toolkit.DirectReferenceProvider")
            .Field<&DirectReferenceProvider::prefab>("prefab");
    return info;
}

// The result is also null if the prefab object carries no TessarySync.
engine::Ref<TessarySync> DirectReferenceProvider::LoadAsset(const std::string&) {
    return prefab ? prefab->Get<TessarySync>() : nullptr;
}

const engine::ClassInfo& ResourcesProvider::Class() {
    static const engine::ClassInfo info =
        engine::Describe<ResourcesProvider, INetworkObjectProvider>("Tessary.Toolkit.ResourcesProvider")
            .Field<&ResourcesProvider::resourcesPath>("resourcesPath");
    return info;
}

void ResourcesProvider::Initialize(TessarySyncConfig& entry) { engine_ = &entry.GetEngine(); }

engine::Ref<TessarySync> ResourcesProvider::LoadAsset(const std::string& networkAssetId) {
    ++references_;
    // A cached template that has been destroyed tests as null here, so it is loaded again.
    if (syncObject_) return syncObject_;
    if (const auto loaded = engine_ ? engine_->assets.Load<engine::SceneObject>(resourcesPath) : nullptr)
        syncObject_ = loaded->Get<TessarySync>();
    if (!syncObject_)
        EngineConsole::Error(
            Format("Asset with ID {0} failed to load from Resources with path {1}. Please double "
                   "check the Asset configuration.",
                   networkAssetId, resourcesPath));
    return syncObject_;
}

void ResourcesProvider::Release(TessarySync&) {
    // The check keeps the count from falling below zero when objects are released after
    // OnApplicationQuit has reset it. From -1, the next load would only reach 0 and its release -1
    // again, so the template would never be dropped.
    if (references_ > 0 && --references_ == 0) syncObject_ = {};
}

void ResourcesProvider::OnApplicationQuit() {
    references_ = 0;
    syncObject_ = {};
}

const engine::ClassInfo& AssetDatabaseProvider::Class() {
    static const engine::ClassInfo info =
        engine::Describe<AssetDatabaseProvider, INetworkObjectProvider>("Tessary.Toolkit.AssetDatabaseProvider");
    return info;
}

}  // namespace tessary
