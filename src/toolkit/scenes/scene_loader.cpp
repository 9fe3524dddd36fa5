/*
 * Loads scenes additively and unloads them in coroutines, keeping the LoadedScenes registry in
 * step. Calls come from game code or, for an attached loader, from the connection events of the
 * bridge in its own scene. A load registers its scene, waits for it and makes sure it has a
 * listener; an unload disconnects that listener's bridge before the scene goes.
 */
#include "toolkit/scenes/scene_loader.h"

#include "core/client_core.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "foundation/log/unhandled.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/scenes/tessary_scene.h"
#include "toolkit/templates/instantiation_scope.h"

namespace tessary {
namespace {

/// Counts a load while it lasts, however its routine ends.
class CountedLoad {
public:
    explicit CountedLoad(LoadedScenes& loaded) : loaded_(loaded) { ++loaded_.loadOperations; }
    ~CountedLoad() { --loaded_.loadOperations; }
    // A copy would decrement the counter a second time for a single increment.
    CountedLoad(const CountedLoad&) = delete;

private:
    LoadedScenes& loaded_;
};

}  // namespace

const engine::ClassInfo& TessarySceneLoader::Class() {
    using Loader = TessarySceneLoader;
    static const engine::ClassInfo info =
        engine::Describe<Loader, Component>("Tessary.Toolkit.TessarySceneLoader")
            .Field<&Loader::attach_>("attach")
            .Field<&Loader::connectionType>("connectionType")
            .Field<&Loader::sceneName>("sceneName")
            .Field<&Loader::localPhysicsMode>("localPhysicsMode")
            .Property<&Loader::UnloadBits, &Loader::SetUnloadBits>("unloadSceneOptions")
            .Stored()
            .Field<&Loader::onLoaded>("onLoaded")
            .Field<&Loader::onBeforeUnload>("onBeforeUnload");
    return info;
}

TessarySceneLoader& TessarySceneLoader::CreateInstance(engine::Engine& engine, std::string name) {
    return engine.Create(std::move(name)).Add<TessarySceneLoader>();
}

engine::Ref<TessarySceneLoader> TessarySceneLoader::CreateInstance(const engine::Ref<engine::SceneObject>& object) {
    return object ? &object->Add<TessarySceneLoader>() : nullptr;
}

TessarySceneLoader& TessarySceneLoader::Configure(const TessarySceneLoaderConfig& config) {
    sceneName = config.sceneName;
    connectionType = config.connectionType;
    localPhysicsMode = config.localPhysicsMode;
    unloadSceneOptions = config.unloadSceneOptions;
    return *this;
}

TessarySceneLoader& TessarySceneLoader::Configure(std::string name, ConnectionType type) {
    // Members not named here take the defaults of the config, so this also resets localPhysicsMode
    // and unloadSceneOptions.
    return Configure({.connectionType = type, .sceneName = std::move(name)});
}

// Following the bridge of its own scene.

void TessarySceneLoader::SetAttach(bool attach) {
    attach_ = attach;
    if (IsActive()) UpdateAttachState();
}

void TessarySceneLoader::UpdateAttachState() {
    // Dropping the old subscriptions first keeps repeated calls from handling an event twice.
    subscriptions_.Reset();
    if (attach_ && !bridge_) {
        const engine::Scene& own = GetObject().GetScene();
        bridge_ = GetEngine().Get<TessaryBridgeStore>().TryGetBridge(own);
        if (!bridge_)
            Log::GetLogger<TessarySceneLoader>().Warning(Warning::ToolkitSceneLoaderMissingBridge,
                                                         {{"scene", own.Name()}});
    }
    ClientCore* const client = bridge_ ? bridge_->Client() : nullptr;
    if (!client) return;
    subscriptions_.Listen(client->OnConnected, [this, client](ClientID) {
        if (FollowsItsBridge() && client->IsConnected()) Load(client->LastEndpointData());
    });
    subscriptions_.Listen(client->OnDisconnected, [this](ConnectionCloseReason) {
        if (FollowsItsBridge()) Unload();
    });
    subscriptions_.Listen(client->OnConnectionError, [](const ConnectionException& exception) {
        LogSceneConnectionError(Log::GetLogger<TessarySceneLoader>(), exception);
    });
}

bool TessarySceneLoader::FollowsItsBridge() const {
    // A loader inside a scene that is itself registered stays passive. Otherwise the connection of
    // that scene would make it start a further load.
    return attach_ && !GetEngine().Get<LoadedScenes>().Find(GetObject().GetScene());
}

// Loading and unloading. Each waits for the latest routine of the other kind that began before it. Later ones wait for
// this one.

TessarySceneLoader& TessarySceneLoader::Load(const EndpointData& endpoint) {
    loading_ = StartRoutine(DoLoadScene({sceneName, connectionType, endpoint, localPhysicsMode}, unloading_));
    return *this;
}

TessarySceneLoader& TessarySceneLoader::Unload(std::optional<engine::Scene> scene) {
    // The handle is passed by value, so later calls don't change what this routine waits for. With
    // Load, Unload, Load, the unload waits for the first load and the second load for the unload.
    // Two loads in a row do not wait for each other.
    unloading_ = StartRoutine(DoUnloadScene(std::move(scene), loading_));
    return *this;
}

engine::Routine TessarySceneLoader::DoLoadScene(TessarySceneData data, engine::RoutineHandle unloading) {
    if (!unloading.IsDone()) co_await unloading;
    LoadedScenes& loaded = GetEngine().Get<LoadedScenes>();
    // The count includes this load, so the wait below lasts two frames for a single load and four
    // while two are in progress. The bound is read again on each pass.
    const CountedLoad counted(loaded);
    const engine::SceneOperation load = GetEngine().scenes.Load(
        sceneName, {.mode = engine::LoadMode::Additive, .localPhysicsMode = data.LocalPhysicsMode});
    scene_ = load.GetScene();
    // Registered before the await, so code that runs while the scene's objects wake can find its
    // data.
    loaded.Add({scene_, std::move(data), *this});
    co_await load;
    // Give the scripts of the scene time to start.
    for (int32_t frame = 0; frame < 2 * loaded.loadOperations; ++frame) co_await engine::NextFrame();
    // Takes the scene from the operation, since another Load may have replaced scene_ during the
    // wait.
    EnsureListener(load.GetScene());
}

void TessarySceneLoader::EnsureListener(const engine::Scene& scene) {
    const LoadedScenes::Record* const record = GetEngine().Get<LoadedScenes>().Find(scene);
    // The record is gone if the scene was removed during the wait.
    if (!record || record->listener || !scene.IsLoaded()) return;
    const ActiveSceneScope scope(GetEngine(), scene);
    GetEngine().Create("tessary Scene Listener (Runtime)").Add<TessaryScene>();
    Log::GetLogger<TessarySceneLoader>().Warning(Warning::ToolkitSceneMissingScene, {{"scene", scene.Name()}});
}

engine::Routine TessarySceneLoader::DoUnloadScene(std::optional<engine::Scene> chosen, engine::RoutineHandle loading) {
    if (!loading.IsDone()) co_await loading;
    // Read after the wait, because the awaited load is what sets scene_.
    const engine::Scene scene = chosen.value_or(scene_);
    LoadedScenes& loaded = GetEngine().Get<LoadedScenes>();
    const LoadedScenes::Record* const record = loaded.Find(scene);
    // Copied out of the record now: disconnecting and the handlers below may run game code that
    // changes the registry and invalidates the pointer.
    const Bridge bridge = record && record->listener ? record->listener->Bridge() : nullptr;
    if (bridge) bridge->Disconnect();
    // Raised even without a bridge, in which case handlers receive null. An exception from a
    // handler is logged and does not stop the unload.
    onBeforeUnload.RaiseGuarded([](const Exception& error) { LogUnhandled("TessarySceneLoader", error); }, bridge);
    loaded.Remove(scene);
    // A scene that is already gone, or was never loaded, is skipped.
    if (scene.IsValid()) co_await GetEngine().scenes.Unload(scene, unloadSceneOptions);
}

}  // namespace tessary
