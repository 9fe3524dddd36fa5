#pragma once

#include "engine/scene.h"
#include "toolkit/bridge/bridge_store.h"

namespace tessary {

/// A scope in which new objects are created in the given scene. It has no effect if the scene is not loaded.
class ActiveSceneScope {
public:
    ActiveSceneScope(engine::Engine& engine, const engine::Scene& scene);
    ~ActiveSceneScope();
    ActiveSceneScope(const ActiveSceneScope&) = delete;
    ActiveSceneScope& operator=(const ActiveSceneScope&) = delete;

private:
    engine::Engine& engine_;
    std::optional<engine::Scene> previous_;  ///< none if nothing was changed
};

/// A scope in which objects that wake belong to the given bridge, regardless of their scene. If an entity is given, the
/// first object of the entity's template binds to it. Scopes can be nested.
class InstantiationScope {
public:
    InstantiationScope(TessaryBridge& bridge, const engine::Scene& scene, Entity entity = Entity::InvalidRelative);
    ~InstantiationScope() { store_.instantiating = previous_; }

private:
    const ActiveSceneScope scene_;
    TessaryBridgeStore& store_;
    const TessaryBridgeStore::Instantiating previous_;
};

}  // namespace tessary
