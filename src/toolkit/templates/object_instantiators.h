#pragma once

#include "toolkit/templates/object_providers.h"

/// Instantiators create and destroy the objects of a config's template. A game may provide its own. The config owns its
/// instantiator. The pooling instantiator is in object_pool.h.
namespace tessary {

class INetworkObjectInstantiator {
public:
    static const engine::ClassInfo& Class();
    virtual ~INetworkObjectInstantiator() = default;

    /// Returns an active object in the active scene, which has already bound itself to its entity. If it returns none
    /// for another peer's entity, the next object of the template binds to that entity, even one that this peer
    /// creates.
    virtual engine::Ref<TessarySync> Instantiate(const SpawnInfo& spawnInfo) = 0;
    /// Called when the object's entity was destroyed, or when game code releases the object. An own object must go at
    /// once. Before destroying a remote copy later, check that its TessaryBridge() is still null, because a unique
    /// object may have come back.
    virtual void Destroy(TessarySync& object) = 0;
    /// Called when a released unique object was activated again for an entity with its id.
    virtual void OnUniqueObjectReplaced(TessarySync& /*instance*/) {}
    /// Each bridge calls this in its first frame.
    virtual void WarmUpInstantiator(TessaryBridge& /*bridge*/, TessarySyncConfig& /*config*/,
                                    INetworkObjectProvider& /*assetLoader*/) {}
    virtual void OnApplicationQuit() {}
};

/// Creates copies of the template and destroys them. Unique objects are only deactivated: their entity may come back.
class DefaultInstantiator : public INetworkObjectInstantiator {
public:
    static const engine::ClassInfo& Class();

    engine::Ref<TessarySync> Instantiate(const SpawnInfo& spawnInfo) override;
    void Destroy(TessarySync& object) override;
};

TESSARY_ENUM(OnDestroyBehaviour, int32_t, Destroy = 0, Disable = 1)

/// Leaves the object in its scene: only its TessarySync is destroyed or disabled. An entity that comes back gets a new
/// object beside the old one, except for a unique object with Disable.
class TessarySyncInstantiator final : public DefaultInstantiator {
public:
    static const engine::ClassInfo& Class();

    void Destroy(TessarySync& object) override;

    OnDestroyBehaviour onDestroyBehaviour = OnDestroyBehaviour::Destroy;
};

}  // namespace tessary
