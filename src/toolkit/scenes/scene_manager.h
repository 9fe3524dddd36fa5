#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "engine/scenes.h"

namespace tessary {

class TessaryBridge;
class TessaryClientConnection;
class TessarySync;

/// Reports to the server which scene the bridge's client is in. The bridge owns it. Its static routines change scenes
/// without losing the connection.
class TessarySceneManager {
public:
    using Bridge = engine::Ref<TessaryBridge>;
    using Objects = std::vector<engine::Ref<TessarySync>>;

    explicit TessarySceneManager(TessaryBridge& bridge);

    /// It goes out through the own client connection, once there is one, and holds for later connects too.
    void SetClientScene(uint32_t newSceneIndex);
    void SetClientScene(int32_t newSceneIndex);  ///< a negative one is refused with a warning
    /// The last one set; before that, the one with which the client connects.
    uint32_t GetClientScene() const;

    // Routines for the caller to start. The forms with a path log an error and give none for an unknown scene.

    /// Takes state authority over the objects to bring along and gives up that over those to leave behind, however
    /// long it takes. Then loads the scene, which the bridge serves from now on, and moves the former into it. Start it
    /// on a component that survives the load, such as the main bridge.
    static engine::Routine LoadScene(Bridge bridge, int32_t sceneBuildIndex, Objects bringAlong = {},
                                     Objects leaveBehind = {},
                                     engine::LoadMode loadSceneMode = engine::LoadMode::Single);
    static std::optional<engine::Routine> LoadScene(Bridge bridge, std::string_view scenePath, Objects bringAlong = {},
                                                    Objects leaveBehind = {},
                                                    engine::LoadMode loadSceneMode = engine::LoadMode::Single);
    /// Loads a further scene whose objects join the bridge, and on request merges it into the bridge's own.
    static engine::Routine LoadSceneAdditive(Bridge bridge, int32_t sceneBuildIndex, bool mergeScenes = false);
    static std::optional<engine::Routine> LoadSceneAdditive(Bridge bridge, std::string_view scenePath,
                                                            bool mergeScenes = true);

    /// For the bridge, in each Receive stage.
    void SendPendingScene();

private:
    TessaryBridge& bridge_;
    std::optional<uint32_t> pendingNewScene_, lastSetScene_;
    Subscription subscription_;
};

}  // namespace tessary
