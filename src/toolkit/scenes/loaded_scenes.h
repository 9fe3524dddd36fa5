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
        engine::Ref<TessaryScene> listener;  ///< the one that connects it, while that is switched on
    };

    explicit LoadedScenes(engine::Engine&) {}

    /// In the order of loading.
    std::vector<engine::Scene> Scenes() const;
    /// Null for none. Game code may load and unload, so ask again after it has run.
    Record* Find(const engine::Scene& scene);
    void Add(Record record);
    void Remove(const engine::Scene& scene);

    int32_t loadOperations = 0;  ///< loads that have begun and are not over

private:
    std::vector<Record> records_;
};

}  // namespace tessary
