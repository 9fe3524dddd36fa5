/*
 * Gives tests control over when templates arrive and when objects wake or die, records the events
 * that an object raises, and creates template entities for clients without a bridge. Each Install
 * hands a test double to the config and returns a reference to it, which the test then uses to set
 * callbacks or to call Deliver.
 */
#include "tests/support/toolkit_support.h"

#include "tests/support/world.h"
#include "toolkit/templates/sync_config_registry.h"

namespace tessary {

LateProvider& LateProvider::Install(TessarySyncConfig& config) {
    auto provider = std::make_unique<LateProvider>();
    // The old provider has to load the prefab now, because SetProvider replaces it.
    provider->prefab_ = config.Provider()->LoadAsset(config.ID());
    config.SetProvider(std::move(provider));
    return static_cast<LateProvider&>(*config.Provider());
}

void LateProvider::Deliver() {
    // The list is emptied first, so a callback that loads again joins a new list and does not
    // change the one in this loop.
    for (const SyncCallback& onLoaded : std::exchange(waiting, {})) onLoaded(prefab_);
}

HookedInstantiator& HookedInstantiator::Install(TessarySyncConfig& config) {
    config.SetInstantiator(std::make_unique<HookedInstantiator>());
    return static_cast<HookedInstantiator&>(*config.Instantiator());
}

engine::Ref<TessarySync> HookedInstantiator::Instantiate(const SpawnInfo& spawnInfo) {
    // A copy of an inactive prefab starts inactive, which lets beforeWake subscribe before the
    // object wakes.
    spawnInfo.prefab->GetObject().SetActive(false);
    const engine::Ref<TessarySync> made = DefaultInstantiator::Instantiate(spawnInfo);
    spawnInfo.prefab->GetObject().SetActive(true);
    if (beforeWake) beforeWake(*made);
    if (made) made->GetObject().SetActive(true);
    return made;
}

void HookedInstantiator::Destroy(TessarySync& object) {
    if (beforeDestroy) beforeDestroy(object);
    // The callback may already have destroyed the object.
    if (object.IsAlive()) DefaultInstantiator::Destroy(object);
}

void RecordEvents(TessarySync& sync, std::vector<std::string>& events, Subscriptions& subscriptions) {
    const auto record = [&](auto& event, std::string name) {
        // The name is copied because the listener outlives this call. The list is held by
        // reference, so it must outlive the subscriptions.
        subscriptions.Listen(event, [&events, name](auto&&...) { events.push_back(name); });
    };
    record(sync.onBeforeNetworkedInstantiation, "before");
    record(sync.onNetworkedInstantiation, "instantiated");
    record(sync.onNetworkedDestruction, "destroyed");
    record(sync.OnStateAuthority, "+state");
    record(sync.OnInputAuthority, "+input");
    record(sync.OnStateRemote, "-state");
    record(sync.OnInputRemote, "-input");
    record(sync.OnAuthorityRequestRejected, "rejected");
    record(sync.OnAuthTransferComplete, "transferred");
}

Entity CreatePlain(local::TestClient& client, const PlainEntity& entity) {
    std::vector<ComponentRecord> records;
    records.push_back(Component(position, entity.position));
    records.push_back(Component(FindField<int32_t>("AssetId", "value"), NetworkIdOf(entity.assetId)));
    // Relies on AssetId being the last record, so it must come before the parent and the unique id
    // are added.
    if (entity.isFromGroup) records.back().Set(FindField<bool>("AssetId", "isFromGroup"), true, 1);
    if (entity.parent.IsValid()) records.push_back(Component(parent, entity.parent));
    if (!entity.uniqueId.empty()) records.push_back(Component(local::unique, entity.uniqueId));
    return client.CreateFrom(std::move(records));
}

}  // namespace tessary
