#pragma once

#include <optional>

#include "engine/scenes.h"
#include "engine/stored_event.h"
#include "toolkit/scenes/loaded_scenes.h"

namespace tessary {

class TessaryBridge;

struct TessarySceneLoaderConfig {
    ConnectionType connectionType = ConnectionType::Client;
    std::string sceneName;
    int32_t localPhysicsMode = -1;
    engine::UnloadOptions unloadSceneOptions = engine::UnloadOptions::None;
};

/// Loads and unloads an additional scene with its own bridge, such as a simulator next to the player. A TessaryScene in
/// that scene connects it. Loading and unloading run as routines of the loader, and wait for each other.
class TessarySceneLoader final : public engine::Component {
public:
    using Bridge = engine::Ref<TessaryBridge>;
    static const engine::ClassInfo& Class();

    /// Adds a loader to a new object or to the given one. Returns null if the given object was destroyed.
    static TessarySceneLoader& CreateInstance(engine::Engine& engine, std::string name = "Local Client Loader");
    static engine::Ref<TessarySceneLoader> CreateInstance(const engine::Ref<engine::SceneObject>& object);

    // Settings.

    ConnectionType connectionType = ConnectionType::Simulator;
    std::string sceneName;
    int32_t localPhysicsMode = 0;  ///< see engine::LoadOptions; the scene's own physics run only with 1 or 2
    engine::UnloadOptions unloadSceneOptions = engine::UnloadOptions::None;

    TessarySceneLoader& Configure(const TessarySceneLoaderConfig& config);
    TessarySceneLoader& Configure(std::string name, ConnectionType type = ConnectionType::Client);
    /// Whether the loader follows the bridge of its own scene: it loads when that bridge connects, for the same
    /// endpoint, and unloads when it disconnects. A loader in a loaded scene does neither, so a scene can load a copy
    /// of itself.
    bool Attach() const { return attach_; }
    void SetAttach(bool attach);

    engine::StoredEvent<Bridge> onLoaded;        ///< with the scene's bridge, before it connects
    engine::StoredEvent<Bridge> onBeforeUnload;  ///< the bridge has disconnected; null without an active TessaryScene

    TessarySceneLoader& Load(const EndpointData& endpoint);
    /// Unloads the scene that this loader has loaded last, or another one that it has loaded.
    TessarySceneLoader& Unload(std::optional<engine::Scene> scene = {});

    // The scene that was loaded last, and the latest routines.
    const engine::Scene& Scene() const { return scene_; }
    const engine::RoutineHandle& LoadingCoroutine() const { return loading_; }
    const engine::RoutineHandle& UnloadingCoroutine() const { return unloading_; }

    void OnEnabled() override { UpdateAttachState(); }
    void OnDisabled() override { subscriptions_.Reset(); }

private:
    // Content files store the options as a number.
    int32_t UnloadBits() const { return static_cast<int32_t>(unloadSceneOptions); }
    void SetUnloadBits(int32_t bits) { unloadSceneOptions = static_cast<engine::UnloadOptions>(bits); }

    void UpdateAttachState();
    bool FollowsItsBridge() const;
    engine::Routine DoLoadScene(TessarySceneData data, engine::RoutineHandle unloading);
    engine::Routine DoUnloadScene(std::optional<engine::Scene> chosen, engine::RoutineHandle loading);
    void EnsureListener(const engine::Scene& scene);

    bool attach_ = false;
    Bridge bridge_;  ///< the bridge of the loader's own scene
    engine::Scene scene_;
    engine::RoutineHandle loading_, unloading_;
    Subscriptions subscriptions_;
};

}  // namespace tessary
