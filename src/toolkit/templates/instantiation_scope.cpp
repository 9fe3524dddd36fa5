/*
 * Redirects the creation of objects for the lifetime of a scope, and puts the earlier state back
 * at its end.
 */
#include "toolkit/templates/instantiation_scope.h"

#include "engine/engine.h"
#include "toolkit/bridge/tessary_bridge.h"

namespace tessary {

ActiveSceneScope::ActiveSceneScope(engine::Engine& engine, const engine::Scene& scene) : engine_(engine) {
    const engine::Scene active = engine.scenes.Active();
    // The old scene is remembered only if the switch succeeded, so otherwise the destructor
    // changes nothing.
    if (scene != active && engine.scenes.SetActive(scene)) previous_ = active;
}

ActiveSceneScope::~ActiveSceneScope() {
    if (previous_) engine_.scenes.SetActive(*previous_);
}

// Members initialize in declaration order, so store_ is ready before the exchange uses it.
InstantiationScope::InstantiationScope(TessaryBridge& bridge, const engine::Scene& scene, Entity entity)
    : scene_(bridge.GetEngine(), scene),
      store_(bridge.GetEngine().Get<TessaryBridgeStore>()),
      previous_(std::exchange(store_.instantiating, {bridge, entity})) {}

}  // namespace tessary
