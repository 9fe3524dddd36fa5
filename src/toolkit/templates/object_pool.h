#pragma once

#include <functional>
#include <memory>
#include <unordered_set>
#include <vector>

#include "toolkit/templates/object_instantiators.h"

namespace tessary {

/// A pool of idle objects, kept as a stack. The engine owns the objects, so any of them may be destroyed at any time.
/// Each hook may run game code that re-enters the pool.
class TessaryObjectPool {
public:
    using Object = engine::Ref<TessarySync>;
    struct Hooks {
        std::function<Object()> createFunc;       ///< the only required hook
        std::function<bool(TessarySync&)> onGet;  ///< if false, the pool drops the object and tries the next
        std::function<void(TessarySync&)> onRelease;
        std::function<void(TessarySync&)> onDestroy;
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
    std::shared_ptr<TessaryObjectPool> GetPool();
    void WarmUp(const engine::Ref<TessarySync>& prefab);
    engine::Ref<TessarySync> CreateIdle();
    bool Activate(TessarySync& object);
    static void TakeOut(TessarySync& object);
    void PutAway(TessarySync& object);

    std::shared_ptr<TessaryObjectPool> pool_;  ///< shared with running calls; a loading template has a weak pointer
    engine::Ref<engine::SceneObject> container_;
    engine::Ref<TessarySync> syncPrefab_;
    Vector3 position_{0, 0, 0};  ///< the position of the next object
    Quaternion rotation_ = engine::noRotation;
    bool warmingUp_ = false;
    bool hasQuit_ = false;
};

}  // namespace tessary
