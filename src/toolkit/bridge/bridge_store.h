#pragma once

#include <functional>
#include <map>

#include "engine/scene.h"
#include "foundation/event.h"
#include "foundation/net/entity.h"

namespace tessary {

namespace engine {
class Component;
}
class TessaryBridge;

/// A callback that chooses the bridge for a component. An empty result leaves the choice to the other rules.
using TessaryBridgeResolver = std::function<engine::Ref<TessaryBridge>(engine::Component&)>;

/// The registry that finds the bridge for a scene. Get it with engine.Get<TessaryBridgeStore>().
class TessaryBridgeStore {
public:
    using Bridge = engine::Ref<TessaryBridge>;

    /// Makes CloudService::FromMasterBridge use the main bridge of this engine, until the engine ends or a newer one
    /// creates its store.
    explicit TessaryBridgeStore(engine::Engine&);
    ~TessaryBridgeStore();

    /// Registers a bridge for a scene or, if isMaster is set and there is no main bridge yet, as the main bridge.
    void RegisterBridge(const Bridge& bridge, const engine::Scene& scene, bool isMaster);
    void DeregisterBridge(const Bridge& bridge);        ///< removes it from all its scenes
    void DeregisterBridge(const engine::Scene& scene);  ///< removes the scene's bridge
    /// Whether another living bridge is registered for the scene, except the main one, which also serves scenes without
    /// a bridge.
    bool IsReplaced(const Bridge& bridge, const engine::Scene& scene) const;

    /// Returns the bridge that is instantiating an object, else the scene's bridge, else the main one. Returns null if
    /// there is none, or if the scene's bridge was destroyed.
    Bridge TryGetBridge(const engine::Scene& scene) const;
    /// Asks this resolver first, which may be empty, then that of SetBridgeResolve, and then applies the rules above.
    Bridge TryGetBridge(const engine::Scene& scene, const TessaryBridgeResolver& resolver,
                        engine::Component& component) const;
    /// Returns the main bridge, which serves every scene without a bridge of its own.
    const Bridge& MasterBridge() const { return masterBridge_; }

    /// Installs the resolver for all components until the subscription ends. A second one is rejected with an error.
    Subscription SetBridgeResolve(TessaryBridgeResolver resolver);
    /// If set, it alone chooses the bridge of each TessarySync.
    TessaryBridgeResolver syncBridgeResolve;

    /// Set by InstantiationScope.
    struct Instantiating {
        Bridge bridge;
        Entity entity;  ///< the entity for which an object is being created, or the invalid one
    };
    Instantiating instantiating;

private:
    std::map<int32_t, Bridge> bridges_;  ///< the keys are the handles of the scenes
    Bridge masterBridge_;
    Event<engine::Component&, Bridge&> bridgeResolve_;
};

}  // namespace tessary
