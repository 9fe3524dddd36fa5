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

    /// Sends the scene as soon as this peer has its client connection. It also applies to later connects.
    void SetClientScene(uint32_t newSceneIndex);
    void SetClientScene(int32_t newSceneIndex);  ///< ignores a negative index with a warning
    /// Returns the scene that was set last or, before that, the scene with which the client connects.
    uint32_t GetClientScene() const;

    // The caller must start these routines. The overloads with a path log an error and return none for an unknown
    // scene.

    /// Requests state authority over the objects to bring along, abandons it over those to leave behind, and waits
    /// until both are done. Then loads the scene, which the bridge serves from then on, and moves the objects to bring
    /// along into it, except those of connections, which outlive all scenes. Start it on a component that survives the
    /// load, such as the main bridge. A load in single mode destroys this peer's other objects, except the persistent
    /// ones that it has gained or created since the call, or detached from an object to bring along.
    static engine::Routine LoadScene(Bridge bridge, int32_t sceneBuildIndex, Objects bringAlong = {},
                                     Objects leaveBehind = {},
                                     engine::LoadMode loadSceneMode = engine::LoadMode::Single);
    static std::optional<engine::Routine> LoadScene(Bridge bridge, std::string_view scenePath, Objects bringAlong = {},
                                                    Objects leaveBehind = {},
                                                    engine::LoadMode loadSceneMode = engine::LoadMode::Single);
    /// Loads an additional scene that the bridge serves, and optionally merges it into the bridge's own scene.
    static engine::Routine LoadSceneAdditive(Bridge bridge, int32_t sceneBuildIndex, bool mergeScenes = false);
    static std::optional<engine::Routine> LoadSceneAdditive(Bridge bridge, std::string_view scenePath,
                                                            bool mergeScenes = true);

    /// Called by the bridge in each Receive stage.
    void SendPendingScene();
    uint32_t ReportedScenes = 0;  ///< how many scenes this peer has reported, counted by its connection

private:
    TessaryBridge& bridge_;
    std::optional<uint32_t> pendingNewScene_, lastSetScene_;
    Subscription subscription_;
};

}  // namespace tessary
