/*
 * Brings the toolkit up for one engine and passes on the end of the game. Start depends on its
 * order: classes are registered before assets are preloaded, and the settings and stored configs
 * are used after that. The last steps hook into the frame and create an object that survives scene
 * loads, whose OnQuit marks the shared state as quitting and then cleans up the config registry.
 */
#include "toolkit/toolkit.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "interpolation/interpolation_settings.h"
#include "toolkit/bridge/frame_stages.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/connections/connection_event_handler.h"
#include "toolkit/input/tessary_input.h"
#include "toolkit/runtime_settings_asset.h"
#include "toolkit/scenes/scene_loader.h"
#include "toolkit/scenes/tessary_scene.h"
#include "toolkit/shared_instances.h"
#include "toolkit/simulator_framerate.h"
#include "toolkit/sync/component_actions.h"
#include "toolkit/sync/prefab_sync_group.h"
#include "toolkit/sync/tessary_node.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/object_pool.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"

namespace tessary {

void Toolkit::Start(engine::Engine& engine, const Definition& definition) {
    engine.Get<SharedInstances>().definition = definition;
    // One class per line, because this list grows.
    engine::RegisterClasses({
        &AssetDatabaseProvider::Class(),
        &ConnectionEventHandler::Class(),
        &DefaultInstantiator::Class(),
        &DirectReferenceProvider::Class(),
        &NetworkPool::Class(),
        &PrefabSyncGroup::Class(),
        &ResourcesProvider::Class(),
        &RuntimeSettingsAsset::Class(),
        &StoredSyncConfigs::Class(),
        &TessaryBridge::Class(),
        &TessaryInput::Class(),
        &TessaryNode::Class(),
        &TessaryScene::Class(),
        &TessarySceneLoader::Class(),
        &TessarySync::Class(),
        &TessarySyncConfig::Class(),
        &TessarySyncInstantiator::Class(),
    });
    RegisterComponentActions();
    RegisterInterpolationClasses();
    // Comes after the registrations, because the preloaded assets are of classes registered above,
    // such as StoredSyncConfigs.
    engine.assets.Preload();
    if (RuntimeSettings* const settings = RuntimeSettings::InstanceUnsafe(); settings && settings->schemaID.empty())
        settings->schemaID = definition.schemaId;
    // Before the preload, storedConfigs would still be empty and nothing would be registered.
    engine.Get<TessarySyncConfigRegistry>().RegisterStored();
    engine.Get<TessaryLoop>().Inject();
    OnApplicationQuitSender::InstantiateSender(engine);
    SimulatorFramerate::Init(engine);
}

const engine::ClassInfo& OnApplicationQuitSender::Class() {
    static const engine::ClassInfo info =
        engine::Describe<OnApplicationQuitSender, Component>("Tessary.Toolkit.OnApplicationQuitSender")
            .ExecutionOrder(1000);
    return info;
}

void OnApplicationQuitSender::InstantiateSender(engine::Engine& engine) {
    engine::SceneObject& object = engine.Create("OnApplicationQuitSender");
    // Otherwise the next scene load could remove the sender, and OnQuit would not reach the
    // registry.
    engine.scenes.KeepAcrossLoads(object);
    object.Add<OnApplicationQuitSender>();
}

void OnApplicationQuitSender::OnQuit() {
    // Set before CleanUp, so that instantiators and providers can already see that the game is
    // quitting when they are notified.
    GetEngine().Get<SharedInstances>().applicationIsQuitting = true;
    GetEngine().Get<TessarySyncConfigRegistry>().CleanUp();
}

}  // namespace tessary
