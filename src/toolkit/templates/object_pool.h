#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <ranges>
#include <unordered_set>
#include <vector>

#include "toolkit/templates/object_instantiators.h"

namespace tessary {

/// A pool of idle scene objects or components, kept as a stack. The engine owns the objects, so any of them may be
/// destroyed at any time. Each hook may run game code that re-enters the pool. Pool is for types outside the engine.
template <class T>
class TessaryObjectPool {
public:
    using Object = engine::Ref<T>;
    struct Hooks {
        std::function<Object()> createFunc;  ///< the only required hook
        std::function<bool(T&)> onGet;       ///< if false, the pool drops the object and tries the next
        std::function<void(T&)> onRelease;
        std::function<void(T&)> onDestroy;
    };

    TessaryObjectPool(Hooks hooks, bool collectionCheck, int32_t maxSize);

    /// Returns the object that was released last, or a new one. Throws if none can be created.
    Object Get();
    /// With the collection check, throws if the object is already idle.
    void Release(const Object& object);
    /// Removes the object from the pool if it is idle. Calls no hook.
    void ForceGet(const Object& instance);
    /// Destroys the idle objects and forgets the others.
    void Clear();

    size_t CountAll() const;  ///< living objects, idle or in use
    size_t CountInactive() const;
    size_t CountActive() const { return CountAll() - CountInactive(); }

private:
    Object Create();
    void Count(const Object& object);
    void Destroy(const Object& object);
    bool IsIdle(const Object& object) const;

    Hooks hooks_;
    bool collectionCheck_;
    size_t maxSize_;
    std::vector<Object> objectStack_;
    std::unordered_set<Object> all_;
    size_t pruneAt_ = 0;  ///< at this size, destroyed objects are removed from all_
};

template <class T>
TessaryObjectPool<T>::TessaryObjectPool(Hooks hooks, bool collectionCheck, int32_t maxSize)
    : hooks_(std::move(hooks)), collectionCheck_(collectionCheck), maxSize_(static_cast<size_t>(maxSize)) {
    if (!hooks_.createFunc) throw ArgumentNullException("createFunc");
    if (maxSize < 1) throw ArgumentException("Max Size must be greater than 0", "maxSize");
}

template <class T>
auto TessaryObjectPool<T>::Get() -> Object {
    for (;;) {
        if (objectStack_.empty()) objectStack_.push_back(Create());
        const Object object = objectStack_.back();
        objectStack_.pop_back();
        if (object && (!hooks_.onGet || hooks_.onGet(*object))) return object;
        all_.erase(object);
    }
}

template <class T>
auto TessaryObjectPool<T>::Create() -> Object {
    const Object object = hooks_.createFunc();
    if (!object) throw InvalidOperationException("The pool could not create an object.");
    Count(object);
    return object;
}

template <class T>
void TessaryObjectPool<T>::Count(const Object& object) {
    if (all_.size() >= pruneAt_) {
        std::erase_if(all_, [](const Object& counted) { return !counted; });
        pruneAt_ = 2 * all_.size() + maxSize_;
    }
    all_.insert(object);
}

template <class T>
void TessaryObjectPool<T>::Release(const Object& object) {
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

template <class T>
void TessaryObjectPool<T>::ForceGet(const Object& instance) {
    const auto found = std::ranges::find(objectStack_, instance);
    if (found == objectStack_.end()) return;
    const auto above = objectStack_.erase(found);
    std::reverse(above, objectStack_.end());
}

template <class T>
void TessaryObjectPool<T>::Clear() {
    const std::vector<Object> idle = std::exchange(objectStack_, {});
    for (const Object& object : idle | std::views::reverse) Destroy(object);
    all_.clear();
}

template <class T>
void TessaryObjectPool<T>::Destroy(const Object& object) {
    all_.erase(object);
    if (object && hooks_.onDestroy) hooks_.onDestroy(*object);
}

template <class T>
bool TessaryObjectPool<T>::IsIdle(const Object& object) const {
    return std::ranges::find(objectStack_, object) != objectStack_.end();
}

template <class T>
size_t TessaryObjectPool<T>::CountAll() const {
    return std::ranges::count_if(all_, &Object::operator bool);
}
template <class T>
size_t TessaryObjectPool<T>::CountInactive() const {
    return std::ranges::count_if(objectStack_, &Object::operator bool);
}

/// An instantiator that reuses objects instead of creating one for each entity. Idle objects wait, inactive, under a
/// container that outlives scenes and bridges.
class NetworkPool final : public INetworkObjectInstantiator {
public:
    static const engine::ClassInfo& Class();

    engine::Ref<TessarySync> Instantiate(const SpawnInfo& spawnInfo) override;
    void Destroy(TessarySync& object) override;
    void OnUniqueObjectReplaced(TessarySync& instance) override;
    void WarmUpInstantiator(TessaryBridge& bridge, TessarySyncConfig& config,
                            INetworkObjectProvider& assetLoader) override;
    void OnApplicationQuit() override;

    int32_t maxSize = 40;     ///< maximum number of idle objects
    int32_t initialSize = 0;  ///< objects created in the first frame of a bridge

private:
    using ObjectPool = TessaryObjectPool<TessarySync>;
    std::shared_ptr<ObjectPool> GetPool();
    void WarmUp(const engine::Ref<TessarySync>& prefab);
    engine::Ref<TessarySync> CreateIdle();
    bool Activate(TessarySync& object);
    static void TakeOut(TessarySync& object);
    void PutAway(TessarySync& object);

    std::shared_ptr<ObjectPool> pool_;  ///< shared with running calls; a loading template has a weak pointer
    engine::Ref<engine::SceneObject> container_;
    engine::Ref<TessarySync> syncPrefab_;
    Vector3 position_{0, 0, 0};  ///< the position of the next object
    Quaternion rotation_ = engine::noRotation;
    bool warmingUp_ = false;
    bool hasQuit_ = false;
};

}  // namespace tessary
