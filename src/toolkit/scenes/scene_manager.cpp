#include "toolkit/scenes/scene_manager.h"

#include "core/client_core.h"
#include "engine/engine.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/entities/entities_manager.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {
namespace {

Logger SceneLogger() { return Log::GetLogger<TessarySceneManager>(); }

std::optional<int32_t> FindBuildIndex(const TessaryBridge& bridge, std::string_view scenePath) {
    const int32_t index = bridge.GetEngine().scenes.BuildIndexOf(scenePath);
    if (index >= 0) return index;
    SceneLogger().Error(Error::ToolkitSceneInvalidScene, {{"scenePath", scenePath}});
    return std::nullopt;
}

void LogInvalidScene(int32_t buildIndex) {
    SceneLogger().Error(Error::ToolkitSceneInvalidScene, {{"sceneBuildIndex", buildIndex}});
}

// Objects that are destroyed in the meantime are neither awaited nor moved.

bool CanBeCarried(const engine::Ref<TessarySync>& sync) { return sync && !sync->GetTransform().Parent(); }
bool IsStillToTake(const engine::Ref<TessarySync>& sync) { return CanBeCarried(sync) && !sync->HasStateAuthority(); }
bool IsStillToLeave(const engine::Ref<TessarySync>& sync) {
    return sync && !sync->GetObject().IsDoomed() && sync->IsSynchronizedWithNetwork() && sync->HasStateAuthority();
}

void TakeToCarry(TessarySync& sync) {
    if (sync.GetTransform().Parent()) {
        SceneLogger().Warning(Warning::ToolkitSceneLoadSceneMoveNonRootEntity, {{"entity", sync}});
    } else if (sync.IsOrphaned()) {
        sync.Adopt();
    } else if (!sync.HasStateAuthority()) {
        sync.RequestAuthority(AuthorityType::State);
    }
}

void LeaveBehind(const TessarySceneManager::Objects& objects) {
    for (const auto& sync : objects)
        if (IsStillToLeave(sync)) sync->AbandonAuthority();
}

/// Returns this peer's persistent objects that a load in single mode would destroy now.
TessarySceneManager::Objects PersistentObjectsThatEnd(const engine::Scenes& scenes) {
    TessarySceneManager::Objects ending;
    for (size_t i = 0; i < scenes.Count(); ++i)
        for (const auto& root : scenes.At(i).Roots())
            if (!root->IsKeptAcrossLoads())
                std::ranges::copy_if(root->GetAll<TessarySync>(engine::Where::Children), std::back_inserter(ending),
                                     [](const auto& sync) { return sync->IsPersistent() && IsStillToLeave(sync); });
    return ending;
}

}  // namespace

TessarySceneManager::TessarySceneManager(TessaryBridge& bridge)
    : bridge_(bridge),
      subscription_(
          bridge.ClientConnections()->OnMyClientConnection.Subscribe([this](const auto&) { SendPendingScene(); })) {}

void TessarySceneManager::SetClientScene(uint32_t newSceneIndex) {
    lastSetScene_ = pendingNewScene_ = newSceneIndex;
    if (bridge_.enableClientConnections) bridge_.SetInitialScene(newSceneIndex);
    SendPendingScene();
}

void TessarySceneManager::SetClientScene(int32_t newSceneIndex) {
    if (newSceneIndex < 0) return SceneLogger().Warning(Warning::ToolkitSceneNegativeIndex, {{"index", newSceneIndex}});
    SetClientScene(static_cast<uint32_t>(newSceneIndex));
}

uint32_t TessarySceneManager::GetClientScene() const {
    return lastSetScene_.value_or(bridge_.Client()->InitialScene());
}

void TessarySceneManager::SendPendingScene() {
    if (!pendingNewScene_) return;
    // The server answers with all entities that it knows, so it must first receive those whose objects the load
    // destroyed.
    const auto mine = bridge_.ClientConnections()->GetMine();
    if (mine && !bridge_.EntitiesManager()->IsHandingOverReleasedEntity())
        mine->SendConnectionSceneUpdate(*std::exchange(pendingNewScene_, {}));
}

