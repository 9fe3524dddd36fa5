#include "toolkit/templates/object_pool.h"

#include <algorithm>
#include <ranges>

#include "engine/describe.h"
#include "engine/engine.h"
#include "toolkit/scoped_flag.h"
#include "toolkit/sync/prefab_sync_group.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/sync_config.h"

namespace tessary {
namespace {

/// Releases networked children of a pooled object. They would wake with its next use, and create new entities.
void ReleaseAttached(const engine::Transform& parent) {
    for (const engine::Ref<engine::Transform>& child : parent.Children()) {
        if (!child) continue;
        const engine::Ref<TessarySync> sync = child->GetObject().Get<TessarySync>();
        if (!sync || !sync->tessarySyncConfig || sync->IsChildFromSyncGroup()) {
            ReleaseAttached(*child);
            continue;
        }
        child->GetObject().SetActive(false);
        child->SetParent({});
        sync->ReleaseInstance();
    }
}

}  // namespace

const engine::ClassInfo& NetworkPool::Class() {
    static const engine::ClassInfo info =
        engine::Describe<NetworkPool, INetworkObjectInstantiator>("Tessary.Toolkit.NetworkPool")
            .Field<&NetworkPool::maxSize>("maxSize")
            .Field<&NetworkPool::initialSize>("initialSize");
    return info;
}

auto NetworkPool::GetPool() -> std::shared_ptr<ObjectPool> {
    if (pool_) return pool_;
    ObjectPool::Hooks hooks{.createFunc = [this] { return CreateIdle(); },
                            .onGet = [this](TessarySync& object) { return warmingUp_ || Activate(object); },
                            .onRelease = [this](TessarySync& object) { PutAway(object); },
                            .onDestroy = [](TessarySync& object) { engine::Destroy(object.GetObject()); }};
    return pool_ = std::make_shared<ObjectPool>(std::move(hooks), true, maxSize);
}

engine::Ref<TessarySync> NetworkPool::Instantiate(const SpawnInfo& spawnInfo) {
    syncPrefab_ = spawnInfo.prefab;
    position_ = spawnInfo.position;
    rotation_ = spawnInfo.rotation.value_or(engine::noRotation);
    return GetPool()->Get();
}

void NetworkPool::Destroy(TessarySync& object) {
    // Deactivating a group with preserveChildren detaches its children.
    const bool losesChildren = object.preserveChildren && object.GetObject().Get<PrefabSyncGroup>();
    if (hasQuit_ || losesChildren || !PrefabSyncGroup::IsReusable(object.GetObject()))
        return engine::Destroy(object.GetObject());
    GetPool()->Release(object);
}

void NetworkPool::OnUniqueObjectReplaced(TessarySync& instance) {
    if (pool_) pool_->ForceGet(instance);
    if (container_ && instance.GetTransform().Parent() == engine::Ref(container_->GetTransform())) TakeOut(instance);
}

void NetworkPool::WarmUpInstantiator(TessaryBridge&, TessarySyncConfig& config, INetworkObjectProvider& assetLoader) {
    if (std::cmp_greater_equal(GetPool()->CountAll(), initialSize)) return;
    assetLoader.LoadAsset(config.ID(), [this, pool = std::weak_ptr(pool_), id = config.ID()](const auto& prefab) {
        if (pool.expired()) return;
        if (prefab) return WarmUp(prefab);
        EngineConsole::Error(Format("The pool of asset ID {0} stays empty, because its template did not load.", id));
    });
}

/// Creates the initial objects. They are inactive and run no game code, so nothing can interfere with these steps.
void NetworkPool::WarmUp(const engine::Ref<TessarySync>& prefab) {
    syncPrefab_ = prefab;
    const ScopedFlag warmingUp(warmingUp_);
    std::vector<engine::Ref<TessarySync>> made;
    for (int32_t i = 0; i < initialSize; ++i) made.push_back(pool_->Get());
    for (const auto& object : made) pool_->Release(object);
}

void NetworkPool::OnApplicationQuit() {
    hasQuit_ = true;
    if (const auto pool = std::exchange(pool_, nullptr)) pool->Clear();
}

/// Creates an inactive object, so that it is placed before it wakes, and not again after it has bound.
engine::Ref<TessarySync> NetworkPool::CreateIdle() {
    // Copied under an inactive parent, because the source may be an object in use, which must stay active.
    engine::SceneObject& cradle = syncPrefab_->GetEngine().Create("Cradle");
    cradle.SetActive(false);
    engine::SceneObject& copy = engine::Instantiate(syncPrefab_->GetObject(), {.parent = cradle.GetTransform()});
    copy.SetActive(false);
    copy.GetTransform().SetParent({});
    engine::DestroyNow(cradle);
    return copy.Get<TessarySync>();
}

bool NetworkPool::Activate(TessarySync& object) {
    if (object.IsDestroyedAsDuplicate()) return false;
    if (!PrefabSyncGroup::IsReusable(object.GetObject())) {  // a child has ended since the release
        engine::Destroy(object.GetObject());
        return false;
    }
    TakeOut(object);
    object.GetTransform().SetPosition(position_);
    object.GetTransform().SetRotation(rotation_);
    object.GetObject().SetActive(true);
    return true;
}

void NetworkPool::TakeOut(TessarySync& object) {
    engine::Scenes& scenes = object.GetEngine().scenes;
    object.GetTransform().SetParent({});
    if (object.GetObject().GetScene() != scenes.ForNewObjects())
        scenes.Move(object.GetObject(), scenes.ForNewObjects());
}

void NetworkPool::PutAway(TessarySync& object) {
    object.GetObject().SetActive(false);
    if (!object.IsAlive()) return;
    if (!warmingUp_) ReleaseAttached(object.GetTransform());  // a new group does not know its children yet
    if (!container_) {
        container_ = object.GetEngine().Create(object.tessarySyncConfig->Name() + " (Pool)");
        object.GetEngine().scenes.KeepAcrossLoads(*container_);
    }
    object.GetTransform().SetParent(container_->GetTransform());
}

}  // namespace tessary
