#pragma once

#include "engine/scene.h"
#include "toolkit/bridge/bridge_store.h"

namespace tessary {

/// While it lives, new objects appear in this scene; one that is not loaded changes nothing.
class ActiveSceneScope {
public:
    ActiveSceneScope(engine::Engine& engine, const engine::Scene& scene);
    ~ActiveSceneScope();
    ActiveSceneScope(const ActiveSceneScope&) = delete;
    ActiveSceneScope& operator=(const ActiveSceneScope&) = delete;

private:
    engine::Engine& engine_;
    std::optional<engine::Scene> previous_;  ///< none when nothing was changed
};

/// While it lives, objects that wake belong to this bridge, whatever their scene. With an entity, the first of them
/// that is of the entity's template takes it. Scopes nest.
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