engine::Routine TessarySceneManager::LoadScene(Bridge bridge, int32_t sceneBuildIndex, Objects bringAlong,
                                               Objects leaveBehind, engine::LoadMode loadSceneMode) {
    engine::Scenes& scenes = bridge->GetEngine().scenes;
    for (const auto& sync : bringAlong)
        if (sync) TakeToCarry(*sync);
    LeaveBehind(leaveBehind);
    // What the caller owns and has not named ends with its scene. It could not name what this peer gains from now on,
    // or detaches from an object to bring along.
    Objects unnamed = PersistentObjectsThatEnd(scenes);
    for (const auto& sync : bringAlong) std::erase(unnamed, sync);
    for (const auto& sync : bringAlong)
        if (CanBeCarried(sync))
            for (const auto& carried : sync->GetObject().GetAll<TessarySync>(engine::Where::Children))
                std::erase(unnamed, carried);
    // One after the other, because this peer may adopt an object again while it waits.
    while (std::ranges::any_of(leaveBehind, IsStillToLeave)) co_await engine::NextFrame();
    while (std::ranges::any_of(bringAlong, IsStillToTake)) {
        // An owner may have abandoned an object just before the request arrived.
        for (const auto& sync : bringAlong)
            if (IsStillToTake(sync)) sync->Updater().AdoptOrphan();
        co_await engine::NextFrame();
    }
    co_await engine::NextFrame();

    // Start the load first: if that fails, the objects stay where they are.
    const engine::SceneOperation load = scenes.Load(sceneBuildIndex, {.mode = loadSceneMode});
    for (const auto& sync : bringAlong)
        if (CanBeCarried(sync)) scenes.KeepAcrossLoads(sync->GetObject());
    if (loadSceneMode == engine::LoadMode::Single) {
        Objects gained = PersistentObjectsThatEnd(scenes);
        std::erase_if(gained, [&](const auto& sync) { return std::ranges::count(unnamed, sync) > 0; });
        LeaveBehind(gained);
    }
    co_await load;
    co_await engine::NextFrame();

    const engine::Scene& scene = load.GetScene();
    if (!scene.IsLoaded()) co_return LogInvalidScene(sceneBuildIndex);
    if (bridge && bridge->IsReady()) {
        bridge->SceneManager()->SetClientScene(sceneBuildIndex);
        bridge->SetInstantiationScene(scene);
    }
    // The object of a connection stays in the scene that is never unloaded, or it would end with the next load.
    for (const auto& sync : bringAlong)
        if (CanBeCarried(sync) && !sync->IsClientConnection()) scenes.Move(sync->GetObject(), scene);
}

std::optional<engine::Routine> TessarySceneManager::LoadScene(Bridge bridge, std::string_view scenePath,
                                                              Objects bringAlong, Objects leaveBehind,
                                                              engine::LoadMode loadSceneMode) {
    const std::optional<int32_t> index = FindBuildIndex(*bridge, scenePath);
    if (!index) return std::nullopt;
    return LoadScene(bridge, *index, std::move(bringAlong), std::move(leaveBehind), loadSceneMode);
}

engine::Routine TessarySceneManager::LoadSceneAdditive(Bridge bridge, int32_t sceneBuildIndex, bool mergeScenes) {
    engine::Engine& engine = bridge->GetEngine();
    engine::SceneOperation load;
    try {
        load = engine.scenes.Load(sceneBuildIndex, {.mode = engine::LoadMode::Additive});
    } catch (const ArgumentException&) {
        co_return LogInvalidScene(sceneBuildIndex);
    }
    engine.Get<TessaryBridgeStore>().RegisterBridge(bridge, load.GetScene(), bridge->mainBridge);
    co_await load;
    if (mergeScenes && bridge && load.GetScene().IsLoaded()) engine.scenes.Merge(load.GetScene(), bridge->Scene());
}

std::optional<engine::Routine> TessarySceneManager::LoadSceneAdditive(Bridge bridge, std::string_view scenePath,
                                                                      bool mergeScenes) {
    const std::optional<int32_t> index = FindBuildIndex(*bridge, scenePath);
    if (!index) return std::nullopt;
    return LoadSceneAdditive(bridge, *index, mergeScenes);
}

}  // namespace tessary
