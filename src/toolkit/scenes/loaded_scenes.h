#pragma once

#include <string>
#include <vector>

#include "engine/scene.h"
#include "foundation/net/endpoint.h"
#include "foundation/net/ids.h"

namespace tessary {

class TessaryScene;
class TessarySceneLoader;

/// The connection settings of a loaded scene.
struct TessarySceneData {
    std::string SceneName;
    tessary::ConnectionType ConnectionType = tessary::ConnectionType::Client;
    tessary::EndpointData EndpointData;
    int32_t LocalPhysicsMode = 0;  ///< see engine::LoadOptions
};

/// The registry of the scenes that scene loaders have loaded. A scene is listed from before its objects wake until it
/// begins to unload. Get it with engine.Get<LoadedScenes>().
class LoadedScenes {
public:
    struct Record {
        engine::Scene scene;
        TessarySceneData data;
        engine::Ref<TessarySceneLoader> loader;
        engine::Ref<TessaryScene> listener;  ///< the component that connects the scene, while it is enabled
    };

    explicit LoadedScenes(engine::Engine&) {}

    /// Returns the scenes in the order of loading.
    std::vector<engine::Scene> Scenes() const;
    /// Returns null if there is none. Game code may load and unload scenes, which invalidates the pointer.
    Record* Find(const engine::Scene& scene);
    void Add(Record record);
    void Remove(const engine::Scene& scene);

    int32_t loadOperations = 0;  ///< number of loads in progress

private:
    std::vector<Record> records_;
};

}  // namespace tessary
