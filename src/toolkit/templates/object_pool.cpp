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

TessaryObjectPool::TessaryObjectPool(Hooks hooks, bool collectionCheck, int32_t maxSize)
    : hooks_(std::move(hooks)), collectionCheck_(collectionCheck), maxSize_(static_cast<size_t>(maxSize)) {
    if (!hooks_.createFunc) throw ArgumentNullException("createFunc");
    if (maxSize < 1) throw ArgumentException("Max Size must be greater than 0", "maxSize");
}

TessaryObjectPool::Object TessaryObjectPool::Get() {
    for (;;) {
        if (objectStack_.empty()) objectStack_.push_back(Create());
        const Object object = objectStack_.back();
        objectStack_.pop_back();
        if (object && (!hooks_.onGet || hooks_.onGet(*object))) return object;
        all_.erase(object);
    }
}

TessaryObjectPool::Object TessaryObjectPool::Create() {
    const Object object = hooks_.createFunc();
    if (!object) throw InvalidOperationException("The pool could not create an object.");
    Count(object);
    return object;
}

void TessaryObjectPool::Count(const Object& object) {
    if (all_.size() >= pruneAt_) {
        std::erase_if(all_, [](const Object& counted) { return !counted; });
        pruneAt_ = 2 * all_.size() + maxSize_;
    }
    all_.insert(object);
}

void TessaryObjectPool::Release(const Object& object) {
    if (!object) return;
    if (collectionCheck_ && IsIdle(object))
        throw InvalidOperationException("Trying to release an object that has already been released to the pool.");
    if (hooks_.onRelease) hooks_.onRelease(*object);
    if (!object || IsIdle(object)) return;  // the hook's code has destroyed or released it
    std::erase_if(objectStack_, [](const Object& idle) { return !idle; });
    if (objectStack_.size() >= maxSize_) return Destroy(object);
    Count(object);  // it may come from a scene instead of this pool
    objectStack_.push_back(object);
}

void TessaryObjectPool::ForceGet(const Object& instance) {
    const auto found = std::ranges::find(objectStack_, instance);
    if (found == objectStack_.end()) return;
    const auto above = objectStack_.erase(found);
    std::reverse(above, objectStack_.end());
}

void TessaryObjectPool::Clear() {
    const std::vector<Object> idle = std::exchange(objectStack_, {});
    for (const Object& object : idle | std::views::reverse) Destroy(object);
    all_.clear();
}

void TessaryObjectPool::Destroy(const Object& object) {
    all_.erase(object);
    if (object && hooks_.onDestroy) hooks_.onDestroy(*object);
}

bool TessaryObjectPool::IsIdle(const Object& object) const {
    return std::ranges::find(objectStack_, object) != objectStack_.end();
}

size_t TessaryObjectPool::CountAll() const { return std::ranges::count_if(all_, &Object::operator bool); }
size_t TessaryObjectPool::CountInactive() const { return std::ranges::count_if(objectStack_, &Object::operator bool); }

const engine::ClassInfo& NetworkPool::Class() {
    static const engine::ClassInfo info =
        engine::Describe<NetworkPool, INetworkObjectInstantiator>("Tessary.Toolkit.NetworkPool")
            .Field<&NetworkPool::maxSize>("maxSize")
            .Field<&NetworkPool::initialSize>("initialSize");
    return info;
}

std::shared_ptr<TessaryObjectPool> NetworkPool::GetPool() {
    if (pool_) return pool_;
    TessaryObjectPool::Hooks hooks{.createFunc = [this] { return CreateIdle(); },
                                   .onGet = [this](TessarySync& object) { return warmingUp_ || Activate(object); },
                                   .onRelease = [this](TessarySync& object) { PutAway(object); },
                                   .onDestroy = [](TessarySync& object) { engine::Destroy(object.GetObject()); }};
    return pool_ = std::make_shared<TessaryObjectPool>(std::move(hooks), true, maxSize);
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
    std::vector<engine::Ref<TessarySync>> made;
    {
        const ScopedFlag warmingUp(warmingUp_);
        for (int32_t i = 0; i < initialSize; ++i) made.push_back(pool_->Get());
    }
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
    ReleaseAttached(object.GetTransform());
    if (!container_) {
        container_ = object.GetEngine().Create(object.tessarySyncConfig->Name() + " (Pool)");
        object.GetEngine().scenes.KeepAcrossLoads(*container_);
    }
    object.GetTransform().SetParent(container_->GetTransform());
}

}  // namespace tessary
