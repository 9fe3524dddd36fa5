/*
 * Turns a request for an object into an instance by joining a provider, which loads the template,
 * with an instantiator, which makes the object. Each request first passes through Resolve, which
 * completes the place or ends the request. GetInstance and GetInstanceAsync then load through the
 * provider and finish in InstantiateLoaded, while GetInstanceOf goes straight to Instantiate.
 */
#include "toolkit/templates/sync_config.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "foundation/log/console.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/instantiation_scope.h"
#include "toolkit/templates/sync_config_registry.h"

namespace tessary {

const engine::ClassInfo& TessarySyncConfig::Class() {
    using Config = TessarySyncConfig;
    static const engine::ClassInfo info = engine::Describe<Config, Asset>("Tessary.Toolkit.TessarySyncConfig")
                                              .Field<&Config::id_>("id")
                                              .Field<&Config::selfId_>("selfId")
                                              .Field<&Config::IncludeInSchema>("includeInSchema")
                                              .Field<&Config::objectProvider_>("objectProvider")
                                              .Field<&Config::objectInstantiator_>("objectInstantiator");
    return info;
}

TessarySyncConfig::TessarySyncConfig()
    : objectProvider_(std::make_unique<DirectReferenceProvider>()),
      objectInstantiator_(std::make_unique<DefaultInstantiator>()) {}

// SetProvider calls this too, so that a replacement is initialised like the first provider.
// ResourcesProvider, for one, cannot load without it.
void TessarySyncConfig::OnEnabled() {
    if (objectProvider_) objectProvider_->Initialize(*this);
}

void TessarySyncConfig::OnDestroyed() {
    if (auto* const registry = GetEngine().Find<TessarySyncConfigRegistry>()) registry->Deregister(*this);
}

void TessarySyncConfig::SetProvider(std::unique_ptr<INetworkObjectProvider> provider) {
    objectProvider_ = std::move(provider);
    OnEnabled();
}

void TessarySyncConfig::SetInstantiator(std::unique_ptr<INetworkObjectInstantiator> instantiator) {
    objectInstantiator_ = std::move(instantiator);
}

bool TessarySyncConfig::AssertProviderInstantiatorPresent() const {
    if (objectProvider_ && objectInstantiator_) return true;
    Log::GetLogger<TessarySyncConfig>().Warning(Warning::ToolkitSyncMissingProvider, {{"prefab", Name()}});
    return false;
}

engine::Ref<TessarySync> TessarySyncConfig::GetInstance(const SpawnPlace& place) {
    const std::optional<SpawnPlace> resolved = Resolve(place, Name());
    // Resolving comes first: it proves that the provider exists, and it keeps a request that
    // cannot succeed from adding to the count of a ResourcesProvider.
    return resolved ? InstantiateLoaded(objectProvider_->LoadAsset(id_), *resolved) : nullptr;
}

void TessarySyncConfig::GetInstanceAsync(const SpawnPlace& place, SyncCallback onDone) {
    // Calling an empty std::function throws, so an empty callback is replaced by one that does
    // nothing.
    if (!onDone) onDone = [](const auto&) {};
    const std::optional<SpawnPlace> resolved = Resolve(place, Name());
    if (!resolved) return onDone({});
    // The load may end long after this call, so the lambda holds a reference to the config instead
    // of a bare this, and reports null if the config is gone by then. The place is already
    // resolved, so the object goes to the scene chosen at the time of the request, even if another
    // one is active later.
    objectProvider_->LoadAsset(id_, [self = engine::Ref(*this), place = *resolved, onDone](const auto& prefab) {
        onDone(self ? self->InstantiateLoaded(prefab, place) : nullptr);
    });
}

engine::Ref<TessarySync> TessarySyncConfig::GetInstanceOf(TessarySync& prefab, const SpawnPlace& place) {
    const std::optional<SpawnPlace> resolved = Resolve(place, prefab.Name());
    return resolved ? Instantiate(prefab, *resolved) : nullptr;
}

void TessarySyncConfig::ReleaseInstance(TessarySync& instance) {
    // A destruction that is still pending could otherwise hit the object after a pool has put it
    // away or handed it out again.
    instance.CancelDelayedDestruction();
    if (AssertProviderInstantiatorPresent()) objectInstantiator_->Destroy(instance);
}

std::optional<SpawnPlace> TessarySyncConfig::Resolve(SpawnPlace place, const std::string& prefabName) const {
    // The scene must be settled before the bridge, because the bridge is looked up by scene. Given
    // only a bridge, the place takes that bridge's scene; given only a scene, it takes the bridge
    // of that scene; given neither, it takes the scene for new objects and then its bridge. If
    // both are given, both stay as they are.
    if (place.scene == engine::Scene())
        place.scene = place.bridge ? place.bridge->InstantiationScene() : GetEngine().scenes.ForNewObjects();
    if (!place.bridge) place.bridge = GetEngine().Get<TessaryBridgeStore>().TryGetBridge(place.scene);
    if (!place.bridge) {
        Log::GetLogger<TessarySyncConfig>().Warning(Warning::ToolkitSyncSceneMissingBridge, {{"prefab", prefabName}});
        return std::nullopt;
    }
    return AssertProviderInstantiatorPresent() ? std::optional(place) : std::nullopt;
}

engine::Ref<TessarySync> TessarySyncConfig::Instantiate(const engine::Ref<TessarySync>& prefab,
                                                        const SpawnPlace& resolved) {
    // Resolve has already found a bridge, but it may have been destroyed during an asynchronous
    // load.
    if (!prefab || !resolved.bridge) return {};
    // The scope has a name so that it lasts until the return and covers the whole Instantiate
    // call, in which the object already binds itself.
    const InstantiationScope scope(*resolved.bridge, resolved.scene);
    // ComponentUpdates stays null, as nothing was received for this object, so GetBindingValue
    // throws for it.
    return objectInstantiator_->Instantiate(
        {.position = resolved.position, .rotation = resolved.rotation, .prefab = prefab, .bridge = resolved.bridge});
}

engine::Ref<TessarySync> TessarySyncConfig::InstantiateLoaded(const engine::Ref<TessarySync>& prefab,
                                                              const SpawnPlace& resolved) {
    const engine::Ref<TessarySync> instance = Instantiate(prefab, resolved);
    if (!instance) return {};
    instance->loadedViaTessarySyncConfig = true;
    // A mismatch is only reported: the object exists by now and is still returned.
    if (instance->tessarySyncConfig.OrNull() != this)
        EngineConsole::Error(Format("The template of {0} does not refer to {1}, so other players get another object.",
                                    instance->Name(), Name()));
    return instance;
}

}  // namespace tessary
