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

    /// Makes CloudService::FromMasterBridge answer for this engine, until it ends or a younger one comes.
    explicit TessaryBridgeStore(engine::Engine&);
    ~TessaryBridgeStore();

    /// While no main bridge lives, one that wants to be it gets no entry under the scene.
    void RegisterBridge(const Bridge& bridge, const engine::Scene& scene, bool isMaster);
    void DeregisterBridge(const Bridge& bridge);        ///< from all its scenes
    void DeregisterBridge(const engine::Scene& scene);  ///< whichever bridge is there

    /// The bridge that is instantiating, else that of the scene, else the main one. None when there is none, and when
    /// that of the scene was destroyed.
    Bridge TryGetBridge(const engine::Scene& scene) const;
    /// Asks the resolver first, which may be empty, and then that of SetBridgeResolve.
    Bridge TryGetBridge(const engine::Scene& scene, const TessaryBridgeResolver& resolver,
                        engine::Component& component) const;
    /// It serves every scene that has no bridge of its own.
    const Bridge& MasterBridge() const { return masterBridge_; }

    /// Installs the resolver for all components, while the subscription lasts. A second one is refused with an error.
    Subscription SetBridgeResolve(TessaryBridgeResolver resolver);
    /// When it is set, it alone chooses the bridge of each TessarySync.
    TessaryBridgeResolver syncBridgeResolve;

    /// Set by InstantiationScope.
    struct Instantiating {
        Bridge bridge;
        Entity entity;  ///< the one for which an object is being made; invalid for none
    };
    Instantiating instantiating;

private:
    std::map<int32_t, Bridge> bridges_;  ///< by the handles of their scenes
    Bridge masterBridge_;
    Event<engine::Component&, Bridge&> bridgeResolve_;
};

}  // namespace tessary
